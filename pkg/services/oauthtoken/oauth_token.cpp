/*
 * Gives out the OAuth token of a user's latest login and, once it has run out, trades its refresh
 * token for a new one and stores that. GetCurrentOAuthToken returns a token that still holds at
 * once. Otherwise it joins the one refresh that runs for this user; RefreshInTurn takes a lock
 * that the servers share, and Refresh reads the login again before it asks the provider. The
 * refreshes run in a group that belongs to the service and not to its callers, so they work on
 * copies of the user's id and login name.
 */
#include "pkg/services/oauthtoken/oauth_token.h"

#include "base/tasks/wait.h"
#include "pkg/infra/serverlock/serverlock.h"
#include "pkg/login/social/connector.h"
#include "pkg/login/social/social.h"
#include "pkg/registry/lifetime.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::oauthtoken {
namespace {

constexpr Duration ShutdownGrace = 5s;

/// For what the provider does, and the waiting for another server's turn before it.
constexpr Duration RefreshTimeout = oauth2::RequestTimeout;
// Starts anew once the provider has answered, so a slow answer leaves the database its full time.
// The storing and the reading after it share these 30 seconds.
constexpr Duration StoringTimeout = 30s;
/// A server whose turn is older has died in it.
constexpr Duration LongestTurn = RefreshTimeout + StoringTimeout + 10s;
constexpr Duration TurnPause = 100ms;

oauth2::Token TokenOf(const models::UserAuth& link) {
  return {.AccessToken = link.OAuthAccessToken,
          .TokenType = link.OAuthTokenType,
          .RefreshToken = link.OAuthRefreshToken,
          .Expiry = link.OAuthExpiry,
          .Extra = link.OAuthIdToken.empty() ? json::Value() : json::Value::Object({{"id_token", link.OAuthIdToken}})};
}

// Tells whether Renew has handed back the token it was given, so that there is nothing to store. A
// difference in Extra, such as another ID token, doesn't count.
bool TokensEq(const oauth2::Token& left, const oauth2::Token& right) {
  return left.AccessToken == right.AccessToken && left.RefreshToken == right.RefreshToken &&
         left.Expiry == right.Expiry && left.TokenType == right.TokenType;
}

}  // namespace

struct OAuthTokenService::Owner {
  int64_t ID;
  std::string Login;
};

struct OAuthTokenService::Login {
  models::UserAuth Link;
  oauth2::Token Token;
  const social::SocialConnector& Provider;
  http::Client Via;
};

// A stop starts the timer that cancels the refreshes later. `stop` is declared after `limit`, so
// the timer exists before the callback can run, and the subscription is gone before the timer.
OAuthTokenService::OAuthTokenService(const Services& services)
    : services(services), stop(services.Lifetime.GetContext().OnDone([this] { limit.Set(ShutdownGrace); })) {}

// Refreshes use `this`, so they must end before the members go. `stop` and `limit` still work
// while this waits, which lets a stop of the server end a refresh that hangs.
OAuthTokenService::~OAuthTokenService() {
  refreshing.Wait().Ignore();
}

bool OAuthTokenService::IsOAuthPassThruEnabled(const datasources::DataSource& dataSource) {
  return dataSource.JsonData.Get("oauthPassThru").MustBool();
}

std::optional<oauth2::Token> OAuthTokenService::GetCurrentOAuthToken(const Context& ctx,
                                                                     const user::SignedInUser* user) const {
  if (user == nullptr) {
    return std::nullopt;
  }
  const Owner owner{user->UserID, user->Login};
  std::optional<Login> latest = LatestLogin(ctx, owner);
  if (!latest) {
    return std::nullopt;
  }
  if (latest->Token.IsValidAt(services.Clock.Now())) {
    return std::move(latest->Token);
  }
  logger.Debug("OAuth token has run out", "userId", owner.ID, "username", owner.Login);
  const auto refresh = [this, owner](const Context& running) { return RefreshInTurn(running, owner); };
  // Callers with the same user id share one run of the lambda and its result. Without a refresh
  // token there is nothing to offer the provider, so the error is set at once and no turn is
  // taken.
  const Result<std::optional<oauth2::Token>> refreshed = latest->Token.RefreshToken.empty()
                                                             ? oauth2::ErrNoRefreshToken
                                                             : refreshes.DoInGroup(ctx, owner.ID, refreshing, refresh);
  if (!refreshed && !refreshed.Is(ErrCanceled)) {
    logger.Error("failed to retrieve OAuth access token", "provider", latest->Link.AuthModule, "userId", owner.ID,
                 "username", owner.Login, "error", refreshed.Err());
  }
  return refreshed.Or(std::nullopt);
}

std::map<std::string, std::string> OAuthTokenService::PassThruHeaders(const Context& ctx,
                                                                      const datasources::DataSource& dataSource,
                                                                      const user::SignedInUser& user) const {
  std::map<std::string, std::string> headers;
  if (!IsOAuthPassThruEnabled(dataSource)) {
    return headers;
  }
  if (const std::optional<oauth2::Token> token = GetCurrentOAuthToken(ctx, &user)) {
    headers["Authorization"] = token->Authorization();
    if (!token->IDToken().empty()) {
      headers["X-ID-Token"] = token->IDToken();
    }
  }
  return headers;
}

