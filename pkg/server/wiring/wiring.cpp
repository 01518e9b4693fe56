#include "pkg/server/wiring/wiring.h"

#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/legacy_alerting.h"
#include "pkg/services/plugindashboards/service/dashboard_updater.h"
#include "pkg/setting/cfg.h"

namespace lumeris::wiring {

Result<std::unique_ptr<Graph>> Initialize(setting::Cfg cfg, Environment environment) {
  auto graph = std::make_unique<Graph>();
  graph->Clock = &environment.Clock;
  graph->Metrics = &environment.Metrics;
  graph->Cfg = graph->Keep(std::move(cfg));

  TRY(WireFoundation(*graph));
  if (environment.BeforePlugins) {
    TRY(environment.BeforePlugins());
  }
  TRY(WirePlugins(*graph, environment.Starting));
  WireInfrastructure(*graph);
  TRY(WireSecrets(*graph));
  TRY(WireRendering(*graph));
  TRY(WireAccess(*graph));
  WireDataSources(*graph);
  WireSignInRecords(*graph);
  WireAccounts(*graph);
  WireDashboardStore(*graph);
  TRY(WireResourcePermissions(*graph));
  WireAlertExtraction(*graph);
  WireDashboards(*graph);
  WireUsers(*graph);
  TRY(WireStorage(*graph));
  WireLiveHub(*graph);
  WireAnnotations(*graph);
  TRY(WireServiceAccounts(*graph));
  TRY(WireSignIn(*graph));
  WireQueries(*graph);
  TRY(WireLive(*graph));
  TRY(WireNotifications(*graph));
  TRY(WireAlerting(*graph));
  WireLegacyAlerting(*graph);
  WireMaintenance(*graph);
  WireNavigation(*graph);
  WireSearch(*graph);
  WirePreviews(*graph);
  WireProvisioning(*graph);
  WireRoutes(*graph);
  WireHTTPServer(*graph, std::move(environment.Listener));
  TRY(WireServer(*graph, environment.Options));
  graph->PluginDashboardUpdater->UpdateAppDashboards(environment.Starting);
  return graph;
}

}  // namespace lumeris::wiring
