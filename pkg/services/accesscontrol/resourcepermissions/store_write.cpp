#include <set>

#include "base/tasks/clock.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/accesscontrol/managed_roles.h"
#include "pkg/services/accesscontrol/resourcepermissions/rows.h"
#include "pkg/services/accesscontrol/resourcepermissions/store.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/user/model.h"
#include "pkg/util/shortid.h"

namespace lumeris::resourcepermissions {
namespace {

using accesscontrol::Permission;
using accesscontrol::ResourcePermission;
using accesscontrol::Role;

constexpr int UIDAttempts = 3;

/// Takes the quoted name of the table of users. A basic role has rows for each dashboard, so those of one scope are
/// looked for in the unique index alone, without the table.
constexpr std::string_view RowsWithHoldersSQL = R"sql(
  SELECT p.*, r.name AS role_name,
    ur.user_id AS user_id, u.login AS user_login, u.email AS user_email,
    tr.team_id AS team_id, t.name AS team, t.email AS team_email,
    br.role AS built_in_role
  FROM permission p
    INNER JOIN role r ON p.role_id = r.id
    LEFT JOIN team_role tr ON r.id = tr.role_id
    LEFT JOIN team t ON tr.team_id = t.id
    LEFT JOIN user_role ur ON r.id = ur.role_id
    LEFT JOIN %s u ON ur.user_id = u.id
    LEFT JOIN builtin_role br ON r.id = br.role_id
  WHERE p.id IN (SELECT id FROM permission WHERE role_id = ? AND scope = ?)
  ORDER BY p.id)sql";

/// The writes of one transaction in one organisation.
class Writer {
 public:
  Writer(db::DBSession& session, int64_t orgID, const Time& now) : session(session), orgID(orgID), now(now) {}

  Result<ResourcePermission> SetUser(accesscontrol::User user, const SetResourcePermissionCommand& command,
                                     const UserResourceHookFunc& hook) {
    const auto link = [&](int64_t roleID) {
      return Link(accesscontrol::UserRole{.OrgID = orgID, .RoleID = roleID, .UserID = user.ID, .Created = now},
                  "user_id", user.ID, "role is already added to this user");
    };
    return Set(TRY(ManagedRole(accesscontrol::ManagedUserRoleName(user.ID), link)), command, user, hook);
  }

  Result<ResourcePermission> SetTeam(int64_t teamID, const SetResourcePermissionCommand& command,
                                     const TeamResourceHookFunc& hook) {
    const auto link = [&](int64_t roleID) {
      return Link(accesscontrol::TeamRole{.OrgID = orgID, .RoleID = roleID, .TeamID = teamID, .Created = now},
                  "team_id", teamID, "role is already added to this team");
    };
    return Set(TRY(ManagedRole(accesscontrol::ManagedTeamRoleName(teamID), link)), command, teamID, hook);
  }

  Result<ResourcePermission> SetBuiltIn(std::string_view name, const SetResourcePermissionCommand& command,
                                        const BuiltinResourceHookFunc& hook) {
    const auto link = [&](int64_t roleID) {
      const accesscontrol::BuiltinRole row{
          .RoleID = roleID, .OrgID = orgID, .Role = std::string(name), .Updated = now, .Created = now};
      return Link(row, "role", name, "built-in role already has the role granted");
    };
    return Set(TRY(ManagedRole(accesscontrol::ManagedBuiltInRoleName(name), link)), command, name, hook);
  }

 private:
  template <class Holder>
  Result<ResourcePermission> Set(int64_t roleID, const SetResourcePermissionCommand& command, Holder holder,
                                 const ResourceHookFunc<Holder>& hook) {
    const std::string scope = accesscontrol::Scope({command.Resource, command.ResourceAttribute, command.ResourceID});
    TRY(ReplaceActions(roleID, scope, command.Actions));
    const std::string selection = text::Format(RowsWithHoldersSQL, session.GetDialect().Quote("user"));
    const auto rows = TRY(session.SQL(selection, roleID, scope).Find<FlatResourcePermission>());
    if (hook) {
      TRY(hook(session, orgID, holder, command.ResourceID, command.Permission));
    }
    return Fold(rows, command.Resource);
  }

  /// The rows of actions that stay are left alone.
  Result<> ReplaceActions(int64_t roleID, const std::string& scope, const std::vector<std::string>& actions) {
    // With no other columns, the unique index is all that it reads.
    const std::vector<Permission> stored =
        TRY(session.Cols("id", "action").Where("role_id = ? AND scope = ?", roleID, scope).Find<Permission>());
    std::set<std::string> missing(actions.begin(), actions.end());
    std::vector<int64_t> unwanted;
    for (const Permission& row : stored) {
      if (missing.erase(row.Action) == 0) {
        unwanted.push_back(row.ID);
      }
    }
    if (!unwanted.empty()) {
      TRY(session.In("id", unwanted).Delete(Permission{}));
    }

    std::vector<Permission> added;
    for (const std::string& action : actions) {
      if (missing.erase(action) > 0) {
        added.push_back({.RoleID = roleID, .Action = action, .Scope = scope, .Updated = now, .Created = now});
      }
    }
    return session.InsertMulti(added).Status();
  }

