/*
 * Lists who holds which actions on a resource, with one SQL statement for users, teams and basic
 * roles together. Each kind of holder gives a SELECT of its own with the same condition on
 * organisation, scope and action, and a UNION joins the three. The rows then lose the users whom
 * the reader must not find, and are sorted and folded into entries. Placeholders are filled by
 * position, so each piece of text has to be appended together with its arguments. A second,
 * narrower query tells whether a user's managed role has a row on one exact scope.
 */
#include <algorithm>
#include <tuple>

#include "base/text/strings.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/accesscontrol/managed_roles.h"
#include "pkg/services/accesscontrol/resourcepermissions/rows.h"
#include "pkg/services/accesscontrol/resourcepermissions/store.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::resourcepermissions {
namespace {

using accesscontrol::ResourcePermission;
using accesscontrol::Scope;
using accesscontrol::SQLFilter;
using brelko::builder::Arguments;
using brelko::builder::Fragment;
using brelko::builder::Placeholders;

/// The part of the listing for one kind of holder.
struct Branch {
  // UNION matches columns by position, so each branch names the same seven in the same order and
  // fills those of other holders with 0 or ''.
  std::string Columns;
  std::string Joins;  ///< With one placeholder, for the organisation.
  sql::Values Args;   ///< For the placeholders of the columns.
};

// What the reader may see goes into a CASE among the columns and not into the WHERE. A holder he
// may not read thus keeps his row and only has NULL for an address.
Result<std::vector<Branch>> Branches(const migrator::Dialect& dialect, const user::SignedInUser* reader) {
  SQLFilter users = TRY(accesscontrol::Filter(reader, "u.id", "users:id:", {accesscontrol::ActionOrgUsersRead}));
  SQLFilter teams = TRY(accesscontrol::Filter(reader, "t.id", "teams:id:", {accesscontrol::ActionTeamsRead}));
  return std::vector<Branch>{
      {text::Format("ur.user_id AS user_id, u.login AS user_login, CASE WHEN%s THEN u.email END AS user_email, "
                    "0 AS team_id, '' AS team, '' AS team_email, '' AS built_in_role",
                    users.Where),
       text::Format("INNER JOIN user_role ur ON r.id = ur.role_id AND (ur.org_id = 0 OR ur.org_id = ?) "
                    "INNER JOIN %s u ON ur.user_id = u.id",
                    dialect.Quote("user")),
       std::move(users.Args)},
      {text::Format("0 AS user_id, '' AS user_login, '' AS user_email, "
                    "tr.team_id AS team_id, t.name AS team, CASE WHEN%s THEN t.email END AS team_email, "
                    "'' AS built_in_role",
                    teams.Where),
       "INNER JOIN team_role tr ON r.id = tr.role_id AND (tr.org_id = 0 OR tr.org_id = ?) "
       "INNER JOIN team t ON tr.team_id = t.id",
       std::move(teams.Args)},
      {"0 AS user_id, '' AS user_login, '' AS user_email, "
       "0 AS team_id, '' AS team, '' AS team_email, br.role AS built_in_role",
       "INNER JOIN builtin_role br ON r.id = br.role_id AND (br.org_id = 0 OR br.org_id = ?)"},
  };
}

/// The condition for the rows that grant one of the actions on the resource.
Fragment Reaching(int64_t orgID, const GetResourcePermissionsQuery& query) {
  // For the book "a" by "uid" these are "*", "books:*", "books:uid:*" and "books:uid:a", and then
  // the inherited ones, such as "shelves:uid:top".
  const sql::Values scopes =
      Arguments("*", Scope({query.Resource, "*"}), Scope({query.Resource, query.ResourceAttribute, "*"}),
                Scope({query.Resource, query.ResourceAttribute, query.ResourceID}), query.InheritedScopes);
  // The arguments follow the text: organisation, scopes, actions. There must be at least one
  // action, or the last IN would have an empty list.
  return {text::Format("(r.org_id = ? OR r.org_id = 0) AND p.scope IN (%s) AND p.action IN (%s)%s",
                       Placeholders(scopes.size()), Placeholders(query.Actions.size()),
                       query.OnlyManaged ? " AND r.name LIKE 'managed:%'" : ""),
          Arguments(orgID, scopes, query.Actions)};
}

Result<Fragment> Listing(const migrator::Dialect& dialect, int64_t orgID, const GetResourcePermissionsQuery& query) {
  const std::vector<Branch> branches = TRY(Branches(dialect, query.User));
  const Fragment reaching = Reaching(orgID, query);
  Fragment listing;
  for (const Branch& branch : branches) {
    // UNION also drops equal rows. A role linked to one holder both in organisation 0 and in this
    // one would otherwise be listed twice.
    listing.Text += listing.Text.empty() ? "" : " UNION ";
    // The placeholders of the columns come first in the text, then the one in the join, then those
    // of the condition.
    listing.Append({text::Concat("SELECT p.*, r.name AS role_name, ", branch.Columns,
                                 " FROM permission p INNER JOIN role r ON p.role_id = r.id ", branch.Joins, " WHERE "),
                    Arguments(branch.Args, orgID)});
    listing.Append(reaching);
  }
  return listing;
}

/// Users, then teams, then basic roles. Each has an entry for its managed rows, and then one for its others.
std::vector<ResourcePermission> Entries(std::vector<FlatResourcePermission> rows, std::string_view resource) {
  // False sorts before true. A managed row of user 5 has the key (false, 5, true, 0, "", false),
  // so it comes before his other rows, and a team's row, which starts with true, comes after all
  // users.
  const auto entryOf = [&](const FlatResourcePermission& row) {
    return std::tuple(row.UserId == 0, row.UserId, row.TeamId == 0, row.TeamId, std::string_view(row.BuiltInRole),
                      !row.IsManaged(resource));
  };
  // Within an entry the rows go by their ID, which makes the order of its actions stable.
  std::ranges::sort(rows, {}, [&](const FlatResourcePermission& row) { return std::pair(entryOf(row), row.ID); });

  std::vector<ResourcePermission> entries;
  for (auto first = rows.begin(); first != rows.end();) {
    // Finds the end of the run with the same key. That works only because the rows are sorted by
    // this very key.
    const auto end = std::ranges::upper_bound(first, rows.end(), entryOf(*first), {}, entryOf);
    entries.push_back(Fold({first, end}, resource));
    first = end;
  }
  return entries;
}

}  // namespace

