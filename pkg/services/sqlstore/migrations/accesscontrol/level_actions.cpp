/*
 * Maps a permission level to fixed lists of action names. The folder list is built on top of the
 * dashboard list, so a change to the latter reaches both, and with it the check that decides on
 * alert actions.
 */
#include "pkg/services/sqlstore/migrations/accesscontrol/level_actions.h"

namespace lumeris::migrations::accesscontrol {

using models::PermissionType;

std::vector<std::string> DashboardLevelActions(PermissionType level) {
  switch (level) {
    case PermissionType::View:
      return {"dashboards:read"};
    case PermissionType::Edit:
      return {"dashboards:read", "dashboards:write", "dashboards:delete"};
    case PermissionType::Admin:
      // Of the dashboard lists, only this one contains "dashboards:create".
      return {"dashboards:read",
              "dashboards:write",
              "dashboards:create",
              "dashboards:delete",
              "dashboards.permissions:read",
              "dashboards.permissions:write"};
    default:
      return {};
  }
}

std::vector<std::string> FolderLevelActions(PermissionType level) {
  std::vector<std::string> actions = DashboardLevelActions(level);
  if (level == PermissionType::View) {
    actions.push_back("folders:read");
  } else if (level == PermissionType::Edit) {
    // Edit on a folder allows creating dashboards in it, which the dashboard list for Edit lacks.
    // Admin below already has that action from its own list.
    actions.insert(actions.end(), {"dashboards:create", "folders:read", "folders:write", "folders:delete"});
  } else if (level == PermissionType::Admin) {
    actions.insert(actions.end(), {"folders:read", "folders:write", "folders:delete", "folders.permissions:read",
                                   "folders.permissions:write"});
  }
  return actions;
}

std::vector<std::string> AlertRuleLevelActions(PermissionType level) {
  switch (level) {
    case PermissionType::View:
      return {"alert.rules:read"};
    // Alert rules have no permissions of their own to manage here, so both levels share one list.
    case PermissionType::Edit:
    case PermissionType::Admin:
      return {"alert.rules:read", "alert.rules:create", "alert.rules:delete", "alert.rules:write"};
    default:
      return {};
  }
}

}  // namespace lumeris::migrations::accesscontrol
