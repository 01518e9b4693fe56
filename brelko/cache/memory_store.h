/*
 * Keeps cache entries in process memory behind the CacheStore interface, with one mutex guarding
 * the map so that threads can share a store.
 */
#pragma once

#include <shared_mutex>
#include <unordered_map>

#include "brelko/engine/cacher.h"

namespace lumeris::brelko {

class MemoryStore final : public CacheStore {
 public:
  Result<> Del(const std::string& key) override;
  Result<Value> Get(const std::string& key) override;
  Result<> Put(const std::string& key, Value value) override;

 private:
  std::shared_mutex mutex;
  std::unordered_map<std::string, Value> store;
};

}  // namespace lumeris::brelko
