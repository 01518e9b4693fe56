#pragma once

#include <initializer_list>
#include <vector>

#include "pkg/services/alerting/notifiers.h"

/// What the forms of both kinds of alerting are made of.
namespace lumeris::alerting::forms {

using Options = std::vector<NotifierOption>;

// Each returns the option, whose texts are given, as a field of that kind.

NotifierOption Input(NotifierOption option);
NotifierOption Password(NotifierOption option);
NotifierOption TextArea(NotifierOption option);
NotifierOption Checkbox(NotifierOption option);
NotifierOption Select(NotifierOption option, std::vector<SelectOption> choices);

/// All in one form, one part after the other.
Options Joined(std::initializer_list<Options> parts);

// What people fill in for a service, whichever alerting sends to it.

Options Email();
Options Kafka();
Options Line();
Options PagerDuty();
Options Pushover();
/// How a message looks, and whom it mentions.
Options SlackMessage();
Options Telegram();
Options Threema();

}  // namespace lumeris::alerting::forms