Result<std::vector<ResourcePermission>> Store::GetResourcePermissions(const Context& ctx, int64_t orgID,
                                                                      const GetResourcePermissionsQuery& query) const {
  // Nothing can match without actions, and the condition can't be written for an empty list.
  if (query.Actions.empty()) {
    return {};
  }
  const Fragment listing = TRY(Listing(db.GetDialect(), orgID, query));
  std::vector<FlatResourcePermission> rows = TRY(db.FromSession(ctx, [&](db::DBSession& session) {
    return session.SQL(listing.Text, listing.Args).Find<FlatResourcePermission>();
  }));
  // Whoever replaces the list revokes the permissions of all whom he reads here and does not name. If he may not read
  // users, his own permission must survive that.
  std::erase_if(rows, [&](const FlatResourcePermission& row) {
    // The CASE has no ELSE, so a missing address on a user's row marks him as one the reader may
    // not read.
    const bool isUnreadable = row.UserId != 0 && !row.UserEmail;
    // `User` is needed here and may not be null. Other unreadable users stay on the list, without
    // an address.
    return isUnreadable && (row.UserId == query.User->UserID || query.HiddenUsers.contains(row.UserLogin));
  });
  return Entries(std::move(rows), query.Resource);
}

// Any action counts, but a wildcard or inherited scope doesn't, nor does a role of organisation 0.
Result<bool> Store::HasUserPermission(const Context& ctx, int64_t orgID, int64_t userID, std::string_view scope) const {
  constexpr std::string_view query =
      "SELECT p.id FROM permission p INNER JOIN role r ON p.role_id = r.id "
      "WHERE r.org_id = ? AND r.name = ? AND p.scope = ?";
  const auto rows = TRY(db.FromSession(ctx, [&](db::DBSession& session) {
    return session.SQL(query, orgID, accesscontrol::ManagedUserRoleName(userID), scope).Find<int64_t>();
  }));
  return !rows.empty();
}

}  // namespace lumeris::resourcepermissions
