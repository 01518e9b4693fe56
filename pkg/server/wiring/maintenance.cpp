#include "pkg/server/wiring/alerting.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/cleanup/cleanup.h"
#include "pkg/services/dashboardsnapshots/service.h"
#include "pkg/services/dashver/service.h"
#include "pkg/services/queryhistory/service.h"
#include "pkg/services/shorturls/service.h"
#include "pkg/services/updatechecker/plugins.h"
#include "pkg/services/updatechecker/zephrin.h"

namespace lumeris::wiring {

void WireMaintenance(Graph& graph) {
  const Alerting& alerting = *graph.Alerting;
  graph.CleanUp =
      graph.Keep(cleanup::ProvideService({.Cfg = *graph.Cfg,
                                          .Clock = *graph.Clock,
                                          .Tracer = *graph.Tracer,
                                          .ServerLock = *graph.ServerLock,
                                          .LoginAttempts = *graph.LoginAttempts,
                                          .TempUsers = *graph.TempUsers,
                                          .Snapshots = graph.DashboardSnapshots,
                                          .DashboardVersions = graph.DashboardVersions,
                                          .AlertImages = alerting.ExpiredImages ? &*alerting.ExpiredImages : nullptr,
                                          .Annotations = graph.AnnotationCleaner,
                                          .ShortURLs = graph.ShortURLs,
                                          .QueryHistory = graph.QueryHistory}));
  // The definition comes from CMakeLists.txt.
  graph.UpdateChecker = graph.Keep(updatechecker::ProvideZephrinService(*graph.Cfg, *graph.Clock, UPDATE_DOCUMENT_URL));
  graph.PluginUpdateChecker = graph.Keep(updatechecker::ProvidePluginsService(*graph.Cfg, *graph.PluginStore));
}

}  // namespace lumeris::wiring
