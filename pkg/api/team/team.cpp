/*
 * Registers the routes under /api/teams and answers those for the teams themselves and their
 * preferences. A request passes the guards of its route first. Handlers that change a team or deal
 * with its preferences then call RequireTeamAdmin, while reading and searching pass UserIDFilter
 * to the team service, so that a team out of reach is simply not found. The organisation comes
 * from the request's context, never from the body. Creation is the one operation with several
 * steps, and can make the caller an administrator in the same transaction.
 */
#include "pkg/api/team/team.h"

#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/preference/model.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/team/team.h"
#include "pkg/services/teamguardian/team_guardian.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

// Stands before the id in a team's permission scope, as in "teams:id:7".
constexpr std::string_view TeamIDPrefix = "teams:id:";

struct CreateTeamAnswer {
  int64_t TeamId = 0;
  std::string Message;
};
DESCRIBE(CreateTeamAnswer, FIELD(TeamId, .json = "teamId"), FIELD(Message, .json = "message"));

}  // namespace

void TeamAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  // Applies when access control is disabled; it then lets Admins through, and Editors if
  // EditorsCanAdmin is set.
  const web::Handler canManage = middleware::AdminOrEditorAndFeatureEnabled(services.Cfg.EditorsCanAdmin);
  const auto may = [&](std::string_view action) { return authorize(canManage, {action, TeamByURLParamScope}); };

  // Both lambdas hold references to locals, so they may be called only while this method runs.
  const auto addRoutes = [&](routing::RouteRegister& teams) {
    teams.Post("/", authorize(canManage, ActionTeamsCreate), Wrap(this, &TeamAPI::CreateTeam));
    teams.Put("/:teamId", may(ActionTeamsWrite), Wrap(this, &TeamAPI::UpdateTeam));
    teams.Delete("/:teamId", may(ActionTeamsDelete), Wrap(this, &TeamAPI::DeleteTeamByID));
    teams.Get("/:teamId/members", may(ActionTeamsPermissionsRead), Wrap(this, &TeamAPI::GetTeamMembers));
    teams.Post("/:teamId/members", may(ActionTeamsPermissionsWrite), Wrap(this, &TeamAPI::AddTeamMember));
    teams.Put("/:teamId/members/:userId", may(ActionTeamsPermissionsWrite), Wrap(this, &TeamAPI::UpdateTeamMember));
    teams.Delete("/:teamId/members/:userId", may(ActionTeamsPermissionsWrite), Wrap(this, &TeamAPI::RemoveTeamMember));
    teams.Get("/:teamId/preferences", may(ActionTeamsRead), Wrap(this, &TeamAPI::GetTeamPreferences));
    teams.Put("/:teamId/preferences", may(ActionTeamsWrite), Wrap(this, &TeamAPI::UpdateTeamPreferences));
    // Without access control it is enough to be signed in here and for the search; UserIDFilter
    // then narrows what is found.
    teams.Get("/:teamId", authorize(middleware::RequireSignedIn, {ActionTeamsRead, TeamByURLParamScope}),
              Wrap(this, &TeamAPI::GetTeamByID));
    // The path "/search" also fits "/:teamId", so the router has to prefer the literal. Otherwise
    // a search would end as an invalid team id.
    teams.Get("/search", authorize(middleware::RequireSignedIn, ActionTeamsRead), Wrap(this, &TeamAPI::SearchTeams));
  };
  routes.Group("/api/teams", addRoutes, middleware::RequireSignedIn);
}

// With access control the guard of the route has already checked the action on this team, so
// nothing is left to do. Without it, any error from the guardian becomes a 403 with the given
// message.
response::OrAnswer<> TeamAPI::RequireTeamAdmin(const ReqContext& c, int64_t teamID, std::string_view message) const {
  if (services.AccessControl.IsDisabled()) {
    TRY_OR(services.TeamGuardian.CanAdmin(c.Ctx(), c.OrgID, teamID, c.User()),
           response::Error(http::StatusForbidden, message, error));
  }
  return {};
}

