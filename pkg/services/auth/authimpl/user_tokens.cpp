/*
 * Manages login sessions, from their creation through renewal to revocation and cleanup. A row
 * holds the hashes of the current and the previous token, while the plain token exists only in the
 * record handed to the caller. `LookupToken` accepts either hash and notes whether the browser has
 * presented the current one. `TryRotateToken` reads that note to decide how soon to renew, so it
 * needs a record that came from `LookupToken`. `Run` is a separate loop that deletes sessions
 * which have grown too old.
 */
#include "pkg/services/auth/authimpl/user_tokens.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/tasks/ticker.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/time/duration_text.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/infra/serverlock/serverlock.h"
#include "pkg/models/errors.h"
#include "pkg/services/auth/authimpl/active_tokens.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/user/model.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"

namespace lumeris::auth {
namespace {

using models::UserToken;

constexpr size_t TokenBytes = 16;
constexpr size_t UserAgentColumnWidth = 255;

/// A token that the browser has not presented for this long has probably not reached it.
constexpr Duration UrgentRotateAge = 1min;
// Bounds how far a cached copy can lag behind its row, for instance after a revocation, since a
// hit doesn't read the database.
constexpr Duration CacheLifetime = 15s;
/// Sessions that are due for a new token so soon are not cached.
constexpr Duration RotationGrace = 30s;
// The tick is how often the lock is asked, the interval how much time has to lie between two
// cleanups.
constexpr Duration CleanupTick = 1h;
constexpr Duration CleanupInterval = 12h;

constexpr const char* Table = "user_auth_token";

/// Nearly every request runs this, so it is not put together each time.
constexpr std::string_view LookupSQL =
    "SELECT id, user_id, auth_token, prev_auth_token, user_agent, client_ip, auth_token_seen, seen_at, rotated_at, "
    "created_at, updated_at, revoked_at FROM user_auth_token WHERE (auth_token = ? OR prev_auth_token = ?) LIMIT 1";

/// Requests that set out with one token renew it once, however far apart they end: only the last two tokens are known,
/// and the browser may already be using the new one.
///
/// MySQL assigns from left to right, each with the new values of those before: prev_auth_token has to come before the
/// two columns that it reads.
constexpr std::string_view RotateSQL = R"(UPDATE user_auth_token SET
  seen_at = 0,
  user_agent = ?,
  client_ip = ?,
  prev_auth_token = case when auth_token_seen = ? then auth_token else prev_auth_token end,
  auth_token = ?,
  auth_token_seen = ?,
  rotated_at = ?
  WHERE id = ? AND rotated_at = ?)";

// Keeps the plain token out of the statements that the ORM derives from the record.
brelko::Session& Tokens(db::DBSession& session) {
  return session.Table(Table).Omit("unhashed_token");
}

template <class... Args>
Result<int64_t> RowsAffected(db::DBSession& session, std::string_view statement, const Args&... args) {
  return TRY(session.Exec(statement, args...)).RowsAffected;
}

/// PostgreSQL and MySQL refuse a text that is too long or no UTF-8, and with it the login.
std::string StorableUserAgent(std::string_view userAgent) {
  // The width counts characters, not bytes, so 255 letters of two bytes each pass whole.
  return text::ToValidUtf8(text::FirstRunes(userAgent, UserAgentColumnWidth));
}

std::string AddressText(const std::optional<net::IP>& address) {
  return address ? address->String() : "";
}

}  // namespace

// The toggle for the cache is read once, whereas the lifetimes and the secret are read from the
// settings at each use.
UserAuthTokenService::UserAuthTokenService(const Services& services)
    : services(services), usesCache(services.Features.IsEnabled(featuremgmt::FlagSessionRemoteCache)) {}

// The secret is part of every hash, so changing it makes all existing sessions impossible to find.
std::string UserAuthTokenService::HashToken(std::string_view unhashedToken) const {
  return crypto::Sha256Hex(text::Concat(unhashedToken, services.Cfg.SecretKey));
}

