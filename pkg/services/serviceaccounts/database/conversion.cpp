/*
 * Turns plain API keys into tokens of service accounts made for them, and turns such a token back
 * into a plain key. A conversion first reads the organisation's plain keys, then gives each key a
 * transaction that locks it, inserts an account and links the two. The way back detaches the key
 * and deletes the account in one transaction. Both directions meet in the column
 * service_account_id of api_key, which is null for a plain key. The flags that record an
 * organisation's progress live in the key-value store.
 */
#include <algorithm>

#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/models/errors.h"
#include "pkg/services/serviceaccounts/database/store.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/model.h"

namespace lumeris::serviceaccounts::database {
namespace {

using apikey::APIKey;
using db::DBSession;

constexpr std::string_view ConvertedPrefix = "sa-autogen";

/// The key may have been deleted since it was read outside the transaction.
Result<> CheckKey(DBSession& session, int64_t keyID, const log::Logger& logger, std::string_view failureMessage) {
  const Result<bool> found = session.ID(keyID).Exist(APIKey{});
  if (!found.Ok()) {
    logger.Warn(failureMessage, "err", found.Err());
    return found.Err();
  }
  if (!*found) {
    logger.Warn("API key not found");
    return apikey::ErrNotFound;
  }
  return {};
}

// An empty serviceAccountID is written as NULL, which makes the key a plain one again. An update
// that matches no row does not fail, so both callers run CheckKey first.
Result<> SetOwner(DBSession& session, int64_t keyID, std::optional<int64_t> serviceAccountID) {
  return session.Exec("UPDATE api_key SET service_account_id = ? WHERE id = ?", sql::Value(serviceAccountID), keyID)
      .Status();
}

/// The account that a key gets. Its number distinguishes it from the accounts of earlier keys with that name.
user::CreateUserCommand AccountFor(const APIKey& key, int number) {
  // For a key "ci" of organisation 1, number 1 gives the login sa-autogen-1-ci and the name
  // sa-autogen-ci, and number 2 gives sa-autogen-1-ci-2 and sa-autogen-ci-2.
  const std::string name = number > 1 ? text::Format("%s-%d", key.Name, number) : key.Name;
  return {.Login = text::Format("%s-%d-%s", ConvertedPrefix, key.OrgId, name),
          .Name = text::Format("%s-%s", ConvertedPrefix, name),
          .OrgID = key.OrgId};
}

}  // namespace

Result<APIKeysMigrationStatus> ServiceAccountsStoreImpl::GetAPIKeysMigrationStatus(const Context& ctx, int64_t orgID) {
  const std::optional<std::string> flag = TRY(services.KVStore.Get(ctx, orgID, FlagNamespace, MigrationStatusFlag));
  // A flag that was never written is an empty optional, which differs from FlagSet and so counts
  // as not migrated.
  return APIKeysMigrationStatus{.Migrated = flag == FlagSet};
}

Result<> ServiceAccountsStoreImpl::HideApiKeysTab(const Context& ctx, int64_t orgID) {
  Result<> written = services.KVStore.Set(ctx, orgID, FlagNamespace, HideApiKeysFlag, FlagSet);
  if (!written) {
    logger.Error("Failed to hide API keys tab", "error", written.Err());
  }
  return written;
}

// Stops at the first key that fails. The keys before it stay converted and the flag stays unset,
// so a later call goes on with those that are still plain.
Result<> ServiceAccountsStoreImpl::MigrateApiKeysToServiceAccounts(const Context& ctx, int64_t orgID) {
  for (const APIKey& key : TRY(PlainKeys(ctx, orgID))) {
    if (Result<> converted = CreateServiceAccountFromApikey(ctx, key); !converted) {
      logger.Error("migating to service accounts failed with error", "error", converted.Err());
      return converted;
    }
    logger.Debug("API key converted to service account token", "keyId", key.Id);
  }
  // Reached only when no key failed, which includes an organisation that has no plain keys.
  Result<> written = services.KVStore.Set(ctx, orgID, FlagNamespace, MigrationStatusFlag, FlagSet);
  if (!written) {
    logger.Error("Failed to write API keys migration status", "error", written.Err());
  }
  return written;
}

Result<> ServiceAccountsStoreImpl::MigrateApiKey(const Context& ctx, int64_t orgID, int64_t keyID) {
  const std::vector<APIKey> keys = TRY(PlainKeys(ctx, orgID));
  if (keys.empty()) {
    return errors::New("no API keys to convert found");
  }
  const auto key = std::ranges::find(keys, keyID, &APIKey::Id);
  // There are plain keys, but this is not one of them: it may be converted already, belong to
  // another organisation or not exist. That counts as success and changes nothing.
  if (key == keys.end()) {
    return {};
  }
  Result<> converted = CreateServiceAccountFromApikey(ctx, *key);
  if (!converted) {
    logger.Error("converting to service account failed with error", "keyId", keyID, "error", converted.Err());
  }
  return converted;
}

Result<std::vector<APIKey>> ServiceAccountsStoreImpl::PlainKeys(const Context& ctx, int64_t orgID) {
  // A caller who is no member of the organisation asked for has the very id that lists everybody's keys.
  if (orgID == apikey::AllOrganizations) {
    return models::ErrOrganizationNotFound;
  }
  return services.APIKeys.GetAllAPIKeys(ctx, orgID);
}

// The account and the link to it are committed together, so a key that cannot be linked leaves no
// account behind.
Result<> ServiceAccountsStoreImpl::CreateServiceAccountFromApikey(const Context& ctx, const APIKey& key) {
  return services.SQLStore.InTransaction(ctx, [&](const Context& transaction) -> Result<> {
    DBSession& session = *db::CarriedTransaction(transaction);
    // Somebody else may be converting it at the same moment.
    const std::optional<APIKey> current = TRY(session.ID(key.Id).ForUpdate().Get<APIKey>());
    // The list that named this key may be out of date. A key that has an owner by now needs
    // nothing more. One that has vanished passes here, but LinkKey refuses it and the new account
    // is undone.
    if (current && current->ServiceAccountId) {
      return {};
    }
    // Starts as the very error that the loop retries on, so that a first attempt is made. With the
    // accounts for "ci" and "ci-2" taken, number 3 succeeds. Any other error ends the loop and is
    // reported below it.
    Result<user::User> account = user::ErrUserAlreadyExists;
    for (int number = 1; account.Is(user::ErrUserAlreadyExists); ++number) {
      account = InsertAccount(transaction, AccountFor(key, number), key.Role);
    }
    TRY_OR(account, errors::Format("failed to create service account: %w", error));
    TRY_OR(LinkKey(session, key.Id, account->ID),
           errors::Format("failed to migrate API key to service account token: %w", error));
    return {};
  });
}

Result<> ServiceAccountsStoreImpl::LinkKey(DBSession& session, int64_t keyID, int64_t serviceAccountID) const {
  TRY(CheckKey(session, keyID, logger, "API key not loaded"));
  Result<> linked = SetOwner(session, keyID, serviceAccountID);
  if (!linked) {
    logger.Warn("Could not update api key", "err", linked.Err());
  }
  return linked;
}

Result<> ServiceAccountsStoreImpl::RevertApiKey(const Context& ctx, int64_t orgID, int64_t serviceAccountID,
                                                int64_t keyID) {
  const APIKey key = TRY(services.APIKeys.GetApiKeyById(ctx, {.ApiKeyId = keyID}));
  if (key.OrgId != orgID) {
    return apikey::ErrInvalid;
  }
  // Has to come before the comparison below, in which an empty optional would differ too and be
  // reported as a mismatch.
  if (!key.ServiceAccountId) {
    return errors::New("API key is not service account token");
  }
  if (key.ServiceAccountId != serviceAccountID) {
    return ErrServiceAccountAndTokenMismatch;
  }
  const std::vector<APIKey> tokens = TRY_OR(ListTokens(ctx, {.OrgID = orgID, .ServiceAccountID = serviceAccountID}),
                                            errors::Format("cannot revert token: %w", error));
  // The account's tokens are deleted with it, so a second token would be lost.
  if (tokens.size() > 1) {
    return errors::New("cannot revert token: service account contains more than one token");
  }

  const auto revert = [&](DBSession& session) -> Result<> {
    TRY(CheckAccount(session, orgID, serviceAccountID));
    // First, or the key would go with its account.
    TRY(DetachKey(session, keyID));
    return DeleteAccountRows(session, serviceAccountID);
  };
  TRY_OR(services.SQLStore.WithTransactionalDbSession(ctx, revert),
         errors::Format("cannot revert token to API key: %w", error));
  return {};
}

Result<> ServiceAccountsStoreImpl::DetachKey(DBSession& session, int64_t keyID) const {
  TRY(CheckKey(session, keyID, logger, "Cannot get API key"));
  Result<> detached = SetOwner(session, keyID, std::nullopt);
  if (!detached) {
    logger.Error("Could not update api key", "err", detached.Err());
  }
  return detached;
}

}  // namespace lumeris::serviceaccounts::database
