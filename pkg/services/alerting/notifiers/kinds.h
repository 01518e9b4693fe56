#pragma once

#include <vector>

#include "pkg/services/alerting/notifier.h"

namespace lumeris::setting {
struct NotificationServicesSettings;
}

/// The kinds of notifiers, each in a file of its own.
namespace lumeris::alerting::notifiers {

/// `hosts` are shown in the forms.
std::vector<NotifierKind> Kinds(const setting::NotificationServicesSettings& hosts);

NotifierKind Alertmanager();
NotifierKind DingDing();
NotifierKind Discord();
NotifierKind Email();
NotifierKind GoogleChat();
NotifierKind HipChat();
NotifierKind Kafka();
NotifierKind Line();
NotifierKind OpsGenie(const setting::NotificationServicesSettings& hosts);
NotifierKind PagerDuty();
NotifierKind Pushover();
NotifierKind Sensu();
NotifierKind SensuGo();
NotifierKind Slack();
NotifierKind Teams();
NotifierKind Telegram();
NotifierKind Threema();
NotifierKind VictorOps();
NotifierKind Webhook();

}  // namespace lumeris::alerting::notifiers
