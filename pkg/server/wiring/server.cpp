#include "pkg/api/http_server.h"
#include "pkg/infra/metrics/service.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/infra/usagestats/statscollector/service.h"
#include "pkg/plugins/manager/process/manager.h"
#include "pkg/registry/lifetime.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/legacy_alerting.h"
#include "pkg/server/wiring/live.h"
#include "pkg/server/wiring/provisioning.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/server/wiring/search.h"
#include "pkg/server/wiring/storage.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/cleanup/cleanup.h"
#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/secrets/manager/manager.h"
#include "pkg/services/store/entity_events.h"
#include "pkg/services/store/storeimpl/service.h"
#include "pkg/services/thumbs/service.h"
#include "pkg/services/updatechecker/plugins.h"
#include "pkg/services/updatechecker/zephrin.h"

namespace lumeris::wiring {

Result<> WireServer(Graph& graph, const server::Options& options) {
  graph.InternalMetrics = graph.Keep(TRY(metrics::ProvideService(*graph.Cfg, *graph.Metrics, *graph.Clock)));

  statscollector::Service* collector =
      graph.Keep(std::make_unique<statscollector::Service>(statscollector::Dependencies{
          .UsageStats = *graph.UsageStats,
          .Cfg = *graph.Cfg,
          .SQLStore = *graph.SQLStore,
          .Social = *graph.Social,
          .Plugins = *graph.PluginStore,
          .Features = *graph.FeatureManager,
          .DataSources = *graph.DataSources,
          .HTTPClientProvider = *graph.HTTPClientProvider,
          .Metrics = *graph.Metrics,
          .Clock = *graph.Clock,
      }));
  collector->RegisterProviders({graph.AccessService, graph.Rendering->Previews});

  registry::BackgroundServiceRegistry background{{
      graph.Lifetime,
      graph.HTTPServer,
      graph.CleanUp,
      graph.MailQueue,
      graph.AuthTokenCleanup,
      graph.UpdateChecker,
      graph.PluginUpdateChecker,
      graph.InternalMetrics,
      graph.UsageReports,
      collector,
      graph.Tracer,
      graph.RemoteCache,
      graph.Provisioning->Polling,
      graph.SecretsService,
      graph.EntityEvents,
      graph.ServiceAccountMetrics,
      graph.AuthInfoMetrics,
      graph.SecretMigrations,
      graph.Live->Background,
      graph.LegacyAlerting->Engine,
      graph.Rendering->Background,
      graph.Storage->Service,
      graph.Rendering->Previews,
      graph.Search->Background,
  }};
  if (graph.Alerting->Service) {
    background.Services.push_back(graph.Alerting->Service);
  }
  graph.Server = graph.Keep(TRY(server::Server::New(options, {.Cfg = *graph.Cfg,
                                                              .Metrics = *graph.Metrics,
                                                              .Background = background,
                                                              .PluginProcesses = graph.PluginProcesses,
                                                              .Roles = graph.RoleRegistry,
                                                              .Provisioning = graph.Provisioning->Start})));
  if (graph.Alerting->MultiOrgAlertmanager) {
    // Provisioning files may just have changed whom alerts go to, and that has to hold before anybody asks for it.
    TRY(graph.Alerting->MultiOrgAlertmanager->LoadAndSyncAlertmanagersForOrgs({}));
  }
  return {};
}

}  // namespace lumeris::wiring
