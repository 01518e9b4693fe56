/*
 * Checks and carries out the reading and setting of permissions for one kind of resource. New
 * declares the kind's fixed roles, builds the Service and registers its routes, whose handlers
 * call back into the same Service. A write turns the level into a list of actions, validates the
 * resource and the holder, and then goes to the store together with the kind's hooks. A read asks
 * the store about the actions of all levels, and MapActions turns an entry back into the name of a
 * level.
 */
#include "pkg/services/accesscontrol/resourcepermissions/service.h"

#include <set>

#include "pkg/models/user.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/accesscontrol/resourcepermissions/api.h"
#include "pkg/services/accesscontrol/resourcepermissions/store.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/model.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::resourcepermissions {
namespace {

using accesscontrol::ResourcePermission;

// The set drops what levels share: "View" with read, and "Edit" with read and write, give read and
// write once each.
std::vector<std::string> ActionsOfAllLevels(const Options& options) {
  std::set<std::string> all;
  for (const auto& [level, actions] : options.PermissionsToActions) {
    all.insert(actions.begin(), actions.end());
  }
  return {all.begin(), all.end()};
}

std::vector<accesscontrol::RoleRegistration> FixedRoles(const Options& options) {
  // With "dashboards" this is "dashboards:*", so both roles cover the whole kind. The writer role
  // includes the read action and so is enough by itself.
  const std::string all = accesscontrol::Scope({options.Resource, "*"});
  return {{.Role = {.Name = text::Format("fixed:%s.permissions:reader", options.Resource),
                    .DisplayName = options.ReaderRoleName,
                    .Group = options.RoleGroup,
                    .Permissions = accesscontrol::Allow({options.ReadAction()}, all)},
           .Grants = {"Admin"}},
          {.Role = {.Name = text::Format("fixed:%s.permissions:writer", options.Resource),
                    .DisplayName = options.WriterRoleName,
                    .Group = options.RoleGroup,
                    .Permissions = accesscontrol::Allow({options.ReadAction(), options.WriteAction()}, all)},
           .Grants = {"Admin"}}};
}

class Service final : public accesscontrol::PermissionsService {
 public:
  Service(Options kind, const Services& services) : options(std::move(kind)), services(services) {}

  void RegisterEndpoints() const { api.RegisterEndpoints(services.RouteRegister, services.AccessControl); }

  Result<std::vector<ResourcePermission>> GetPermissions(const Context& ctx, const user::SignedInUser& user,
                                                         std::string_view resourceID) override {
    // The query only points to `user`, so it must not be kept beyond this call.
    GetResourcePermissionsQuery query{.Actions = actions,
                                      .Resource = options.Resource,
                                      .ResourceID = std::string(resourceID),
                                      .ResourceAttribute = options.ResourceAttribute,
                                      .OnlyManaged = options.OnlyManaged,
                                      .User = &user,
                                      .HiddenUsers = services.Cfg.HiddenUsers};
    if (options.InheritedScopesSolver) {
      // Without a solver the query names no inherited scopes. If the solver fails, the read fails
      // too, rather than return a list that lacks the inherited part.
      query.InheritedScopes = TRY(options.InheritedScopesSolver(ctx, user.OrgID, resourceID));
    }
    return store.GetResourcePermissions(ctx, user.OrgID, query);
  }

  Result<ResourcePermission> SetUserPermission(const Context& ctx, int64_t orgID, accesscontrol::User user,
                                               std::string_view resourceID, std::string_view level) override {
    // An unknown level ends the call here, from the options alone, before anything is looked up.
    const SetResourcePermissionCommand grant = TRY(Grant(resourceID, level));
    TRY(ValidateResource(ctx, orgID, resourceID));
    // The level matters to this check, since a removal is allowed even for a user who is not in
    // the organisation.
    TRY(ValidateUser(ctx, orgID, user.ID, resourceID, level));
    return store.SetUserResourcePermission(ctx, orgID, user, grant, options.OnSetUser);
  }

  Result<ResourcePermission> SetTeamPermission(const Context& ctx, int64_t orgID, int64_t teamID,
                                               std::string_view resourceID, std::string_view level) override {
    const SetResourcePermissionCommand grant = TRY(Grant(resourceID, level));
    TRY(ValidateTeam(ctx, orgID, teamID));
    TRY(ValidateResource(ctx, orgID, resourceID));
    return store.SetTeamResourcePermission(ctx, orgID, teamID, grant, options.OnSetTeam);
  }

