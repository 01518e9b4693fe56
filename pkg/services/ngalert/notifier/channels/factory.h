#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "alertmanager/notify/notifier.h"
#include "alertmanager/template/template.h"
#include "base/http/client.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/encryption/json_data.h"

namespace lumeris::notifications {
class Service;
}
namespace lumeris::ngalert::store {
class ImageStore;
}
namespace lumeris::setting {
struct NotificationServicesSettings;
}
namespace lumeris::tasks {
class Clock;
}

/// The contact points: each kind turns the alerts of a group into a message for one outside service.
namespace lumeris::ngalert::channels {

/// A built contact point. It never changes, and is notified from many threads at once.
using NotificationChannel = alertmanager::notify::Notifier;

/// Where a contact point is only tried out: the first failure in spite of which its message was sent.
inline constexpr ContextKey<std::optional<Error>*> TrialFailure;
void ReportToTrial(const Context& ctx, const Error& failure);

/// A contact point as it is stored.
struct NotificationChannelConfig {
  int64_t OrgID = 0;
  std::string UID;
  std::string Name;
  std::string Type;  ///< Its kind, in any letter case.
  bool DisableResolveMessage = false;
  simplejson::Json Settings;
  encryption::SecureJsonData SecureSettings;  ///< The encrypted bytes.
};

/// The decrypted value of a key. `fallback` when it is missing or can't be decrypted.
using GetDecryptedValueFn = std::function<std::string(const encryption::SecureJsonData& values, const std::string& key,
                                                      std::string_view fallback)>;

/// What the contact points of one configuration send with. The services outlive them.
struct Environment {
  notifications::Service& NotificationService;
  store::ImageStore& ImageStore;
  /// For those kinds that don't send through the notification service; see sending.h.
  const http::Client& Client;
  tasks::Clock& Clock;
  std::string BuildVersion;
  alertmanager::templates::Template Template;
};

struct FactoryConfig {
  NotificationChannelConfig Config;
  GetDecryptedValueFn DecryptFunc;
  const setting::NotificationServicesSettings& Services;
  /// Null when the settings are only checked. So a factory hands it on, and doesn't look into it.
  std::shared_ptr<const channels::Environment> Environment;

  /// A secure option, or else the plain one of the same name; empty when there is neither.
  std::string GetSecret(const std::string& key) const;
};

/// Reads the settings and builds the contact point. Fails for settings that its kind doesn't accept.
using FactoryFunc = Result<std::unique_ptr<NotificationChannel>> (*)(const FactoryConfig& parts);

/// That of a kind, in any letter case; null if there is no such kind.
FactoryFunc Factory(std::string_view type);

}  // namespace lumeris::ngalert::channels
