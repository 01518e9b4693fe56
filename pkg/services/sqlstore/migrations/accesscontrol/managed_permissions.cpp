/*
 * Passes the permissions of each basic role's managed role on to the managed roles of the basic
 * roles above it, within the same organisation. It reads what is held in one query, computes the
 * differences in memory, then creates roles that do not exist and inserts the missing rows one at
 * a time.
 */
#include <map>
#include <set>

#include "brelko/session.h"
#include "pkg/models/roletype/roletype.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/migrations.h"

namespace lumeris::migrations::accesscontrol {
namespace {

struct ManagedPermission {
  std::string RoleName;
  int64_t RoleID = 0;
  int64_t OrgID = 0;
  std::string Action;
  std::string Scope;
};
// The orm names match the column aliases in the query below.
DESCRIBE(ManagedPermission, FIELD(RoleName), FIELD(RoleID, .orm = "role_id"), FIELD(OrgID, .orm = "org_id"),
         FIELD(Action), FIELD(Scope));

// The inner join leaves out roles without permissions, which have nothing to pass on.
constexpr std::string_view SelectPermissionsOfRoles =
    "SELECT r.name as role_name, r.id as role_id, r.org_id as org_id,p.action, p.scope\n"
    "\tFROM permission AS p\n"
    "\tINNER JOIN role AS r ON p.role_id = r.id\n"
    "\tWHERE r.name LIKE ?";

/// What each role lacks of the permissions of the roles below it.
std::map<RoleKey, std::set<Grant>> MissingGrants(const std::vector<ManagedPermission>& held) {
  std::map<RoleKey, std::set<Grant>> missing;
  for (const ManagedPermission& permission : held) {
    const roletype::RoleType basicRole(ParseRoleFromName(permission.RoleName));
    // If the parents of Viewer are Editor and Admin, a permission of the viewer role is noted for
    // both. The set absorbs it when Editor passes the same one on to Admin.
    for (const roletype::RoleType& higher : basicRole.Parents()) {
      const RoleKey key{permission.OrgID, lumeris::accesscontrol::ManagedBuiltInRoleName(higher.String())};
      missing[key].insert({permission.Action, permission.Scope});
    }
  }
  // Needs a pass of its own: the rows come in no fixed order, so a role's own permission could be
  // erased before a lower role adds it. The lookup may leave an empty set behind, for which Exec
  // inserts nothing.
  for (const ManagedPermission& permission : held) {
    missing[{permission.OrgID, permission.RoleName}].erase({permission.Action, permission.Scope});
  }
  return missing;
}

/// Inserts the row; a failure is also logged, under `message`.
template <class Row>
Result<> InsertOrLog(brelko::Session& session, Row& row, const log::Logger& logger, std::string_view message) {
  const Result<> inserted = session.Insert(row).Status();
  if (!inserted) {
    logger.Error(message, "error", inserted.Err());
  }
  return inserted;
}

// The role has to be inserted first, because the assignment refers to the id that the row carries
// afterwards.
Result<Role> CreateAndAssignRole(brelko::Session& session, const RoleKey& key, Time now, const log::Logger& logger) {
  const std::string uid = TRY(GenerateManagedRoleUID(key.OrgID, key.Name));
  Role role{.OrgID = key.OrgID, .UID = uid, .Name = key.Name, .Updated = now, .Created = now};
  TRY(InsertOrLog(session, role, logger, "Unable to create managed role"));

  lumeris::accesscontrol::BuiltinRole assignment{
      .RoleID = role.ID, .OrgID = key.OrgID, .Role = ParseRoleFromName(key.Name), .Updated = now, .Created = now};
  TRY(InsertOrLog(session, assignment, logger, "Unable to create managed role connection"));
  return role;
}

}  // namespace

Result<> ManagedPermissionMigrator::Exec(brelko::Session& session, migrator::Migrator& mg) {
  const log::Logger logger = log::New("managed permissions migrator");
  const auto held = session.SQL(SelectPermissionsOfRoles, "managed:builtins%").Find<ManagedPermission>();
  if (!held) {
    logger.Error("could not get the managed permissions", "error", held.Err());
    return held.Err();
  }

  const Time now = mg.Now();
  for (const auto& [key, grants] : MissingGrants(*held)) {
    // An error ends the migration, while an empty result just means that the role does not exist
    // yet.
    std::optional<Role> role = TRY(PermissionMigrator(session, mg).FindRole(key));
    if (!role) {
      role = TRY(CreateAndAssignRole(session, key, now, logger));
    }
    // Permissions with role ID 0 would belong to no role, so this key is skipped with a warning
    // and the others go on.
    if (role->ID == 0) {
      logger.Warn("Unable to create managed permission, got role ID 0", "orgID", key.OrgID, "managedRole", key.Name);
      continue;
    }
    for (const Grant& grant : grants) {
      Permission permission = grant.For(role->ID, now);
      TRY(InsertOrLog(session, permission, logger, "Unable to create managed permission"));
    }
  }
  return {};
}

}  // namespace lumeris::migrations::accesscontrol
