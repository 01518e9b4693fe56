#pragma once

#include <string_view>

#include "base/context/context.h"

// clang-format off
namespace lumeris {
namespace alerting { class AlertNotificationService; }
namespace sqlstore { class Store; }
}  // namespace lumeris
// clang-format on

namespace lumeris::provisioning::notifiers {

struct Services {
  sqlstore::Store& Store;
  lumeris::alerting::AlertNotificationService& Manager;
};

/// Makes the notification channels of legacy alerting match the files of a directory, of which all are checked before
/// the first is applied. What the files no longer mention stays.
Result<> Provision(const Context& ctx, std::string_view directory, const Services& services);

}  // namespace lumeris::provisioning::notifiers
