#pragma once

#include <string_view>

#include "base/context/context.h"

// clang-format off
namespace lumeris {
namespace correlations { class Service; }
namespace datasources { class DataSourceService; }
namespace sqlstore { class Store; }
}  // namespace lumeris
// clang-format on

namespace lumeris::provisioning::datasources {

struct Services {
  sqlstore::Store& Store;
  lumeris::datasources::DataSourceService& DataSources;
  correlations::Service& Correlations;
};

/// Makes the stored data sources match the files of a directory, of which all are checked before the first is applied.
/// What the files no longer mention stays.
Result<> Provision(const Context& ctx, std::string_view directory, const Services& services);

}  // namespace lumeris::provisioning::datasources
