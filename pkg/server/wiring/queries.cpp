#include "pkg/expr/service.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/client.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/datasourceproxy/datasourceproxy.h"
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
  graph.DataProxy = graph.Keep(std::make_unique<datasourceproxy::DataSourceProxyService>(
      datasourceproxy::DataSourceProxyService::Dependencies{.DataSourceCache = *graph.DataSourceCache,
                                                            .PluginRequestValidator = *graph.RequestValidator,
                                                            .PluginStore = *graph.PluginStore,
                                                            .Cfg = *graph.Cfg,
                                                            .HTTPClientProvider = *graph.HTTPClientProvider,
                                                            .OAuthTokenService = *graph.OAuthTokens,
                                                            .DataSourcesService = *graph.DataSources,
                                                            .Tracer = *graph.Tracer,
                                                            .Metrics = *graph.Metrics,
                                                            .Clock = *graph.Clock}));
}

}  // namespace lumeris::wiring
