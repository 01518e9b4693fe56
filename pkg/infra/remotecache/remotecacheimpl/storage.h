#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/tasks/wait.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::remotecache {

/// A back end, which keeps bytes. Safe to use from any thread.
class CacheStorage {
 public:
  virtual ~CacheStorage() = default;

  /// `ErrCacheItemNotFound` for a miss.
  virtual Result<std::string> Get(const Context& ctx, std::string_view key) = 0;

  /// `expire` is at least a second.
  virtual Result<> Set(const Context& ctx, std::string_view key, std::string_view data, Duration expire) = 0;

  virtual Result<> Delete(const Context& ctx, std::string_view key) = 0;

  /// Removes expired entries until the context ends, unless the server does that itself.
  virtual Result<> Run(const Context& ctx) { return tasks::WaitForEnd(ctx); }
};

std::unique_ptr<CacheStorage> NewDatabaseCache(db::DB& db, tasks::Clock& clock);

/// The storages in Redis and memcached don't connect before their first operation.
Result<std::unique_ptr<CacheStorage>> NewRedisStorage(std::string_view connStr);
std::unique_ptr<CacheStorage> NewMemcachedStorage(std::string_view address, const tasks::Clock& clock);

}  // namespace lumeris::remotecache
