#include "pkg/expr/service.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/client.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/publicdashboards/service.h"
#include "pkg/services/query/queryimpl/query.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

void WireQueries(Graph& graph) {
  graph.Expressions =
      graph.Keep(std::make_unique<expr::Service>(expr::Service::Dependencies{.Cfg = *graph.Cfg,
                                                                             .BackEnds = *graph.PluginClient,
                                                                             .DataSources = *graph.DataSources,
                                                                             .Metrics = graph.Metrics->Registry(),
                                                                             .Clock = *graph.Clock}));
  graph.Queries = graph.Keep(
      std::make_unique<query::ServiceImpl>(query::ServiceImpl::Dependencies{.Cfg = *graph.Cfg,
                                                                            .DataSourceCache = *graph.DataSourceCache,
                                                                            .Expressions = *graph.Expressions,
                                                                            .Validator = *graph.RequestValidator,
                                                                            .DataSources = *graph.DataSources,
                                                                            .PluginClient = *graph.PluginClient,
                                                                            .OAuthTokens = *graph.OAuthTokens,
                                                                            .Clock = *graph.Clock}));
  using publicdashboards::PublicDashboardServiceImpl;
  graph.PublicDashboards = graph.Keep(std::make_unique<PublicDashboardServiceImpl>(PublicDashboardServiceImpl::Services{
      .DB = *graph.SQLStore, .Clock = *graph.Clock, .Dashboards = *graph.Dashboards, .Queries = *graph.Queries}));
}

}  // namespace lumeris::wiring
