#include "pkg/api/http_server.h"
#include "pkg/infra/metrics/service.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/cleanup/cleanup.h"
#include "pkg/services/secrets/manager/manager.h"
#include "pkg/services/store/entity_events.h"
#include "pkg/services/updatechecker/plugins.h"
#include "pkg/services/updatechecker/zephrin.h"

namespace lumeris::wiring {

Result<> WireServer(Graph& graph, const server::Options& options) {
  graph.InternalMetrics = graph.Keep(TRY(metrics::ProvideService(*graph.Cfg, *graph.Metrics, *graph.Clock)));

  const registry::BackgroundServiceRegistry background{{
      graph.HTTPServer,
      graph.CleanUp,
      graph.MailQueue,
      graph.AuthTokenCleanup,
      graph.UpdateChecker,
      graph.PluginUpdateChecker,
      graph.UsageReports,
      graph.InternalMetrics,
      graph.Tracer,
      graph.RemoteCache,
      graph.SecretsService,
      graph.EntityEvents,
      graph.ServiceAccountMetrics,
      graph.AuthInfoMetrics,
  }};
  graph.Server = graph.Keep(TRY(server::Server::New(
      options, {.Cfg = *graph.Cfg, .Metrics = *graph.Metrics, .Background = background, .Roles = graph.RoleRegistry})));
  return {};
}

}  // namespace lumeris::wiring
