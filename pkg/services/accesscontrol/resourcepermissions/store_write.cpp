/*
 * Replaces what managed roles grant on resources, for one holder or for many, within a
 * transaction. The setters for a single holder wrap their arguments into a list of one command, so
 * everything passes through SetResourcePermissions. Write opens the transaction and repeats it if
 * somebody else made the same role meanwhile. Writer cuts the list into steps of one resource and
 * different holders. A step calls the keeper, finds or makes the roles, replaces their actions,
 * reads the rows back and runs the hooks, and an error on the way ends the whole write.
 */
#include <algorithm>
#include <map>
#include <set>
#include <span>

#include "base/tasks/clock.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/accesscontrol/managed_roles.h"
#include "pkg/services/accesscontrol/resourcepermissions/rows.h"
#include "pkg/services/accesscontrol/resourcepermissions/store.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/user/model.h"
#include "pkg/util/shortid.h"

namespace lumeris::resourcepermissions {
namespace {

using accesscontrol::Permission;
using accesscontrol::ResourcePermission;
using accesscontrol::Role;

// Counts the rounds of drawing candidates for all the roles of a step, not the tries for each UID.
constexpr int UIDAttempts = 3;

/// Takes the quoted name of the table of users, and as many placeholders as there are roles. A basic role has rows for
/// each dashboard, so those of one scope are looked for in the index alone, without the table.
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
  WHERE p.id IN (SELECT id FROM permission WHERE scope = ? AND role_id IN (%s))
  ORDER BY p.id)sql";

using Commands = std::span<const SetResourcePermissionsCommand>;

// The name also serves as the key of a holder throughout Writer. The order of user, team and basic
// role must be the same in RunHook and LinkRoles, or a role would be linked to a different holder
// than the one it is named after.
std::string RoleNameOf(const SetResourcePermissionsCommand& command) {
  return command.User.ID != 0  ? accesscontrol::ManagedUserRoleName(command.User.ID)
         : command.TeamID != 0 ? accesscontrol::ManagedTeamRoleName(command.TeamID)
                               : accesscontrol::ManagedBuiltInRoleName(command.BuiltinRole);
}

// For example "books:uid:a".
std::string ScopeOf(const SetResourcePermissionsCommand& command) {
  const SetResourcePermissionCommand& grant = command.Grant;
  return accesscontrol::Scope({grant.Resource, grant.ResourceAttribute, grant.ResourceID});
}

/// The writes of one transaction in one organisation. However many holders there are, each step is one statement.
class Writer {
 public:
  Writer(db::DBSession& session, int64_t orgID, const Time& now, const ResourceKeeper& keep)
      : session(session), orgID(orgID), now(now), keep(keep) {}

  /// In their order, also where a holder comes twice.
  Result<std::vector<ResourcePermission>> SetAll(Commands commands, const ResourceHooks& hooks) {
    std::vector<ResourcePermission> written;
    while (!commands.empty()) {
      // At least 1, since the first command always matches itself, so the loop comes to an end.
      // Commands for A, B and again A on one resource make the steps A, B and then A.
      const size_t count = CountOfOneStep(commands);
      TRY(SetTogether(commands.first(count), hooks, written));
      commands = commands.subspan(count);
    }
    return written;
  }

 private:
  using RoleIDs = std::map<std::string, int64_t>;

  /// How many of the first commands are about one resource and different holders.
  static size_t CountOfOneStep(Commands commands) {
    // A holder who comes twice ends the step. His second command then finds the rows that the
    // first has stored, and the later level wins.
    std::set<std::string> holders;
    const size_t most = std::min(commands.size(), sqlstore::BatchSize);
    size_t count = 0;
    // The insertion stands last because it changes the set: it must happen only for a command that
    // otherwise belongs to the step.
    while (count < most && ScopeOf(commands[count]) == ScopeOf(commands[0]) &&
           holders.insert(RoleNameOf(commands[count])).second) {
      ++count;
    }
    return count;
  }

