#pragma once

#include <string>
#include <vector>

#include "pkg/models/permission.h"

/// What the levels of permission entries meant when they were moved to managed roles. These lists are history: they
/// must not follow the actions that the services declare. An unknown level has no actions.
namespace lumeris::migrations::accesscontrol {

std::vector<std::string> DashboardLevelActions(models::PermissionType level);

/// The actions on the dashboards in a folder, then those on the folder itself.
std::vector<std::string> FolderLevelActions(models::PermissionType level);

/// The actions on the alert rules in a folder.
std::vector<std::string> AlertRuleLevelActions(models::PermissionType level);

}  // namespace lumeris::migrations::accesscontrol
