#pragma once

#include "base/context/context.h"
#include "pkg/api/dtos/metric_request.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::query {

/// Takes panel queries to the back ends of data sources. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// All queries must name one data source, unless one of them is an expression and `handleExpressions` allows those.
  virtual Result<backend::QueryDataResponse> QueryData(const Context& ctx, const user::SignedInUser& user,
                                                       bool skipCache, const dtos::MetricRequest& request,
                                                       bool handleExpressions) = 0;

  /// The same for queries of several data sources. The first failure ends it.
  virtual Result<backend::QueryDataResponse> QueryDataMultipleSources(const Context& ctx,
                                                                      const user::SignedInUser& user, bool skipCache,
                                                                      const dtos::MetricRequest& request,
                                                                      bool handleExpressions) = 0;
};

}  // namespace lumeris::query
