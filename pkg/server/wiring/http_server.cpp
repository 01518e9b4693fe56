/*
 * Builds the CSRF filter and the HTTP server out of services that are already in the graph. Most
 * of these come from other blocks, so the call belongs after those that fill ContextHandler,
 * AccessService, PluginClient, IndexPage and PluginRoutes. The caller supplies the listener and
 * gives up its ownership.
 */
#include "pkg/api/http_server.h"

#include "pkg/middleware/csrf/csrf.h"
#include "pkg/server/wiring/blocks.h"

namespace lumeris::wiring {

void WireHTTPServer(Graph& graph, std::unique_ptr<net::Listener> listener) {
  graph.Csrf = graph.Keep(csrf::ProvideCSRFFilter(*graph.Cfg));
  // Follows the filter, which it dereferences. AccessControl is filled from AccessService, not
  // from the slot named AccessControl. After the std::move, listener must not be used here again.
  graph.HTTPServer = graph.Keep(api::ProvideHTTPServer({.Cfg = *graph.Cfg,
                                                        .Clock = *graph.Clock,
                                                        .RouteRegister = *graph.RouteRegister,
                                                        .Features = *graph.Toggles,
                                                        .Tracer = *graph.Tracer,
                                                        .Metrics = *graph.Metrics,
                                                        .Csrf = *graph.Csrf,
                                                        .CacheService = *graph.LocalCache,
                                                        .SQLStore = *graph.SQLStore,
                                                        .ContextHandler = *graph.ContextHandler,
                                                        .AccessControl = *graph.AccessService,
                                                        .PluginClient = *graph.PluginClient,
                                                        .IndexPage = *graph.IndexPage,
                                                        .PluginRoutes = *graph.PluginRoutes},
                                                       std::move(listener)));
}

}  // namespace lumeris::wiring