// With 10 minutes set for the rotation and 20 for the inactive lifetime, the result is 5 minutes.
Duration UserAuthTokenService::RotationInterval() const {
  // A session expires when its token isn't renewed for long, so one in use must get a new token well before that.
  return std::min(SpanOf(services.Cfg.TokenRotationIntervalMinutes, 1min), services.Cfg.LoginMaxInactiveLifetime / 4);
}

// The interval caps the minute, so that a token not yet seen never waits longer for renewal than
// one that was. With an interval of 30 seconds, the limit is 30 seconds ago.
Time UserAuthTokenService::UrgentBefore(const Time& now) const {
  return now - std::min(UrgentRotateAge, RotationInterval());
}

Result<UserToken> UserAuthTokenService::CreateToken(const Context& ctx, const user::User& user,
                                                    const std::optional<net::IP>& clientIP,
                                                    std::string_view userAgent) {
  const std::string unhashed = util::RandomHex(TokenBytes);
  const std::string hash = HashToken(unhashed);
  const int64_t now = services.Clock.Now().Unix();
  // There is no earlier token yet, so both hashes are the same, and a look-up takes the token for
  // the current one.
  UserToken token{.UserId = user.ID,
                  .AuthToken = hash,
                  .PrevAuthToken = hash,
                  .UserAgent = StorableUserAgent(userAgent),
                  .ClientIp = AddressText(clientIP),
                  .RotatedAt = now,
                  .CreatedAt = now,
                  .UpdatedAt = now};
  TRY(services.DB.FromSession(ctx, [&](db::DBSession& session) { return Tokens(session).Insert(token); }));
  // Set only after the insertion. This is the caller's one chance to pass the token on, as the row
  // can't give it back.
  token.UnhashedToken = unhashed;
  logger.FromContext(ctx).Debug("user auth token created", "tokenId", token.Id, "userId", token.UserId, "clientIP",
                                token.ClientIp, "userAgent", token.UserAgent, "authToken", token.AuthToken);
  return token;
}

Result<UserToken> UserAuthTokenService::LookupToken(const Context& ctx, std::string_view unhashedToken) {
  const std::string hash = HashToken(unhashedToken);
  UserToken token = TRY(usesCache ? LookupWithCache(ctx, hash) : LookupInDatabase(ctx, hash));
  // Neither the cache nor the row knows the plain token. `TryRotateToken` needs it to tell whether
  // the request came with the current token or the previous one.
  token.UnhashedToken = unhashedToken;
  return token;
}

Result<UserToken> UserAuthTokenService::LookupWithCache(const Context& ctx, const std::string& hash) {
  // The key is the hash that was presented, so one session may have two copies, one for each of
  // its tokens.
  const std::string key = "auth_token:" + hash;
  Result<UserToken> cached = services.RemoteCache.Get<UserToken>(ctx, key);
  // A hit is returned without looking at revocation or age again; `LookupInDatabase` checked both
  // before the copy was stored.
  if (cached) {
    return cached;
  }
  // When the context has ended, that is the answer, and the cache isn't blamed for it in the log.
  TRY(ctx.Check());
  // Either way the database is asked next, so a broken cache costs time and a warning but no
  // login.
  if (cached.Is(remotecache::ErrCacheItemNotFound)) {
    logger.FromContext(ctx).Debug("user auth token not found in cache", "cacheKey", key);
  } else {
    logger.FromContext(ctx).Warn("failed to get user auth token from cache", "cacheKey", key, "error", cached.Err());
  }

  UserToken token = TRY(LookupInDatabase(ctx, hash));
  // A copy that outlived the rotation would have every request try to rotate again.
  if (services.Clock.Now() < Time::FromUnix(token.RotatedAt) - RotationGrace + RotationInterval()) {
    // With an interval of 10 minutes and a rotation at 12:00:00, copies are stored until 12:09:30.
    // The last of them is gone by about 12:09:45, before the renewal is due at 12:10:00. An
    // interval of 30 seconds or less means that nothing is cached. A failure to store is only
    // logged.
    if (const Result<> stored = services.RemoteCache.Set(ctx, key, token, CacheLifetime); !stored && ctx.Check()) {
      logger.FromContext(ctx).Warn("could not cache token", "error", stored.Err(), "cacheKey", key, "userId",
                                   token.UserId);
    }
  }
  return token;
}

