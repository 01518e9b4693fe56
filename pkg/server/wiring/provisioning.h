#pragma once

#include "pkg/server/wiring/slot.h"

// clang-format off
namespace lumeris {
namespace provisioning { class DashboardReaders; class ProvisioningService; }
namespace registry { class BackgroundService; }
}  // namespace lumeris
// clang-format on

namespace lumeris::wiring {

/// The roles of the service that applies the provisioning files.
struct Provisioning {
  SERVICE(provisioning::ProvisioningService, Start);
  SERVICE(registry::BackgroundService, Polling);
  SERVICE(const provisioning::DashboardReaders, DashboardReaders);
};

}  // namespace lumeris::wiring
