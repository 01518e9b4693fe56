/*
 * Registers the routes for data sources, correlations, the data proxy, queries and plug-ins. The
 * areas are independent of one another and are built from services the graph already holds, many
 * of them shared, such as the plug-in store, client and contexts. Nothing here is conditional, so
 * the services are needed in every configuration.
 */
#include "pkg/api/correlations/correlations.h"
#include "pkg/api/dataproxy/dataproxy.h"
#include "pkg/api/datasource/datasource.h"
#include "pkg/api/plugins/plugins.h"
#include "pkg/api/plugins/resources.h"
#include "pkg/api/query/query.h"
#include "pkg/server/wiring/live.h"
#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

// Reads through graph.Live for the data source area, so the Live group has to be set before this
// runs, although the live routes themselves are registered later.
void WireDataRoutes(Graph& graph) {
  // DataSources and Cache are two different services: the first is graph.DataSources, the second
  // graph.DataSourceCache. Live is the service inside the Live group, not the group itself.
  Serve<api::DataSourceAPI>(graph, {.Cfg = *graph.Cfg,
                                    .AccessControl = *graph.AccessControl,
                                    .AccessService = *graph.AccessService,
                                    .Quotas = *graph.Quotas,
                                    .DataSources = *graph.DataSources,
                                    .Cache = *graph.DataSourceCache,
                                    .Filter = *graph.DataSourceFilter,
                                    .Plugins = *graph.PluginStore,
                                    .PluginClient = *graph.PluginClient,
                                    .PluginContexts = *graph.PluginContexts,
                                    .Validator = *graph.RequestValidator,
                                    .OAuthTokens = *graph.OAuthTokens,
                                    .Live = *graph.Live->Service});
  Serve<api::CorrelationsAPI>(graph, {.AccessControl = *graph.AccessControl, .Correlations = *graph.Correlations});
  // Takes the DataProxy service that the alerting areas also use, so a change to it reaches beyond
  // these routes.
  Serve<api::DataProxyAPI>(graph, {.Cfg = *graph.Cfg,
                                   .AccessControl = *graph.AccessControl,
                                   .DataProxy = *graph.DataProxy,
                                   .Plugins = *graph.PluginStore,
                                   .PluginSettings = *graph.PluginSettings,
                                   .Secrets = *graph.Secrets,
                                   .Tracer = *graph.Tracer});
  Serve<api::QueryAPI>(graph,
                       {.AccessControl = *graph.AccessControl, .Toggles = *graph.Toggles, .Queries = *graph.Queries});
  // Only this plug-in area receives the Installer and the plug-in Errors; the resources area below
  // works without them.
  Serve<api::PluginsAPI>(graph, {.Cfg = *graph.Cfg,
                                 .AccessControl = *graph.AccessControl,
                                 .Plugins = *graph.PluginStore,
                                 .Errors = *graph.PluginErrors,
                                 .Client = *graph.PluginClient,
                                 .Contexts = *graph.PluginContexts,
                                 .Settings = *graph.PluginSettings,
                                 .Dashboards = *graph.PluginDashboards,
                                 .Installer = *graph.PluginInstaller});
  // Here DataSources is filled from graph.DataSourceCache, not from graph.DataSources as in the
  // data source area above. Validator and OAuthTokens are the same objects that area gets.
  Serve<api::PluginResourcesAPI>(graph, {.Cfg = *graph.Cfg,
                                         .AccessControl = *graph.AccessControl,
                                         .Plugins = *graph.PluginStore,
                                         .Client = *graph.PluginClient,
                                         .Contexts = *graph.PluginContexts,
                                         .DataSources = *graph.DataSourceCache,
                                         .Validator = *graph.RequestValidator,
                                         .OAuthTokens = *graph.OAuthTokens});
}

}  // namespace lumeris::wiring
