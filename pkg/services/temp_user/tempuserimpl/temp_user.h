#pragma once

#include <memory>

#include "pkg/services/temp_user/temp_user.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::tempuser {

/// The service on the table temp_user.
std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock);

}  // namespace lumeris::tempuser
