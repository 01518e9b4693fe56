#pragma once

#include <memory>

#include "pkg/services/dashboardsnapshots/service.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace secrets { class Service; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::dashboardsnapshots {

/// The service on the table dashboard_snapshot.
std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock,
                                        secrets::Service& secrets);

}  // namespace lumeris::dashboardsnapshots
