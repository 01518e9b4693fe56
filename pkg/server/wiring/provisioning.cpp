#include "pkg/server/wiring/provisioning.h"

#include "pkg/api/admin/provisioning.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/legacy_alerting.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/server/wiring/search.h"
#include "pkg/services/provisioning/provisioningimpl/service.h"
#include "pkg/setting/cfg.h"

namespace lumeris::wiring {

void WireProvisioning(Graph& graph) {
  const Alerting& alerting = *graph.Alerting;
  auto* service = graph.Keep(std::make_unique<provisioning::ProvisioningServiceImpl>(
      provisioning::Dependencies{.Cfg = *graph.Cfg,
                                 .Clock = *graph.Clock,
                                 .SQLStore = *graph.SQLStore,
                                 .PluginStore = *graph.PluginStore,
                                 .DashboardProvisioning = *graph.DashboardProvisioning,
                                 .DataSources = *graph.DataSources,
                                 .Correlations = *graph.Correlations,
                                 .PluginSettings = *graph.PluginSettings,
                                 .Notifications = *graph.LegacyAlerting->Notifications,
                                 .Alerting = {.Store = *graph.SQLStore,
                                              .Dashboards = *graph.DashboardProvisioning,
                                              .Rules = *alerting.AlertRules,
                                              .ContactPoints = *alerting.ContactPoints,
                                              .Policies = *alerting.Policies,
                                              .MuteTimings = *alerting.MuteTimings,
                                              .Templates = *alerting.Templates,
                                              .NotificationServices = graph.Cfg->NotificationServices},
                                 .Search = graph.Search->Service}));
  graph.Provisioning = graph.Keep(std::make_unique<Provisioning>());
  graph.Provisioning->Start = service;
  graph.Provisioning->Polling = service;
  graph.Provisioning->DashboardReaders = service;
  Serve<api::AdminProvisioningAPI>(graph, {.AccessControl = *graph.AccessControl, .Provisioning = *service});
}

}  // namespace lumeris::wiring
