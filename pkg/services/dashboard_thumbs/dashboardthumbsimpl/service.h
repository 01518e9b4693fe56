#pragma once

#include <memory>

#include "pkg/services/dashboard_thumbs/service.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::dashboardthumbs {

/// The service on the table dashboard_thumbnail.
std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock);

}  // namespace lumeris::dashboardthumbs
