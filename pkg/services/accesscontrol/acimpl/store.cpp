/*
 * Collects the permissions of a user, his teams and his basic roles with one query. Up to three
 * selections of role ids are combined into a subquery, which is then joined to the roles and their
 * permissions. Text and arguments grow side by side, so their order must stay the same.
 */
#include "pkg/services/accesscontrol/acimpl/store.h"

#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::accesscontrol {
namespace {

using brelko::builder::Arguments;
using brelko::builder::Fragment;
using brelko::builder::Placeholders;

/// Selects the ids of the holders' roles. Empty when there are no holders.
Fragment AssignedRoles(const GetUserPermissionsQuery& query) {
  Fragment roles;
  const auto add = [&](const Fragment& selection) {
    // UNION drops duplicates: a role held both directly and through a team yields its permissions
    // once.
    roles.Text += roles.Text.empty() ? "" : " UNION ";
    roles.Append(selection);
  };
  // Zero and negative ids, such as the -1 of an internal account, have no assignments of their
  // own.
  if (query.UserID > 0) {
    add({"SELECT ur.role_id FROM user_role AS ur WHERE ur.user_id = ? AND (ur.org_id = ? OR ur.org_id = ?)",
         Arguments(query.UserID, query.OrgID, GlobalOrgID)});
  }
  // An empty list would leave "IN ()", which common databases reject.
  if (!query.TeamIDs.empty()) {
    add({text::Format("SELECT tr.role_id FROM team_role AS tr WHERE tr.team_id IN (%s) AND tr.org_id = ?",
                      Placeholders(query.TeamIDs.size())),
         Arguments(query.TeamIDs, query.OrgID)});
  }
  if (!query.Roles.empty()) {
    add({text::Format(
             "SELECT br.role_id FROM builtin_role AS br WHERE br.role IN (%s) AND (br.org_id = ? OR br.org_id = ?)",
             Placeholders(query.Roles.size())),
         Arguments(query.Roles, query.OrgID, GlobalOrgID)});
  }
  return roles;
}

}  // namespace

Result<std::vector<Permission>> AccessControlStore::GetUserPermissions(const Context& ctx,
                                                                       const GetUserPermissionsQuery& query) const {
  Fragment selection = AssignedRoles(query);
  // Nobody to look up means no query at all; the join below would otherwise enclose an empty
  // subquery.
  if (selection.Text.empty()) {
    return {};
  }
  selection.Text = text::Format(
      "SELECT permission.action, permission.scope FROM permission INNER JOIN role ON role.id = permission.role_id "
      "INNER JOIN (%s) AS all_role ON role.id = all_role.role_id",
      selection.Text);
  // Stands behind the subquery, so its argument must come last.
  if (!query.RolePrefix.empty()) {
    selection.Append({" WHERE role.name LIKE ?", {query.RolePrefix + "%"}});
  }
  return db.FromSession(
      ctx, [&](db::DBSession& session) { return session.SQL(selection.Text, selection.Args).Find<Permission>(); });
}

}  // namespace lumeris::accesscontrol
