/*
 * Passes entries through to a memcached client, which also gets the lifetime, and translates its
 * miss into the cache's own error.
 */
#include "base/memcached/client.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/infra/remotecache/remotecacheimpl/storage.h"

namespace lumeris::remotecache {
namespace {

class MemcachedStorage final : public CacheStorage {
 public:
  MemcachedStorage(std::string_view address, const tasks::Clock& clock)
      : client({.Address = std::string(address)}, clock) {}

  Result<std::string> Get(const Context& ctx, std::string_view key) override {
    Result<std::string> data = client.Get(ctx, key);
    // Callers look for one error whatever the back end. Other failures pass unchanged.
    if (data.Is(memcached::ErrCacheMiss)) {
      return ErrCacheItemNotFound;
    }
    return data;
  }

  Result<> Set(const Context& ctx, std::string_view key, std::string_view data, Duration expire) override {
    return client.Set(ctx, key, data, expire);
  }

  // A miss isn't translated here, so deleting a missing entry gives the client's error.
  Result<> Delete(const Context& ctx, std::string_view key) override { return client.Delete(ctx, key); }

 private:
  memcached::Client client;
};

}  // namespace

std::unique_ptr<CacheStorage> NewMemcachedStorage(std::string_view address, const tasks::Clock& clock) {
  return std::make_unique<MemcachedStorage>(address, clock);
}

}  // namespace lumeris::remotecache
