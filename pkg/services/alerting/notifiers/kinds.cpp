/*
 * Gathers the notifier kinds into the list a registry is built from; a kind left out of it can't
 * be used by any channel.
 */
#include "pkg/services/alerting/notifiers/kinds.h"

namespace lumeris::alerting::notifiers {

std::vector<NotifierKind> Kinds(const setting::NotificationServicesSettings& hosts) {
  return {Alertmanager(), DingDing(),      Discord(),   Email(),     GoogleChat(), HipChat(), Kafka(),
          Line(),         OpsGenie(hosts), PagerDuty(), Pushover(),  Sensu(),      SensuGo(), Slack(),
          Teams(),        Telegram(),      Threema(),   VictorOps(), Webhook()};
}

}  // namespace lumeris::alerting::notifiers
