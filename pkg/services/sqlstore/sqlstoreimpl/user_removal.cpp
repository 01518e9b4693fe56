#include "pkg/models/user.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/sqlstoreimpl/failed_logins.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"

namespace lumeris::sqlstore {
namespace {

Result<> SetDisabled(DBSession& session, const std::vector<int64_t>& userIDs, bool isDisabled) {
  return session.In("id", userIDs)
      .And(NotServiceAccountFilter(session))
      .Cols("is_disabled")
      .Update(user::User{.IsDisabled = isDisabled})
      .Status();
}

}  // namespace

Result<> SQLStore::DisableUser(const Context& ctx, const models::DisableUserCommand& command) {
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Locked, so that of several calls that enable the account at once only one finds it disabled.
    session.ForUpdate();
    const user::User before = TRY(GetOrdinaryUser(session, command.UserId));
    TRY(SetDisabled(session, {command.UserId}, command.IsDisabled));
    // Enabling an enabled account forgets nothing, or a script that does so again and again would let anybody guess at
    // its password without limit.
    return before.IsDisabled && !command.IsDisabled ? ForgetFailedLogins(session, cfg, before) : Result<>();
  });
}

Result<> SQLStore::BatchDisableUsers(const Context& ctx, const models::BatchDisableUsersCommand& command) {
  if (command.UserIds.empty()) {
    return {};
  }
  return WithTransactionalDbSession(
      ctx, [&](DBSession& session) { return SetDisabled(session, command.UserIds, command.IsDisabled); });
}

Result<> SQLStore::DeleteUser(const Context& ctx, const models::DeleteUserCommand& command) {
  return WithTransactionalDbSession(
      ctx, [&](DBSession& session) { return DeleteUserInTransaction(session, command.UserId); });
}

}  // namespace lumeris::sqlstore
