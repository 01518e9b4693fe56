#include "base/tasks/clock.h"
#include "pkg/models/user.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/paging.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/services/user/filter.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/strings.h"

namespace lumeris::sqlstore {
namespace {

using brelko::builder::Cond;
using brelko::builder::Expr;

Result<Cond> SearchCondition(const DBSession& session, const setting::Cfg& cfg, const models::SearchUsersQuery& query) {
  Cond condition = Expr("u.is_service_account = ?", false);
  if (query.OrgId > 0) {
    condition.AndWith(Expr("org_id = ?", query.OrgId));
  }
  if (cfg.RBACEnabled) {
    const auto readable =
        TRY(accesscontrol::Filter(query.SignedInUser, "u.id", "global.users:id:", {accesscontrol::ActionUsersRead}));
    condition.AndWith(Expr(readable.Where, readable.Args));
  }
  condition.AndWith(UserContains(session, query.Query));
  if (query.IsDisabled) {
    condition.AndWith(Expr("is_disabled = ?", *query.IsDisabled));
  }
  if (!query.AuthModule.empty()) {
    condition.AndWith(Expr("auth_module=?", query.AuthModule));
  }
  return condition;
}

brelko::Session& MatchingUsers(DBSession& session, const Cond& condition, const models::SearchUsersQuery& query) {
  session.Table("user").Alias("u").Where(condition);
  for (const auto& filter : query.Filters) {
    if (const auto join = filter->JoinCondition()) {
      session.Join(join->Operator, join->Table, join->Params);
    }
    if (const auto in = filter->InCondition()) {
      session.In(in->Condition, in->Params);
    }
    if (const auto where = filter->WhereCondition()) {
      session.Where(where->Condition, where->Params);
    }
  }
  return session;
}

}  // namespace

Result<models::SearchUserQueryResult> SQLStore::SearchUsers(const Context& ctx, const models::SearchUsersQuery& query) {
  return FromSession(ctx, [&](DBSession& session) -> Result<models::SearchUserQueryResult> {
    const Cond condition = TRY(SearchCondition(session, cfg, query));
    models::SearchUserQueryResult found;

    JoinNewestExternalLogin(session, "u.id");
    if (query.Limit > 0) {
      session.Limit(query.Limit, PageOffset(query.Limit, query.Page));
    }
    TRY(MatchingUsers(session, condition, query)
            .Cols("u.id", "u.email", "u.name", "u.login", "u.is_admin", "u.is_disabled", "u.last_seen_at",
                  "user_auth.auth_module")
            .Asc("u.login", "u.email")
            .Find(found.Users));
    for (models::UserSearchHitDTO& hit : found.Users) {
      hit.LastSeenAtAge = util::GetAgeString(hit.LastSeenAt, clock.Now());
    }

    if (!query.AuthModule.empty()) {
      JoinNewestExternalLogin(session, "u.id");
    }
    found.TotalCount = TRY(MatchingUsers(session, condition, query).Count());
    return found;
  });
}

}  // namespace lumeris::sqlstore
