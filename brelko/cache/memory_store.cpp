/*
 * Guards a hash map with a reader-writer lock: lookups share it, while storing and erasing hold it
 * alone.
 */
#include "brelko/cache/memory_store.h"

#include <mutex>

#include "brelko/error.h"

namespace lumeris::brelko {

Result<> MemoryStore::Del(const std::string& key) {
  const std::unique_lock lock(mutex);
  store.erase(key);
  return {};
}

Result<CacheStore::Value> MemoryStore::Get(const std::string& key) {
  const std::shared_lock lock(mutex);
  const auto found = store.find(key);
  if (found == store.end()) {
    return ErrNotExist;
  }
  // Copied out before the lock is released, as a later Del could destroy the element.
  return found->second;
}

Result<> MemoryStore::Put(const std::string& key, Value value) {
  const std::unique_lock lock(mutex);
  store.insert_or_assign(key, std::move(value));
  return {};
}

}  // namespace lumeris::brelko
