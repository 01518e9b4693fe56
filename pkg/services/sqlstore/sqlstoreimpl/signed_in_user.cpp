#include "pkg/services/user/signed_in_user.h"

#include "pkg/infra/localcache/cache.h"
#include "pkg/models/team.h"
#include "pkg/models/user.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/services/sqlstore/teams.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {
namespace {

using brelko::builder::Fragment;

/// The only module whose id for the user is passed on.
constexpr std::string_view CatalogPortalModule = "oauth_catalog_portal";

/// Takes the table of users, the organisation and the condition.
constexpr std::string_view SignedInUserSQL = R"(SELECT
  u.id AS user_id,
  u.is_admin AS is_zephrin_admin,
  u.email AS email,
  u.login AS login,
  u.name AS name,
  u.is_disabled AS is_disabled,
  u.help_flags1 AS help_flags1,
  u.last_seen_at AS last_seen_at,
  (SELECT COUNT(*) FROM org_user where org_user.user_id = u.id) AS org_count,
  user_auth.auth_module AS external_auth_module,
  user_auth.auth_id AS external_auth_id,
  org.name AS org_name,
  org_user.role AS org_role,
  org.id AS org_id,
  u.is_service_account AS is_service_account
  FROM %s as u
  LEFT OUTER JOIN user_auth on user_auth.user_id = u.id
  LEFT OUTER JOIN org_user on org_user.org_id = %s and org_user.user_id = u.id
  LEFT OUTER JOIN org on org.id = org_user.org_id
  WHERE %s)";

/// Runs for nearly every request. No index of team_member begins with the user, so a join would read all memberships of
/// the organisation; this asks the unique index once for each team.
constexpr std::string_view TeamIDsOfUserSQL = R"(SELECT id FROM team WHERE org_id = ? AND EXISTS (
  SELECT 1 FROM team_member
  WHERE team_member.org_id = team.org_id AND team_member.team_id = team.id AND team_member.user_id = ?))";

constexpr std::string_view FromTeamsOfUserSQL = R"( FROM team as team
  INNER JOIN team_member on team.id = team_member.team_id
  WHERE team.org_id = ? and team_member.user_id = ?)";

Result<Fragment> UserCondition(const migrator::Dialect& dialect, const setting::Cfg& cfg,
                               const models::GetSignedInUserQuery& query) {
  if (query.UserId > 0) {
    return Fragment{"u.id=?", {query.UserId}};
  }
  return query.Login.empty() ? UserIdentifiedBy(dialect, "u.email", query.Email, cfg.CaseInsensitiveLogin)
                             : UserIdentifiedBy(dialect, "u.login", query.Login, cfg.CaseInsensitiveLogin);
}

}  // namespace

Result<user::SignedInUser> SQLStore::GetSignedInUser(const Context& ctx, const models::GetSignedInUserQuery& query) {
  const Fragment condition = TRY(UserCondition(*dialect, cfg, query));
  const std::string org = query.OrgId > 0 ? std::to_string(query.OrgId) : "u.org_id";
  return FromSession(ctx, [&](DBSession& session) -> Result<user::SignedInUser> {
    user::SignedInUser caller;
    session.SQL(text::Format(SignedInUserSQL, UserTable(session), org, condition.Text), condition.Args);
    if (!TRY(session.Get(caller))) {
      return user::ErrUserNotFound;
    }
    if (caller.OrgRole.Empty()) {
      caller.OrgID = -1;
      caller.OrgName = "Org missing";
    }
    if (caller.ExternalAuthModule != CatalogPortalModule) {
      caller.ExternalAuthID.clear();
    }
    caller.Teams = TRY(session.SQL(TeamIDsOfUserSQL, caller.OrgID, caller.UserID).Find<int64_t>());
    return caller;
  });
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
