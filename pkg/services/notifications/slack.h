#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

// What all messages to Slack have in common.
namespace lumeris::notifications {

/// The markup that mentions the members of a channel ("here", "channel" or nobody), of groups, and users, by their ids.
std::string SlackMentions(std::string_view channel, const std::vector<std::string>& groups,
                          const std::vector<std::string>& users);

/// Why Slack has refused a request, by its answer; empty if it hasn't. Methods of the API answer an object, webhooks a
/// plain "ok". Fails for any other JSON.
Result<std::string> SlackRefusal(std::string_view answer);

}  // namespace lumeris::notifications
