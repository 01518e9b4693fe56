#pragma once

#include <memory>

#include "pkg/services/shorturls/service.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::shorturls {

/// The service on the table short_url.
std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock);

}  // namespace lumeris::shorturls
