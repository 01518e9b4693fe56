/*
 * Adds the dashboard permission condition to a handwritten statement, taking it from one of two
 * filters as the access control setting decides.
 */
#include "pkg/services/sqlstore/sql_builder.h"

#include "pkg/services/sqlstore/permissions/dashboard.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {

void SQLBuilder::WriteDashboardPermissionFilter(const user::SignedInUser& user, models::PermissionType level) {
  const brelko::builder::Fragment permitted =
      cfg.RBACEnabled
          ? permissions::AccessControlDashboardPermissionFilter(user, level).Where()
          : permissions::DashboardPermissionFilter{user.OrgRole, dialect, user.UserID, user.OrgID, level}.Where();
  // An empty condition must add nothing, since a dangling " AND " would break the statement.
  if (!permitted.Text.empty()) {
    Write(" AND " + permitted.Text, permitted.Args);
  }
}

}  // namespace lumeris::sqlstore