Response TeamAPI::CreateTeam(ReqContext& c) const {
  const auto command = TRY(request::Bound<models::CreateTeamCommand>(c));
  const bool withAccessControl = !services.AccessControl.IsDisabled();
  // Without access control only an Editor joins the new team; a team created by an Admin starts
  // without members.
  const bool isForCreator = withAccessControl || (c.OrgRole == roletype::RoleEditor && services.Cfg.EditorsCanAdmin);
  // The detached context lets the creation finish when the caller disconnects midway;
  // CreateOwnTeam detaches its own. A caller that is no real user, such as an API key, cannot
  // join, so its team is created without members.
  const models::Team team =
      TRY_OR(isForCreator && c.IsRealUser()
                 ? CreateOwnTeam(c, command)
                 : services.Teams.CreateTeam(c.Ctx().Detached(), command.Name, command.Email, c.OrgID),
             response::For(error, "Failed to create Team", {{models::ErrTeamNameTaken, 409, "Team name taken"}}));
  if (isForCreator && !c.IsRealUser()) {
    c.Logger.Warn("Could not add creator to team because is not a real user");
  }
  // The creator has just gained permissions on the new team. Remembered ones would not include
  // them, and the next request could be refused.
  if (withAccessControl) {
    services.AccessService.ClearUserPermissionCache(c.User());
  }
  return response::JSON(http::StatusOK, CreateTeamAnswer{.TeamId = team.Id, .Message = "Team created"});
}

// Creates the team and makes the caller its administrator in one transaction. If the second step
// fails, the team is created again by itself. `added` lives outside the lambda so that the code
// after it can tell which step failed.
Result<models::Team> TeamAPI::CreateOwnTeam(const ReqContext& c, const models::CreateTeamCommand& command) const {
  const Context ctx = c.Ctx().Detached();
  const auto create = [&](const Context& inside) {
    return services.Teams.CreateTeam(inside, command.Name, command.Email, c.OrgID);
  };
  // One transaction, or a team could be left without an administrator, and keep its name from others.
  Result<> added;
  Result<models::Team> created =
      services.SQLStore.FromSharedTransaction(ctx, [&](const Context& inside) -> Result<models::Team> {
        // Clears the error of an earlier run, should the transaction call this function more than
        // once.
        added = {};
        models::Team team = TRY(create(inside));
        added = SetTeamMemberPermission(inside, c.UserID, c.OrgID, team.Id, "Admin");
        // Returning the error undoes the team just created. If it stayed, the second attempt below
        // would find its name taken.
        TRY(added);
        return team;
      });
  // Also true when the creation itself failed, for then `added` was never set to an error. A taken
  // name is thus returned at once and not tried again.
  if (added.Ok()) {
    return created;
  }
  c.Logger.Error("Could not add creator to team", "error", added.Err());
  return create(ctx);
}

Response TeamAPI::UpdateTeam(ReqContext& c) const {
  auto command = TRY(request::Bound<models::UpdateTeamCommand>(c));
  // Both ids are set after binding, so values in the body have no effect: the tests send "id":99
  // and still change the team in the path.
  command.OrgId = c.OrgID;
  command.Id = TRY(request::IDParam(c, ":teamId"));
  TRY(RequireTeamAdmin(c, command.Id, "Not allowed to update team"));
  // A taken name is 400 here but 409 on creation, and the tests hold to both.
  TRY_OR(services.Teams.UpdateTeam(c.Ctx(), command),
         response::For(error, "Failed to update Team", {{models::ErrTeamNameTaken, 400, "Team name taken"}}));
  return response::Success("Team updated");
}

Response TeamAPI::DeleteTeamByID(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":teamId"));
  TRY(RequireTeamAdmin(c, id, "Not allowed to delete team"));
  TRY_OR(
      services.Teams.DeleteTeam(c.Ctx(), {.OrgId = c.OrgID, .Id = id}),
      response::For(error, "Failed to delete Team",
                    {{models::ErrTeamNotFound, 404, "Failed to delete Team. ID not found", response::Cause::Dropped}}));
  return response::Success("Team deleted");
}

