/*
 * Builds the cache that the settings choose and puts key prefixing, encoding and optional
 * encryption in front of a plain byte store. `ProvideService` picks the storage by name and wraps
 * it in a `Cache`. A write encodes the value, encrypts it if asked to and stores it; a read goes
 * the same way back. A step that fails ends the call, and its error goes to the caller.
 */
#include "pkg/infra/remotecache/remotecacheimpl/service.h"

#include <algorithm>

#include "base/text/strings.h"
#include "pkg/infra/remotecache/remotecacheimpl/codec.h"
#include "pkg/infra/remotecache/remotecacheimpl/storage.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/setting/cfg.h"

namespace lumeris::remotecache {
namespace {

/// Back ends count whole seconds, and take 0 for "never".
Duration Lifetime(Duration expire) {
  // Raises 1ms and -1s to 1s, while 90s stays 90s. Without the floor, 1ms would be cut to 0 whole
  // seconds and the entry would never expire.
  return expire == 0s ? 24h : std::max<Duration>(expire, 1s);
}

class Cache final : public RemoteCache {
 public:
  /// Without `secrets`, values are stored in the clear.
  Cache(std::unique_ptr<CacheStorage> storage, std::string prefix, secrets::Service* secrets)
      : storage(std::move(storage)), prefix(std::move(prefix)), secrets(secrets) {}

  Result<> Delete(const Context& ctx, std::string_view key) override {
    // `Delete`, `Load` and `Store` must build the key alike to reach the same entry.
    return storage->Delete(ctx, text::Concat(prefix, key));
  }

  Result<> Run(const Context& ctx) override { return storage->Run(ctx); }

 private:
  Result<> Load(const Context& ctx, std::string_view key, records::Ref value) override {
    std::string data = TRY(storage->Get(ctx, text::Concat(prefix, key)));
    if (secrets != nullptr) {
      data = TRY(secrets->Decrypt(ctx, data));
    }
    return Decode(data, value);
  }

  Result<> Store(const Context& ctx, std::string_view key, records::ConstRef value, Duration expire) override {
    std::string data = TRY(Encode(value));
    if (secrets != nullptr) {
      // Covers the encoded value only; the key stays readable in the back end.
      data = TRY(secrets->Encrypt(ctx, data, secrets::RootScope));
    }
    return storage->Set(ctx, text::Concat(prefix, key), data, Lifetime(expire));
  }

  const std::unique_ptr<CacheStorage> storage;
  const std::string prefix;
  // Not owned, so it must outlive the cache.
  secrets::Service* const secrets;
};

Result<std::unique_ptr<CacheStorage>> CreateClient(const setting::RemoteCacheOptions& options, db::DB& db,
                                                   tasks::Clock& clock) {
  if (options.Name == "database") {
    return NewDatabaseCache(db, clock);
  }
  if (options.Name == "redis") {
    return NewRedisStorage(options.ConnStr);
  }
  if (options.Name == "memcached") {
    return NewMemcachedStorage(options.ConnStr, clock);
  }
  // Names are compared exactly, so "Redis" ends here too.
  return ErrInvalidRemoteCacheName;
}

}  // namespace

Result<std::unique_ptr<RemoteCache>> ProvideService(const setting::Cfg& cfg, db::DB& db, secrets::Service& secrets,
                                                    tasks::Clock& clock) {
  const setting::RemoteCacheOptions& options = cfg.RemoteCacheOptions;
  std::unique_ptr<CacheStorage> storage = TRY(CreateClient(options, db, clock));
  return std::make_unique<Cache>(std::move(storage), options.Prefix, options.Encryption ? &secrets : nullptr);
}

}  // namespace lumeris::remotecache
