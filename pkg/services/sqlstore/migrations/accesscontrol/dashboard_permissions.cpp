/*
 * Moves the access that dashboard_acl entries give on dashboards and folders into permission rows
 * of managed roles. The first migration loads both tables, lets CollectGrants work out in memory
 * which role gets which action on which scope, creates the roles that do not exist, then replaces
 * the dashboard and folder permissions of those roles. Its scopes carry numeric ids. The second
 * migration rewrites them to uids, and the later steps search by uid scope, so they depend on that
 * rewrite. AdminOnlyMigrator handles dashboards whose has_acl flag is set although no entries
 * remain.
 */
#include <map>
#include <set>
#include <vector>

#include "pkg/models/dashboard_acl.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/batch.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/level_actions.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/migrations.h"

namespace lumeris::migrations::accesscontrol {
namespace {

using lumeris::accesscontrol::ManagedBuiltInRoleName;
using lumeris::accesscontrol::Scope;
using models::DashboardACL;
using models::PermissionType;

/// What the queries of this file read of a dashboard or folder; each fills only the fields that it needs.
struct DashboardRow {
  int64_t Id = 0;
  std::string Uid;
  bool IsFolder = false;
  // 0 means that the row lies in no folder, so there is nothing to inherit from.
  int64_t FolderId = 0;
  int64_t OrgId = 0;
  // Tells a dashboard that never had entries, which gets the defaults, from one whose entries were
  // all removed, which gets none.
  bool HasAcl = false;

