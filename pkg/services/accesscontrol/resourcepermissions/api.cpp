/*
 * Serves the permissions on resources of one kind over HTTP. RegisterEndpoints puts the routes
 * under the name of the kind, each behind a check of the read or write action, and adds the routes
 * for single holders only where the options allow that kind of holder. The handlers take ids from
 * the path and levels from the body, pass them to the PermissionsService, and turn its result into
 * JSON or a message. They leave the validation of holders, resources and levels to the service.
 */
#include "pkg/services/accesscontrol/resourcepermissions/api.h"

#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/services/accesscontrol/middleware.h"

namespace lumeris::resourcepermissions {
namespace {

using models::ReqContext;
using response::Response;

struct Description {
  resourcepermissions::Assignments Assignments;
  std::vector<std::string> Permissions;
};
DESCRIBE(Description, FIELD(Assignments, .json = "assignments"), FIELD(Permissions, .json = "permissions"));

struct ResourcePermissionDTO {
  int64_t ID = 0;
  std::string RoleName;
  bool IsManaged = false;
  bool IsInherited = false;
  int64_t UserID = 0;
  std::string UserLogin;
  std::string UserAvatarUrl;
  std::string Team;
  int64_t TeamID = 0;
  std::string TeamAvatarUrl;
  std::string BuiltInRole;
  std::vector<std::string> Actions;
  std::string Permission;
};
// Holder fields with omitempty vanish from the JSON when they are zero or empty, so an entry for a
// team has no "userId" or "userLogin".
DESCRIBE(ResourcePermissionDTO, FIELD(ID, .json = "id"), FIELD(RoleName, .json = "roleName"),
         FIELD(IsManaged, .json = "isManaged"), FIELD(IsInherited, .json = "isInherited"),
         FIELD(UserID, .json = "userId,omitempty"), FIELD(UserLogin, .json = "userLogin,omitempty"),
         FIELD(UserAvatarUrl, .json = "userAvatarUrl,omitempty"), FIELD(Team, .json = "team,omitempty"),
         FIELD(TeamID, .json = "teamId,omitempty"), FIELD(TeamAvatarUrl, .json = "teamAvatarUrl,omitempty"),
         FIELD(BuiltInRole, .json = "builtInRole,omitempty"), FIELD(Actions, .json = "actions"),
         FIELD(Permission, .json = "permission"));

struct SetPermissionCommand {
  std::string Permission;
};
DESCRIBE(SetPermissionCommand, FIELD(Permission, .json = "permission"));

struct SetPermissionsCommand {
  std::vector<accesscontrol::SetResourcePermissionCommand> Permissions;
};
DESCRIBE(SetPermissionsCommand, FIELD(Permissions, .json = "permissions"));

// The level is passed in because an entry holds only actions, and the caller has already worked it
// out with MapActions.
ResourcePermissionDTO ToDTO(const setting::Cfg& cfg, const accesscontrol::ResourcePermission& entry,
                            std::string level) {
  // TeamId 0 means that the holder is a user or a basic role, and then the address of the team
  // picture stays empty.
  return {.ID = entry.ID,
          .RoleName = entry.RoleName,
          .IsManaged = entry.IsManaged,
          .IsInherited = entry.IsInherited,
          .UserID = entry.UserId,
          .UserLogin = entry.UserLogin,
          .UserAvatarUrl = dtos::GetGravatarUrl(cfg, entry.UserEmail),
          .Team = entry.Team,
          .TeamID = entry.TeamId,
          .TeamAvatarUrl = entry.TeamId != 0 ? dtos::GetGravatarUrlWithDefault(cfg, entry.TeamEmail, entry.Team) : "",
          .BuiltInRole = entry.BuiltInRole,
          .Actions = entry.Actions,
          .Permission = std::move(level)};
}

const std::string& ResourceID(const ReqContext& c) {
  return request::Param(c, ":resourceID");
}

// The empty level takes a grant away, so it gets "Permission removed", while a level such as
// "Edit" gets "Permission updated".
Response LevelWasSet(std::string_view level) {
  return response::Success(level.empty() ? "Permission removed" : "Permission updated");
}

// Handed to the middleware for the case that access control is disabled; the routes then answer as
// if they did not exist.
void Disabled(ReqContext& c) {
  c.Resp().WriteHeader(http::StatusNotFound);
}

}  // namespace

void API::RegisterEndpoints(routing::RouteRegister& routes, accesscontrol::AccessControl& accessControl) const {
  using routing::Wrap;
  const accesscontrol::Middleware authorize(accessControl);
  // For "dashboards" and "uid" this is "dashboards:uid:" and a placeholder for the id in the path.
  // The scope is built once, at registration, and so serves all resources of the kind.
  const std::string scope =
      accesscontrol::Scope({options.Resource, options.ResourceAttribute, accesscontrol::Parameter(":resourceID")});
  // The description is about no single resource, so the read action is asked for without a scope.
  const web::Handler mayReadAny = authorize(Disabled, accesscontrol::EvalPermission(options.ReadAction()));
  const web::Handler mayRead = authorize(Disabled, {options.ReadAction(), scope});
  const web::Handler mayWrite = authorize(Disabled, {options.WriteAction(), scope});

  routes.Group("/api/access-control/" + options.Resource, [&](routing::RouteRegister& kind) {
    kind.Get("/description", mayReadAny, Wrap(this, &API::GetDescription));
    kind.Get("/:resourceID", mayRead, Wrap(this, &API::GetPermissions));
    kind.Post("/:resourceID", mayWrite, Wrap(this, &API::SetPermissions));
    // Without its route, a kind of holder that is not allowed has no handler to reach. The service
    // checks the assignment as well, because the list taken by SetPermissions can name any kind of
    // holder.
    if (options.Assignments.Users) {
      kind.Post("/:resourceID/users/:userID", mayWrite, Wrap(this, &API::SetUserPermission));
    }
    if (options.Assignments.Teams) {
      kind.Post("/:resourceID/teams/:teamID", mayWrite, Wrap(this, &API::SetTeamPermission));
    }
    if (options.Assignments.BuiltInRoles) {
      kind.Post("/:resourceID/builtInRoles/:builtInRole", mayWrite, Wrap(this, &API::SetBuiltInRolePermission));
    }
  });
}

Response API::GetDescription(ReqContext& /*c*/) const {
  return response::JSON(200, Description{options.Assignments, options.Levels()});
}

Response API::GetPermissions(ReqContext& c) const {
  const auto entries = TRY_OR(service.GetPermissions(c.Ctx(), c.User(), ResourceID(c)),
                              response::Error(500, "failed to get permissions", error));
  std::vector<ResourcePermissionDTO> listed;
  for (const accesscontrol::ResourcePermission& entry : entries) {
    // An entry that covers no level in full has no name to show and is left out. If each level
    // needs at least two actions and the entry has one, MapActions returns "" and the client does
    // not see the entry.
    if (std::string level = service.MapActions(entry); !level.empty()) {
      listed.push_back(ToDTO(cfg, entry, std::move(level)));
    }
  }
  return response::JSON(200, listed);
}

Response API::SetPermissions(ReqContext& c) const {
  const auto command = TRY(request::Bound<SetPermissionsCommand>(c));
  // One bad command fails the whole list, so the client can send it again unchanged after
  // correcting that command.
  TRY_OR(service.SetPermissions(c.Ctx(), c.OrgID, ResourceID(c), command.Permissions),
         response::Error(400, "failed to set permissions", error));
  return response::Success("Permissions updated");
}

Response API::SetUserPermission(ReqContext& c) const {
  const int64_t userID = TRY(request::IDParam(c, ":userID"));
  const auto command = TRY(request::Bound<SetPermissionCommand>(c));
  // IsExternal stays false, which marks the grant as one that does not come from an external
  // source of identities.
  TRY_OR(service.SetUserPermission(c.Ctx(), c.OrgID, {.ID = userID}, ResourceID(c), command.Permission),
         response::Error(400, "failed to set user permission", error));
  return LevelWasSet(command.Permission);
}

Response API::SetTeamPermission(ReqContext& c) const {
  const int64_t teamID = TRY(request::IDParam(c, ":teamID"));
  const auto command = TRY(request::Bound<SetPermissionCommand>(c));
  TRY_OR(service.SetTeamPermission(c.Ctx(), c.OrgID, teamID, ResourceID(c), command.Permission),
         response::Error(400, "failed to set team permission", error));
  return LevelWasSet(command.Permission);
}

// The role is named in the path and not by an id, so there is no number to parse; the service
// validates the name.
Response API::SetBuiltInRolePermission(ReqContext& c) const {
  const std::string& role = request::Param(c, ":builtInRole");
  const auto command = TRY(request::Bound<SetPermissionCommand>(c));
  TRY_OR(service.SetBuiltInRolePermission(c.Ctx(), c.OrgID, role, ResourceID(c), command.Permission),
         response::Error(400, "failed to set role permission", error));
  return LevelWasSet(command.Permission);
}

}  // namespace lumeris::resourcepermissions
