/*
 * Turns team memberships into permissions on the managed role of each member. Exec first collects
 * grants per organisation and role name, lowering memberships on the way, then finds or creates
 * the roles, and last rewrites the team permissions of each role. The collected map drives the
 * later steps, so a role without an entry in it is left alone. Running it again gives the same
 * permissions for the same data, because old team permissions are deleted before the new ones go
 * in.
 */
#include <map>
#include <utility>
#include <vector>

#include "pkg/models/org.h"
#include "pkg/models/permission.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/batch.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/migrations.h"

namespace lumeris::migrations::accesscontrol {
namespace {

using models::PermissionType;

constexpr errors::Named ErrTeamMembershipMigration{"Error migrating team memberships"};

Error ErrUnknownRole(std::string_view name) {
  return errors::Format("%w: Unable to find role in map: %s", Error(ErrTeamMembershipMigration), name);
}

struct TeamMember {
  int64_t OrgId = 0;
  int64_t TeamId = 0;
  int64_t UserId = 0;
  PermissionType Permission = PermissionType::None;
};
DESCRIBE(TeamMember, FIELD(OrgId), FIELD(TeamId), FIELD(UserId), FIELD(Permission));

/// Roles by organisation and user.
using OrgRoles = std::map<std::pair<int64_t, int64_t>, roletype::RoleType>;
using GrantListsByRole = std::map<RoleKey, std::vector<Grant>>;

// None is the level of a plain member, who may still read the team. A level other than None and
// Admin gives no actions.
std::vector<std::string> TeamActions(PermissionType level) {
  switch (level) {
    case PermissionType::None:
      return {"teams:read"};
    case PermissionType::Admin:
      return {"teams:delete", "teams:read", "teams:write", "teams.permissions:read", "teams.permissions:write"};
    default:
      return {};
  }
}

Result<OrgRoles> GetUserRoleByOrgMapping(brelko::Session& session) {
  const auto orgUsers = TRY(session.SQL("SELECT * FROM org_user").Find<models::OrgUser>());
  OrgRoles roles;
  for (const models::OrgUser& orgUser : orgUsers) {
    roles[{orgUser.OrgId, orgUser.UserId}] = orgUser.Role;
  }
  return roles;
}

// Viewers may not administer a team, editors may if the setting allows it, and other roles may. A
// member without a role in the organisation passes too, so that membership is not lowered.
bool MayAdministerTeam(const TeamMember& member, const OrgRoles& orgRoles, bool editorsCanAdmin) {
  const auto found = orgRoles.find({member.OrgId, member.UserId});
  if (found == orgRoles.end()) {
    return true;
  }
  return found->second == roletype::RoleEditor ? editorsCanAdmin : found->second != roletype::RoleViewer;
}

/// Lowers the memberships that are too high on the way.
Result<GrantListsByRole> GenerateAssociatedPermissions(brelko::Session& session, bool editorsCanAdmin) {
  const OrgRoles orgRoles = TRY(GetUserRoleByOrgMapping(session));
  auto members = TRY(session.Find<TeamMember>());
  GrantListsByRole grantsByRole;
  for (TeamMember& member : members) {
    if (member.Permission == PermissionType::Admin && !MayAdministerTeam(member, orgRoles, editorsCanAdmin)) {
      member.Permission = PermissionType::None;
      // The condition stays on the session and applies to the update that follows, so no other
      // query may come between. The struct has no id, hence the row is found by organisation, team
      // and user.
      session.Where("org_id=? and team_id=? and user_id=?", member.OrgId, member.TeamId, member.UserId);
      TRY(session.Cols("permission").Update(member));
    }
    const std::string scope = lumeris::accesscontrol::Scope({"teams", "id", std::to_string(member.TeamId)});
    // Taking the reference creates the entry even if the level gives no actions. Such a member
    // still gets a role, and outdated team permissions on it are cleared.
    std::vector<Grant>& grants =
        grantsByRole[{member.OrgId, lumeris::accesscontrol::ManagedUserRoleName(member.UserId)}];
    for (const std::string& action : TeamActions(member.Permission)) {
      grants.push_back({action, scope});
    }
  }
  return grantsByRole;
}

/// The ids of the roles; those that are missing are created and assigned.
Result<std::map<RoleKey, int64_t>> EnsureRoles(PermissionMigrator roles, const GrantListsByRole& grantsByRole) {
  std::map<RoleKey, int64_t> ids;
  std::vector<RoleKey> missing;
  for (const auto& [key, grants] : grantsByRole) {
    if (const std::optional<Role> role = TRY(roles.FindRole(key))) {
      ids[key] = role->ID;
    } else {
      missing.push_back(key);
    }
  }
  const std::vector<Role> created = TRY(roles.BulkCreateRoles(missing));
  for (const Role& role : created) {
    ids[{role.OrgID, role.Name}] = role.ID;
  }
  // Roles that were found keep whatever assignments they have; assigning them again could collide
  // with the unique index of user_role.
  TRY(roles.BulkAssignRoles(created));
  return ids;
}

Result<> SetRolePermissions(brelko::Session& session, int64_t roleID, const std::vector<Grant>& grants, Time now) {
  // Clearing first removes teams that the user has left and avoids collisions with the unique
  // index on role, action and scope. "teams:%" does not match "teams.permissions:read", so the
  // second pattern is needed. Other permissions, such as "folders:read", stay.
  TRY(session.Exec("DELETE FROM permission WHERE role_id = ? AND (action LIKE ? OR action LIKE ?)", roleID, "teams:%",
                   "teams.permissions:%"));
  std::vector<Permission> permissions;
  for (const Grant& grant : grants) {
    permissions.push_back(grant.For(roleID, now));
  }
  return InsertInBatches(session, permissions).Status();
}

}  // namespace

Result<> TeamPermissionMigrator::Exec(brelko::Session& session, migrator::Migrator& mg) {
  const GrantListsByRole grantsByRole = TRY(GenerateAssociatedPermissions(session, editorsCanAdmin));
  const auto roleIDs = TRY(EnsureRoles(PermissionMigrator(session, mg), grantsByRole));
  const Time now = mg.Now();
  for (const auto& [key, grants] : grantsByRole) {
    const auto role = roleIDs.find(key);
    // EnsureRoles should have given an id for each key; if one is absent, the migration stops with
    // an error instead of skipping that user's permissions.
    if (role == roleIDs.end()) {
      return ErrUnknownRole(key.Name);
    }
    TRY(SetRolePermissions(session, role->second, grants, now));
  }
  return {};
}

}  // namespace lumeris::migrations::accesscontrol
