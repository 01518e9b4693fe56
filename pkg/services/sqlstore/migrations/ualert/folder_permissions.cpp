/*
 * Reads who may use a dashboard and writes the same rights, or the default ones, to a folder. The
 * rights live either in managed roles or in access list entries; New decides once which of them
 * counts, and the public methods branch on that. With roles, the levels on dashboards are loaded
 * by one query at first need and kept, while Grant turns levels back into single actions on the
 * folder. With access lists, GetACL collects the entries that apply and SetACL stores them without
 * repeats.
 */
#include "pkg/services/sqlstore/migrations/ualert/folder_permissions.h"

#include <algorithm>
#include <set>
#include <tuple>

#include "brelko/session.h"
#include "pkg/services/accesscontrol/managed_roles.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/batch.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/level_actions.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ualert {
namespace {

using accesscontrol::ManagedBuiltInRoleName;
using accesscontrol::Scope;
using models::DashboardACL;
using models::PermissionType;

// One row of the join in ReadLevels: a role may do one action on one scope. A level is put
// together from several such rows.
struct ManagedGrant {
  int64_t OrgID = 0;
  std::string Name;  ///< Of the role.
  std::string Action;
  std::string Scope;
};
DESCRIBE(ManagedGrant, FIELD(OrgID, .orm = "org_id"), FIELD(Name), FIELD(Action), FIELD(Scope));

/// The action that tells a level on a dashboard from the lower ones.
PermissionType LevelOf(std::string_view action) {
  // Actions that don't mark a level give None and so don't change the maximum that ReadLevels
  // forms. A role with both dashboards:read and dashboards:write ends at Edit.
  if (action == "dashboards.permissions:write") {
    return PermissionType::Admin;
  }
  if (action == "dashboards:write") {
    return PermissionType::Edit;
  }
  return action == "dashboards:read" ? PermissionType::View : PermissionType::None;
}

/// Of several entries for a user or a team, the strongest alone; others once.
Result<std::vector<DashboardACL>> WithoutRepeats(const std::vector<DashboardACL>& entries) {
  // Keyed by user and team. Entries for roles all fall on the key (0, 0), so their maximum says
  // nothing and isn't used below.
  std::map<std::pair<int64_t, int64_t>, PermissionType> strongest;
  for (const DashboardACL& entry : entries) {
    PermissionType& level = strongest[{entry.UserID, entry.TeamID}];
    level = std::max(level, entry.Permission);
  }
  std::set<std::tuple<int64_t, int64_t, std::string, PermissionType>> seen;
  std::vector<DashboardACL> kept;
  for (const DashboardACL& entry : entries) {
    const bool isRole = entry.UserID == 0 && entry.TeamID == 0;
    // An entry must name a user, a team or a valid role. One that doesn't fails the whole list,
    // before SetACL has written anything.
    if (isRole && !(entry.Role && entry.Role->IsValid())) {
      return errors::New("user id and team id cannot both be empty for a dashboard permission");
    }
    const std::string role = entry.Role ? entry.Role->String() : "";
    // If user 5 has View and Edit, only Edit stays, and a second equal Edit is stopped by the set.
    // Entries for roles skip the comparison, so a role with View and Edit keeps both.
    if ((isRole || entry.Permission == strongest[{entry.UserID, entry.TeamID}]) &&
        seen.emplace(entry.UserID, entry.TeamID, role, entry.Permission).second) {
      kept.push_back(entry);
    }
  }
  return kept;
}

}  // namespace

Result<FolderPermissions> FolderPermissions::New(brelko::Session& session, const migrator::Migrator& mg) {
  session.Table("migration_log").Where("migration_id = ? AND success = ?", "dashboard permissions", true);
  const bool areMoved = TRY(session.Exist());
  // Both are needed. With RBAC on but that migration not yet done, the rights are still taken from
  // the access lists.
  return FolderPermissions(session, mg, mg.Cfg().RBACEnabled && areMoved);
}

Result<bool> FolderPermissions::AreOwn(const models::Dashboard& dashboard) {
  // With access lists the dashboard's flag alone decides, even for a dashboard in a folder.
  if (!areManaged) {
    return dashboard.HasACL;
  }
  if (dashboard.FolderId > 0) {
    return false;  // Whoever sees the folder sees the dashboard.
  }
  // Needs a copy it can change, as the lookups below add roles that are missing. A missing role
  // has the zero level and so falls short.
  Levels held = TRY(LevelsOn(dashboard));
  // Own permissions means less than the defaults that SetDefaults grants. Editor with Edit and
  // Viewer with View gives false; without an entry for Viewer the answer is true. More than the
  // defaults, or grants to other roles, doesn't count.
  return held[ManagedBuiltInRoleName("Editor")] < PermissionType::Edit ||
         held[ManagedBuiltInRoleName("Viewer")] < PermissionType::View;
}

Result<> FolderPermissions::Copy(const models::Dashboard& dashboard, const models::Dashboard& folder) {
  if (areManaged) {
    // Takes over the levels of every managed role found for the dashboard, not just those of
    // Editor and Viewer.
    return Grant(folder, TRY(LevelsOn(dashboard)));
  }
  const std::vector<DashboardACL> entries =
      TRY_OR(GetACL(dashboard), errors::Format("failed to get dashboard %d under organisation %d permissions: %w",
                                               dashboard.Id, dashboard.OrgId, error));
  TRY_OR(SetACL(folder, entries), errors::Format("failed to set folder %d under organisation %d permissions: %w",
                                                 folder.Id, folder.OrgId, error));
  return {};
}

