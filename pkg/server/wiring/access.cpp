#include "pkg/server/wiring/blocks.h"
#include "pkg/services/accesscontrol/acimpl/accesscontrol.h"
#include "pkg/services/accesscontrol/acimpl/service.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

Result<> WireAccess(Graph& graph) {
  const accesscontrol::RoleService::Services services{.Cfg = *graph.Cfg,
                                                      .DB = *graph.SQLStore,
                                                      .Cache = *graph.LocalCache,
                                                      .Clock = *graph.Clock,
                                                      .Metrics = *graph.Metrics};
  accesscontrol::RoleService* roles = graph.Keep(TRY(accesscontrol::ProvideService(services, *graph.RouteRegister)));
  graph.AccessService = roles;
  graph.RoleRegistry = roles;
  graph.AccessControl = graph.Keep(accesscontrol::ProvideAccessControl(*graph.Cfg, *graph.Clock, *graph.Metrics));
  return {};
}

}  // namespace lumeris::wiring