std::optional<OAuthTokenService::Login> OAuthTokenService::LatestLogin(const Context& ctx, const Owner& owner) const {
  Result<models::UserAuth> link = services.AuthInfo.GetAuthInfo(ctx, {.UserId = owner.ID});
  if (link.Is(user::ErrUserNotFound)) {
    logger.Debug("no OAuth token for user found", "userId", owner.ID, "username", owner.Login);
    return std::nullopt;
  }
  if (!link) {
    if (!link.Is(ErrCanceled)) {
      logger.Error("failed to get OAuth token for user", "userId", owner.ID, "username", owner.Login, "error",
                   link.Err());
    }
    return std::nullopt;
  }
  const Result<const social::SocialConnector*> connector = services.Social.GetConnector(link->AuthModule);
  if (!connector) {
    logger.Error("failed to get OAuth connector", "provider", link->AuthModule, "error", connector.Err());
    return std::nullopt;
  }
  Result<http::Client> client = services.Social.GetOAuthHttpClient(link->AuthModule);
  if (!client) {
    logger.Error("failed to get OAuth http client", "provider", link->AuthModule, "error", client.Err());
    return std::nullopt;
  }
  // Copies the fields out of the link, so it must come before the next line, which moves the link
  // away.
  oauth2::Token token = TokenOf(*link);
  return Login{*std::move(link), std::move(token), **connector, *std::move(client)};
}

Result<std::optional<oauth2::Token>> OAuthTokenService::RefreshInTurn(const Context& ctx, const Owner& owner) const {
  const CancelScope limited = ctx.WithTimeout(RefreshTimeout);
  // With the id in it, as in "refresh OAuth token of user 7", so that refreshes of different users
  // don't wait for each other.
  const std::string turn = text::Format("refresh OAuth token of user %d", owner.ID);
  std::optional<oauth2::Token> token;
  const auto refresh = [&](const Context& running) { token = Refresh(running, owner); };
  const auto takeTurn = [&] { return services.ServerLock.LockExecuteAndRelease(limited, turn, LongestTurn, refresh); };
  Result<> done = takeTurn();
  // Goes round only while the lock is held elsewhere; other failures leave the loop and are
  // returned below. The sleep fails when the time is up, which ends the waiting.
  while (!done && done.Err().As<serverlock::ServerLockExistsError>() != nullptr) {
    logger.Debug("waiting for another server to refresh the OAuth token", "userId", owner.ID, "username", owner.Login);
    TRY(tasks::Sleep(limited, TurnPause));
    done = takeTurn();
  }
  TRY(done);
  return token;
}

std::optional<oauth2::Token> OAuthTokenService::Refresh(const Context& ctx, const Owner& owner) const {
  const std::optional<Login> latest = LatestLogin(ctx, owner);
  if (!latest) {
    return std::nullopt;
  }
  // Hands back a token that is still good, for another refresh may just have ended.
  const Result<oauth2::Token> renewed = latest->Provider.Renew(ctx, latest->Via, latest->Token);
  // Detached, since the old refresh token may be used up by now: a cancelled `ctx` must not keep
  // the new one out of the store.
  const CancelScope storing = ctx.Detached().WithTimeout(StoringTimeout);
  if (renewed) {
    if (TokensEq(*renewed, latest->Token)) {
      return *renewed;
    }
    // False when the stored login is no longer the one that was read. What is there then stays,
    // and the code below looks at it.
    const Result<bool> stored = services.AuthInfo.ReplaceToken(storing, latest->Link, *renewed);
    if (!stored.Ok()) {
      logger.Error("failed to update auth info during token refresh", "userId", owner.ID, "username", owner.Login,
                   "error", stored.Err());
      return std::nullopt;
    }
    if (*stored) {
      logger.Debug("updated OAuth info for user", "userId", owner.ID, "username", owner.Login);
      return *renewed;
    }
  }

  // Another server may have been quicker, or the user has signed in anew.
  if (renewed || renewed.Err().As<oauth2::Refusal>() != nullptr) {
    // Uses `storing`, as `ctx` may be over. A refusal can mean that the refresh token was used
    // elsewhere, so a valid token in the store outweighs it. Failures of other kinds, such as a
    // timeout, skip this.
    const std::optional<Login> newer = LatestLogin(storing, owner);
    if (newer && newer->Token.IsValidAt(services.Clock.Now())) {
      return newer->Token;
    }
  }
  if (!renewed) {
    logger.Error("failed to retrieve OAuth access token", "provider", latest->Link.AuthModule, "userId", owner.ID,
                 "username", owner.Login, "error", renewed.Err());
  }
  return std::nullopt;
}

}  // namespace lumeris::oauthtoken
