/*
 * Hands out the SQL-backed store of login attempts, which keeps references to both arguments.
 */
#pragma once

#include <memory>

#include "pkg/services/loginattempt/loginattempt.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::loginattempt {

std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock);

}  // namespace lumeris::loginattempt
