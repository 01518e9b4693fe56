#include "pkg/services/user/signed_in_user.h"

#include <algorithm>

#include "base/localcache/cache.h"
#include "pkg/models/team.h"
#include "pkg/models/user.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/services/sqlstore/teams.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {

/// A row of `SignedInUserSQL`: the caller, or one of his teams beside his own id.
struct CallerOrTeam : user::SignedInUser {
  std::optional<std::string> NameOfOrg;  ///< None if the organisation is gone.
  int64_t TeamID = 0;
};
RECORD(CallerOrTeam);

DESCRIBE(CallerOrTeam, EMBEDDED(user::SignedInUser), FIELD(NameOfOrg, .orm = "name_of_org"),
         FIELD(TeamID, .orm = "team_id"));

namespace {

using brelko::builder::Fragment;

/// The only module whose id for the user is passed on.
constexpr std::string_view CatalogPortalModule = "oauth_catalog_portal";

/// Runs for nearly every request, so one statement reads the caller and his teams. Planning it takes longer than
/// running it, and grows with each join: hence the subqueries, and teams of all organisations. Takes the table of
/// users, the organisation, the condition, and whose teams.
constexpr std::string_view SignedInUserSQL = R"(SELECT
  u.id AS user_id,
  org_user.org_id AS org_id,
  (SELECT name FROM org WHERE org.id = org_user.org_id) AS name_of_org,
  org_user.role AS org_role,
  user_auth.auth_module AS external_auth_module,
  user_auth.auth_id AS external_auth_id,
  u.login AS login,
  u.name AS name,
  u.email AS email,
  u.is_service_account AS is_service_account,
  (SELECT COUNT(*) FROM org_user where org_user.user_id = u.id) AS org_count,
  u.is_admin AS is_zephrin_admin,
  u.is_disabled AS is_disabled,
  u.help_flags1 AS help_flags1,
  u.last_seen_at AS last_seen_at,
  NULL AS team_id
  FROM %s as u
  LEFT OUTER JOIN user_auth on user_auth.user_id = u.id
  LEFT OUTER JOIN org_user on org_user.org_id = %s and org_user.user_id = u.id
  WHERE %s
  UNION ALL
  SELECT user_id, (SELECT org_id FROM team WHERE team.id = team_member.team_id),
    NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, team_id
  FROM team_member
  WHERE user_id %s)";

constexpr std::string_view FromTeamsOfUserSQL = R"( FROM team as team
  INNER JOIN team_member on team.id = team_member.team_id
  WHERE team.org_id = ? and team_member.user_id = ?)";

Result<Fragment> UserCondition(const setting::Cfg& cfg, const models::GetSignedInUserQuery& query) {
  if (query.UserId > 0) {
    return Fragment{"u.id=?", {query.UserId}};
  }
  return query.Login.empty() ? UserIdentifiedBy("u.email", query.Email, cfg.CaseInsensitiveLogin)
                             : UserIdentifiedBy("u.login", query.Login, cfg.CaseInsensitiveLogin);
}

/// The rows of teams have neither id nor login nor address.
auto FindCaller(std::vector<CallerOrTeam>& rows, const models::GetSignedInUserQuery& query) {
  if (query.UserId > 0) {
    return std::ranges::find(rows, 0, &CallerOrTeam::TeamID);
  }
  return query.Login.empty() ? FindIdentity(rows, query.Email, &CallerOrTeam::Email)
                             : FindIdentity(rows, query.Login, &CallerOrTeam::Login);
}

}  // namespace

Result<user::SignedInUser> SQLStore::GetSignedInUser(const Context& ctx, const models::GetSignedInUserQuery& query) {
  const Fragment condition = TRY(UserCondition(cfg, query));
  const std::string org = query.OrgId > 0 ? std::to_string(query.OrgId) : "u.org_id";
  sql::Values args = condition.Args;
  args.insert(args.end(), condition.Args.begin(), condition.Args.end());
  std::vector<CallerOrTeam> rows = TRY(FromSession(ctx, [&](DBSession& session) {
    const std::string users = UserTable(session);
    const std::string members =
        query.UserId > 0 ? "= ?" : text::Format("IN (SELECT u.id FROM %s as u WHERE %s)", users, condition.Text);
    return session.SQL(text::Format(SignedInUserSQL, users, org, condition.Text, members), args).Find<CallerOrTeam>();
  }));

  const auto found = FindCaller(rows, query);
  if (found == rows.end()) {
    return user::ErrUserNotFound;
  }
  user::SignedInUser caller = *found;
  if (found->NameOfOrg) {
    caller.OrgName = *found->NameOfOrg;
  } else {
    caller.OrgID = 0;
  }
  if (caller.OrgRole.Empty()) {
    caller.OrgID = -1;
    caller.OrgName = "Org missing";
  }
  if (caller.ExternalAuthModule != CatalogPortalModule) {
    caller.ExternalAuthID.clear();
  }
  for (const CallerOrTeam& row : rows) {
    // Without regard to letter case, a login may belong to several users.
    if (row.TeamID != 0 && row.UserID == caller.UserID && row.OrgID == caller.OrgID && caller.OrgID > 0) {
      caller.Teams.push_back(row.TeamID);
    }
  }
  return caller;
}

Result<user::SignedInUser> SQLStore::GetSignedInUserWithCacheCtx(const Context& ctx,
                                                                 const models::GetSignedInUserQuery& query) {
  if (cache == nullptr || query.UserId <= 0) {
    return GetSignedInUser(ctx, query);
  }
  if (auto cached = cache->Get<user::SignedInUser>(SignedInUserCacheKey(query.UserId, query.OrgId))) {
    return std::move(*cached);
  }
  user::SignedInUser caller = TRY(GetSignedInUser(ctx, query));
  // Never under "the current organisation", so that a switch to another one shows at once.
  cache->Set(SignedInUserCacheKey(query.UserId, caller.OrgID), caller, SignedInUserLifetime);
  return caller;
}

Result<std::vector<models::TeamDTO>> SQLStore::GetTeamsByUser(const Context& ctx,
                                                              const models::GetTeamsByUserQuery& query) {
  Fragment select = SelectTeams(*dialect);
  select.Append({std::string(FromTeamsOfUserSQL), {query.OrgId, query.UserId}});
  if (cfg.RBACEnabled) {
    const auto readable =
        TRY(accesscontrol::Filter(query.SignedInUser, "team.id", "teams:id:", {accesscontrol::ActionTeamsRead}));
    select.Append({" and" + readable.Where, readable.Args});
  }
  return FromSession(ctx,
                     [&](DBSession& session) { return session.SQL(select.Text, select.Args).Find<models::TeamDTO>(); });
}

}  // namespace lumeris::sqlstore
