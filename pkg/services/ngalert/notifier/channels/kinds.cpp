/*
 * Calls the builder of each kind and lists the results; `Factory` finds only the kinds listed
 * here.
 */
#include "pkg/services/ngalert/notifier/channels/kinds.h"

namespace lumeris::ngalert::channels {

std::vector<Kind> Kinds() {
  return {DingDing(), Kafka(),   Email(), PagerDuty(),    VictorOps(), Pushover(),   Slack(), SensuGo(), Teams(),
          Telegram(), Webhook(), WeCom(), Alertmanager(), Discord(),   GoogleChat(), Line(),  Threema(), OpsGenie()};
}

}  // namespace lumeris::ngalert::channels
