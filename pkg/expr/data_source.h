#pragma once

#include <cstdint>
#include <string_view>

#include "base/context/context.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::datasources {
struct DataSource;
class DataSourceService;
}  // namespace lumeris::datasources

namespace lumeris::expr {

// The data source that queries name when they are expressions. It is stored nowhere.

inline constexpr std::string_view DatasourceUID = "__expr__";
inline constexpr int64_t DatasourceID = -100;

/// Whether a uid is that of expressions. Older queries have `DatasourceID` in its place.
constexpr bool IsDataSource(std::string_view uid) {
  return uid == DatasourceUID || uid == "-100";
}

/// What the back end of a data source needs to know of it to answer queries.
Result<backend::DataSourceInstanceSettings> InstanceSettings(const Context& ctx,
                                                             datasources::DataSourceService& dataSources,
                                                             const datasources::DataSource& dataSource);

}  // namespace lumeris::expr