Result<UserToken> UserAuthTokenService::LookupInDatabase(const Context& ctx, const std::string& hash) {
  UserToken token;
  // The hash is passed twice, to be compared with the current and with the previous token.
  const bool found = TRY(services.DB.FromSession(
      ctx, [&](db::DBSession& session) { return session.SQL(LookupSQL, hash, hash).Get(token); }));
  if (!found) {
    return models::ErrUserTokenNotFound;
  }
  // Comes before the check of age, so a session that is both revoked and too old is reported as
  // revoked.
  if (token.RevokedAt > 0) {
    logger.FromContext(ctx).Debug("user token has been revoked", "user ID", token.UserId, "token ID", token.Id);
    return errors::Of(models::TokenRevokedError{.UserID = token.UserId, .TokenID = token.Id});
  }
  const Time now = services.Clock.Now();
  const LiveAfter live = LiveAfter::At(now, services.Cfg);
  // The exact opposite of the ages in `IsLive`, and it has to stay so, or sessions that are
  // refused here would still be listed and counted as live.
  if (token.CreatedAt <= live.Created || token.RotatedAt <= live.Rotated) {
    logger.FromContext(ctx).Debug("user token has expired", "user ID", token.UserId, "token ID", token.Id);
    return errors::Of(models::TokenExpiredError{.UserID = token.UserId, .TokenID = token.Id});
  }

  // A new session, whose two hashes are equal, counts as current. Nothing needs to be written when
  // the current token is already marked as seen, or when the previous one comes again after the
  // mark was removed.
  const bool isCurrent = hash == token.AuthToken;
  if (!isCurrent && token.AuthTokenSeen) {
    // Changes only the row. This copy still says "seen", so this request won't renew the token; a
    // later one reads the new mark and can.
    TRY(MarkUnseen(ctx, token, now));
  } else if (isCurrent && !token.AuthTokenSeen) {
    TRY(MarkSeen(ctx, token, now));
  } else if (!isCurrent) {
    // Soon after a rotation, the previous token doesn't mean that the current one was lost, even on a slow request.
    token.AuthTokenSeen = token.RotatedAt >= UrgentBefore(now).Unix();
  }
  return token;
}

// The two marks write only the columns that they change, lest they undo a revocation that came in between.

Result<> UserAuthTokenService::MarkSeen(const Context& ctx, UserToken& token, const Time& now) {
  // The condition on auth_token covers a rotation since the row was read: the mark would then
  // belong to a newer token, and no row matches.
  const int64_t rows = TRY(services.DB.FromTransaction(ctx, [&](db::DBSession& session) {
    return RowsAffected(session,
                        "UPDATE user_auth_token SET auth_token_seen = ?, seen_at = ? WHERE id = ? AND auth_token = ?",
                        true, now.Unix(), token.Id, token.AuthToken);
  }));
  // The copy follows the row, so `TryRotateToken` goes by the long interval. If no row matched,
  // the copy stays unseen.
  if (rows == 1) {
    token.AuthTokenSeen = true;
    token.SeenAt = now.Unix();
  }
  logger.FromContext(ctx).Debug(rows > 0 ? "seen token" : "seen wrong token", "tokenId", token.Id, "userId",
                                token.UserId);
  return {};
}

/// The browser is back with the previous token, so it has lost the current one and needs another soon. Within a minute
/// of the rotation this is only a request that set out before it.
Result<> UserAuthTokenService::MarkUnseen(const Context& ctx, const UserToken& token, const Time& now) {
  // With a limit of one minute, a rotation 40 seconds ago leaves the mark alone, and one 2 minutes
  // ago removes it. A row that has since been rotated no longer has this previous token and isn't
  // touched.
  const int64_t rows = TRY(services.DB.FromTransaction(ctx, [&](db::DBSession& session) {
    return RowsAffected(
        session,
        "UPDATE user_auth_token SET auth_token_seen = ? WHERE id = ? AND prev_auth_token = ? AND rotated_at < ?", false,
        token.Id, token.PrevAuthToken, UrgentBefore(now).Unix());
  }));
  logger.FromContext(ctx).Debug(rows > 0 ? "prev seen token" : "prev seen token unchanged", "tokenId", token.Id,
                                "userId", token.UserId);
  return {};
}

