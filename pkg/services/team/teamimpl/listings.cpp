/*
 * Builds and runs the queries for searching teams, reading one team and listing members. The team
 * queries are put together from fragments that carry their text and arguments side by side, so the
 * order of appending must follow the order of the placeholders. Access control narrows which teams
 * a search finds, but for members it only blanks the address and the name.
 */
#include "pkg/services/team/teamimpl/listings.h"

#include "base/text/strings.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/services/sqlstore/paging.h"
#include "pkg/services/sqlstore/teams.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::team {
namespace {

using brelko::builder::Fragment;
using sqlstore::DBSession;

// The hidden logins that the member counts leave out. Callers still count themselves: with ann and
// bob hidden, ann gets {bob} and cid gets both. Without a caller, or for a server administrator,
// nobody is left out.
std::vector<std::string> UncountedLogins(const user::SignedInUser* caller,
                                         const std::set<std::string, std::less<>>& hiddenUsers) {
  if (caller == nullptr || caller->IsZephrinAdmin) {
    return {};
  }
  std::vector<std::string> logins(hiddenUsers.begin(), hiddenUsers.end());
  std::erase(logins, caller->Login);
  return logins;
}

/// The clauses FROM and WHERE for the teams of an organisation; with a member, only for the member's teams.
Fragment FromTeams(int64_t orgID, int64_t memberID) {
  Fragment from{" FROM team AS team", {}};
  if (memberID != 0) {
    // With the organisation, which is always the team's, the unique index finds the membership at once.
    from.Append(
        {" INNER JOIN team_member ON team.id = team_member.team_id AND team.org_id = team_member.org_id"
         " AND team_member.user_id = ?",
         {memberID}});
  }
  // WHERE is written in either case, so callers can append further conditions that begin with
  // "and".
  from.Append({" WHERE team.org_id = ?", {orgID}});
  return from;
}

Result<Fragment> FromMatchingTeams(const migrator::Dialect& dialect, const models::SearchTeamsQuery& query,
                                   bool enforce) {
  Fragment from = FromTeams(query.OrgId, query.UserIdFilter);
  if (!query.Query.empty()) {
    // The search text travels as an argument and not in the statement. "OP" is wrapped to "%OP%"
    // before the dialect turns it into its pattern.
    from.Append(
        {text::Format(" and team.name %s ?", dialect.LikeStr()), {dialect.SearchPattern("%" + query.Query + "%")}});
  }
  if (!query.Name.empty()) {
    from.Append({" and team.name = ?", {query.Name}});
  }
  // Being part of the shared fragment, this condition applies to the total as well as to the page,
  // so teams that the caller may not read are not counted either.
  if (enforce) {
    const auto readable =
        TRY(accesscontrol::Filter(query.SignedInUser, "team.id", "teams:id:", {accesscontrol::ActionTeamsRead}));
    from.Append({" and" + readable.Where, readable.Args});
  }
  return from;
}

}  // namespace

Result<models::SearchTeamQueryResult> Search(DBSession& session, const models::SearchTeamsQuery& query, bool enforce) {
  const migrator::Dialect& dialect = session.GetDialect();
  const Fragment from = TRY(FromMatchingTeams(dialect, query, enforce));

  Fragment page = sqlstore::SelectTeams(dialect, UncountedLogins(query.SignedInUser, query.HiddenUsers));
  // team_member is joined only under this same condition in `FromTeams`; selecting the column
  // without the join would make the statement fail.
  if (query.UserIdFilter != 0) {
    page.Text += ", team_member.permission";
  }
  page.Append(from);
  page.Text += " order by team.name asc";
  // Without a positive limit the whole result is returned and the page number is ignored.
  if (query.Limit > 0) {
    page.Text += dialect.LimitOffset(query.Limit, sqlstore::PageOffset(query.Limit, query.Page));
  }

  models::SearchTeamQueryResult found;
  TRY(session.SQL(page.Text, page.Args).Find(found.Teams));
  // Counts over the same FROM and WHERE but without the limit: three matching teams with a limit
  // of 2 give two rows and a total of 3.
  TRY(session.SQL("SELECT COUNT(*)" + from.Text, from.Args).Get(found.TotalCount));
  return found;
}

Result<models::TeamDTO> GetById(DBSession& session, const models::GetTeamByIdQuery& query) {
  Fragment select = sqlstore::SelectTeams(session.GetDialect(), UncountedLogins(query.SignedInUser, query.HiddenUsers));
  // With a `UserIdFilter`, a team that exists but does not have that user as a member is reported
  // as not found too.
  select.Append(FromTeams(query.OrgId, query.UserIdFilter));
  select.Append({" and team.id = ?", {query.Id}});
  models::TeamDTO team;
  if (!TRY(session.SQL(select.Text, select.Args).Get(team))) {
    return models::ErrTeamNotFound;
  }
  return team;
}

Result<std::vector<models::TeamMemberDTO>> GetMembers(DBSession& session, const models::GetTeamMembersQuery& query,
                                                      bool enforce) {
  const std::string users = sqlstore::UserTable(session);
  const std::string userID = text::Concat(users, ".", session.GetDialect().Quote("id"));
  // Stands in while access control is off, so that the join below matches each member. The leading
  // space matters because the text is put directly behind "AND".
  accesscontrol::SQLFilter filter{.Where = " 1 = 1"};
  if (enforce) {
    // The filter goes into the condition of the LEFT join and not into WHERE, where it would drop
    // unreadable members from the list altogether.
    filter = TRY(accesscontrol::Filter(query.SignedInUser, userID, "users:id:", {accesscontrol::ActionOrgUsersRead}));
  }
  session.Table("team_member").Join("INNER", users, "team_member.user_id=" + userID);
  // The columns of "readable" are NULL for members whom the caller may not read.
  session.Join("LEFT", {"user", "readable"}, text::Concat("readable.id=", userID, " AND", filter.Where), filter.Args);
  session.Where(sqlstore::NotServiceAccountFilter(session));
  sqlstore::JoinNewestExternalLogin(session, "team_member.user_id");
  // A zero id leaves its condition out, here and below, so a query without ids spans
  // organisations, teams and users.
  if (query.OrgId != 0) {
    session.Where("team_member.org_id=?", query.OrgId);
  }
  if (query.TeamId != 0) {
    session.Where("team_member.team_id=?", query.TeamId);
  }
  if (query.UserId != 0) {
    session.Where("team_member.user_id=?", query.UserId);
  }
  // False means no restriction, not "internal only".
  if (query.External) {
    session.Where("team_member.external=?", true);
  }
  // Sorting uses the user's real login and email, not the "readable" columns, so the order does
  // not depend on what the caller may read.
  return session
      .Cols("team_member.org_id", "team_member.team_id", "team_member.user_id", "readable.email", "readable.name",
            "user.login", "team_member.external", "team_member.permission", "user_auth.auth_module")
      .Asc("user.login", "user.email")
      .Find<models::TeamMemberDTO>();
}

}  // namespace lumeris::team
