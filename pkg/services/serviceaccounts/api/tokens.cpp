/*
 * Lists, issues and deletes the tokens of the service account that the route names, and counts
 * them for a profile or a search entry. Each handler takes the ids from the path, calls the store
 * within the caller's organisation and turns a failure into a response, which TRY returns at once.
 * Issuing and deleting look the account up first; listing doesn't.
 */
#include "base/tasks/clock.h"
#include "pkg/api/dtos/api_key.h"
#include "pkg/api/request/request.h"
#include "pkg/api/steps/key_lifetime.h"
#include "pkg/components/apikeygenprefixed/apikeygenprefixed.h"
#include "pkg/services/serviceaccounts/api/api.h"
#include "pkg/services/serviceaccounts/store.h"

namespace lumeris::serviceaccounts::api {
namespace {

using models::ReqContext;
using response::Response;

/// What the text of a token says about its kind.
constexpr std::string_view ServiceID = "sa";

// A token with 3 days left is listed with its seconds, one with 8 days left with 0.
constexpr Duration ExpiringSoon = 7 * 24h;

// One entry of the list. It has no member for the key's hash, so the list can't give it away.
struct TokenDTO {
  int64_t Id = 0;
  std::string Name;
  Time Created;
  std::optional<Time> LastUsedAt;
  std::optional<Time> Expiration;
  /// 0 unless the token is about to expire.
  double SecondsUntilExpiration = 0;
  // Stays false for a token without an expiry.
  bool HasExpired = false;
  std::optional<bool> IsRevoked;
};

DESCRIBE(TokenDTO, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Created, .json = "created"),
         FIELD(LastUsedAt, .json = "lastUsedAt"), FIELD(Expiration, .json = "expiration"),
         FIELD(SecondsUntilExpiration, .json = "secondsUntilExpiration"), FIELD(HasExpired, .json = "hasExpired"),
         FIELD(IsRevoked, .json = "isRevoked"));

TokenDTO Listed(const apikey::APIKey& key, const Time& now) {
  TokenDTO token{
      .Id = key.Id, .Name = key.Name, .Created = key.Created, .LastUsedAt = key.LastUsedAt, .IsRevoked = key.IsRevoked};
  if (key.Expires) {
    // The store keeps the expiry in whole Unix seconds.
    const Time expiration = Time::FromUnix(*key.Expires).Local();
    token.Expiration = expiration;
    // A token that expires exactly now hasn't expired yet; it falls into the next case, with 0
    // seconds left.
    token.HasExpired = expiration < now;
    if (!token.HasExpired && expiration < now + ExpiringSoon) {
      token.SecondsUntilExpiration = std::chrono::duration<double>(expiration - now).count();
    }
  }
  return token;
}

}  // namespace

Response ServiceAccountsAPI::ListTokens(ReqContext& c) const {
  // Only reads the id, so an unknown account or one of another organisation gives an empty list.
  const int64_t id = TRY(AccountID(c));
  const std::vector<apikey::APIKey> keys =
      TRY_OR(services.Store.ListTokens(c.Ctx(), {.OrgID = c.OrgID, .ServiceAccountID = id}),
             response::For(error, InternalServerError));
  // Read once, so that all entries are judged by the same moment.
  const Time now = services.Clock.Now();
  std::vector<TokenDTO> tokens;
  for (const apikey::APIKey& key : keys) {
    tokens.push_back(Listed(key, now));
  }
  return response::JSON(http::StatusOK, tokens);
}

Response ServiceAccountsAPI::CreateToken(ReqContext& c) const {
  // Comes before the body is read: for a foreign account the answer is 404, whatever the body
  // holds.
  const int64_t id = TRY(Account(c)).Id;
  auto command = TRY(request::Bound<AddServiceAccountTokenCommand>(c, BadRequestData));
  TRY(lumeris::api::CheckKeyLifetime(services.Cfg, command.SecondsToLive));

  const apikeygen::GeneratedKey generated = apikeygenprefixed::New(ServiceID);
  // Set after binding, so these values hold whatever the body gave. Only the hash goes to the
  // store; the secret is in this one answer and can't be shown again.
  command.OrgId = c.OrgID;
  command.Key = generated.HashedKey;
  const apikey::APIKey token =
      TRY_OR(services.Store.AddServiceAccountToken(c.Ctx(), id, command),
             response::For(error, "Failed to add service account token",
                           {{ErrInvalidTokenExpiration, http::StatusBadRequest, "", response::Cause::Dropped},
                            {ErrDuplicateToken, http::StatusConflict, "", response::Cause::Dropped}}));
  return response::JSON(http::StatusOK,
                        dtos::NewApiKeyResult{.ID = token.Id, .Name = token.Name, .Key = generated.ClientSecret});
}

Response ServiceAccountsAPI::DeleteToken(ReqContext& c) const {
  constexpr std::string_view Failed = "Failed to delete service account token";
  // The account is checked before the token's id, so with both wrong the caller hears of the
  // account.
  const int64_t id = TRY(Account(c)).Id;
  const int64_t tokenID = TRY(request::IDParam(c, ":tokenId", "Token ID is invalid"));
  TRY_OR(services.Store.DeleteServiceAccountToken(c.Ctx(), c.OrgID, id, tokenID),
         response::For(error, Failed, {{ErrServiceAccountTokenNotFound, http::StatusNotFound, Failed}}));
  return response::Success("Service account token deleted");
}

int64_t ServiceAccountsAPI::CountTokens(const ReqContext& c, int64_t serviceAccountID) const {
  // Expired and revoked tokens are in this list, so they count too.
  const auto tokens = services.Store.ListTokens(c.Ctx(), {.OrgID = c.OrgID, .ServiceAccountID = serviceAccountID});
  if (!tokens) {
    logger.Warn("Failed to list tokens for service account", "serviceAccount", serviceAccountID);
    return 0;
  }
  return std::ssize(*tokens);
}

}  // namespace lumeris::serviceaccounts::api
