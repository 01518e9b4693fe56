#pragma once

#include <memory>

#include "pkg/services/queryhistory/service.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::queryhistory {

/// The service on the tables query_history and query_history_star.
std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock);

}  // namespace lumeris::queryhistory