Result<> FolderPermissions::SetDefaults(const models::Dashboard& folder) {
  if (!areManaged) {
    return {};  // The defaults apply where there are no entries.
  }
  return Grant(folder, {{ManagedBuiltInRoleName("Editor"), PermissionType::Edit},
                        {ManagedBuiltInRoleName("Viewer"), PermissionType::View}});
}

Result<> FolderPermissions::ReadLevels() {
  // Covers all organisations and dashboards at once, so that later dashboards need no query of
  // their own.
  const auto grants = TRY(session
                              .SQL("SELECT role.org_id, role.name, permission.action, permission.scope FROM permission "
                                   "INNER JOIN role ON role.id = permission.role_id "
                                   "WHERE role.name LIKE 'managed:%' AND permission.scope LIKE 'dashboards:%'")
                              .Find<ManagedGrant>());
  // Comes after the query, so a failed read leaves the levels unset and the next call tries again.
  // With no grants the map is set but empty, which keeps the query from being repeated.
  levels.emplace();
  for (const ManagedGrant& grant : grants) {
    // Rows may come in any order, since the strongest level wins for a role on a scope.
    PermissionType& level = (*levels)[{grant.OrgID, grant.Scope}][grant.Name];
    level = std::max(level, LevelOf(grant.Action));
  }
  return {};
}

Result<FolderPermissions::Levels> FolderPermissions::LevelsOn(const models::Dashboard& dashboard) {
  // What Grant writes doesn't make the kept levels stale: it uses scopes of folders, and
  // ReadLevels reads those of dashboards.
  if (!levels) {
    TRY(ReadLevels());
  }
  // A start that ended early may have left the scopes with ids.
  for (const std::string& scope :
       {Scope({"dashboards", "uid", dashboard.Uid}), Scope({"dashboards", "id", std::to_string(dashboard.Id)})}) {
    // The scope with the uid comes first, and the one with the id counts only if nothing is found
    // there. The two aren't merged.
    if (const auto found = levels->find({dashboard.OrgId, scope}); found != levels->end()) {
      return found->second;
    }
  }
  return Levels();
}

Result<> FolderPermissions::Grant(const models::Dashboard& folder, const Levels& granted) {
  using namespace migrations::accesscontrol;
  PermissionMigrator roles(session, mg);
  const Time now = mg.Now();
  // The levels were read on a dashboard but are granted on the folder, so the scope is built anew.
  const std::string scope = Scope({"folders", "uid", folder.Uid});
  std::vector<Permission> permissions;
  for (const auto& [name, level] : granted) {
    std::optional<Role> role = TRY(roles.FindRole({folder.OrgId, name}));
    // A dashboard's roles exist already, but the defaults may name one that the organisation
    // doesn't have yet. Such a role is created and assigned before its id is used for permissions.
    if (!role) {
      const std::vector<Role> created = TRY(roles.BulkCreateRoles({{folder.OrgId, name}}));
      TRY(roles.BulkAssignRoles(created));
      role = created.at(0);
    }
    // The folder's scope carries two sets of actions, those for the folder itself and those for
    // the alert rules in it.
    for (const auto& actions : {FolderLevelActions(level), AlertRuleLevelActions(level)}) {
      for (const std::string& action : actions) {
        permissions.push_back(migrations::accesscontrol::Grant{action, scope}.For(role->ID, now));
      }
    }
  }
  // Written together after the loop, when the ids of the roles are known.
  return InsertInBatches(session, permissions).Status();
}

Result<std::vector<DashboardACL>> FolderPermissions::GetACL(const models::Dashboard& dashboard) {
  // Collects the dashboard's own entries, those of its folder, and the defaults stored under
  // org_id -1. The defaults join only if has_acl is false on the folder or, for a dashboard at the
  // root, on the dashboard itself. The left join keeps dashboards without a folder in the result.
  constexpr std::string_view Query = R"(
      SELECT DISTINCT da.id, da.user_id, da.team_id, da.permission, da.role
      FROM dashboard AS d
      LEFT JOIN dashboard AS folder ON folder.id = d.folder_id
      INNER JOIN dashboard_acl AS da ON da.dashboard_id = d.id
        OR da.dashboard_id = folder.id
        OR (da.org_id = -1 AND ((folder.id IS NOT NULL AND folder.has_acl = %s)
                                OR (folder.id IS NULL AND d.has_acl = %s)))
      WHERE d.org_id = ? AND d.id = ?
      ORDER BY da.id ASC)";
  // Databases write the boolean differently, so the literal goes into the text through %s, while
  // the ids are bound to the question marks.
  const std::string isFalse = mg.GetDialect().BooleanStr(false);
  return session.SQL(text::Format(Query, isFalse, isFalse), dashboard.OrgId, dashboard.Id).Find<DashboardACL>();
}

Result<> FolderPermissions::SetACL(const models::Dashboard& folder, const std::vector<DashboardACL>& entries) {
  const Time now = mg.Now();
  for (DashboardACL& entry : TRY(WithoutRepeats(entries))) {
    // The entries come from another dashboard, its folder or the defaults, so id, organisation and
    // target are replaced. A default with organisation -1 thus becomes an entry of the folder's
    // own organisation.
    entry.Id = 0;
    entry.OrgID = folder.OrgId;
    entry.DashboardID = folder.Id;
    entry.Created = entry.Updated = now;
    session.Cols("org_id, dashboard_id, user_id, team_id, role, permission, created, updated");
    TRY(session.Nullable("user_id", "team_id").Insert(entry));
  }
  // Set even if there are no entries. Without the flag, the defaults under org_id -1 would apply
  // to the folder as well and widen what was copied.
  return session.Exec("UPDATE dashboard SET has_acl = ? WHERE id = ?", true, folder.Id).Status();
}

}  // namespace lumeris::ualert