  Result<> SetTogether(Commands commands, const ResourceHooks& hooks, std::vector<ResourcePermission>& written) {
    // Called before anything of this step is written. The first command can speak for the others,
    // as they share one scope. The keeper may be absent.
    TRY(keep ? keep(session, orgID, commands[0].Grant.ResourceID) : Result<>());
    const RoleIDs roles = TRY(ManagedRoles(commands));
    std::vector<int64_t> ids;
    for (const auto& [name, id] : roles) {
      ids.push_back(id);
    }
    const std::string scope = ScopeOf(commands[0]);
    // Must come before the selection below, which reads the rows as they are after the change.
    TRY(ReplaceActions(commands, roles, ids, scope));

    // The scope fills the first placeholder and the role IDs the rest.
    const std::string selection =
        text::Format(RowsWithHoldersSQL, session.GetDialect().Quote("user"), brelko::builder::Placeholders(ids.size()));
    std::map<std::string, std::vector<FlatResourcePermission>> rows;
    for (FlatResourcePermission& row : TRY(session.SQL(selection, scope, ids).Find<FlatResourcePermission>())) {
      rows[row.RoleName].push_back(std::move(row));
    }
    for (const SetResourcePermissionsCommand& command : commands) {
      // The rows were read before the hooks run, so what a hook changes in the database doesn't
      // show in the result. An error here also undoes the holders before this one.
      TRY(RunHook(command, hooks));
      // A holder who has no action left has no rows. The map then gives an empty list, and there
      // is still one entry for each command.
      written.push_back(Fold(rows[RoleNameOf(command)], command.Grant.Resource));
    }
    return {};
  }

  Result<> RunHook(const SetResourcePermissionsCommand& command, const ResourceHooks& hooks) {
    // An absent hook counts as success.
    const auto run = [&](const auto& hook, const auto& holder) {
      return hook ? hook(session, orgID, holder, command.Grant.ResourceID, command.Grant.Permission) : Result<>();
    };
    return command.User.ID != 0  ? run(hooks.User, command.User)
           : command.TeamID != 0 ? run(hooks.Team, command.TeamID)
                                 : run(hooks.BuiltInRole, std::string_view(command.BuiltinRole));
  }

  /// The rows of actions that stay are left alone.
  Result<> ReplaceActions(Commands commands, const RoleIDs& roles, const std::vector<int64_t>& ids,
                          const std::string& scope) {
    // With no other columns, the index is all that it reads.
    const std::vector<Permission> stored =
        TRY(session.Cols("id", "role_id", "action").Where("scope = ?", scope).In("role_id", ids).Find<Permission>());
    // The wanted actions of each role, from which those already stored are struck out. A step
    // names each role once, so no assignment overwrites another.
    std::map<int64_t, std::set<std::string>> missing;
    for (const SetResourcePermissionsCommand& command : commands) {
      const std::vector<std::string>& actions = command.Grant.Actions;
      missing[roles.at(RoleNameOf(command))] = {actions.begin(), actions.end()};
    }
    std::vector<int64_t> unwanted;
    for (const Permission& row : stored) {
      // Erasing answers and notes at once. With "read", "write" and "burn" stored and only "read"
      // wanted, "read" is struck out and its row stays, while the other two find nothing to erase
      // and are deleted. A second row for the same action would be deleted as well.
      if (missing[row.RoleID].erase(row.Action) == 0) {
        unwanted.push_back(row.ID);
      }
    }
    TRY(sqlstore::Batch(unwanted, [&](const std::vector<int64_t>& batch) {
      return session.In("id", batch).Delete(Permission{}).Status();
    }));

    std::vector<Permission> added;
    for (const SetResourcePermissionsCommand& command : commands) {
      const int64_t roleID = roles.at(RoleNameOf(command));
      // Goes through the actions of the command and not through the set, so that the rows are
      // inserted in the order of the level.
      for (const std::string& action : command.Grant.Actions) {
        // True just once for each action, so one that is named twice still gets a single row.
        if (missing[roleID].erase(action) > 0) {
          added.push_back({.RoleID = roleID, .Action = action, .Scope = scope, .Updated = now, .Created = now});
        }
      }
    }
    return sqlstore::Batch(added, [&](std::vector<Permission>& batch) { return session.InsertMulti(batch).Status(); });
  }

