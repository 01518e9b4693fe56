#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "pkg/services/datasources/datasources.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::expr {

/// May add to a request just before a data source is asked. Returns the context in which to ask it.
using QueryDataRequestEnricher = std::function<Context(const Context& ctx, backend::QueryDataRequest& request)>;

/// A query of a data source, or an expression. How many points are wanted is read from its `JSON`.
struct Query {
  std::string RefID;
  std::string QueryType;
  backend::TimeRange TimeRange;
  datasources::DataSourcePtr DataSource;   ///< See data_source.h for that of an expression.
  std::string JSON;                        ///< The query's own model. Empty counts as null.
  QueryDataRequestEnricher QueryEnricher;  ///< Optional.
};

struct Request {
  int64_t OrgId = 0;
  std::optional<backend::User> User;
  std::map<std::string, std::string> Headers;  ///< For each data source.
  std::vector<Query> Queries;
};

}  // namespace lumeris::expr