  /// The id of the role. One that has to be made is also given to its holder, by `link`.
  Result<int64_t> ManagedRole(const std::string& name, const std::function<Result<>(int64_t roleID)>& link) {
    if (const std::optional<Role> found = TRY(session.Get<Role>("org_id = ? AND name = ?", orgID, name))) {
      return found->ID;
    }
    std::string uid = TRY(FreeRoleUID());
    Role role{.OrgID = orgID, .UID = std::move(uid), .Name = name, .Updated = now, .Created = now};
    TRY(session.Insert(role));
    TRY(link(role.ID));
    return role.ID;
  }

  Result<std::string> FreeRoleUID() {
    for (int attempt = 0; attempt < UIDAttempts; ++attempt) {
      std::string uid = util::GenerateShortUID();
      if (!TRY(session.Where("org_id = ? AND uid = ?", orgID, uid).Exist(Role{}))) {
        return uid;
      }
    }
    return errors::New("failed to generate uid");
  }

  template <class Row>
  Result<> Link(Row row, const std::string& holderColumn, const sql::Value& holder, std::string_view ifLinked) {
    session.Where("org_id = ? AND role_id = ? AND " + holderColumn + " = ?", orgID, row.RoleID, holder);
    if (TRY(session.Exist(Row{}))) {
      return errors::New(std::string(ifLinked));
    }
    return session.Insert(row).Status();
  }

  db::DBSession& session;
  const int64_t orgID;
  const Time now;
};

/// Somebody else may make the same role at the same moment. The next attempt finds it.
template <class Work>
std::invoke_result_t<const Work&, db::DBSession&> Write(db::DB& db, const Context& ctx, const Work& work) {
  constexpr int MostAttempts = 5;
  for (int attempt = 1;; ++attempt) {
    auto written = db.FromTransaction(ctx, work);
    // The caller's own transaction can't go on after that.
    if (written.Ok() || attempt == MostAttempts || db::CarriedTransaction(ctx) != nullptr ||
        !db.GetDialect().IsUniqueConstraintViolation(written.Err())) {
      return written;
    }
  }
}

}  // namespace

Result<ResourcePermission> Store::SetUserResourcePermission(const Context& ctx, int64_t orgID, accesscontrol::User user,
                                                            const SetResourcePermissionCommand& command,
                                                            const UserResourceHookFunc& hook) const {
  if (user.ID == 0) {
    return user::ErrUserNotFound;
  }
  return Write(db, ctx, [&](db::DBSession& session) {
    return Writer(session, orgID, clock.Now()).SetUser(user, command, hook);
  });
}

Result<ResourcePermission> Store::SetTeamResourcePermission(const Context& ctx, int64_t orgID, int64_t teamID,
                                                            const SetResourcePermissionCommand& command,
                                                            const TeamResourceHookFunc& hook) const {
  if (teamID == 0) {
    return models::ErrTeamNotFound;
  }
  return Write(db, ctx, [&](db::DBSession& session) {
    return Writer(session, orgID, clock.Now()).SetTeam(teamID, command, hook);
  });
}

Result<ResourcePermission> Store::SetBuiltInResourcePermission(const Context& ctx, int64_t orgID,
                                                               std::string_view builtInRole,
                                                               const SetResourcePermissionCommand& command,
                                                               const BuiltinResourceHookFunc& hook) const {
  if (!roletype::RoleType(std::string(builtInRole)).IsValid()) {
    return errors::Format("invalid role: %s", builtInRole);
  }
  return Write(db, ctx, [&](db::DBSession& session) {
    return Writer(session, orgID, clock.Now()).SetBuiltIn(builtInRole, command, hook);
  });
}

Result<std::vector<ResourcePermission>> Store::SetResourcePermissions(
    const Context& ctx, int64_t orgID, const std::vector<SetResourcePermissionsCommand>& commands,
    const ResourceHooks& hooks) const {
  return Write(db, ctx, [&](db::DBSession& session) -> Result<std::vector<ResourcePermission>> {
    Writer writer(session, orgID, clock.Now());
    std::vector<ResourcePermission> written;
    for (const SetResourcePermissionsCommand& command : commands) {
      if (command.User.ID != 0) {
        written.push_back(TRY(writer.SetUser(command.User, command.Grant, hooks.User)));
      } else if (command.TeamID != 0) {
        written.push_back(TRY(writer.SetTeam(command.TeamID, command.Grant, hooks.Team)));
      } else if (accesscontrol::ValidateBuiltInRoles({command.BuiltinRole})) {
        written.push_back(TRY(writer.SetBuiltIn(command.BuiltinRole, command.Grant, hooks.BuiltInRole)));
      }
    }
    return written;
  });
}

}  // namespace lumeris::resourcepermissions