  Result<ResourcePermission> SetBuiltInRolePermission(const Context& ctx, int64_t orgID, std::string_view builtInRole,
                                                      std::string_view resourceID, std::string_view level) override {
    const SetResourcePermissionCommand grant = TRY(Grant(resourceID, level));
    TRY(ValidateBuiltInRole(builtInRole));
    TRY(ValidateResource(ctx, orgID, resourceID));
    return store.SetBuiltInResourcePermission(ctx, orgID, builtInRole, grant, options.OnSetBuiltInRole);
  }

  Result<std::vector<ResourcePermission>> SetPermissions(
      const Context& ctx, int64_t orgID, std::string_view resourceID,
      const std::vector<accesscontrol::SetResourcePermissionCommand>& commands) override {
    TRY(ValidateResource(ctx, orgID, resourceID));
    // Looks up users and teams in bulk, so that a long list does not need a separate query for
    // each member of the organisation.
    const Holders ofOrg = TRY(HoldersOfOrg(ctx, orgID, commands));
    std::vector<SetResourcePermissionsCommand> writes;
    for (const accesscontrol::SetResourcePermissionCommand& command : commands) {
      // Basic roles are never in the bulk result, so they go on to ValidateHolder. So do users
      // outside the organisation, who may still pass if they hold a permission on the resource
      // already or are being removed.
      if (!ofOrg.Has(command, options.Assignments)) {
        TRY(ValidateHolder(ctx, orgID, resourceID, command));
      }
      SetResourcePermissionCommand grant = TRY(Grant(resourceID, command.Permission));
      writes.push_back({.User = {.ID = command.UserID},
                        .TeamID = command.TeamID,
                        .BuiltinRole = command.BuiltinRole,
                        .Grant = std::move(grant)});
    }
    // Nothing is written until all commands have passed, so an error above leaves the permissions
    // as they were.
    return store.SetResourcePermissions(ctx, orgID, writes,
                                        {options.OnSetUser, options.OnSetTeam, options.OnSetBuiltInRole});
  }

  std::string MapActions(const ResourcePermission& permission) const override {
    // Goes from the most actions to the fewest, so the first match is the highest level. Suppose
    // "View" needs read, "Edit" read and write, and "Admin" a third action: an entry with read and
    // write fails "Admin" and returns "Edit", though "View" would match too.
    for (auto level = levels.rbegin(); level != levels.rend(); ++level) {
      if (permission.Contains(options.PermissionsToActions.at(*level))) {
        return *level;
      }
    }
    return "";
  }

 private:
  Result<SetResourcePermissionCommand> Grant(std::string_view resourceID, std::string_view level) const {
    SetResourcePermissionCommand grant{.Resource = options.Resource,
                                       .ResourceID = std::string(resourceID),
                                       .ResourceAttribute = options.ResourceAttribute,
                                       .Permission = std::string(level)};
    // The empty level passes without actions, so the grant that reaches the store has none, which
    // stands for removal. Other names must match a key exactly: where "Edit" is found, "edit"
    // fails.
    if (const auto found = options.PermissionsToActions.find(level); found != options.PermissionsToActions.end()) {
      grant.Actions = found->second;
    } else if (!level.empty()) {
      return ErrInvalidPermission;
    }
    return grant;
  }

  Result<> ValidateResource(const Context& ctx, int64_t orgID, std::string_view resourceID) const {
    // A kind without a validator accepts any id here.
    return options.ResourceValidator ? options.ResourceValidator(ctx, orgID, resourceID) : Result<>();
  }

  /// The users and teams of a list that belong to the organisation, looked up all at once.
  struct Holders {
    std::set<int64_t> Users;
    std::set<int64_t> Teams;

    bool Has(const accesscontrol::SetResourcePermissionCommand& command, const Assignments& allowed) const {
      // As in HoldersOfOrg, a user id comes first and a team id beside it is ignored. If the kind
      // does not allow the holder, the answer is false, and ValidateHolder then returns
      // ErrInvalidAssignment.
      return command.UserID != 0 ? allowed.Users && Users.contains(command.UserID)
                                 : allowed.Teams && Teams.contains(command.TeamID);
    }
  };

