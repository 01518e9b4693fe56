#pragma once

#include <map>
#include <string>
#include <vector>

#include "pkg/components/simplejson/simplejson.h"

/// Reads which data sources the queries of a dashboard name.
namespace lumeris::queries {

/// The data source of a query or panel: {"datasource": {"uid": "..."}} or, in older documents, {"datasource": "..."}.
/// Empty when it names none.
std::string GetDataSourceUidFromJson(const simplejson::Json& query);

/// Whether one of them is an expression, which the server computes itself.
bool HasExpressionQuery(const std::vector<simplejson::Json>& queries);

/// A group for each data source, and one for queries that name none, with the queries in their order.
std::vector<std::vector<simplejson::Json>> GroupQueriesByDataSource(const std::vector<simplejson::Json>& queries);

/// The queries of each panel, ready to be run. They are copies. One that names no data source has the panel's. Hidden
/// ones are there only beside an expression, which may need them. A panel without queries has an entry too.
std::map<int64_t, std::vector<simplejson::Json>> GroupQueriesByPanelId(const simplejson::Json& dashboard);

/// The data sources of the panels, each once. An empty uid stands for a missing one.
std::vector<std::string> GetUniqueDashboardDatasourceUids(const simplejson::Json& dashboard);

}  // namespace lumeris::queries
