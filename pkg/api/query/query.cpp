#include "pkg/api/query/query.h"

#include "base/text/strings.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/queries.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/query/query.h"
#include "pkg/tsdb/allowance.h"

namespace lumeris::api {
namespace {

response::Response HandleQueryMetricsError(const Error& error) {
  if (error.Is(datasources::DataSourceAccessDeniedError)) {
    return response::Error(http::StatusForbidden, "Access denied to data source", error);
  }
  if (error.Is(datasources::DataSourceNotFoundError)) {
    return response::Error(http::StatusNotFound, "Data source not found", error);
  }
  if (const auto* secrets = error.As<datasources::ErrDatasourceSecretsPluginUserFriendly>()) {
    return response::Error(http::StatusInternalServerError, text::Concat("Secrets Plugin error: ", secrets->Err),
                           error);
  }
  return response::ErrOrFallback(http::StatusInternalServerError, "Query data error", error);
}

}  // namespace

void QueryAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  const accesscontrol::Middleware authorize(services.AccessControl);
  routes.Post("/api/ds/query", middleware::RequireSignedIn,
              authorize(middleware::RequireSignedIn, datasources::ActionQuery),
              routing::Wrap(this, &QueryAPI::QueryMetricsV2));
}

response::Response QueryAPI::QueryMetricsV2(models::ReqContext& c) const {
  auto request = TRY(request::Bound<dtos::MetricRequest>(c));
  request.HTTPRequest = &c.Req();
  c.Req().Context = tsdb::WithAllowance(c.Ctx());
  backend::QueryDataResponse answer =
      TRY_OR(services.Queries.QueryData(c.Ctx(), c.User(), c.SkipCache, request, /*handleExpressions=*/true),
             HandleQueryMetricsError(error));
  return QueryDataAnswer(services.Toggles, std::move(answer));
}

}  // namespace lumeris::api
