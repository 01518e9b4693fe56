#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/wiring/access.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/accesscontrol/ossaccesscontrol/permissions_services.h"
#include "pkg/services/apikey/apikeyimpl/apikey.h"
#include "pkg/services/serviceaccounts/database/store.h"
#include "pkg/services/serviceaccounts/manager/service.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

Result<> WireServiceAccounts(Graph& graph) {
  graph.APIKeys = graph.Keep(apikey::ProvideService(*graph.SQLStore, *graph.Cfg, *graph.Clock));
  graph.ServiceAccountStore =
      graph.Keep(serviceaccounts::database::ServiceAccountsStoreImpl({.Cfg = *graph.Cfg,
                                                                      .Clock = *graph.Clock,
                                                                      .SQLStore = *graph.SQLStore,
                                                                      .APIKeys = *graph.APIKeys,
                                                                      .KVStore = *graph.KVStore,
                                                                      .Orgs = *graph.Orgs}));
  graph.ServiceAccountPermissions = graph.Keep(TRY(ossaccesscontrol::ProvideServiceAccountPermissions(
      ResourcePermissionServices(graph), *graph.ServiceAccountStore)));

  auto* manager = graph.Keep(
      serviceaccounts::manager::ProvideServiceAccountsService({.Cfg = *graph.Cfg,
                                                               .Clock = *graph.Clock,
                                                               .Metrics = graph.Metrics->Registry(),
                                                               .AccessControl = *graph.AccessControl,
                                                               .AccessService = *graph.AccessService,
                                                               .RouteRegister = *graph.RouteRegister,
                                                               .UsageStats = *graph.UsageStats,
                                                               .Store = *graph.ServiceAccountStore,
                                                               .Permissions = *graph.ServiceAccountPermissions}));
  graph.ServiceAccounts = manager;
  graph.ServiceAccountMetrics = manager;
  return {};
}

}  // namespace lumeris::wiring
