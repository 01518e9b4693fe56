/*
 * Decides which second-level cacher serves a table. The choices sit in one map behind a
 * reader-writer lock, keyed by the schema-qualified table name; cache wishes found while mapping a
 * type end up there too. Clearing first looks up the cacher and then works on it with the lock
 * already released.
 */
#include <mutex>

#include "brelko/cache/lru.h"
#include "brelko/cache/memory_store.h"
#include "brelko/engine.h"

namespace lumeris::brelko {

void Engine::SetCacher(std::string_view tableName, std::shared_ptr<Cacher> cacher) {
  const std::unique_lock lock(cacherLock);
  cachers[withSchema(std::string(tableName))] = std::move(cacher);
}

void Engine::MapCacher(AnyBean bean, std::shared_ptr<Cacher> cacher) {
  SetCacher(TableNameOf(bean), std::move(cacher));
}

std::shared_ptr<Cacher> Engine::GetCacher(std::string_view tableName) const {
  const std::shared_lock lock(cacherLock);
  // An entry that holds null is returned as it stands, without falling back to the default: this
  // is how one table opts out of a cache that the others use.
  if (!cachers.empty()) {
    if (const auto found = cachers.find(withSchema(std::string(tableName))); found != cachers.end()) {
      return found->second;
    }
  }
  return disableGlobalCache ? nullptr : defaultCacher;
}

void Engine::ClearCacheBean(AnyBean bean, const std::string& id) {
  const std::string tableName = TableNameOf(bean, /*includeSchema=*/true);
  if (const std::shared_ptr<Cacher> cacher = GetCacher(tableName)) {
    // Which id lists the bean belongs to is not known here, so all lists of the table go, but just
    // the one bean.
    cacher->ClearIds(tableName);
    cacher->DelBean(tableName, id);
  }
}

void Engine::ClearCache(const std::vector<AnyBean>& beans) {
  for (const AnyBean& bean : beans) {
    const std::string tableName = TableNameOf(bean, /*includeSchema=*/true);
    if (const std::shared_ptr<Cacher> cacher = GetCacher(tableName)) {
      cacher->ClearIds(tableName);
      cacher->ClearBeans(tableName);
    }
  }
}

// When called from AutoMapType, this runs with tablesLock held and takes cacherLock inside
// SetCacher. Mapping a type while holding cacherLock would reverse that order and could deadlock.
void Engine::applyCacheWish(const records::Type& record, bool cache) {
  constexpr Duration expiry = 1h;
  constexpr size_t maxElements = 10000;

  const std::string tableName = TableNameOf(record);
  if (!cache) {
    logger->Info("disable cache on table:", tableName);
    SetCacher(tableName, nullptr);
  } else if (defaultCacher) {
    logger->Info("enable cache on table:", tableName);
    SetCacher(tableName, defaultCacher);
  } else {
    logger->Info("enable LRU cache on table:", tableName);
    SetCacher(tableName, std::make_shared<LRUCacher>(std::make_unique<MemoryStore>(), expiry, maxElements, *clock));
  }
}

}  // namespace lumeris::brelko
