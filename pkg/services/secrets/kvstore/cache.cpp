/*
 * Puts a memory cache in front of another secrets store. Get fills the cache, while Set, Del and
 * Rename write to the store first and then bring the cache into line through NoteWrite. Inside a
 * transaction, reads skip the cache and writes only evict, so this code caches no uncommitted
 * value. Keys and GetAll go straight to the store.
 */
#include "pkg/services/secrets/kvstore/cache.h"

#include "base/localcache/cache.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::secrets::kvstore {
namespace {

/// With the length in it, no two addresses run together into the same text.
std::string CacheKey(int64_t orgId, std::string_view space, std::string_view type) {
  // Organisation 1 with "ab" and "c" gives "1/2/abc", while "a" and "bc" give "1/1/abc".
  return text::Format("%d/%d/%s%s", orgId, space.size(), space, type);
}

class CachedKVStore final : public SecretsKVStore {
 public:
  CachedKVStore(std::unique_ptr<SecretsKVStore> store, tasks::Clock& clock, Duration defaultExpiration,
                Duration cleanupInterval)
      : store(std::move(store)), cache(clock, defaultExpiration, cleanupInterval) {}

  SecretsKVStore& Unwrapped() const { return *store; }

  Result<std::optional<std::string>> Get(const Context& ctx, int64_t orgId, std::string_view space,
                                         std::string_view type) override {
    // Inside a transaction the store may return values that are not yet committed, and caching
    // them would show them to other callers.
    if (sqlstore::CarriedTransaction(ctx) != nullptr) {
      return store->Get(ctx, orgId, space, type);
    }
    const std::string key = CacheKey(orgId, space, type);
    if (std::optional<std::string> cached = cache.Get<std::string>(key)) {
      logger.Debug("got secret value from cache", "orgId", orgId, "type", type, "namespace", space);
      return cached;
    }
    std::optional<std::string> value = TRY(store->Get(ctx, orgId, space, type));
    // An absent secret is not cached, so each later Get for it asks the store again.
    if (value) {
      cache.Set(key, *value, localcache::DefaultExpiration);
    }
    return value;
  }

  Result<> Set(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
               std::string_view value) override {
    // A failed write returns here and leaves the cache as it was.
    TRY(store->Set(ctx, orgId, space, type, value));
    NoteWrite(ctx, CacheKey(orgId, space, type), std::string(value));
    return {};
  }

  Result<> Del(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type) override {
    TRY(store->Del(ctx, orgId, space, type));
    NoteWrite(ctx, CacheKey(orgId, space, type), std::nullopt);
    return {};
  }

  Result<std::vector<Key>> Keys(const Context& ctx, int64_t orgId, std::string_view space,
                                std::string_view type) override {
    return store->Keys(ctx, orgId, space, type);
  }

  Result<> Rename(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
                  std::string_view newSpace) override {
    TRY(store->Rename(ctx, orgId, space, type, newSpace));
    const std::string from = CacheKey(orgId, space, type);
    // Must be read before the old entry is evicted. If the value was not cached, moved is empty
    // and the entry at the new address is evicted too, so a value cached there earlier can't be
    // served after the rename.
    std::optional<std::string> moved = cache.Get<std::string>(from);
    NoteWrite(ctx, from, std::nullopt);
    NoteWrite(ctx, CacheKey(orgId, newSpace, type), std::move(moved));
    return {};
  }

  Result<std::vector<Item>> GetAll(const Context& ctx) override { return store->GetAll(ctx); }

 private:
  /// Without a `value`, the next read goes to the store.
  void NoteWrite(const Context& ctx, const std::string& key, std::optional<std::string> value) {
    // Evicts even when a value is given, because the transaction may still be rolled back.
    if (sqlstore::DBSession* transaction = sqlstore::CarriedTransaction(ctx)) {
      // A plug-in has the new value at once; from the database others read the old one until the commit.
      cache.Delete(key);
      // Evicts a second time, since another caller may have cached the old value between the write
      // and the commit. The key is captured by copy because the caller's string may be gone by
      // then; this object must still exist when the commit happens.
      transaction->AfterCommit([this, key] { cache.Delete(key); });
    } else if (value) {
      cache.Set(key, std::move(*value), localcache::DefaultExpiration);
    } else {
      cache.Delete(key);
    }
  }

  const std::unique_ptr<SecretsKVStore> store;
  localcache::CacheService cache;
  const log::Logger logger = log::New("secrets.kvstore");
};

}  // namespace

std::unique_ptr<SecretsKVStore> WithCache(std::unique_ptr<SecretsKVStore> store, tasks::Clock& clock,
                                          Duration defaultExpiration, Duration cleanupInterval) {
  return std::make_unique<CachedKVStore>(std::move(store), clock, defaultExpiration, cleanupInterval);
}

// Recognises only a store whose outermost layer is the cache. The pointer is not owning and is
// valid as long as the given store; writes made through it bypass the cache, so entries already
// there stay.
Result<SecretsKVStore*> GetUnwrappedStoreFromCache(SecretsKVStore& store) {
  const auto* cached = dynamic_cast<const CachedKVStore*>(&store);
  if (cached == nullptr) {
    return errors::New("SecretsKVStore is not a CachedKVStore");
  }
  return &cached->Unwrapped();
}

}  // namespace lumeris::secrets::kvstore
