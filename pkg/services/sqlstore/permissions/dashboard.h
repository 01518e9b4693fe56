#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "brelko/builder/cond.h"
#include "pkg/models/permission.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::migrator {
class Dialect;
}
namespace lumeris::user {
struct SignedInUser;
}

/// The conditions that keep a query to the dashboards and folders that a user may see or change. They are filters of
/// the dashboard search, and fit every other query that has the table "dashboard" under that name. The query itself
/// must keep to the user's organisation.
namespace lumeris::permissions {

/// Without access control: by the permission rows of a dashboard and of its folder, and by the default rows where
/// there are none. An Editor also has what is granted to Viewers.
struct DashboardPermissionFilter {
  roletype::RoleType OrgRole;
  const migrator::Dialect& Dialect;
  int64_t UserId = 0;
  int64_t OrgId = 0;
  models::PermissionType PermissionLevel = models::PermissionType::View;

  /// Empty for an Admin.
  brelko::builder::Fragment Where() const;
};

/// With access control: a dashboard passes when the user holds all dashboard actions on it, or all on its folder; a
/// folder when the user holds all folder actions on it. Nothing passes for a user whose permissions are not loaded.
class AccessControlDashboardPermissionFilter {
 public:
  /// `user` must outlive the filter. A search of the type `searchstore::TypeAlertFolder` finds no dashboards, and
  /// folders by what the user may do with their alert rules.
  AccessControlDashboardPermissionFilter(const user::SignedInUser& user, models::PermissionType level,
                                         std::string_view queryType = "");

  brelko::builder::Fragment Where() const;

 private:
  using Actions = std::vector<std::string_view>;

  brelko::builder::Fragment Holds(const Actions& actions, std::string_view scopePrefix) const;

  const user::SignedInUser& user;
  Actions dashboardActions;
  Actions folderActions;
};

}  // namespace lumeris::permissions
