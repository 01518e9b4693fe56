#include "pkg/api/admin/provisioning.h"

#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/provisioning/reloading.h"

namespace lumeris::api {
namespace {

using response::Response;

constexpr std::string_view ReloadFailed = "Internal Server Error";

}  // namespace

void AdminProvisioningAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  const accesscontrol::Middleware authorize(services.AccessControl);
  routes.Group("/api/admin/provisioning", [&](routing::RouteRegister& provisioning) {
    const auto reload = [&](std::string_view kind, auto handler) {
      provisioning.Post(text::Concat("/", kind, "/reload"),
                        authorize(middleware::RequireServerAdmin, {accesscontrol::ActionProvisioningReload,
                                                                   accesscontrol::Scope({"provisioners", kind})}),
                        routing::Wrap(this, handler));
    };
    reload("dashboards", &AdminProvisioningAPI::AdminProvisioningReloadDashboards);
    reload("plugins", &AdminProvisioningAPI::AdminProvisioningReloadPlugins);
    reload("datasources", &AdminProvisioningAPI::AdminProvisioningReloadDatasources);
    reload("alerting", &AdminProvisioningAPI::AdminProvisioningReloadAlerting);
    reload("notifications", &AdminProvisioningAPI::AdminProvisioningReloadNotifications);
  });
}

Response AdminProvisioningAPI::AdminProvisioningReloadDashboards(models::ReqContext& c) const {
  if (const Result<> reloaded = services.Provisioning.ProvisionDashboards(c.Ctx());
      !reloaded && !reloaded.Err().Is(ErrCanceled)) {
    return response::For(reloaded.Err(), ReloadFailed);
  }
  return response::Success("Dashboards config reloaded");
}

Response AdminProvisioningAPI::AdminProvisioningReloadDatasources(models::ReqContext& c) const {
  TRY_OR(services.Provisioning.ProvisionDatasources(c.Ctx()), response::For(error, ReloadFailed));
  return response::Success("Datasources config reloaded");
}

Response AdminProvisioningAPI::AdminProvisioningReloadPlugins(models::ReqContext& c) const {
  TRY_OR(services.Provisioning.ProvisionPlugins(c.Ctx()), response::For(error, "Failed to reload plugins config"));
  return response::Success("Plugins config reloaded");
}

Response AdminProvisioningAPI::AdminProvisioningReloadNotifications(models::ReqContext& c) const {
  TRY_OR(services.Provisioning.ProvisionNotifications(c.Ctx()), response::For(error, ReloadFailed));
  return response::Success("Notifications config reloaded");
}

Response AdminProvisioningAPI::AdminProvisioningReloadAlerting(models::ReqContext& c) const {
  TRY_OR(services.Provisioning.ProvisionAlerting(c.Ctx()), response::For(error, ReloadFailed));
  return response::Success("Alerting config reloaded");
}

}  // namespace lumeris::api
