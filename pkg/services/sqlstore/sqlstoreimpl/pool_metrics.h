#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "base/prom/registry.h"
#include "base/sql/types.h"

/// Collectors of a connection pool's nine figures. They read them once for each scrape, from any thread.
namespace lumeris::sqlstore {

using PoolStatsSource = std::function<sql::PoolStats()>;

/// As zephrin_database_conn_*.
std::shared_ptr<const prom::Collector> NewSQLStoreMetrics(PoolStatsSource source);

/// As sql_pool_*, with the label db_name, under which other pools can stand beside it.
std::shared_ptr<const prom::Collector> NewGenericPoolCollector(PoolStatsSource source, std::string_view dbName);

}  // namespace lumeris::sqlstore
