#pragma once

#include <utility>
#include <vector>

#include "base/text/strings.h"
#include "pkg/services/alerting/forms.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"

/// The kinds of contact points, each in a file of its own.
namespace lumeris::ngalert::channels {

namespace forms = alerting::forms;

struct Kind {
  alerting::NotifierPlugin Plugin;  ///< The form with its texts.
  FactoryFunc Factory;
};

/// In the order in which people see them.
std::vector<Kind> Kinds();

Kind Alertmanager();
Kind DingDing();
Kind Discord();
Kind Email();
Kind GoogleChat();
Kind Kafka();
Kind Line();
Kind OpsGenie();
Kind PagerDuty();
Kind Pushover();
Kind SensuGo();
Kind Slack();
Kind Teams();
Kind Telegram();
Kind Threema();
Kind VictorOps();
Kind Webhook();
Kind WeCom();

/// `Build` fails with the reason alone. The kind's factory adds the name and type of the contact point.
template <FactoryFunc Build>
Kind KindOf(alerting::NotifierPlugin plugin) {
  return {std::move(plugin), [](const FactoryConfig& parts) -> Result<std::unique_ptr<NotificationChannel>> {
            const std::string& name = parts.Config.Name;
            return TRY_OR(Build(parts),
                          errors::Format("failed to validate receiver %sof type %q: %w",
                                         name.empty() ? "" : text::Format("%q ", name), parts.Config.Type, error));
          }};
}

}  // namespace lumeris::ngalert::channels
