#pragma once

#include <memory>

#include "pkg/services/correlations/correlations.h"

// clang-format off
namespace lumeris {
namespace bus { class Bus; }
namespace datasources { class DataSourceService; }
namespace db { class DB; }
}  // namespace lumeris
// clang-format on

namespace lumeris::correlations {

/// The service on the table "correlation". It listens for deleted data sources, whose correlations go with them.
std::unique_ptr<Service> ProvideService(db::DB& db, datasources::DataSourceService& dataSources, bus::Bus& bus);

}  // namespace lumeris::correlations