// True means that this very call renewed the token, and that the browser must be sent the new
// `UnhashedToken`.
Result<bool> UserAuthTokenService::TryRotateToken(const Context& ctx, UserToken& token,
                                                  const std::optional<net::IP>& clientIP, std::string_view userAgent) {
  const Time now = services.Clock.Now();
  // With an interval of 10 minutes, a seen token that was renewed 9 minutes ago is left alone,
  // while an unseen one is already due after 2 minutes.
  if (token.RotatedAt >= (token.AuthTokenSeen ? now - RotationInterval() : UrgentBefore(now)).Unix()) {
    return false;
  }
  // The browser may have the current token. If a request with the previous one renewed it, both could be lost.
  if (token.AuthTokenSeen && HashToken(token.UnhashedToken) != token.AuthToken) {
    return false;
  }
  const log::Logger ctxLogger = logger.FromContext(ctx);
  ctxLogger.Debug("token needs rotation", "tokenId", token.Id, "authTokenSeen", token.AuthTokenSeen, "rotatedAt",
                  Time::FromUnix(token.RotatedAt));

  const std::string unhashed = util::RandomHex(TokenBytes);
  const migrator::Dialect& dialect = services.DB.GetDialect();
  // Say the row holds current token A and previous token P, and B is the new one. If A was seen, A
  // becomes the previous token. If not, P stays, because the browser may still have only P and
  // would otherwise be locked out.
  const int64_t rows = TRY(services.DB.FromTransaction(ctx, [&](db::DBSession& session) {
    // The last argument is the rotation time as it was read. Once another request has moved it on,
    // no row matches and this call returns false.
    return RowsAffected(session, RotateSQL, StorableUserAgent(userAgent), AddressText(clientIP),
                        dialect.BooleanStr(true), HashToken(unhashed), dialect.BooleanStr(false), now.Unix(), token.Id,
                        token.RotatedAt);
  }));
  ctxLogger.Debug("auth token rotated", "affected", rows, "auth_token_id", token.Id, "userId", token.UserId);
  if (rows > 0) {
    // Nothing else in the record is brought up to date: its hashes and times are still those from
    // before the rotation.
    token.UnhashedToken = unhashed;
  }
  return rows > 0;
}

// A soft revocation keeps the row, so a later look-up says that the session was revoked, and
// `GetUserRevokedTokens` can list it. A hard one deletes the row, and the token is then simply not
// found. An id that belongs to another user matches nothing and gives `ErrUserTokenNotFound`.
Result<> UserAuthTokenService::RevokeToken(const Context& ctx, const UserToken& token, bool soft) {
  const int64_t rows = TRY(services.DB.FromSession(ctx, [&](db::DBSession& session) {
    return soft ? RowsAffected(session, "UPDATE user_auth_token SET revoked_at = ? WHERE id = ? AND user_id = ?",
                               services.Clock.Now().Unix(), token.Id, token.UserId)
                : RowsAffected(session, "DELETE from user_auth_token WHERE id = ? AND user_id = ?", token.Id,
                               token.UserId);
  }));
  const log::Logger tokenLogger = logger.FromContext(ctx).New("tokenId", token.Id, "userId", token.UserId, "clientIP",
                                                              token.ClientIp, "userAgent", token.UserAgent);
  if (rows == 0) {
    tokenLogger.Debug("user auth token not found/revoked");
    return models::ErrUserTokenNotFound;
  }
  tokenLogger.Debug("user auth token revoked", "soft", soft);
  return {};
}

// Also deletes rows that were softly revoked. A user without sessions is no error, unlike in
// `RevokeToken`.
Result<> UserAuthTokenService::RevokeAllUserTokens(const Context& ctx, int64_t userID) {
  const int64_t rows = TRY(services.DB.FromSession(ctx, [&](db::DBSession& session) {
    return RowsAffected(session, "DELETE from user_auth_token WHERE user_id = ?", userID);
  }));
  logger.FromContext(ctx).Debug("all user tokens for user revoked", "userId", userID, "count", rows);
  return {};
}