// With access control no filter by membership is needed, since the team service also gets the
// signed-in user. Without it, an Editor with id 7 gives 7 and an Admin gives 0. A key without a
// user gives -1, because its own 0 would open all teams.
int64_t TeamAPI::UserIDFilter(const ReqContext& c) const {
  constexpr int64_t everybody = 0;
  constexpr int64_t nobody = -1;
  if (!services.AccessControl.IsDisabled() || c.OrgRole == roletype::RoleAdmin) {
    return everybody;
  }
  return c.UserID > 0 ? c.UserID : nobody;
}

Response TeamAPI::SearchTeams(ReqContext& c) const {
  const request::Page page = request::RequestedPage(c);
  const models::SearchTeamsQuery query{.Query = c.Query("query"),
                                       .Name = c.Query("name"),
                                       .Limit = page.Size,
                                       .Page = page.Number,
                                       .OrgId = c.OrgID,
                                       .UserIdFilter = UserIDFilter(c),
                                       .SignedInUser = &c.User(),
                                       .HiddenUsers = services.Cfg.HiddenUsers};
  models::SearchTeamQueryResult found =
      TRY_OR(services.Teams.SearchTeams(c.Ctx(), query), response::For(error, "Failed to search Teams"));
  // The ids are gathered first, so that one call looks up the permissions on all teams of the
  // page.
  std::set<std::string> ids;
  for (models::TeamDTO& team : found.Teams) {
    team.AvatarUrl = dtos::GetGravatarUrlWithDefault(services.Cfg, team.Email, team.Name);
    ids.insert(std::to_string(team.Id));
  }
  auto metadata = GetMultiAccessControlMetadata(services.AccessControl, c, c.OrgID, TeamIDPrefix, ids);
  for (models::TeamDTO& team : found.Teams) {
    // A team without an entry gets empty metadata from the indexing, which the answer shows as
    // null.
    team.AccessControl = std::move(metadata[std::to_string(team.Id)]);
  }
  // Echoes the values used and not those asked for: page=-3 comes back as page 1.
  found.Page = query.Page;
  found.PerPage = query.Limit;
  return response::JSON(http::StatusOK, found);
}

Response TeamAPI::GetTeamByID(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":teamId"));
  // The filter makes a team that the caller may not find look like one that does not exist, hence
  // 404 and not 403.
  models::TeamDTO team =
      TRY_OR(services.Teams.GetTeamById(c.Ctx(), {.OrgId = c.OrgID,
                                                  .Id = id,
                                                  .SignedInUser = &c.User(),
                                                  .HiddenUsers = services.Cfg.HiddenUsers,
                                                  .UserIdFilter = UserIDFilter(c)}),
             response::For(error, "Failed to get Team", {{models::ErrTeamNotFound, 404, "Team not found"}}));
  team.AccessControl = GetAccessControlMetadata(services.AccessControl, c, c.OrgID, TeamIDPrefix, std::to_string(id));
  team.AvatarUrl = dtos::GetGravatarUrlWithDefault(services.Cfg, team.Email, team.Name);
  return response::JSON(http::StatusOK, team);
}

Response TeamAPI::GetTeamPreferences(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":teamId"));
  TRY(RequireTeamAdmin(c, id, "Not allowed to view team preferences."));
  return preferences.GetPreferencesFor(c.Ctx(), {.OrgID = c.OrgID, .TeamID = id});
}

Response TeamAPI::UpdateTeamPreferences(ReqContext& c) const {
  auto command = TRY(request::Bound<preference::SavePreferenceCommand>(c));
  // Set after binding, as in UpdateTeam, so the body cannot choose another team or organisation.
  command.OrgID = c.OrgID;
  command.TeamID = TRY(request::IDParam(c, ":teamId"));
  TRY(RequireTeamAdmin(c, command.TeamID, "Not allowed to update team preferences."));
  return preferences.UpdatePreferencesFor(c.Ctx(), std::move(command));
}

}  // namespace lumeris::api