  /// The roles of all holders by their names. Those that have to be made are also given to their holders.
  Result<RoleIDs> ManagedRoles(Commands commands) {
    std::vector<std::string> names;
    for (const SetResourcePermissionsCommand& command : commands) {
      names.push_back(RoleNameOf(command));
    }
    // Roles are looked for first, and only the names without one are left in the list. If none is
    // left, this query is the only one.
    RoleIDs found = TRY(FindRoles(names));
    std::erase_if(names, [&](const std::string& name) { return found.contains(name); });
    if (names.empty()) {
      return found;
    }

    std::vector<Role> made;
    std::vector<std::string> uids = TRY(FreeRoleUIDs(names.size()));
    for (size_t i = 0; i < names.size(); ++i) {
      made.push_back({.OrgID = orgID, .UID = std::move(uids[i]), .Name = names[i], .Updated = now, .Created = now});
    }
    // Fails on the unique constraint if another transaction has made one of these roles since they
    // were looked for. Write then starts over.
    TRY(session.InsertMulti(made));
    // Reads the new roles again by name to learn the IDs that the database gave them.
    RoleIDs fresh = TRY(FindRoles(names));
    // Gets the new roles alone, since the others were linked when they were made.
    TRY(LinkRoles(commands, fresh));
    // No name is in both maps, so all the new ones move over.
    found.merge(fresh);
    return found;
  }

  Result<RoleIDs> FindRoles(const std::vector<std::string>& names) {
    RoleIDs found;
    // The same name in another organisation is another role.
    for (const Role& role : TRY(session.Where("org_id = ?", orgID).In("name", names).Find<Role>())) {
      found.emplace(role.Name, role.ID);
    }
    return found;
  }

  Result<std::vector<std::string>> FreeRoleUIDs(size_t count) {
    std::vector<std::string> free;
    for (int attempt = 0; attempt < UIDAttempts; ++attempt) {
      std::vector<std::string> candidates;
      // Draws only as many as are still needed. If 5 are wanted and one of the first 5 is taken, 4
      // are kept and the next round draws 1.
      while (free.size() + candidates.size() < count) {
        candidates.push_back(util::GenerateShortUID());
      }
      std::set<std::string> taken;
      for (const Role& role : TRY(session.Where("org_id = ?", orgID).In("uid", candidates).Find<Role>())) {
        taken.insert(role.UID);
      }
      std::ranges::copy_if(candidates, std::back_inserter(free),
                           [&](const std::string& uid) { return !taken.contains(uid); });
      if (free.size() == count) {
        return free;
      }
    }
    // Reached when some UID is still lacking after the last round. The write then fails as a
    // whole.
    return errors::New("failed to generate uid");
  }

  Result<> LinkRoles(Commands commands, const RoleIDs& fresh) {
    std::vector<accesscontrol::UserRole> users;
    std::vector<accesscontrol::TeamRole> teams;
    std::vector<accesscontrol::BuiltinRole> builtIns;
    for (const SetResourcePermissionsCommand& command : commands) {
      const auto role = fresh.find(RoleNameOf(command));
      // This holder had his role already.
      if (role == fresh.end()) {
        continue;
      }
      if (command.User.ID != 0) {
        users.push_back({.OrgID = orgID, .RoleID = role->second, .UserID = command.User.ID, .Created = now});
      } else if (command.TeamID != 0) {
        teams.push_back({.OrgID = orgID, .RoleID = role->second, .TeamID = command.TeamID, .Created = now});
      } else {
        builtIns.push_back(
            {.RoleID = role->second, .OrgID = orgID, .Role = command.BuiltinRole, .Updated = now, .Created = now});
      }
    }
    // One statement for each table of links at most, as kinds of holders without a new role are
    // passed over.
    TRY(Link(std::move(users), &accesscontrol::UserRole::UserID, "role is already added to this user"));
    TRY(Link(std::move(teams), &accesscontrol::TeamRole::TeamID, "role is already added to this team"));
    return Link(std::move(builtIns), &accesscontrol::BuiltinRole::Role, "built-in role already has the role granted");
  }

  // The pointer to a member names the column of the holder, a number for users and teams and a
  // text for basic roles, so one template does for the three tables.
  template <class Row, class Holder>
  Result<> Link(std::vector<Row> rows, Holder Row::* holder, std::string_view ifLinked) {
    if (rows.empty()) {
      return {};
    }
    std::map<int64_t, Holder> holders;
    std::vector<int64_t> ids;
    for (const Row& row : rows) {
      holders.emplace(row.RoleID, row.*holder);
      ids.push_back(row.RoleID);
    }
    // The query is limited to the roles in `ids`, so `at` always finds the role. A link to some
    // other holder is no obstacle, only one to the same holder is.
    for (const Row& there : TRY(session.Where("org_id = ?", orgID).In("role_id", ids).template Find<Row>())) {
      if (holders.at(there.RoleID) == there.*holder) {
        return errors::New(std::string(ifLinked));
      }
    }
    return session.InsertMulti(rows).Status();
  }

