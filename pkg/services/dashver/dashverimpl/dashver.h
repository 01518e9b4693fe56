#pragma once

#include <memory>

#include "pkg/services/dashver/service.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::dashver {

/// The service on the table dashboard_version, whose rows the store of the dashboards writes.
std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg);

}  // namespace lumeris::dashver