  std::string_view Kind() const { return IsFolder ? "folders" : "dashboards"; }
  // Needs Id and IsFolder to be loaded: folder 7 gives "folders:id:7", dashboard 7 gives
  // "dashboards:id:7".
  std::string IDScope() const { return Scope({Kind(), "id", std::to_string(Id)}); }
  std::string UIDScope() const { return Scope({Kind(), "uid", Uid}); }
};
DESCRIBE(DashboardRow, FIELD(Id), FIELD(Uid), FIELD(IsFolder), FIELD(FolderId), FIELD(OrgId), FIELD(HasAcl));

/// The id under which the default entries are stored.
constexpr int64_t DefaultsID = -1;

/// Sets, because a dashboard can have several entries for one basic role.
using GrantsByRole = std::map<RoleKey, std::set<Grant>>;

/// Nothing for an entry that names nobody, which has never granted anything.
std::optional<std::string> GetRoleName(const DashboardACL& entry) {
  // An id of 0 means unset. The order decides when several are set: a user wins over a team, and a
  // team over a basic role.
  if (entry.UserID != 0) {
    return lumeris::accesscontrol::ManagedUserRoleName(entry.UserID);
  }
  if (entry.TeamID != 0) {
    return lumeris::accesscontrol::ManagedTeamRoleName(entry.TeamID);
  }
  if (entry.Role && !entry.Role->String().empty()) {
    return ManagedBuiltInRoleName(entry.Role->String());
  }
  return std::nullopt;
}

// Works without the database. Entries whose dashboard is not in `dashboards` are ignored, and so
// are those of the defaults row. A dashboard inside a folder with no entries of its own adds
// nothing, as its access comes from the folder's scope.
GrantsByRole CollectGrants(const std::vector<DashboardRow>& dashboards, const std::vector<DashboardACL>& acl) {
  std::map<int64_t, std::vector<const DashboardACL*>> entriesByDashboard;
  for (const DashboardACL& entry : acl) {
    entriesByDashboard[entry.DashboardID].push_back(&entry);
  }

  GrantsByRole grantsByRole;
  for (const DashboardRow& dashboard : dashboards) {
    if (dashboard.Id == DefaultsID) {
      continue;
    }
    // Looking up the role creates its key even if the level has no actions. Such a role is still
    // created later, and its old dashboard and folder permissions are still cleared.
    const auto grant = [&](const std::string& roleName, PermissionType level) {
      std::set<Grant>& grants = grantsByRole[{dashboard.OrgId, roleName}];
      for (const std::string& action : dashboard.IsFolder ? FolderLevelActions(level) : DashboardLevelActions(level)) {
        grants.insert({action, dashboard.IDScope()});
      }
    };
    // The lookup adds an empty list for a dashboard without entries, so the reference is valid
    // either way.
    const std::vector<const DashboardACL*>& entries = entriesByDashboard[dashboard.Id];
    const bool inheritsFromFolder = !dashboard.IsFolder && dashboard.FolderId != 0;
    // The defaults apply only where nothing else decides. Folder 7 in organisation 1, with no
    // entries and HasAcl false, gives the editor role the Edit actions and the viewer role the
    // View actions on "folders:id:7". With HasAcl true it gives them nothing.
    if (!inheritsFromFolder && entries.empty() && !dashboard.HasAcl) {
      grant(ManagedBuiltInRoleName("Editor"), PermissionType::Edit);
      grant(ManagedBuiltInRoleName("Viewer"), PermissionType::View);
    }
    for (const DashboardACL* entry : entries) {
      if (const std::optional<std::string> roleName = GetRoleName(*entry)) {
        grant(*roleName, entry->Permission);
      }
    }
  }
  return grantsByRole;
}

/// The roles that existed, followed by the missing ones, which are created and assigned.
Result<std::vector<Role>> EnsureRoles(brelko::Session& session, const migrator::Migrator& mg,
                                      const GrantsByRole& grantsByRole) {
  PermissionMigrator store(session, mg);
  std::vector<Role> roles;
  std::vector<RoleKey> missing;
  std::vector<std::string> missingNames;
  for (const auto& [key, grants] : grantsByRole) {
    // One query for each role. Any failure stops the migration before a role is created.
    const auto role = store.FindRole(key);
    if (!role) {
      return errors::Format("failed to find role %s: %w", key.Name, role.Err());
    }
    if (role->has_value()) {
      // Organisation and name are taken from the key, because MigratePermissions uses them to look
      // up the grants again.
      roles.push_back({.ID = (*role)->ID, .OrgID = key.OrgID, .Name = key.Name});
    } else {
      missing.push_back(key);
      missingNames.push_back(key.Name);
    }
  }

  mg.Logger().Debug(text::Format("bulk-creating roles %v", missingNames));
  const auto created = TRY_OR(store.BulkCreateRoles(missing), errors::Format("failed to bulk-create roles: %w", error));
  // Assignment needs the ids that creation returned. Roles that already existed are not assigned
  // again.
  TRY_OR(store.BulkAssignRoles(created), errors::Format("failed to bulk-assign roles: %w", error));
  roles.insert(roles.end(), created.begin(), created.end());
  return roles;
}

std::vector<std::string> Descriptions(const std::vector<Permission>& permissions) {
  std::vector<std::string> descriptions;
  for (const Permission& permission : permissions) {
    descriptions.push_back(text::Format("{%s %s}", permission.Action, permission.Scope));
  }
  return descriptions;
}

// Replaces rather than adds: the old rows go first, so neither stale actions nor duplicates of the
// new rows remain.
Result<> SetPermissions(brelko::Session& session, const log::Logger& logger, const Role& role,
                        const std::set<Grant>& grants, Time now) {
  logger.Debug(text::Format("setting permissions for role %s with ID %d in org %d", role.Name, role.ID, role.OrgID));
  // The patterns match by action, whatever the scope, and also cover names such as
  // "dashboards.permissions:read". Other actions of the role, such as those on teams, are kept.
  TRY_OR(session.Exec("DELETE FROM permission WHERE role_id = ? AND (action LIKE ? OR action LIKE ?)", role.ID,
                      "dashboards%", "folders%"),
         errors::Format("failed to clear dashboard and folder permissions for role: %w", error));

  std::vector<Permission> permissions;
  for (const Grant& grant : grants) {
    permissions.push_back(grant.For(role.ID, now));
  }
  return Batch(permissions, [&](std::vector<Permission>& batch) -> Result<> {
    // The descriptions are built only if they will be logged, since that costs a string for each
    // permission.
    if (logger.Enabled(logging::Level::Debug)) {
      logger.Debug(text::Format("inserting permissions %v", Descriptions(batch)));
    }
    TRY_OR(session.InsertMulti(batch), errors::Format("failed to create permissions for role: %w", error));
    return {};
  });
}

Result<> MigratePermissions(brelko::Session& session, const migrator::Migrator& mg, const GrantsByRole& grantsByRole) {
  const std::vector<Role> roles = TRY(EnsureRoles(session, mg, grantsByRole));
  const Time now = mg.Now();
  for (const Role& role : roles) {
    // at() throws on an unknown key, so each role must carry exactly the organisation and name it
    // was requested with.
    TRY(SetPermissions(session, mg.Logger(), role, grantsByRole.at({role.OrgID, role.Name}), now));
  }
  return {};
}

class DashboardPermissionsMigrator final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator& mg) override {
    // The uid is not read, so only IDScope can be used on these rows.
    session.SQL("SELECT id, is_folder, folder_id, org_id, has_acl FROM dashboard");
    const auto dashboards =
        TRY_OR(session.Find<DashboardRow>(), errors::Format("failed to list dashboards: %w", error));
    // No condition is set: the entries of all dashboards are loaded at once, and CollectGrants
    // groups them by dashboard.
    const auto acl = TRY_OR(session.Find<DashboardACL>(), errors::Format("failed to list dashboard ACL: %w", error));
    TRY_OR(MigratePermissions(session, mg, CollectGrants(dashboards, acl)),
           errors::Format("failed to migrate permissions: %w", error));
    return {};
  }
};

