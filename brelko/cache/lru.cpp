/*
 * Caches beans and id lists in one store and tracks their use on a shelf for each kind. A shelf
 * pairs a list of entries, whose front is dropped first, with places that point into it, so both
 * must change together. Public methods take the lock and call the private ones, which must not
 * lock again, as the mutex is not recursive. Failures of the store to put or delete are ignored.
 */
#include "brelko/cache/lru.h"

namespace lumeris::brelko {
namespace {

// Counts for each shelf, so a sweep evicts at most 42 entries itself, besides id lists that go
// along with a bean.
constexpr int MaxRemovalsPerSweep = 21;

std::string BeanKey(const std::string& tableName, const std::string& id) {
  return tableName + "-" + id;
}

// A missing value and one of the other kind both give null.
template <class Cached>
Cached Holding(const std::optional<CacheStore::Value>& value) {
  return value && std::holds_alternative<Cached>(*value) ? std::get<Cached>(*value) : nullptr;
}

}  // namespace

LRUCacher::LRUCacher(std::unique_ptr<CacheStore> store, Duration expired, size_t maxElementSize, tasks::Clock& clock)
    : store(std::move(store)), expired(expired), maxElementSize(maxElementSize), clock(clock), sweeper(clock, [this] {
        // Set again before the sweep, as the constructor sets the timer just once.
        sweeper.Set(GcInterval);
        GC();
      }) {
  sweeper.Set(GcInterval);
}

void LRUCacher::ClearBeans(const std::string& tableName) {
  const std::lock_guard lock(mutex);
  clear(beans, tableName);
}

void LRUCacher::ClearIds(const std::string& tableName) {
  const std::lock_guard lock(mutex);
  clear(idLists, tableName);
}

void LRUCacher::DelBean(const std::string& tableName, const std::string& id) {
  const std::lock_guard lock(mutex);
  remove(beans, tableName, BeanKey(tableName, id));
}

void LRUCacher::DelIds(const std::string& tableName, const std::string& sql) {
  const std::lock_guard lock(mutex);
  remove(idLists, tableName, sql);
}

CachedBean LRUCacher::GetBean(const std::string& tableName, const std::string& id) {
  const std::lock_guard lock(mutex);
  return Holding<CachedBean>(get(beans, tableName, BeanKey(tableName, id)));
}

CachedIds LRUCacher::GetIds(const std::string& tableName, const std::string& sql) {
  const std::lock_guard lock(mutex);
  return Holding<CachedIds>(get(idLists, tableName, sql));
}

void LRUCacher::PutBean(const std::string& tableName, const std::string& id, CachedBean bean) {
  const std::lock_guard lock(mutex);
  put(beans, tableName, BeanKey(tableName, id), std::move(bean));
}

void LRUCacher::PutIds(const std::string& tableName, const std::string& sql, CachedIds ids) {
  const std::lock_guard lock(mutex);
  put(idLists, tableName, sql, std::move(ids));
}

void LRUCacher::GC() {
  const std::lock_guard lock(mutex);
  for (Shelf* shelf : {&beans, &idLists}) {
    for (int i = 0; i < MaxRemovalsPerSweep && !shelf->entries.empty() && isStale(shelf->entries.front()); ++i) {
      removeOldest(*shelf);
    }
  }
}

std::optional<CacheStore::Value> LRUCacher::get(Shelf& shelf, const std::string& tableName,
                                                const std::string& storeKey) {
  Result<CacheStore::Value> value = store->Get(storeKey);
  // The order matters: on a store miss `note` isn't called and makes no entry. A stale entry is
  // dropped even though the store still has its value.
  if (!value || isStale(note(shelf, tableName, storeKey))) {
    remove(shelf, tableName, storeKey);
    return std::nullopt;
  }
  const auto place = shelf.tables[tableName].at(storeKey);
  place->lastVisit = clock.Monotonic();
  // Splicing relinks the node, so the iterators in the places stay valid.
  shelf.entries.splice(shelf.entries.end(), shelf.entries, place);
  return *std::move(value);
}

void LRUCacher::put(Shelf& shelf, const std::string& tableName, const std::string& storeKey, CacheStore::Value value) {
  note(shelf, tableName, storeKey).lastVisit = clock.Monotonic();
  store->Put(storeKey, std::move(value)).Ignore();
  // With a limit of 2, a third key makes 3 entries and the front one goes.
  if (shelf.entries.size() > maxElementSize) {
    removeOldest(shelf);
  }
}

/// The entry of a key, made as the most recent one when there is none.
LRUCacher::Entry& LRUCacher::note(Shelf& shelf, const std::string& tableName, const std::string& storeKey) {
  // A known entry keeps its time and position, which lets `get` see how old it is.
  const auto [place, isNew] = shelf.tables[tableName].try_emplace(storeKey);
  if (isNew) {
    place->second = shelf.entries.insert(shelf.entries.end(), {tableName, storeKey, clock.Monotonic()});
  }
  return *place->second;
}

void LRUCacher::remove(Shelf& shelf, const std::string& tableName, const std::string& storeKey) {
  store->Del(storeKey).Ignore();
  const auto place = shelf.tables[tableName].extract(storeKey);
  // An unknown key ends here, so deleting a bean without an entry leaves the id lists alone.
  if (place.empty()) {
    return;
  }
  shelf.entries.erase(place.mapped());
  if (&shelf == &beans) {
    clear(idLists, tableName);
  }
}

void LRUCacher::removeOldest(Shelf& shelf) {
  // A copy, because `remove` erases the entry and still needs the table name after that. The shelf
  // must not be empty.
  const Entry oldest = shelf.entries.front();
  remove(shelf, oldest.tableName, oldest.storeKey);
}

void LRUCacher::clear(Shelf& shelf, const std::string& tableName) {
  for (const auto& [storeKey, place] : shelf.tables[tableName]) {
    shelf.entries.erase(place);
    store->Del(storeKey).Ignore();
  }
  // The places point to erased entries by now, so they have to go as well.
  shelf.tables.erase(tableName);
}

bool LRUCacher::isStale(const Entry& entry) const {
  // An entry exactly `expired` old still counts as fresh.
  return clock.Since(entry.lastVisit) > expired;
}

}  // namespace lumeris::brelko