  Result<Holders> HoldersOfOrg(const Context& ctx, int64_t orgID,
                               const std::vector<accesscontrol::SetResourcePermissionCommand>& commands) const {
    std::vector<int64_t> users;
    std::vector<int64_t> teams;
    for (const accesscontrol::SetResourcePermissionCommand& command : commands) {
      if (command.UserID != 0) {
        users.push_back(command.UserID);
      } else if (command.TeamID != 0) {
        teams.push_back(command.TeamID);
      }
    }
    const auto find = [&](const std::vector<int64_t>& ids, std::string_view table, std::string_view column,
                          std::set<int64_t>& found) {
      // Databases limit the parameters of one statement, so the ids go in batches that all add to
      // the same set.
      return sqlstore::Batch(ids, [&](const std::vector<int64_t>& batch) -> Result<> {
        const std::vector<int64_t> there = TRY(services.SQLStore.FromSession(ctx, [&](db::DBSession& session) {
          // The condition on org_id makes the lookup a check: an id that belongs only to another
          // organisation is not found and stays out of the set.
          return session.Table(table).Cols(column).Where("org_id = ?", orgID).In(column, batch).Find<int64_t>();
        }));
        found.insert(there.begin(), there.end());
        return {};
      });
    };
    Holders holders;
    TRY(find(users, "org_user", "user_id", holders.Users));
    TRY(find(teams, "team", "id", holders.Teams));
    return holders;
  }

  Result<> ValidateHolder(const Context& ctx, int64_t orgID, std::string_view resourceID,
                          const accesscontrol::SetResourcePermissionCommand& command) const {
    if (command.UserID != 0) {
      return ValidateUser(ctx, orgID, command.UserID, resourceID, command.Permission);
    }
    // With neither id set, the command is taken to name a basic role, so an empty command is
    // judged by its empty role name.
    return command.TeamID != 0 ? ValidateTeam(ctx, orgID, command.TeamID) : ValidateBuiltInRole(command.BuiltinRole);
  }

  /// A list shows the logins and addresses of those on it, so only members of the organisation get onto one. Who is on
  /// it already may stay, and anybody may be taken off.
  Result<> ValidateUser(const Context& ctx, int64_t orgID, int64_t userID, std::string_view resourceID,
                        std::string_view level) const {
    if (!options.Assignments.Users) {
      return ErrInvalidAssignment;
    }
    const user::SignedInUser user = TRY(services.SQLStore.GetSignedInUser(ctx, {.UserId = userID, .OrgId = orgID}));
    const std::string scope = accesscontrol::Scope({options.Resource, options.ResourceAttribute, resourceID});
    // The store is asked last, and only about a user who is no member and is to get a level. For
    // organisation 1, a user whose lookup gives organisation 2 passes only if he has a permission
    // on this scope already.
    if (level.empty() || user.OrgID == orgID || TRY(store.HasUserPermission(ctx, orgID, userID, scope))) {
      return {};
    }
    return user::ErrUserNotFound;
  }

  Result<> ValidateTeam(const Context& ctx, int64_t orgID, int64_t teamID) const {
    if (!options.Assignments.Teams) {
      return ErrInvalidAssignment;
    }
    // Only success or the error is passed on; the team itself is dropped.
    return services.Teams.GetTeamById(ctx, {.OrgId = orgID, .Id = teamID}).Status();
  }

  Result<> ValidateBuiltInRole(std::string_view name) const {
    if (!options.Assignments.BuiltInRoles) {
      return ErrInvalidAssignment;
    }
    return accesscontrol::ValidateBuiltInRoles({std::string(name)});
  }

  // Members are initialised in the order of declaration, and those below are built from `options`
  // and `services`, so these two must stay first.
  const Options options;
  const Services services;
  const std::vector<std::string> levels = options.Levels();
  const std::vector<std::string> actions = ActionsOfAllLevels(options);
  const Store store{services.SQLStore, services.Clock, options.ResourceKeeper};
  // Refers to `options` and to this object, so a Service must stay where it was built.
  const API api{services.Cfg, options, *this};
};

}  // namespace

Result<std::unique_ptr<accesscontrol::PermissionsService>> New(Options options, const Services& services) {
  // Has to come before the next line, which moves the options away. If it fails, there is neither
  // a service nor a route.
  TRY(services.AccessService.DeclareFixedRoles(FixedRoles(options)));
  auto service = std::make_unique<Service>(std::move(options), services);
  // The routes lead into the service, so the caller has to keep it for as long as they are served.
  service->RegisterEndpoints();
  return service;
}

}  // namespace lumeris::resourcepermissions
