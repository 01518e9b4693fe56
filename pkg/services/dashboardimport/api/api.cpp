/*
 * Serves `POST /api/dashboards/import` for signed-in users who may create dashboards. A request is
 * parsed, checked for something to import and held against the dashboard quota before the import
 * service gets it. Failures of that service become HTTP answers in one function, and after a
 * success the user's cached permissions are dropped before the answer goes out.
 */
#include "pkg/services/dashboardimport/api/api.h"

#include "pkg/api/apierrors/apierrors.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/dashboardimport/dashboardimport.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/libraryelements/libraryelements.h"
#include "pkg/services/quota/quota.h"

namespace lumeris::dashboardimport::api {
namespace {

response::Response Refusal(const Context& ctx, const plugins::Store& plugins, const Error& error) {
  // What can be wrong with the library panels that a template brings along.
  for (const errors::Named* reason :
       {&libraryelements::ErrElementNameOrUIDTaken, &libraryelements::ErrElementNameTooLong,
        &libraryelements::ErrElementDescriptionTooLong}) {
    if (error.Is(*reason)) {
      return response::Error(http::StatusBadRequest, reason->Text, error);
    }
  }
  // The named reasons are matched first, because whatever is left goes to the general mapping of
  // dashboard errors below.
  if (error.Is(dashboards::ErrAccessDeniedToFolder)) {
    return response::Error(http::StatusForbidden, dashboards::ErrAccessDeniedToFolder.Text, error);
  }
  return apierrors::ToDashboardErrorResponse(ctx, plugins, error);
}

}  // namespace

void ImportDashboardAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireSignedIn;
  const accesscontrol::Middleware authorize(services.AccessControl);
  routes.Group(
      "/api/dashboards",
      [&](routing::RouteRegister& dashboards) {
        dashboards.Post("/import", authorize(RequireSignedIn, dashboards::ActionDashboardsCreate),
                        routing::Wrap(this, &ImportDashboardAPI::ImportDashboard));
      },
      RequireSignedIn);
}

response::Response ImportDashboardAPI::ImportDashboard(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<ImportDashboardRequest>(c));
  // A plugin id is enough, as the model then comes from the app's file. A JSON `null` counts as
  // unset and gives 422, while `[]` passes here and is refused later with 400 for its missing
  // title.
  if (command.PluginId.empty() && command.Dashboard.IsZero()) {
    return response::Error(http::StatusUnprocessableEntity, "Dashboard must be set");
  }
  // Asked before anything is saved. Failing to find out is an answer of its own, not a reached
  // quota.
  const bool isFull = TRY_OR(services.Quotas.QuotaReached(c, "dashboard"), response::For(error, "failed to get quota"));
  if (isFull) {
    return response::Error(http::StatusForbidden, "Quota reached");
  }
  ImportDashboardResponse imported =
      TRY_OR(services.Import.ImportDashboard(c.Ctx(), c.User(), command), Refusal(c.Ctx(), services.Plugins, error));
  // The next request must find what the importer may do with the dashboard.
  services.AccessService.ClearUserPermissionCache(c.User());
  return response::JSON(http::StatusOK, imported);
}

}  // namespace lumeris::dashboardimport::api
