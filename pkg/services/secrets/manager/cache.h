#pragma once

#include <map>
#include <optional>
#include <shared_mutex>
#include <string>

#include "base/prom/registry.h"
#include "base/tasks/clock.h"

namespace lumeris::secrets::manager {

/// An unwrapped data key.
struct PlainDataKey {
  std::string ID;
  std::string Label;
  std::string Key;
  bool Active = false;
};

/// Keeps unwrapped keys for a while, by id and by label. Safe to use from any thread.
class DataKeyCache {
 public:
  /// How often the cache has been flushed. Take it before a key is read or made, and hand it in with that key: one that
  /// is older than a flush may have been retired, and is not added.
  enum class Generation : uint64_t {};

  DataKeyCache(Duration ttl, const tasks::Clock& clock, prom::Registry& registry);

  std::optional<PlainDataKey> GetById(std::string_view id) const { return Get(byId, id, "byId"); }
  std::optional<PlainDataKey> GetByLabel(std::string_view label) const { return Get(byLabel, label, "byLabel"); }

  Generation CurrentGeneration() const;
  void Add(const PlainDataKey& key, Generation since);
  /// For a key of which it is not known whether it is still active.
  void AddById(const PlainDataKey& key, Generation since);

  void RemoveExpired();
  void Flush();

 private:
  struct Entry {
    PlainDataKey Key;
    Instant Expiration;
  };
  using Index = std::map<std::string, Entry, std::less<>>;

  std::optional<PlainDataKey> Get(const Index& index, std::string_view name, std::string_view method) const;
  void Put(Index& index, const std::string& name, const PlainDataKey& key, Generation since);
  bool Expired(const Entry& entry) const { return entry.Expiration < clock.Monotonic(); }

  const Duration ttl;
  const tasks::Clock& clock;
  const std::shared_ptr<prom::CounterVec> reads;

  mutable std::shared_mutex mutex;
  Index byId;
  Index byLabel;
  Generation generation{};
};

}  // namespace lumeris::secrets::manager
