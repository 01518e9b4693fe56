/*
 * Builds SQL conditions that narrow a query on the dashboard table to the rows a user has
 * permission for. DashboardPermissionFilter decides by organisation role and the rows of
 * dashboard_acl, AccessControlDashboardPermissionFilter by actions and scopes. Both return a
 * Fragment of text and arguments; placeholders are matched by position, so arguments have to be
 * bound in the order in which the text mentions them.
 */
#include "pkg/services/sqlstore/permissions/dashboard.h"

#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::permissions {
namespace {

using brelko::builder::Fragment;

/// Takes the placeholders of the roles, the literal for false twice, and those placeholders again.
constexpr std::string_view PermittedByRowsSQL = R"sql((
		dashboard.id IN (
			SELECT distinct DashboardId from (
				SELECT d.id AS DashboardId
					FROM dashboard AS d
					LEFT JOIN dashboard_acl AS da ON
						da.dashboard_id = d.id OR
						da.dashboard_id = d.folder_id
					WHERE
						d.org_id = ? AND
						da.permission >= ? AND
						(
							da.user_id = ? OR
							da.team_id IN (SELECT team_id from team_member AS tm WHERE tm.user_id = ?) OR
							da.role IN (%s)
						)
				UNION
				SELECT d.id AS DashboardId
					FROM dashboard AS d
					LEFT JOIN dashboard AS folder on folder.id = d.folder_id
					LEFT JOIN dashboard_acl AS da ON
						(
							-- include default permissions -->
							da.org_id = -1 AND (
							  (folder.id IS NOT NULL AND folder.has_acl = %s) OR
							  (folder.id IS NULL AND d.has_acl = %s)
							)
						)
					WHERE
						d.org_id = ? AND
						da.permission >= ? AND
						(
							da.user_id = ? OR
							da.role IN (%s)
						)
			) AS a
		)
	)
	)sql";

}  // namespace

// An admin gets an empty fragment, which adds no restriction. An editor also matches rows granted
// to viewers. In the SQL, the first half of the UNION finds rows set on the dashboard or its
// folder. The second applies the default rows, stored under organisation -1, where the folder, or
// a dashboard outside any folder, has no list of its own.
Fragment DashboardPermissionFilter::Where() const {
  if (OrgRole == roletype::RoleAdmin) {
    return {};
  }
  std::vector<std::string> roles{OrgRole.String()};
  if (OrgRole == roletype::RoleEditor) {
    roles.push_back(roletype::RoleViewer.String());
  }
  const std::string placeholders = brelko::builder::Placeholders(roles.size());
  // The literal for false depends on the server; Postgres doesn't compare a boolean with 0.
  const std::string no = Dialect.BooleanStr(false);

  Fragment condition{text::Format(PermittedByRowsSQL, placeholders, no, no, placeholders)};
  // One call for each half of the UNION. The first half needs the user twice, for his own rows and
  // for his teams. An editor has two roles, which makes 6 arguments here and 5 in the next call,
  // for 11 placeholders.
  condition.Bind(brelko::builder::Arguments(OrgId, PermissionLevel, UserId, UserId, roles));
  condition.Bind(brelko::builder::Arguments(OrgId, PermissionLevel, UserId, roles));
  return condition;
}

AccessControlDashboardPermissionFilter::AccessControlDashboardPermissionFilter(const user::SignedInUser& user,
                                                                               models::PermissionType level,
                                                                               std::string_view queryType)
    : user(user), folderActions{dashboards::ActionFoldersRead} {
  // Relies on View ordering below the permissions that allow changes.
  const bool edits = level > models::PermissionType::View;
  if (queryType == searchstore::TypeAlertFolder) {
    folderActions.push_back(accesscontrol::ActionAlertingRuleRead);
    if (edits) {
      folderActions.push_back(accesscontrol::ActionAlertingRuleCreate);
    }
    // Leaves dashboardActions empty, by which Where knows to match folders only.
    return;
  }
  dashboardActions.push_back(dashboards::ActionDashboardsRead);
  if (edits) {
    dashboardActions.push_back(dashboards::ActionDashboardsWrite);
    folderActions.push_back(dashboards::ActionDashboardsCreate);
  }
}

// The result has the form ((D OR folder in F) AND NOT is_folder) OR (G AND is_folder), or just the
// last part without dashboard actions. A dashboard thus qualifies by its own scope or by its
// folder's.
Fragment AccessControlDashboardPermissionFilter::Where() const {
  Fragment condition{"("};
  if (!dashboardActions.empty()) {
    condition.Text += "((";
    condition.Append(Holds(dashboardActions, dashboards::ScopeDashboardsPrefix));
    // Without the organisation, the database would look at the folders of all organisations.
    condition.Text += " OR dashboard.folder_id IN(SELECT id FROM dashboard WHERE org_id = ? AND ";
    condition.Bind({user.OrgID});
    // Inside the subquery "dashboard" means the inner table, so the uid compared here is the
    // folder's. Its arguments follow the organisation's, as the placeholders do.
    condition.Append(Holds(dashboardActions, dashboards::ScopeFoldersPrefix));
    condition.Text += ")) AND NOT dashboard.is_folder) OR ";
  }
  condition.Text += "(";
  condition.Append(Holds(folderActions, dashboards::ScopeFoldersPrefix));
  condition.Text += " AND dashboard.is_folder))";
  return condition;
}

// Where can't report an error, so if the filter can't be made, a default-constructed one takes its
// place.
Fragment AccessControlDashboardPermissionFilter::Holds(const Actions& actions, std::string_view scopePrefix) const {
  const Result<accesscontrol::SQLFilter> made = accesscontrol::Filter(&user, "dashboard.uid", scopePrefix, actions);
  const accesscontrol::SQLFilter denyAll;
  const accesscontrol::SQLFilter& filter = made ? *made : denyAll;
  return {filter.Where, filter.Args};
}

}  // namespace lumeris::permissions