Result<> UserAuthTokenService::BatchRevokeAllUserTokens(const Context& ctx, std::span<const int64_t> userIDs) {
  // PostgreSQL and MySQL reject an empty list after IN, so no statement may be built for no users.
  if (userIDs.empty()) {
    return {};
  }
  // Needs one placeholder for each id, as the ids are bound one by one.
  const std::string statement = text::Concat("DELETE from user_auth_token WHERE user_id IN (",
                                             brelko::builder::Placeholders(userIDs.size()), ")");
  const int64_t rows = TRY(services.DB.FromTransaction(
      ctx, [&](db::DBSession& session) { return RowsAffected(session, statement, userIDs); }));
  logger.FromContext(ctx).Debug("all user tokens for given users revoked", "usersCount", userIDs.size(), "count", rows);
  return {};
}

// Finds the session in whatever state, so callers have to check for themselves whether it is
// revoked or expired.
Result<UserToken> UserAuthTokenService::GetUserToken(const Context& ctx, int64_t userID, int64_t tokenID) {
  std::optional<UserToken> token = TRY(services.DB.FromSession(ctx, [&](db::DBSession& session) {
    return Tokens(session).Get<UserToken>("id = ? AND user_id = ?", tokenID, userID);
  }));
  if (!token) {
    return models::ErrUserTokenNotFound;
  }
  return std::move(*token);
}

Result<std::vector<UserToken>> UserAuthTokenService::GetUserTokens(const Context& ctx, int64_t userID) {
  const LiveAfter live = LiveAfter::At(services.Clock.Now(), services.Cfg);
  return services.DB.FromSession(ctx, [&](db::DBSession& session) {
    return Tokens(session).Where("user_id = ?", userID).And(IsLive, live.Created, live.Rotated).Find<UserToken>();
  });
}

// Age plays no part here: a revoked session is listed until the cleanup deletes its row.
Result<std::vector<UserToken>> UserAuthTokenService::GetUserRevokedTokens(const Context& ctx, int64_t userID) {
  return services.DB.FromSession(ctx, [&](db::DBSession& session) {
    return Tokens(session).Where("user_id = ? AND revoked_at > 0", userID).Find<UserToken>();
  });
}

// Tries a cleanup at once and then at each tick, until the context ends, and returns the context's
// error.
Result<> UserAuthTokenService::Run(const Context& ctx) {
  const auto cleanUp = [this](const Context& locked) {
    // A failure is logged and not returned, so the loop lives on to try again. One that comes from
    // the end of the context isn't logged.
    if (const Result<> deleted = DeleteExpiredTokens(locked); !deleted && locked.Check()) {
      logger.Error("An error occurred while deleting expired tokens", "err", deleted.Err());
    }
  };
  tasks::Ticker ticker(services.Clock, CleanupTick);
  do {
    const Result<> ran =
        services.ServerLock.LockAndExecute(ctx, "cleanup expired auth tokens", CleanupInterval, cleanUp);
    if (!ran && ctx.Check()) {
      logger.Error("failed to lock and execute cleanup of expired auth token", "error", ran.Err());
    }
  } while (ticker.Wait(ctx));
  return ctx.Check();
}

Result<> UserAuthTokenService::DeleteExpiredTokens(const Context& ctx) {
  const LiveAfter live = LiveAfter::At(services.Clock.Now(), services.Cfg);
  logger.Debug("starting cleanup of expired auth tokens", "createdBefore", Time::FromUnix(live.Created),
               "rotatedBefore", Time::FromUnix(live.Rotated));
  const int64_t rows = TRY(services.DB.FromSession(ctx, [&](db::DBSession& session) {
    // Negates the two ages of `IsLive`, so no session that a look-up would still accept is
    // deleted. Revocation isn't considered, and softly revoked rows stay until they are too old.
    return RowsAffected(session, "DELETE from user_auth_token WHERE created_at <= ? OR rotated_at <= ?", live.Created,
                        live.Rotated);
  }));
  logger.Debug("cleanup of expired auth tokens done", "count", rows);
  return {};
}

}  // namespace lumeris::auth
