#include "pkg/server/wiring/provisioning.h"

#include "pkg/api/admin/provisioning.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/server/wiring/search.h"
#include "pkg/services/provisioning/provisioningimpl/service.h"

namespace lumeris::wiring {

void WireProvisioning(Graph& graph) {
  auto* service = graph.Keep(std::make_unique<provisioning::ProvisioningServiceImpl>(
      provisioning::Dependencies{.Cfg = *graph.Cfg,
                                 .Clock = *graph.Clock,
                                 .SQLStore = *graph.SQLStore,
                                 .PluginStore = *graph.PluginStore,
                                 .DashboardProvisioning = *graph.DashboardProvisioning,
                                 .Dashboards = *graph.Dashboards,
                                 .DataSources = *graph.DataSources,
                                 .Correlations = *graph.Correlations,
                                 .PluginSettings = *graph.PluginSettings,
                                 .Search = graph.Search->Service}));
  graph.Provisioning = graph.Keep(std::make_unique<Provisioning>());
  graph.Provisioning->Start = service;
  graph.Provisioning->Polling = service;
  graph.Provisioning->DashboardReaders = service;
  Serve<api::AdminProvisioningAPI>(graph, {.AccessControl = *graph.AccessControl, .Provisioning = *service});
}

}  // namespace lumeris::wiring
