#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/apikey/apikey.h"
#include "pkg/services/serviceaccounts/models.h"

namespace lumeris::serviceaccounts {

/// Where the key-value store has two flags for each organisation. A flag is `FlagSet` or absent, and is never cleared.
inline constexpr std::string_view FlagNamespace = "serviceaccounts";
inline constexpr std::string_view MigrationStatusFlag = "migrationStatus";
inline constexpr std::string_view HideApiKeysFlag = "hideApiKeys";
inline constexpr std::string_view FlagSet = "1";

/// Stores what goes with a new account, in the transaction that creates it and whose context it is given. If it fails,
/// nothing is created. It may run again.
using CreateRestFunc = std::function<Result<>(const Context& ctx, int64_t serviceAccountID)>;

/// Safe to use from any thread. A person, and a service account of another organisation, is
/// `ErrServiceAccountNotFound` like an unknown id.
class Store {
 public:
  virtual ~Store() = default;

  /// The login follows from the name, "My Bot" giving "sa-my-bot". Logins are unique on the whole server: where
  /// somebody outside the organisation's own accounts has it, that is "sa-my-bot-7", with the organisation's id.
  /// `ErrServiceAccountAlreadyExists` when the organisation has an account with either.
  virtual Result<ServiceAccountDTO> CreateServiceAccount(const Context& ctx, int64_t orgID,
                                                         const CreateServiceAccountForm& form,
                                                         const CreateRestFunc& createRest = {}) = 0;

  /// The login stays. The returned `Updated` is the one from before the change.
  virtual Result<ServiceAccountProfileDTO> UpdateServiceAccount(const Context& ctx, int64_t orgID,
                                                                int64_t serviceAccountID,
                                                                const UpdateServiceAccountForm& form) = 0;

  /// With its tokens, and what else is kept for a user. The permissions that it holds or that are held on it stay.
  virtual Result<> DeleteServiceAccount(const Context& ctx, int64_t orgID, int64_t serviceAccountID) = 0;

  virtual Result<ServiceAccountProfileDTO> RetrieveServiceAccount(const Context& ctx, int64_t orgID,
                                                                  int64_t serviceAccountID) = 0;

  virtual Result<int64_t> RetrieveServiceAccountIdByName(const Context& ctx, int64_t orgID, std::string_view name) = 0;

  /// Those that `reader` may read, by login.
  virtual Result<SearchServiceAccountsResult> SearchOrgServiceAccounts(const Context& ctx,
                                                                       const SearchServiceAccountsQuery& query,
                                                                       const user::SignedInUser& reader) = 0;

  virtual Result<Stats> GetUsageMetrics(const Context& ctx) = 0;

  // Tokens. One that is not the given account's is `ErrServiceAccountTokenNotFound`.

  /// Returns the new row. `ErrDuplicateToken` also when a plain key has the name; `ErrInvalidTokenExpiration` for a
  /// negative time to live. Not for use inside a transaction.
  virtual Result<apikey::APIKey> AddServiceAccountToken(const Context& ctx, int64_t serviceAccountID,
                                                        const AddServiceAccountTokenCommand& command) = 0;

  /// The first 300 by name, expired and revoked ones included.
  virtual Result<std::vector<apikey::APIKey>> ListTokens(const Context& ctx, const GetSATokensQuery& query) = 0;

  virtual Result<> DeleteServiceAccountToken(const Context& ctx, int64_t orgID, int64_t serviceAccountID,
                                             int64_t tokenID) = 0;

  /// The token stays listed, and is refused.
  virtual Result<> RevokeServiceAccountToken(const Context& ctx, int64_t orgID, int64_t serviceAccountID,
                                             int64_t tokenID) = 0;

  // Converting a plain API key makes it the only token of a new account with the key's role. Its holder notices
  // nothing. Each conversion, in either direction, happens whole or not at all.

  virtual Result<APIKeysMigrationStatus> GetAPIKeysMigrationStatus(const Context& ctx, int64_t orgID) = 0;

  /// Sets `HideApiKeysFlag`, which the navigation reads.
  virtual Result<> HideApiKeysTab(const Context& ctx, int64_t orgID) = 0;

  /// Converts the organisation's keys in the order of their names, and then sets `MigrationStatusFlag`. A failure
  /// leaves the keys before it converted.
  virtual Result<> MigrateApiKeysToServiceAccounts(const Context& ctx, int64_t orgID) = 0;

  /// Fails when the organisation has no plain key at all. Otherwise an id that is none of them is no error.
  virtual Result<> MigrateApiKey(const Context& ctx, int64_t orgID, int64_t keyID) = 0;

  /// Makes an account's only token a plain key, with the role that its row has kept, and deletes the account.
  virtual Result<> RevertApiKey(const Context& ctx, int64_t orgID, int64_t serviceAccountID, int64_t keyID) = 0;
};

}  // namespace lumeris::serviceaccounts
