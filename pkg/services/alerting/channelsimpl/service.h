#pragma once

#include <memory>

// clang-format off
namespace lumeris {
namespace encryption { class Internal; }
namespace metrics { class Catalogue; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::alerting {

class AlertNotificationService;
class ChannelStore;
class NotifierRegistry;

struct ChannelServices {
  const setting::Cfg& Cfg;
  const tasks::Clock& Clock;
  const ChannelStore& Store;
  const encryption::Internal& Encryption;
  const NotifierRegistry& Notifiers;
  const lumeris::metrics::Catalogue& Metrics;
};

/// The service over the store. Encrypts secrets. Makes the channel's notifier as a check, except in updates by uid.
std::unique_ptr<AlertNotificationService> ProvideAlertNotificationService(const ChannelServices& uses);

}  // namespace lumeris::alerting
