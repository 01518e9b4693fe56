// How the secrets service finds and makes data keys.
//
// A key that a transaction has made stays on its session until the commit: were it cached at once, others would go on
// encrypting with it after a roll-back has taken its row away.

#include <algorithm>

#include "base/crypto/random.h"
#include "pkg/services/kmsproviders/kmsproviders.h"
#include "pkg/services/secrets/manager/manager.h"
#include "pkg/services/sqlstore/db_session.h"
#include "pkg/util/shortid.h"

namespace lumeris::secrets::manager {
namespace {

constexpr size_t DataKeySize = 16;
constexpr sqlstore::SessionKey<std::vector<PlainDataKey>> UncommittedKeys;

// `field` chooses between a search by id and one by label. The result is a copy, since the list
// may still grow.
std::optional<PlainDataKey> FindUncommitted(const Context& ctx, std::string PlainDataKey::* field,
                                            const std::string& wanted) {
  sqlstore::DBSession* transaction = sqlstore::CarriedTransaction(ctx);
  if (transaction == nullptr) {
    return std::nullopt;
  }
  const std::vector<PlainDataKey>& keys = transaction->Value(UncommittedKeys);
  const auto found = std::ranges::find(keys, wanted, field);
  return found != keys.end() ? std::optional(*found) : std::nullopt;
}

Result<Provider*> FindProvider(const Providers& providers, const ProviderID& id) {
  // The id is normalized before the search, so the keys of the map must have the normalized form.
  const auto found = providers.find(kmsproviders::NormalizeProviderID(id));
  if (found == providers.end()) {
    return errors::Format("could not find encryption provider '%s'", id);
  }
  return found->second.get();
}

}  // namespace

Result<PlainDataKey> SecretsService::CurrentDataKey(const Context& ctx, const std::string& label,
                                                    const std::string& scope) {
  // Without the lock two may each make a key for the label, which does no harm.
  tasks::Mutex::Guard lock;
  // Outside a transaction the lock spans lookup and creation, so a second caller finds the first
  // one's key. A transaction doesn't wait for it: the holder may itself be waiting for a database
  // lock which that transaction has.
  if (sqlstore::CarriedTransaction(ctx) == nullptr) {
    lock = TRY(currentKeyMutex.Lock(ctx));
  }
  Result<PlainDataKey> key = DataKeyByLabel(ctx, label);
  // Only an absent key leads to a new one. Other errors go back to the caller, for after a failed
  // read the label may well have a key.
  return key.Is(ErrDataKeyAbsent) ? NewDataKey(ctx, label, scope) : key;
}

Result<PlainDataKey> SecretsService::DataKeyByLabel(const Context& ctx, const std::string& label) {
  if (std::optional<PlainDataKey> own = FindUncommitted(ctx, &PlainDataKey::Label, label)) {
    return std::move(*own);
  }
  // `DataKeyById` also caches retired keys under their label, where one may have replaced the
  // current key. Such an entry isn't active, and the store is asked instead.
  if (std::optional<PlainDataKey> cached = dataKeyCache.GetByLabel(label); cached && cached->Active) {
    return std::move(*cached);
  }
  const DataKeyCache::Generation since = dataKeyCache.CurrentGeneration();
  const DataKey row = TRY(services.Store.GetCurrentDataKey(ctx, label));
  // What transactions read is cached by id only.
  if (sqlstore::CarriedTransaction(ctx) != nullptr) {
    // Within a transaction the lookup by label can miss each time; finding the key by the row's id
    // spares another unwrapping by the provider.
    if (std::optional<PlainDataKey> cached = dataKeyCache.GetById(row.Id)) {
      return std::move(*cached);
    }
  }
  return UnwrapAndCache(ctx, row, since);
}

// Doesn't ask whether the key is active: what was encrypted with a key since retired must still be
// readable.
Result<PlainDataKey> SecretsService::DataKeyById(const Context& ctx, const std::string& id) {
  if (std::optional<PlainDataKey> own = FindUncommitted(ctx, &PlainDataKey::ID, id)) {
    return std::move(*own);
  }
  if (std::optional<PlainDataKey> cached = dataKeyCache.GetById(id)) {
    return std::move(*cached);
  }
  const DataKeyCache::Generation since = dataKeyCache.CurrentGeneration();
  return UnwrapAndCache(ctx, TRY(services.Store.GetDataKey(ctx, id)), since);
}

Result<PlainDataKey> SecretsService::UnwrapAndCache(const Context& ctx, const DataKey& row,
                                                    DataKeyCache::Generation since) {
  // The provider named in the row, not the current one, because that is the one which wrapped the
  // key.
  Provider* provider = TRY(FindProvider(GetProviders(), row.Provider));
  std::string unwrapped = TRY(provider->Decrypt(ctx, AsText(row.EncryptedData)));
  PlainDataKey key{.ID = row.Id, .Label = row.Label, .Key = std::move(unwrapped), .Active = row.Active};
  // A transaction may read from a snapshot that is older than the last rotation, as on MySQL.
  if (sqlstore::CarriedTransaction(ctx) != nullptr) {
    // Under its label, a retired key that still looks active would be picked for new secrets;
    // under its id it is found only by those who already have that id.
    dataKeyCache.AddById(key, since);
  } else {
    dataKeyCache.Add(key, since);
  }
  return key;
}

Result<PlainDataKey> SecretsService::NewDataKey(const Context& ctx, const std::string& label,
                                                const std::string& scope) {
  const DataKeyCache::Generation since = dataKeyCache.CurrentGeneration();
  PlainDataKey key{
      .ID = util::GenerateShortUID(), .Label = label, .Key = crypto::RandomBytes(DataKeySize), .Active = true};
  Provider* provider = TRY(FindProvider(GetProviders(), currentProviderID));
  const std::string wrapped = TRY(provider->Encrypt(ctx, key.Key));
  TRY(services.Store.CreateDataKey(ctx, {.Active = true,
                                         .Id = key.ID,
                                         .Label = label,
                                         .Scope = scope,
                                         .Provider = currentProviderID,
                                         .EncryptedData = ToBytes(wrapped)}));
  if (sqlstore::DBSession* transaction = sqlstore::CarriedTransaction(ctx)) {
    // `DataKeyByLabel` and `DataKeyById` look here first. Otherwise the transaction's next use
    // would read its own row and reach `UnwrapAndCache`, which caches at once, before the commit.
    transaction->Value(UncommittedKeys).push_back(key);
    // `since` dates from before the key was made, so a flush before the commit keeps the key out
    // of the cache; it is then read from the store when needed.
    transaction->AfterCommit([this, key, since] { dataKeyCache.Add(key, since); });
  } else {
    dataKeyCache.Add(key, since);
  }
  return key;
}

}  // namespace lumeris::secrets::manager
