/*
 * Makes the SQL-backed service on a database that must outlive it.
 */
#pragma once

#include <memory>

#include "pkg/services/userauth/userauth.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::userauth {

std::unique_ptr<Service> ProvideService(db::DB& db);

}  // namespace lumeris::userauth
