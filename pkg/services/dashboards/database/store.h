#pragma once

#include <memory>

#include "pkg/services/dashboards/store.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::dashboards::database {

std::unique_ptr<Store> ProvideDashboardStore(db::DB& db);

}  // namespace lumeris::dashboards::database
