// The rows of user_auth, and the sealing of their tokens.

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/tasks/clock.h"
#include "pkg/services/login/authinfoservice/service.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/cfg.h"

namespace lumeris::authinfoservice {
namespace {

using models::UserAuth;

constexpr const char* ExpiryColumn = "o_auth_expiry";

Result<std::string> Seal(const Context& ctx, secrets::Service& secrets, std::string_view value) {
  return crypto::Base64Encode(TRY(secrets.Encrypt(ctx, value, secrets::RootScope)));
}

Result<std::string> Unseal(const Context& ctx, secrets::Service& secrets, std::string_view column) {
  if (column.empty()) {
    return std::string();
  }
  return secrets.Decrypt(ctx, TRY(crypto::Base64Decode(column)));
}

/// Whether the ids of the source are names that a directory or a proxy gives, which people write in any letter case.
/// The subjects of an issuer are different people unless they are equal to the byte.
bool HasNames(std::string_view authModule) {
  return authModule == models::AuthModuleLDAP || authModule == models::AuthModuleProxy;
}

/// MySQL finds "ann" also for "Ann", which is right for names only.
bool IsLinkOf(const UserAuth& found, std::string_view authID) {
  return authID.empty() || found.AuthId == authID ||
         (HasNames(found.AuthModule) && sqlstore::IsSameIdentity(found.AuthId, authID));
}

/// The first link whose id is written most like `authID`. None when several accounts have such links, as they may from
/// when letter case counted: it would be a guess which of them is meant.
std::optional<UserAuth> NearestLink(const std::vector<UserAuth>& links, std::string_view authID) {
  const auto spelling = [&](const UserAuth& link) { return sqlstore::SpellingOf(link.AuthId, authID); };
  const auto nearest = std::ranges::min_element(links, {}, spelling);
  if (nearest == links.end() || spelling(*nearest) == sqlstore::Spelling::SomebodyElses) {
    return std::nullopt;
  }
  const bool isGuess = std::ranges::any_of(links, [&](const UserAuth& link) {
    return spelling(link) == spelling(*nearest) && link.UserId != nearest->UserId;
  });
  return isGuess ? std::nullopt : std::optional(*nearest);
}

}  // namespace

Result<std::optional<UserAuth>> Implementation::FindLink(const Context& ctx, const models::GetAuthInfoQuery& query) {
  std::optional<UserAuth> link = TRY(FindSealedLink(ctx, query));
  if (link) {
    for (std::string* value :
         {&link->OAuthAccessToken, &link->OAuthRefreshToken, &link->OAuthTokenType, &link->OAuthIdToken}) {
      *value = TRY(Unseal(ctx, services.Secrets, *value));
    }
  }
  return link;
}

Result<std::optional<UserAuth>> Implementation::FindSealedLink(const Context& ctx,
                                                               const models::GetAuthInfoQuery& query) {
  const bool byUserAlone = query.UserId != 0 && query.AuthId.empty();
  if (!byUserAlone && !sqlstore::CanIdentifyUser(query.AuthId)) {
    return std::nullopt;
  }
  // The fields that are set are the conditions.
  const UserAuth wanted{.UserId = query.UserId, .AuthModule = query.AuthModule, .AuthId = query.AuthId};
  std::vector<UserAuth> candidates;
  TRY(services.DB.WithDbSession(
      ctx, [&](db::DBSession& session) { return session.Desc("created", "id").Find(candidates, wanted); }));
  const bool inAnyCase = services.Cfg.CaseInsensitiveLogin && !byUserAlone && HasNames(query.AuthModule);
  const auto newest = std::ranges::find_if(candidates, [&](const UserAuth& row) {
    return inAnyCase ? row.AuthId == query.AuthId : IsLinkOf(row, query.AuthId);
  });
  if (newest != candidates.end()) {
    return std::move(*newest);
  }
  if (!inAnyCase) {
    return std::nullopt;
  }
  // No index helps here, so this is only for whom the first search has not found.
  std::vector<UserAuth> alike;
  TRY(services.DB.WithDbSession(ctx, [&](db::DBSession& session) {
    return session.Where("LOWER(auth_id)=LOWER(?)", query.AuthId)
        .Desc("created", "id")
        .Find(alike, UserAuth{.UserId = query.UserId, .AuthModule = query.AuthModule});
  }));
  return NearestLink(alike, query.AuthId);
}

Result<UserAuth> Implementation::GetAuthInfo(const Context& ctx, const models::GetAuthInfoQuery& query) {
  std::optional<UserAuth> link = TRY(FindLink(ctx, query));
  if (!link) {
    return user::ErrUserNotFound;
  }
  return std::move(*link);
}

/// Call this before you open a session that the context doesn't carry: sealing may have to write a new data key.
Result<UserAuth> Implementation::SealedLink(const Context& ctx, const models::SetAuthInfoCommand& command) {
  UserAuth link{.UserId = command.UserId,
                .AuthModule = command.AuthModule,
                .AuthId = command.AuthId,
                .Created = services.Clock.Now()};
  if (const std::optional<oauth2::Token>& token = command.OAuthToken) {
    link.OAuthAccessToken = TRY(Seal(ctx, services.Secrets, token->AccessToken));
    link.OAuthRefreshToken = TRY(Seal(ctx, services.Secrets, token->RefreshToken));
    link.OAuthTokenType = TRY(Seal(ctx, services.Secrets, token->TokenType));
    if (!token->IDToken().empty()) {
      link.OAuthIdToken = TRY(Seal(ctx, services.Secrets, token->IDToken()));
    }
    link.OAuthExpiry = token->Expiry;
  }
  return link;
}

Result<> Implementation::SetAuthInfo(const Context& ctx, const models::SetAuthInfoCommand& command) {
  const UserAuth link = TRY(SealedLink(ctx, command));
  return services.DB.WithTransactionalDbSession(ctx, [&](db::DBSession& session) {
    UserAuth row = link;
    return session.Nullable(ExpiryColumn).Insert(row).Status();
  });
}

Result<> Implementation::UpdateAuthInfo(const Context& ctx, const models::UpdateAuthInfoCommand& command) {
  const UserAuth changes = TRY(SealedLink(ctx, command));
  const int64_t rows = TRY(services.DB.FromTransaction(ctx, [&](db::DBSession& session) {
    session.Where("user_id = ? AND auth_module = ?", command.UserId, command.AuthModule);
    if (!command.AuthId.empty()) {
      session.And("auth_id = ?", command.AuthId);
    }
    if (command.OAuthToken) {
      // The old token's expiry must not stay beside a new one that has none.
      session.MustCols(ExpiryColumn).Nullable(ExpiryColumn);
    }
    return session.Update(changes);
  }));
  storeLogger.Debug("Updated user_auth", "user_id", command.UserId, "auth_module", command.AuthModule, "rows", rows);
  return {};
}

Result<bool> Implementation::ReplaceToken(const Context& ctx, const UserAuth& link, const oauth2::Token& successor) {
  UserAuth changes = TRY(SealedLink(ctx, {.OAuthToken = successor}));
  changes.Created = Time();
  return services.DB.FromSharedTransaction(ctx, [&](const Context& inside) -> Result<bool> {
    db::DBSession& session = *db::CarriedTransaction(inside);
    session.ForUpdate();
    const std::optional<UserAuth> stored = TRY(session.ID(link.Id).Get<UserAuth>());
    if (!stored || TRY(Unseal(inside, services.Secrets, stored->OAuthAccessToken)) != link.OAuthAccessToken) {
      return false;
    }
    TRY(session.ID(link.Id).MustCols(ExpiryColumn).Nullable(ExpiryColumn).Update(changes));
    return true;
  });
}

Result<> Implementation::UpdateAuthInfoDate(const Context& ctx, const UserAuth& link) {
  return services.DB.WithTransactionalDbSession(ctx, [&](db::DBSession& session) {
    return session.Where("id = ? AND user_id = ? AND auth_module = ?", link.Id, link.UserId, link.AuthModule)
        .Cols("created")
        .Update(UserAuth{.Created = services.Clock.Now()})
        .Status();
  });
}

Result<> Implementation::DeleteFormerEntries(const Context& ctx, int64_t userID, std::string_view dn) {
  std::vector<UserAuth> links;
  TRY(services.DB.WithDbSession(ctx, [&](db::DBSession& session) {
    return session.Find(links, UserAuth{.UserId = userID, .AuthModule = std::string(models::AuthModuleLDAP)});
  }));
  // One by one, because MySQL locks the gap in the index where a condition finds nothing: two users who both add their
  // first link there would wait for each other.
  for (const UserAuth& link : links) {
    if (!sqlstore::IsSameIdentity(link.AuthId, dn)) {
      TRY(DeleteAuthInfo(ctx, link));
    }
  }
  return {};
}

Result<> Implementation::DeleteAuthInfo(const Context& ctx, const UserAuth& link) {
  return services.DB.WithTransactionalDbSession(ctx, [&](db::DBSession& session) {
    return session.Exec("DELETE FROM user_auth WHERE id = ?", link.Id).Status();
  });
}

}  // namespace lumeris::authinfoservice
