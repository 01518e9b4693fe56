/*
 * Creates managed roles in bulk and links them to their holders, using the role name as the source
 * for both the uid and the assignment. BulkCreateRoles picks the way to insert by database and
 * returns roles with ids; BulkAssignRoles needs those ids and sorts the roles by the kind in their
 * names. The parsing helpers also serve the other migrations here.
 */
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"

#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/batch.h"

namespace lumeris::migrations::accesscontrol {
namespace {

using lumeris::accesscontrol::BuiltinRole;
using lumeris::accesscontrol::TeamRole;
using lumeris::accesscontrol::UserRole;

/// The middle of a name of the form "managed:<kind>:<who>:permissions".
struct Holder {
  // Both views point into the role name that was parsed, which must outlive the holder.
  std::string_view kind;
  std::string_view who;
};

// Checks the number of parts, not the words at either end. "managed:teams:12:permissions" gives
// the kind "teams" and the holder "12".
Result<Holder> HolderOf(std::string_view roleName) {
  const std::vector<std::string_view> parts = text::SplitViews(roleName, ":");
  if (parts.size() != 4) {
    return errors::Format("unexpected role name: %s", roleName);
  }
  return Holder{parts[1], parts[2]};
}

// "(?)" repeated 3 times with "," gives "(?),(?),(?)".
std::string Repeated(std::string piece, size_t count, std::string_view separator) {
  return text::Join(std::vector<std::string>(count, std::move(piece)), separator);
}

}  // namespace

Permission Grant::For(int64_t roleID, Time now) const {
  return {.RoleID = roleID, .Action = Action, .Scope = Scope, .Updated = now, .Created = now};
}

// The same organisation and name give the same uid, which lets CreateRolesMySQL find its rows
// again. A name that does not have four parts is an error.
Result<std::string> GenerateManagedRoleUID(int64_t orgID, std::string_view name) {
  const Holder holder = TRY(HolderOf(name));
  return text::Format("managed_%d_%s_%s", orgID, holder.kind, holder.who);
}

// A name without the prefix or suffix is not rejected, just capitalised: "editor" gives "Editor".
// The empty case is handled apart because substr(1) throws on an empty view.
std::string ParseRoleFromName(std::string_view name) {
  const std::string_view role = text::TrimSuffix(text::TrimPrefix(name, "managed:builtins:"), ":permissions");
  return role.empty() ? "" : text::AsciiUpper(role.substr(0, 1)) + text::AsciiLower(role.substr(1));
}

// An absent role is an empty optional, not an error, so callers can create it.
Result<std::optional<Role>> PermissionMigrator::FindRole(const RoleKey& key) {
  return session.Get<Role>("org_id = ? AND name = ?", key.OrgID, key.Name);
}

// Batches keep the statements within bounds. An error in any batch is returned without the roles
// created before it.
Result<std::vector<Role>> PermissionMigrator::BulkCreateRoles(const std::vector<RoleKey>& keys) {
  const bool isMySQL = mg.GetDialect().DriverName() == migrator::MySQL;
  std::vector<Role> created;
  TRY(Batch(keys, [&](const std::vector<RoleKey>& batch) -> Result<> {
    const std::vector<Role> roles = TRY(isMySQL ? CreateRolesMySQL(batch) : CreateRoles(batch));
    created.insert(created.end(), roles.begin(), roles.end());
    return {};
  }));
  return created;
}

Result<std::vector<Role>> PermissionMigrator::CreateRoles(const std::vector<RoleKey>& keys) {
  const Time now = mg.Now();
  sql::Values args;
  for (const RoleKey& key : keys) {
    const std::string uid = TRY(GenerateManagedRoleUID(key.OrgID, key.Name));
    args.insert(args.end(), {key.OrgID, uid, key.Name, now, now});
  }
  // Each key needs five arguments, in the order of the columns without the version, which is fixed
  // at 1. Two keys make two groups and ten arguments.
  const std::string statement = text::Format(
      "INSERT INTO role (org_id, uid, name, version, created, updated) VALUES %s RETURNING id, org_id, name",
      Repeated("(?, ?, ?, 1, ?, ?)", keys.size(), ","));
  return TRY_OR(session.SQL(statement, args).Find<Role>(), errors::Format("failed to create roles: %w", error));
}

// MySQL cannot answer an insert with the new rows, so they are read back by their uids.
Result<std::vector<Role>> PermissionMigrator::CreateRolesMySQL(const std::vector<RoleKey>& keys) {
  const Time now = mg.Now();
  std::vector<Role> roles;
  sql::Values args;
  for (const RoleKey& key : keys) {
    const std::string uid = TRY(GenerateManagedRoleUID(key.OrgID, key.Name));
    roles.push_back({.OrgID = key.OrgID, .UID = uid, .Name = key.Name, .Updated = now, .Created = now});
    // One pair for each key, to match the two placeholders of each group in the query below.
    args.insert(args.end(), {key.OrgID, uid});
  }
  TRY(session.InsertMulti(roles));
  // For two keys the condition is "(org_id = ? AND uid = ?) OR (org_id = ? AND uid = ?)".
  return session.Where(Repeated("(org_id = ? AND uid = ?)", keys.size(), " OR "), args).Find<Role>();
}

// The names are all parsed before the first insert, so a malformed name or a user or team id that
// is not a number fails without writing an assignment. A role of another kind is passed over.
Result<> PermissionMigrator::BulkAssignRoles(const std::vector<Role>& roles) {
  const Time now = mg.Now();
  std::vector<UserRole> toUsers;
  std::vector<TeamRole> toTeams;
  std::vector<BuiltinRole> toBasicRoles;
  for (const Role& role : roles) {
    const Holder holder = TRY(HolderOf(role.Name));
    if (holder.kind == "users") {
      const int64_t userID = TRY(text::ParseInt(holder.who));
      toUsers.push_back({.OrgID = role.OrgID, .RoleID = role.ID, .UserID = userID, .Created = now});
    } else if (holder.kind == "teams") {
      const int64_t teamID = TRY(text::ParseInt(holder.who));
      toTeams.push_back({.OrgID = role.OrgID, .RoleID = role.ID, .TeamID = teamID, .Created = now});
    } else if (holder.kind == "builtins") {
      // The basic role is stored capitalised, as "Editor", whereas the holder in the name is
      // "editor".
      toBasicRoles.push_back({.RoleID = role.ID,
                              .OrgID = role.OrgID,
                              .Role = ParseRoleFromName(role.Name),
                              .Updated = now,
                              .Created = now});
    }
  }
  // Lists may be empty, for instance when the new roles all belong to teams.
  TRY_OR(InsertInBatches(session, toUsers), errors::Format("failed to create user role assignments: %w", error));
  TRY_OR(InsertInBatches(session, toTeams), errors::Format("failed to create team role assignments: %w", error));
  TRY_OR(InsertInBatches(session, toBasicRoles),
         errors::Format("failed to create builtin role assignments: %w", error));
  return {};
}

}  // namespace lumeris::migrations::accesscontrol
