/*
 * Declares the database-backed store of service accounts, of their tokens, and of the conversion
 * between plain API keys and tokens. The public methods implement the Store interface, and the
 * private ones are steps that they share. A step that takes a session works in the one its caller
 * opened, so that several steps can succeed or fail together. Types of other packages are only
 * declared here, so a source that uses their members has to include their headers itself.
 */
#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/serviceaccounts/store.h"

// clang-format off
namespace lumeris {
namespace kvstore { class KVStore; }
namespace org { class Service; }
namespace setting { struct Cfg; }
namespace sqlstore { class DBSession; class Store; }
namespace tasks { class Clock; }
namespace user { struct CreateUserCommand; struct User; }
}  // namespace lumeris
// clang-format on

namespace lumeris::serviceaccounts::database {

/// The statements that remove a service account with its tokens. Each takes the account's id.
std::vector<std::string> ServiceAccountDeletions(const sqlstore::DBSession& session);

// Keeps nothing between calls but constant references and a logger. Whatever has to last is in the
// database or the key-value store.
class ServiceAccountsStoreImpl final : public Store {
 public:
  // The store copies this struct but not the objects behind it, so each of them has to outlive the
  // store.
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    sqlstore::Store& SQLStore;
    apikey::Service& APIKeys;
    kvstore::KVStore& KVStore;
    org::Service& Orgs;
  };

  explicit ServiceAccountsStoreImpl(const Services& services) : services(services) {}

  // accounts.cpp
  Result<ServiceAccountDTO> CreateServiceAccount(const Context& ctx, int64_t orgID,
                                                 const CreateServiceAccountForm& form,
                                                 const CreateRestFunc& createRest) override;
  Result<ServiceAccountProfileDTO> UpdateServiceAccount(const Context& ctx, int64_t orgID, int64_t serviceAccountID,
                                                        const UpdateServiceAccountForm& form) override;
  // An id from another organisation and the id of an ordinary user both give
  // ErrServiceAccountNotFound.
  Result<> DeleteServiceAccount(const Context& ctx, int64_t orgID, int64_t serviceAccountID) override;
  Result<ServiceAccountProfileDTO> RetrieveServiceAccount(const Context& ctx, int64_t orgID,
                                                          int64_t serviceAccountID) override;
  Result<int64_t> RetrieveServiceAccountIdByName(const Context& ctx, int64_t orgID, std::string_view name) override;
  Result<SearchServiceAccountsResult> SearchOrgServiceAccounts(const Context& ctx,
                                                               const SearchServiceAccountsQuery& query,
                                                               const user::SignedInUser& reader) override;
  Result<Stats> GetUsageMetrics(const Context& ctx) override;

  // tokens.cpp
  Result<apikey::APIKey> AddServiceAccountToken(const Context& ctx, int64_t serviceAccountID,
                                                const AddServiceAccountTokenCommand& command) override;
  // Both parts of the query are optional, and an empty query lists the tokens of all
  // organisations.
  Result<std::vector<apikey::APIKey>> ListTokens(const Context& ctx, const GetSATokensQuery& query) override;
  Result<> DeleteServiceAccountToken(const Context& ctx, int64_t orgID, int64_t serviceAccountID,
                                     int64_t tokenID) override;
  // Keeps the row and marks it, so revoking a token twice succeeds, while deleting it twice does
  // not.
  Result<> RevokeServiceAccountToken(const Context& ctx, int64_t orgID, int64_t serviceAccountID,
                                     int64_t tokenID) override;

  // conversion.cpp
  Result<APIKeysMigrationStatus> GetAPIKeysMigrationStatus(const Context& ctx, int64_t orgID) override;
  Result<> HideApiKeysTab(const Context& ctx, int64_t orgID) override;
  Result<> MigrateApiKeysToServiceAccounts(const Context& ctx, int64_t orgID) override;
  // Leaves the migration flag alone, even when it converts the last plain key.
  Result<> MigrateApiKey(const Context& ctx, int64_t orgID, int64_t keyID) override;
  Result<> RevertApiKey(const Context& ctx, int64_t orgID, int64_t serviceAccountID, int64_t keyID) override;

 private:
  /// The user row and its membership in the command's organisation, in the transaction that `ctx` carries.
  Result<user::User> InsertAccount(const Context& ctx, user::CreateUserCommand command, const roletype::RoleType& role);

  // A revert calls this before its first write, so a wrong account ends it with nothing changed.
  static Result<> CheckAccount(sqlstore::DBSession& session, int64_t orgID, int64_t serviceAccountID);
  // Takes the account's tokens along, so a key that is to survive must be detached before.
  static Result<> DeleteAccountRows(sqlstore::DBSession& session, int64_t serviceAccountID);

  // Both migrations get their keys here, so that neither can miss the check for AllOrganizations.
  Result<std::vector<apikey::APIKey>> PlainKeys(const Context& ctx, int64_t orgID);
  Result<> CreateServiceAccountFromApikey(const Context& ctx, const apikey::APIKey& key);
  // Expects the transaction in which the account was just inserted, because a failure here has to
  // undo that account.
  Result<> LinkKey(sqlstore::DBSession& session, int64_t keyID, int64_t serviceAccountID) const;
  Result<> DetachKey(sqlstore::DBSession& session, int64_t keyID) const;

  const Services services;
  const log::Logger logger = log::New("serviceaccounts.store");
};

}  // namespace lumeris::serviceaccounts::database
