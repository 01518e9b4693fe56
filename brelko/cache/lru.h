#pragma once

#include <list>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "base/tasks/clock.h"
#include "brelko/engine/cacher.h"

namespace lumeris::brelko {

/// Keeps at most `maxElementSize` beans and as many id lists, drops the least recently used first, and forgets what
/// nobody has used for longer than `expired`. Dropping a bean also drops the id lists of its table.
class LRUCacher final : public Cacher {
 public:
  /// How often a sweep removes some of the expired entries.
  static constexpr Duration GcInterval = 10min;

  /// `clock` outlives the cacher.
  LRUCacher(std::unique_ptr<CacheStore> store, Duration expired, size_t maxElementSize,
            tasks::Clock& clock = tasks::Clock::System());

  void ClearBeans(const std::string& tableName) override;
  void ClearIds(const std::string& tableName) override;
  void DelBean(const std::string& tableName, const std::string& id) override;
  void DelIds(const std::string& tableName, const std::string& sql) override;
  CachedBean GetBean(const std::string& tableName, const std::string& id) override;
  CachedIds GetIds(const std::string& tableName, const std::string& sql) override;
  void PutBean(const std::string& tableName, const std::string& id, CachedBean bean) override;
  void PutIds(const std::string& tableName, const std::string& sql, CachedIds ids) override;

  /// One sweep. Its work is bounded, since it holds up every session.
  void GC();

 private:
  struct Entry {
    std::string tableName;
    std::string storeKey;
    Instant lastVisit;
  };

  /// The entries of one kind, the least recently used first, and their places by table and store key.
  struct Shelf {
    using Places = std::unordered_map<std::string, std::list<Entry>::iterator>;

    std::list<Entry> entries;
    std::unordered_map<std::string, Places> tables;
  };

  // All of these need the lock.
  std::optional<CacheStore::Value> get(Shelf& shelf, const std::string& tableName, const std::string& storeKey);
  void put(Shelf& shelf, const std::string& tableName, const std::string& storeKey, CacheStore::Value value);
  Entry& note(Shelf& shelf, const std::string& tableName, const std::string& storeKey);
  void remove(Shelf& shelf, const std::string& tableName, const std::string& storeKey);
  void removeOldest(Shelf& shelf);
  void clear(Shelf& shelf, const std::string& tableName);
  bool isStale(const Entry& entry) const;

  const std::unique_ptr<CacheStore> store;
  const Duration expired;
  const size_t maxElementSize;
  tasks::Clock& clock;

  std::mutex mutex;
  Shelf beans;
  Shelf idLists;
  tasks::Timer sweeper;  // Last, so that it stops first.
};

}  // namespace lumeris::brelko
