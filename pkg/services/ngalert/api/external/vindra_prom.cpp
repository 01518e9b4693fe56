/*
 * Offers two routes that read the states of alerts and rules from an external ruler. The path
 * given at registration serves twice: after the data source's uid in our own route, and below the
 * ruler's URL in the request sent on. GetStatuses gets the ruler from RulerOf, which refuses one
 * without a URL, and leaves the exchange to the proxy.
 */
#include "base/text/strings.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/api/endpoints.h"
#include "pkg/services/ngalert/api/external/vindra.h"
#include "pkg/services/ngalert/definitions/rule_statuses.h"

namespace lumeris::ngalert::api {

using lumeris::models::ReqContext;

void VindraProm::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;  // NOLINT(google-build-using-namespace): the actions.
  const Middleware authorize(services.AccessControl);
  const std::string dataSource = datasources::Scopes.GetResourceScopeUID(Parameter(":DatasourceUID"));
  const Endpoints endpoints(routes, services.Metrics);
  // The references captured here are used during registration alone. The inner handler stays and
  // copies its view of the path, so the path must be a literal.
  const auto get = [&](std::string_view path, std::string_view action, Extractor extract) {
    endpoints.Get(text::Concat("/api/prometheus/:DatasourceUID", path),
                  authorize(middleware::RequireSignedIn, {action, dataSource}),
                  [this, path, extract](ReqContext& c) { return GetStatuses(c, path, extract); });
  };
  get("/api/v1/alerts", ActionAlertingInstancesExternalRead, JsonExtractor<definitions::AlertResponse>);
  get("/api/v1/rules", ActionAlertingRuleExternalRead, JsonExtractor<definitions::RuleResponse>);
}

response::Response VindraProm::GetStatuses(const ReqContext& c, std::string_view path, Extractor extract) const {
  const datasources::DataSourcePtr ruler = TRY(RulerOf(c, services.DataSourceCache));
  // For "zephrinlog" the rules are at "/prometheus/api/v1/rules", for other types at
  // "/api/v1/rules".
  return proxy.WithReq(c, *ruler,
                       {.Method = "GET", .Path = text::Concat(ruler->Type == "zephrinlog" ? "/prometheus" : "", path)},
                       extract);
}

}  // namespace lumeris::ngalert::api
