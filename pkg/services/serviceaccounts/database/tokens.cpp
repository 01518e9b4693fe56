/*
 * Adds, lists, deletes and revokes the tokens of service accounts, which are rows of api_key with
 * a service_account_id. Adding goes through the API key service, and the other operations go
 * straight to the database. Deleting and revoking match the token's id, organisation and account
 * together, so a wrong one of these looks the same as a token that does not exist.
 */
#include "pkg/services/serviceaccounts/database/store.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::serviceaccounts::database {
namespace {

using apikey::APIKey;
using db::DBSession;

// Applied after sorting, so a longer list loses the tokens that come last by name.
constexpr int64_t MaxListedTokens = 300;

// A plain key has a null owner, which equals no number, so it is not found under any
// serviceAccountID, not even 0.
brelko::Session& Token(DBSession& session, int64_t orgID, int64_t serviceAccountID, int64_t tokenID) {
  return session.Where("id=? and org_id=? and service_account_id=?", tokenID, orgID, serviceAccountID);
}

}  // namespace

// Without a transaction around the two steps, because the API keys' plain back end could not join it.
Result<APIKey> ServiceAccountsStoreImpl::AddServiceAccountToken(const Context& ctx, int64_t serviceAccountID,
                                                                const AddServiceAccountTokenCommand& command) {
  // Only a failure matters here. It keeps a token from being made for an ordinary user or for an
  // account of another organisation.
  TRY(RetrieveServiceAccount(ctx, command.OrgId, serviceAccountID));
  Result<APIKey> token = services.APIKeys.AddAPIKey(ctx, {.Name = command.Name,
                                                          .Role = roletype::RoleViewer,
                                                          .OrgId = command.OrgId,
                                                          .Key = command.Key,
                                                          .SecondsToLive = command.SecondsToLive,
                                                          .ServiceAccountID = serviceAccountID});
  // The key service's errors become those of this store, and others pass unchanged. A plain key of
  // the same name counts as a duplicate as well.
  if (token.Is(apikey::ErrDuplicate)) {
    return ErrDuplicateToken;
  }
  if (token.Is(apikey::ErrInvalidExpiration)) {
    return ErrInvalidTokenExpiration;
  }
  return token;
}

Result<std::vector<APIKey>> ServiceAccountsStoreImpl::ListTokens(const Context& ctx, const GetSATokensQuery& query) {
  const auto list = [&](DBSession& session) {
    const std::string users = sqlstore::UserTable(session);
    // The two tables have columns of the same names.
    session.Select("api_key.*").Join("INNER", users, users + ".id = api_key.service_account_id");
    // The account and the token both have to be in the organisation. The inner join has already
    // left out plain keys.
    if (query.OrgID) {
      session.Where(users + ".org_id=?", *query.OrgID).And("api_key.org_id=?", *query.OrgID);
    }
    if (query.ServiceAccountID) {
      session.Where("api_key.service_account_id=?", *query.ServiceAccountID);
    }
    return session.Asc("api_key.name").Limit(MaxListedTokens).Find<APIKey>();
  };
  return TRY_OR(services.SQLStore.FromSession(ctx, list), errors::Format("list token error: %w", error));
}

Result<> ServiceAccountsStoreImpl::DeleteServiceAccountToken(const Context& ctx, int64_t orgID,
                                                             int64_t serviceAccountID, int64_t tokenID) {
  return services.SQLStore.WithDbSession(ctx, [&](DBSession& session) -> Result<> {
    // One statement both checks and deletes, and a count of 0 means that no row met all three
    // conditions.
    if (TRY(Token(session, orgID, serviceAccountID, tokenID).Delete(APIKey{})) == 0) {
      return ErrServiceAccountTokenNotFound;
    }
    return {};
  });
}

Result<> ServiceAccountsStoreImpl::RevokeServiceAccountToken(const Context& ctx, int64_t orgID,
                                                             int64_t serviceAccountID, int64_t tokenID) {
  return services.SQLStore.WithDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Not by the update's count of rows, which on MySQL leaves out a token that is revoked already.
    if (!TRY(Token(session, orgID, serviceAccountID, tokenID).Exist(APIKey{}))) {
      return ErrServiceAccountTokenNotFound;
    }
    // The conditions are set again for this second statement. Naming the column keeps the empty
    // fields of the APIKey from overwriting the row.
    return Token(session, orgID, serviceAccountID, tokenID)
        .Cols("is_revoked")
        .Update(APIKey{.IsRevoked = true})
        .Status();
  });
}

}  // namespace lumeris::serviceaccounts::database