  db::DBSession& session;
  const int64_t orgID;
  // One moment for all rows of the transaction, in `Created` and `Updated` alike.
  const Time now;
  const ResourceKeeper& keep;
};

/// Somebody else may make the same role at the same moment. The next attempt finds it.
template <class Work>
std::invoke_result_t<const Work&, db::DBSession&> Write(db::DB& db, const Context& ctx, const Work& work) {
  // Counts the first try as well. After the fifth, the violation goes to the caller as it is.
  constexpr int MaxAttempts = 5;
  for (int attempt = 1;; ++attempt) {
    // The work may run several times, so it must start afresh each time and keep nothing from a
    // failed run.
    auto written = db.FromTransaction(ctx, work);
    // The caller's own transaction can't go on after that.
    if (written.Ok() || attempt == MaxAttempts || db::CarriedTransaction(ctx) != nullptr ||
        !db.GetDialect().IsUniqueConstraintViolation(written.Err())) {
      return written;
    }
  }
}

}  // namespace

Result<ResourcePermission> Store::SetOne(const Context& ctx, int64_t orgID,
                                         const SetResourcePermissionsCommand& command,
                                         const ResourceHooks& hooks) const {
  // `front` needs one entry. The three callers have checked the holder, so the command isn't
  // dropped as one that names nobody.
  return std::move(TRY(SetResourcePermissions(ctx, orgID, {command}, hooks)).front());
}

Result<ResourcePermission> Store::SetUserResourcePermission(const Context& ctx, int64_t orgID, accesscontrol::User user,
                                                            const SetResourcePermissionCommand& command,
                                                            const UserResourceHookFunc& hook) const {
  // In a command, the ID 0 means that no user is set, so it is refused here before it could pass
  // for a command about another holder.
  return user.ID == 0 ? user::ErrUserNotFound : SetOne(ctx, orgID, {.User = user, .Grant = command}, {.User = hook});
}

Result<ResourcePermission> Store::SetTeamResourcePermission(const Context& ctx, int64_t orgID, int64_t teamID,
                                                            const SetResourcePermissionCommand& command,
                                                            const TeamResourceHookFunc& hook) const {
  // Refuses 0 for the same reason as with users.
  return teamID == 0 ? models::ErrTeamNotFound
                     : SetOne(ctx, orgID, {.TeamID = teamID, .Grant = command}, {.Team = hook});
}

Result<ResourcePermission> Store::SetBuiltInResourcePermission(const Context& ctx, int64_t orgID,
                                                               std::string_view builtInRole,
                                                               const SetResourcePermissionCommand& command,
                                                               const BuiltinResourceHookFunc& hook) const {
  std::string name(builtInRole);
  // Stricter than the setter for many, which also takes "Lumeris Admin".
  if (!roletype::RoleType(name).IsValid()) {
    return errors::Format("invalid role: %s", builtInRole);
  }
  return SetOne(ctx, orgID, {.BuiltinRole = std::move(name), .Grant = command}, {.BuiltInRole = hook});
}

Result<std::vector<ResourcePermission>> Store::SetResourcePermissions(
    const Context& ctx, int64_t orgID, std::vector<SetResourcePermissionsCommand> commands,
    const ResourceHooks& hooks) const {
  // The basic role is checked only where neither user nor team is set, since otherwise it isn't
  // used. After a drop the result is shorter than the list that was passed in, so the two can't be
  // matched by index.
  std::erase_if(commands, [](const SetResourcePermissionsCommand& command) {
    return command.User.ID == 0 && command.TeamID == 0 && !accesscontrol::ValidateBuiltInRoles({command.BuiltinRole});
  });
  // Each attempt makes a new Writer and reads the clock again, and goes through the full list.
  // Hooks that ran before the failure are called once more.
  return Write(db, ctx, [&](db::DBSession& session) {
    return Writer(session, orgID, clock.Now(), keeper).SetAll(commands, hooks);
  });
}

}  // namespace lumeris::resourcepermissions