// Switches stored scopes from ids to uids. The wildcards are rewritten by fixed statements, the
// scopes of single dashboards and folders by a lookup in the dashboard table.
class DashboardUidPermissionMigrator final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator&) override {
    TRY(MigrateWildcards(session));
    return MigrateIdScopes(session);
  }

 private:
  static Result<> MigrateWildcards(brelko::Session& session) {
    // The Admin level on a single dashboard includes "dashboards:create", so the first migration
    // can write such rows. They are dropped here, while the same action on a folder scope stays.
    TRY(session.Exec("DELETE FROM permission WHERE action = 'dashboards:create' AND scope LIKE 'dashboards%'"));
    TRY(session.Exec("UPDATE permission SET scope = 'dashboards:uid:*' WHERE scope = 'dashboards:id:*'"));
    TRY(session.Exec("UPDATE permission SET scope = 'folders:uid:*' WHERE scope = 'folders:id:*'"));
    return {};
  }

  /// Each statement reads the whole table, for no index begins with the scope yet: so it does many dashboards at once.
  static Result<> MigrateIdScopes(brelko::Session& session) {
    // Scopes with the id of a dashboard that is no longer in the table match nothing below and
    // keep their old form.
    const auto dashboards = TRY(session.SQL("SELECT id, uid, is_folder FROM dashboard").Find<DashboardRow>());
    return sqlstore::Batch(dashboards, [&](const std::vector<DashboardRow>& batch) -> Result<> {
      std::string cases;
      std::vector<std::string> idsAndUIDs;
      std::vector<std::string> ids;
      for (const DashboardRow& dashboard : batch) {
        cases += " WHEN ? THEN ?";
        // The pairs fill the CASE and `ids` fills the IN list, so they must be passed in that
        // order. Dashboard 5 with uid "abc" adds "dashboards:id:5" and "dashboards:uid:abc" here
        // and "dashboards:id:5" to `ids`.
        idsAndUIDs.insert(idsAndUIDs.end(), {dashboard.IDScope(), dashboard.UIDScope()});
        ids.push_back(dashboard.IDScope());
      }
      // The CASE has no ELSE and would set any other scope to NULL. The WHERE clause therefore has
      // to list the same ids as the WHEN branches.
      return session
          .Exec("UPDATE permission SET scope = CASE scope" + cases + " END WHERE scope IN (" +
                    brelko::builder::Placeholders(ids.size()) + ")",
                idsAndUIDs, ids)
          .Status();
    });
  }
};

// Matches uid scopes, so it has to follow the rewrite from ids. The pattern also covers the
// wildcard "folders:uid:*".
class ManagedFolderCreateAction final : public migrator::CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, migrator::Migrator&) override {
    return session.Exec("DELETE FROM permission WHERE action = 'folders:create' AND scope LIKE 'folders:uid:%'")
        .Status();
  }
};

// Picks rows with the flag set but no entry left, the same case in which CollectGrants withholds
// the defaults. The id is not read, so only UIDScope works on the result.
constexpr std::string_view SelectAdminOnlyDashboards = R"(
    SELECT uid, is_folder, org_id
    FROM dashboard
    WHERE has_acl IS TRUE
    AND NOT EXISTS (SELECT 1 FROM dashboard_acl WHERE dashboard_acl.dashboard_id = dashboard.id))";

// The condition on p.scope leaves only roles that hold something on that very scope. A role with
// several actions there would appear once for each of them without the grouping.
constexpr std::string_view SelectViewerAndEditorRoles = R"(
    SELECT r.id
    FROM role r
    LEFT JOIN permission p on r.id = p.role_id
    WHERE p.scope = ?
    AND r.org_id = ?
    AND r.name IN ('managed:builtins:editor:permissions', 'managed:builtins:viewer:permissions')
    GROUP BY r.id)";

}  // namespace

// The order matters: the second step rewrites the id scopes that the first one writes, and the
// third looks for uid scopes.
void AddDashboardPermissionsMigrator(migrator::Migrator& mg) {
  mg.AddMigration("dashboard permissions", DashboardPermissionsMigrator());
  mg.AddMigration("dashboard permissions uid scopes", DashboardUidPermissionMigrator());
  mg.AddMigration("drop managed folder create actions", ManagedFolderCreateAction());
}

// Expects the stored scopes to use uids already. A second run finds no roles left for the same
// dashboards and changes nothing.
Result<> AdminOnlyMigrator::Exec(brelko::Session& session, migrator::Migrator&) {
  const log::Logger logger = log::New("admin-permissions-only-migrator");
  const auto dashboards = TRY(session.SQL(SelectAdminOnlyDashboards).Find<DashboardRow>());
  for (const DashboardRow& dashboard : dashboards) {
    const std::string scope = dashboard.UIDScope();
    const auto roleIDs = TRY(session.SQL(SelectViewerAndEditorRoles, scope, dashboard.OrgId).Find<int64_t>());
    // Also avoids an empty IN list, which several databases reject.
    if (roleIDs.empty()) {
      continue;
    }
    logger.Info(
        text::Format("removing viewer and editor permissions on %s", dashboard.IsFolder ? "folder" : "dashboard"),
        "uid", dashboard.Uid);
    const std::string placeholders = brelko::builder::Placeholders(roleIDs.size());
    // Removes whatever action the two roles hold on this scope. Their permissions on other scopes,
    // and those of users and teams, stay.
    TRY(session.Exec("DELETE FROM permission WHERE scope = ? AND role_id IN(" + placeholders + ")", scope, roleIDs));
  }
  return {};
}

}  // namespace lumeris::migrations::accesscontrol
