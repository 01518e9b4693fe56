/*
 * Derives alert rule permissions from the folder permissions that managed roles already hold. The
 * stored actions are grouped by role and folder scope, each group is matched to the highest level
 * it fully covers, and the alert actions of that level which the group lacks are inserted in one
 * go at the end.
 */
#include <algorithm>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "pkg/services/sqlstore/migrations/accesscontrol/batch.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/level_actions.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/migrations.h"

namespace lumeris::migrations::accesscontrol {
namespace {

using models::PermissionType;

/// Actions by role id and scope.
using FolderActions = std::map<std::pair<int64_t, std::string>, std::set<std::string>>;

// The role ids are read first and then queried in batches, which bounds the number of placeholders
// in a statement. A role without folder permissions gets no key.
Result<FolderActions> FolderActionsOfManagedRoles(brelko::Session& session) {
  const auto roleIDs = TRY(session.SQL("SELECT id FROM role WHERE name LIKE 'managed:%'").Find<int64_t>());
  FolderActions actions;
  TRY(Batch(roleIDs, [&](const std::vector<int64_t>& batch) -> Result<> {
    const std::string query = "SELECT role_id, action, scope FROM permission WHERE role_id IN(" +
                              brelko::builder::Placeholders(batch.size()) + ") AND scope LIKE 'folders:%'";
    const auto permissions = TRY(session.SQL(query, batch).Find<Permission>());
    for (const Permission& permission : permissions) {
      actions[{permission.RoleID, permission.Scope}].insert(permission.Action);
    }
    return {};
  }));
  return actions;
}

// Actions beyond the level do no harm, but a single missing one means that the level is not held.
bool HoldsLevel(const std::set<std::string>& held, PermissionType level) {
  return std::ranges::all_of(FolderLevelActions(level),
                             [&](const std::string& action) { return held.contains(action); });
}

/// The level Admin includes Edit, and adds nothing to it here.
std::vector<std::string> AlertActionsFor(const std::set<std::string>& held) {
  // Edit must be tried first, as whoever holds it also holds View. A role with just
  // "dashboards:read" and "folders:read" fails Edit, passes View and gets "alert.rules:read".
  for (const PermissionType level : {PermissionType::Edit, PermissionType::View}) {
    if (HoldsLevel(held, level)) {
      return AlertRuleLevelActions(level);
    }
  }
  return {};
}

}  // namespace

Result<> ManagedFolderAlertActionsMigrator::Exec(brelko::Session& session, migrator::Migrator& mg) {
  const FolderActions folderActions = TRY(FolderActionsOfManagedRoles(session));
  const Time now = mg.Now();
  std::vector<Permission> missing;
  for (const auto& [roleAndScope, held] : folderActions) {
    const auto& [roleID, scope] = roleAndScope;
    for (const std::string& action : AlertActionsFor(held)) {
      // Skipping what is held keeps a repeated run from inserting duplicates.
      if (!held.contains(action)) {
        missing.push_back(Grant{action, scope}.For(roleID, now));
      }
    }
  }
  return InsertInBatches(session, missing).Status();
}

}  // namespace lumeris::migrations::accesscontrol
