/*
 * Answers a signed-in user's GET request for their own permissions: the guard lets the request in,
 * the handler loads the permission set and returns it as a JSON map.
 */
#include "pkg/services/accesscontrol/api/api.h"

#include "pkg/api/response/response.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/accesscontrol/metadata.h"

namespace lumeris::accesscontrol::api {
namespace {

response::Response GetUserActions(Service& service, const models::ReqContext& c) {
  const Options options{.ReloadCache = c.QueryBool("reloadcache")};
  // A failed load ends the handler here with a 500, so no partial map is sent.
  const user::PermissionSet permissions =
      TRY_OR(service.GetUserPermissions(c.Ctx(), c.User(), options), response::Error(500, "", error));
  return response::JSON(200, BuildPermissionsMap(permissions));
}

}  // namespace

void RegisterRoutes(routing::RouteRegister& routes, Service& service) {
  // The handler keeps a reference, so the service must outlive the routes.
  routes.Get("/api/access-control/user/permissions", middleware::RequireSignedIn,
             [&service](models::ReqContext& c) { return GetUserActions(service, c); });
}

}  // namespace lumeris::accesscontrol::api
