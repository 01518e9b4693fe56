#pragma once

#include <string>

namespace lumeris::setting {

/// [notification_services]: where the public services are that alerts are sent to, as scheme and host.
struct NotificationServicesSettings {
  std::string SlackURL;
  std::string TelegramURL;
  std::string LineURL;
  std::string ThreemaURL;
  std::string PagerdutyURL;
  std::string OpsgenieURL;
  std::string PushoverURL;
  std::string WeComURL;
};

}  // namespace lumeris::setting
