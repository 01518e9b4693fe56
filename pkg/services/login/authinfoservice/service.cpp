/*
 * Decides which account an external identity belongs to and keeps the link between them.
 * LookupAndUpdate tries the identity's stored link first and then the account with both its
 * address and its login; a known link is marked as used, while an account without one goes through
 * TakeOver. The look-up asks for no lock, so TakeOver reads the account again under one and gives
 * up if the names no longer agree. TakeOverSelfNamed uses the same step without an identity, so no
 * link comes of it.
 */
#include "pkg/services/login/authinfoservice/service.h"

#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "pkg/models/user_token_service.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/user/user.h"

namespace lumeris::authinfoservice {
namespace {

/// Its providers need not name an id, so its links are also looked for from the user's side.
constexpr std::string_view GenericOAuthModule = "oauth_generic_oauth";

// An absent id and 0 both mean that any user will do; an expected 5 accepts 5 and refuses 7.
bool IsExpected(const models::UserLookupParams& params, int64_t userID) {
  const int64_t expected = params.UserID.value_or(0);
  return expected == 0 || expected == userID;
}

}  // namespace

Result<models::ExternalUserInfo> Implementation::GetExternalUserInfoByLogin(
    const Context& ctx, const models::GetExternalUserInfoByLoginQuery& query) {
  const user::User user = TRY(services.Users.GetByLogin(ctx, {.LoginOrEmail = query.LoginOrEmail}));
  const models::UserAuth link = TRY(GetAuthInfo(ctx, {.UserId = user.ID}));
  return models::ExternalUserInfo{.AuthModule = link.AuthModule,
                                  .AuthId = link.AuthId,
                                  .UserId = user.ID,
                                  .Email = user.Email,
                                  .Login = user.Login,
                                  .Name = user.Name,
                                  .IsDisabled = user.IsDisabled};
}

Result<user::User> Implementation::LookupAndUpdate(const Context& ctx, const models::GetUserByAuthInfoQuery& query) {
  std::optional<Match> match = TRY(LookupAndFix(ctx, query));
  if (!match) {
    user::User known = TRY(LookupByEmailAndLogin(ctx, query.UserLookupParams));
    match = Match{.User = std::move(known)};
  }
  auto& [user, link] = *match;
  // Without an id LookupAndFix skips the links, and the user is known by names alone. Finding the
  // link of the earlier sign-in here keeps a second one with an empty AuthId from adding another
  // row.
  if (query.AuthModule == GenericOAuthModule) {
    const models::GetAuthInfoQuery own{.UserId = user.ID, .AuthModule = query.AuthModule, .AuthId = query.AuthId};
    if (std::optional<models::UserAuth> found = TRY(FindLink(ctx, own))) {
      link = std::move(found);
    }
  }
  if (link) {
    TRY(UpdateAuthInfoDate(ctx, *link));
    return std::move(user);
  }
  return TakeOver(ctx, user, query);
}

Result<> Implementation::TakeOverSelfNamed(const Context& ctx, int64_t userID, std::string_view email) {
  const user::User account = TRY(
      services.DB.FromSession(ctx, [&](db::DBSession& session) { return sqlstore::GetOrdinaryUser(session, userID); }));
  if (!account.IsSelfNamed) {
    return {};
  }
  // The login is one that the user picked himself, so it doesn't show that the account is the
  // identity's; the address has to agree as well.
  if (!sqlstore::IsSameIdentity(account.Email, email)) {
    logger.Warn("An identity with another address doesn't get the self-named account that has its login", "userId",
                userID, "email", email);
    return user::ErrUserNotFound;
  }
  return TakeOver(ctx, account, {}).Status();
}

Result<std::optional<Implementation::Match>> Implementation::LookupAndFix(const Context& ctx,
                                                                          const models::GetUserByAuthInfoQuery& query) {
  if (query.AuthModule.empty() || query.AuthId.empty()) {
    return std::nullopt;
  }
  const std::optional<models::UserAuth> link =
      TRY(FindLink(ctx, {.AuthModule = query.AuthModule, .AuthId = query.AuthId}));
  if (!link) {
    return std::nullopt;
  }
  if (IsExpected(query.UserLookupParams, link->UserId)) {
    Result<user::User> linked = services.Users.GetByID(ctx, {.Id = link->UserId});
    // A missing user falls through to the deletion below, as does a link to somebody else than
    // expected. Another error is returned, so a failing database doesn't cost a good link.
    if (!linked.Is(user::ErrUserNotFound)) {
      user::User user = TRY(std::move(linked));
      return Match{std::move(user), link};
    }
  }
  // A failed deletion is only logged, for the sign-in can still succeed by address and login.
  if (const Result<> deleted = DeleteAuthInfo(ctx, *link); !deleted) {
    logger.Error("Error removing user_auth entry", "error", deleted.Err());
  }
  return std::nullopt;
}

Result<user::User> Implementation::LookupByEmailAndLogin(const Context& ctx, const models::UserLookupParams& params) {
  if (params.Email.value_or("").empty()) {
    return user::ErrUserNotFound;
  }
  user::User user = TRY(services.Users.GetByEmail(ctx, {.Email = *params.Email}));
  if (!IsExpected(params, user.ID) || !TRY(HasLogin(ctx, user, params.Login))) {
    logger.Error(
        "Login failed. Login user's Email is already used with another user. Please change this user's Email, change "
        "another user's Email or delete another user in Lumeris.",
        "login user", params.Login.value_or(""), "another user", user.Login, "Email", *params.Email);
    return user::ErrUserNotFound;
  }
  return user;
}

Result<user::User> Implementation::TakeOver(const Context& ctx, const user::User& found,
                                            const models::GetUserByAuthInfoQuery& query) {
  if (found.IsSelfNamed) {
    logger.Info("Ending the password and the sessions of a self-named account that gets an external login", "userId",
                found.ID, "authModule", query.AuthModule);
    // Committed first, because a sign-in that is under way checks the password again once its session is stored.
    TRY(services.DB.WithTransactionalDbSession(ctx, [&](db::DBSession& session) {
      // The password is named among the columns but left empty in the user, which clears it. The
      // condition skips an account that another request has taken over already, whose new password
      // has to stay.
      return session.ID(found.ID)
          .Where("is_self_named = ?", true)
          .Cols("password", "updated")
          .Update(user::User{.Updated = services.Clock.Now()})
          .Status();
    }));
  }
  return services.DB.FromSharedTransaction(ctx, [&](const Context& inside) -> Result<user::User> {
    db::DBSession& session = *db::CarriedTransaction(inside);
    // Applies to the read that follows: a rename has to wait until the link is stored, and then
    // sees it.
    session.ForUpdate();
    user::User user = TRY(sqlstore::GetOrdinaryUser(session, found.ID));
    // The names, or who has chosen them, may have changed since the look-up. Another first request may also have
    // brought the directory's spelling, which changes nothing.
    if (!sqlstore::IsSameIdentity(user.Email, found.Email) || !sqlstore::IsSameIdentity(user.Login, found.Login) ||
        (user.IsSelfNamed && !found.IsSelfNamed)) {
      // An account that became self-named since the look-up is refused, since its password was not
      // cleared above. The reverse passes: another request has finished the takeover.
      return user::ErrUserNotFound;
    }
    // Another first request of the same person may have ended the sessions, and she may have a new one by now.
    if (user.IsSelfNamed) {
      TRY(services.AuthTokens.RevokeAllUserTokens(inside, user.ID));
      user.IsSelfNamed = false;
      TRY(session.ID(user.ID).Cols("is_self_named").Update(user));
    }
    if (query.AuthModule == models::AuthModuleLDAP) {
      TRY(DeleteFormerEntries(inside, user.ID, query.AuthId));
    }
    // No module means no identity to link, as in the call from TakeOverSelfNamed.
    if (!query.AuthModule.empty()) {
      TRY(SetAuthInfo(inside, {.AuthModule = query.AuthModule, .AuthId = query.AuthId, .UserId = user.ID}));
    }
    return user;
  });
}

// With accounts "élodie" and "ÉLODIE", an identity that has the address of the first and the login
// of the second gets neither: the exact spelling leads to an id other than the user's.
Result<bool> Implementation::HasLogin(const Context& ctx, const user::User& user,
                                      const std::optional<std::string>& login) {
  if (!login || !sqlstore::IsSameLogin(services.Cfg, user.Login, *login)) {
    return false;
  }
  if (user.Login == *login) {
    return true;
  }
  // From when letter case counted, another account may have just that login.
  const Result<user::User> holder = services.Users.GetByLogin(ctx, {.LoginOrEmail = *login});
  if (holder.Is(user::ErrUserNotFound)) {
    return false;
  }
  return TRY(holder).ID == user.ID;
}

Result<> Implementation::Run(const Context& ctx) {
  logger.Debug("Started AuthInfo Metrics collection service");
  return tasks::WaitForEnd(ctx);
}

}  // namespace lumeris::authinfoservice
