/*
 * Lists, adds and removes the dashboards that the signed-in user has starred. The route group
 * turns away anonymous callers first, and each handler then works with the user ID of the request,
 * so nobody can reach another user's stars. Adding and removing share `StarOfPath`, which reads
 * the dashboard from the path. The list is answered with UIDs, although stars are kept by numeric
 * ID.
 */
#include "pkg/api/stars/stars.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/star/star.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

/// The caller's star for the dashboard of the path.
response::OrAnswer<star::StarDashboardCommand> StarOfPath(const ReqContext& c) {
  const int64_t id = TRY(request::IDParam(c, ":id"));
  // Zero and negative numbers parse well but name no dashboard, so they are refused before the
  // star service is asked.
  if (id <= 0) {
    return response::Error(http::StatusBadRequest, "Missing dashboard id");
  }
  return star::StarDashboardCommand{.UserID = c.UserID, .DashboardID = id};
}

}  // namespace

void StarAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  const auto addRoutes = [&](routing::RouteRegister& own) {
    own.Get("/stars", routing::Wrap(this, &StarAPI::GetStars));
    own.Post("/stars/dashboard/:id", routing::Wrap(this, &StarAPI::StarDashboard));
    own.Delete("/stars/dashboard/:id", routing::Wrap(this, &StarAPI::UnstarDashboard));
  };
  routes.Group("/api/user", addRoutes, middleware::RequireSignedInNoAnonymous);
}

Response StarAPI::GetStars(ReqContext& c) const {
  const star::GetUserStarsResult stars =
      TRY_OR(services.Stars.GetByUser(c.Ctx(), {.UserID = c.UserID}), response::For(error, "Failed to get user stars"));
  std::vector<std::string> uids;
  for (const auto& [id, isStarred] : stars.UserStars) {
    // It may have been deleted, or lie in another organisation.
    auto found = services.Dashboards.GetDashboard(c.Ctx(), {.Id = id, .OrgId = c.OrgID, .WithoutData = true});
    // Only "not found" is passed over. Any other error ends the request, since a list cut short by
    // a failing database would look like missing stars.
    if (!found.Is(dashboards::ErrDashboardNotFound)) {
      uids.push_back(TRY_OR(std::move(found), response::For(error, "Failed to get dashboard")).Uid);
    }
  }
  return response::JSON(http::StatusOK, uids);
}

Response StarAPI::StarDashboard(ReqContext& c) const {
  // The inner `TRY` returns the answer of `StarOfPath` as it is, so a bad ID doesn't become
  // "Failed to star dashboard".
  TRY_OR(services.Stars.Add(c.Ctx(), TRY(StarOfPath(c))), response::For(error, "Failed to star dashboard"));
  return response::Success("Dashboard starred!");
}

Response StarAPI::UnstarDashboard(ReqContext& c) const {
  TRY_OR(services.Stars.Delete(c.Ctx(), TRY(StarOfPath(c))), response::For(error, "Failed to unstar dashboard"));
  return response::Success("Dashboard unstarred");
}

}  // namespace lumeris::api
