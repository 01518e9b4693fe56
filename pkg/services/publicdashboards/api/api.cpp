/*
 * Answers HTTP requests for shared dashboards and their settings. RegisterRoutes binds a page and
 * two JSON routes that are reached with an access token, and two settings routes that pass access
 * control first. A handler reads the path and body, calls services.PublicDashboards and wraps the
 * result as JSON; a failure leaves it early through TRY, or through HandleError, which picks the
 * status. Between requests the handlers keep nothing of their own.
 */
#include "pkg/services/publicdashboards/api/api.h"

#include "base/text/numbers.h"
#include "pkg/api/dtos/dashboard.h"
#include "pkg/api/index/index_page.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/queries.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/publicdashboards/service.h"
#include "pkg/tsdb/allowance.h"
#include "pkg/util/shortid.h"

namespace lumeris::publicdashboards::api {

using models::ReqContext;

void Api::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  // Read once, at registration: while the toggle is off the settings routes are missing too, so
  // even an admin gets 404.
  if (!services.Features.IsEnabled(featuremgmt::FlagPublicDashboards)) {
    return;
  }
  // SetPublicDashboardFlag must run before Index, which builds the page from the context it
  // changes. The counter counts page views, even with an unknown token, but not the JSON requests.
  routes.Get("/public-dashboards/:accessToken", Wrap(this, &Api::SetPublicDashboardFlag),
             Wrap(this, &Api::CountRequest), Wrap(&services.IndexPage, &lumeris::api::IndexPage::Index));
  routes.Get("/api/public/dashboards/:accessToken", Wrap(this, &Api::GetPublicDashboard));
  routes.Post("/api/public/dashboards/:accessToken/panels/:panelId/query", Wrap(this, &Api::QueryPublicDashboard));

  const accesscontrol::Middleware authorize(services.AccessControl);
  const std::string scope = dashboards::DashboardScopes.GetResourceScopeUID(accesscontrol::Parameter(":uid"));
  routes.Get("/api/dashboards/uid/:uid/public-config",
             authorize(middleware::RequireSignedIn, {dashboards::ActionDashboardsRead, scope}),
             Wrap(this, &Api::GetPublicDashboardConfig));
  routes.Post("/api/dashboards/uid/:uid/public-config",
              authorize(middleware::RequireOrgAdmin, {dashboards::ActionDashboardsPublicWrite, scope}),
              Wrap(this, &Api::SavePublicDashboardConfig));
}

// An error that brings its own status and text overrides the arguments: an unknown token gives 404
// though the callers pass 500. The arguments serve the other errors, while the log line has the
// caller's message in both cases.
response::NormalResponse Api::HandleError(int status, std::string_view message, const Error& error) const {
  if (!error.Is(ErrCanceled)) {  // The answer logs it, unless the client has left.
    logger.Error(message, "error", error);
  }
  if (const auto* known = error.As<PublicDashboardErr>()) {
    return response::Error(known->StatusCode, known->Text(), error);
  }
  if (const auto* known = error.As<dashboards::DashboardErr>()) {
    return response::Error(known->StatusCode, known->Text(), error);
  }
  return response::Error(status, message, error);
}

void Api::SetPublicDashboardFlag(ReqContext& c) const {
  c.IsPublicDashboardView = true;
  const int64_t orgID = text::ParseInt(c.Query("orgId")).Or(0);
  // Text that is no number, such as "x", became 0 above and ends here like -1. A viewer already in
  // that organisation keeps his role.
  if (orgID <= 0 || orgID == c.OrgID) {
    return;
  }
  const auto shared = services.PublicDashboards.GetPublicDashboard(c.Ctx(), request::Param(c, ":accessToken"));
  // The named organisation counts only if the token's dashboard belongs to it: a token of
  // organisation 1 with orgId=2 changes nothing. A failed lookup is passed over, and the page is
  // still served.
  if (shared && shared->Configuration.OrgId == orgID) {
    c.OrgID = orgID;
    c.OrgRole = {};  // Whatever the viewer is elsewhere, here he is a guest.
  }
}

void Api::CountRequest(ReqContext&) const {
  services.Metrics.PublicDashboardRequestCount.Inc();
}

response::Response Api::GetPublicDashboard(ReqContext& c) const {
  auto [configuration, dashboard] =
      TRY_OR(services.PublicDashboards.GetPublicDashboard(c.Ctx(), request::Param(c, ":accessToken")),
             HandleError(http::StatusInternalServerError, "failed to get public dashboard", error));
  // Members of Meta not named here keep their defaults, which is why a viewer gets canSave as
  // false.
  return response::JSON(http::StatusOK,
                        dtos::DashboardFullWithMeta{.Meta = {.Type = "db",
                                                             .Slug = dashboard.Slug,
                                                             .Created = dashboard.Created,
                                                             .Updated = dashboard.Updated,
                                                             .Version = dashboard.Version,
                                                             .FolderId = dashboard.FolderId,
                                                             .PublicDashboardAccessToken = configuration.AccessToken,
                                                             .PublicDashboardUID = configuration.Uid},
                                                    .Dashboard = dashboard.Data});
}

response::Response Api::QueryPublicDashboard(ReqContext& c) const {
  const int64_t panelID = TRY(request::IDParam(c, ":panelId", "invalid panel ID"));
  const auto query = TRY(request::Bound<PublicDashboardQueryDTO>(c));
  // Must come before the call below, so that the context handed to the service carries the
  // allowance.
  c.Req().Context = tsdb::WithAllowance(c.Ctx());
  backend::QueryDataResponse answer =
      TRY_OR(services.PublicDashboards.GetQueryDataResponse(c.Ctx(), c.SkipCache, query, panelID,
                                                            request::Param(c, ":accessToken")),
             HandleError(http::StatusInternalServerError, "error running public dashboard panel queries", error));
  // The failure of a single query doesn't reach HandleError; it travels in the answer beside the
  // other results, as for panel 5 in the tests.
  return lumeris::api::QueryDataAnswer(services.Features, std::move(answer));
}

response::Response Api::GetPublicDashboardConfig(ReqContext& c) const {
  return response::JSON(
      http::StatusOK,
      TRY_OR(services.PublicDashboards.GetPublicDashboardConfig(c.Ctx(), c.OrgID, request::Param(c, ":uid")),
             HandleError(http::StatusInternalServerError, "failed to get public dashboard config", error)));
}

response::Response Api::SavePublicDashboardConfig(ReqContext& c) const {
  const std::string& uid = request::Param(c, ":uid");
  // The error has its own text, so "no dashboardUid" reaches only the log. A uid such as "a.b"
  // ends here, before the body is read.
  if (uid.empty() || !util::IsValidShortUID(uid)) {
    return HandleError(http::StatusBadRequest, "no dashboardUid", dashboards::ErrDashboardIdentifierMissing);
  }
  const auto wanted = TRY(request::Bound<PublicDashboard>(c));
  return response::JSON(
      http::StatusOK,
      TRY_OR(services.PublicDashboards.SavePublicDashboardConfig(c.Ctx(), c.User(), uid, wanted),
             HandleError(http::StatusInternalServerError, "failed to save public dashboard configuration", error)));
}

}  // namespace lumeris::publicdashboards::api
