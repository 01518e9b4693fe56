#include "pkg/services/user/userimpl/removal.h"

#include "base/tasks/group.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/org/org.h"
#include "pkg/services/preference/preference.h"
#include "pkg/services/quota/quota.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/retry.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/star/star.h"
#include "pkg/services/teamguardian/team_guardian.h"
#include "pkg/services/userauth/userauth.h"

namespace lumeris::user {
namespace {

constexpr int64_t AllOrgs = 0;
constexpr Duration CleanUpTimeout = 1min;

using CleanUp = std::function<Result<>(const Context&)>;

Result<> DeleteRow(db::DBSession& session, int64_t userID) {
  TRY(sqlstore::LockServerAdmins(session));
  // Without the lock MySQL would show the account as it was before the wait for the administrators.
  session.ForUpdate();
  const User account = TRY(sqlstore::GetOrdinaryUser(session, userID));
  TRY(session.ID(userID).Delete(User{}));
  return account.IsAdmin ? sqlstore::ValidateOneAdminLeft(session) : Result<>();
}

std::vector<CleanUp> CleanUpsFor(const Dependencies& services, int64_t userID) {
  return {
      [&, userID](const Context& ctx) { return services.Stars.DeleteByUser(ctx, userID); },
      [&, userID](const Context& ctx) { return services.Orgs.DeleteUserFromAll(ctx, userID); },
      [&, userID](const Context& ctx) { return services.Dashboards.DeleteACLByUser(ctx, userID); },
      [&, userID](const Context& ctx) { return services.Preferences.DeleteByUser(ctx, userID); },
      [&, userID](const Context& ctx) { return services.TeamGuardian.DeleteByUser(ctx, userID); },
      [&, userID](const Context& ctx) { return services.UserAuth.Delete(ctx, userID); },
      [&, userID](const Context& ctx) { return services.UserAuth.DeleteToken(ctx, userID); },
      [&, userID](const Context& ctx) { return services.Quotas.DeleteByUser(ctx, userID); },
      [&, userID](const Context& ctx) { return services.AccessControl.DeleteUserPermissions(ctx, AllOrgs, userID); },
      // Without its stars the user's query history expires.
      [&, userID](const Context& ctx) {
        return services.Store.WithDbSession(ctx, [&](db::DBSession& session) {
          return session.Exec("DELETE FROM query_history_star WHERE user_id = ?", userID).Status();
        });
      },
  };
}

/// The clean-ups compete for SQLite's one write lock, and most have no transaction that would be repeated.
Result<> RunWithRetries(const Context& ctx, const migrator::Dialect& dialect, const CleanUp& cleanUp) {
  for (int retry = 0;; retry++) {
    Result<> done = cleanUp(ctx);
    if (done || !TRY(sqlstore::PauseForRetry(ctx, dialect, done.Err(), retry))) {
      return done;
    }
  }
}

Result<> RunSideBySide(const Context& ctx, const migrator::Dialect& dialect, const std::vector<CleanUp>& cleanUps) {
  // One failure must not leave the user's sessions and permissions behind.
  tasks::Group group(ctx, tasks::Group::OnFailure::KeepGoing);
  for (const CleanUp& cleanUp : cleanUps) {
    group.Start([&](const Context& taskCtx) { return RunWithRetries(taskCtx, dialect, cleanUp); });
  }
  return group.Wait();
}

}  // namespace

Result<> RemoveAccount(const Context& ctx, const Dependencies& services, int64_t userID) {
  TRY(services.Store.WithTransactionalDbSession(ctx,
                                                [&](db::DBSession& session) { return DeleteRow(session, userID); }));
  const std::vector<CleanUp> cleanUps = CleanUpsFor(services, userID);
  if (db::CarriedTransaction(ctx) == nullptr) {
    // The account cannot be deleted a second time, so what a caller who hangs up left undone would stay for ever.
    return RunSideBySide(ctx.Detached().WithTimeout(CleanUpTimeout), services.Store.GetDialect(), cleanUps);
  }
  // A caller's transaction serves one task at a time, and a failure takes back all of it.
  for (const CleanUp& cleanUp : cleanUps) {
    TRY(cleanUp(ctx));
  }
  return {};
}

}  // namespace lumeris::user
