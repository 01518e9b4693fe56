/*
 * Caches unwrapped data keys in two indexes, one by id and one by label, under one shared mutex.
 * Lookups share the lock and copy the key out; changes take it alone. An expired entry is passed
 * over by lookups and stays in memory until it is replaced, flushed or swept by `RemoveExpired`.
 */
#include "pkg/services/secrets/manager/cache.h"

#include "base/text/numbers.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/metrics/metricutil/metricutil.h"

namespace lumeris::secrets::manager {

DataKeyCache::DataKeyCache(Duration ttl, const tasks::Clock& clock, prom::Registry& registry)
    : ttl(ttl),
      clock(clock),
      // "byName" stays at zero for good: reads by label count as "byLabel".
      reads(metricutil::NewCounterVecStartingAtZero({.Namespace = metrics::Namespace,
                                                     .Name = "encryption_cache_reads_total",
                                                     .Help = "A counter for encryption cache reads"},
                                                    {"hit", "method"},
                                                    {{"hit", {"true", "false"}}, {"method", {"byId", "byName"}}})) {
  MUST(registry.Register(reads));
}

std::optional<PlainDataKey> DataKeyCache::Get(const Index& index, std::string_view name,
                                              std::string_view method) const {
  const std::shared_lock lock(mutex);
  const auto found = index.find(name);
  reads->With({text::FormatBool(found != index.end()), method}).Inc();
  if (found == index.end() || Expired(found->second)) {
    return std::nullopt;
  }
  return found->second.Key;
}

DataKeyCache::Generation DataKeyCache::CurrentGeneration() const {
  const std::shared_lock lock(mutex);
  return generation;
}

// `Put` locks for each index by itself. A flush between the two clears the first entry and turns
// the second away.
void DataKeyCache::Add(const PlainDataKey& key, Generation since) {
  Put(byId, key.ID, key, since);
  Put(byLabel, key.Label, key, since);
}

void DataKeyCache::AddById(const PlainDataKey& key, Generation since) {
  Put(byId, key.ID, key, since);
}

void DataKeyCache::Put(Index& index, const std::string& name, const PlainDataKey& key, Generation since) {
  const std::lock_guard lock(mutex);
  // Compared under the lock that `Flush` takes, so no flush can come between the check and the
  // insertion. If `since` is 4 and a flush has raised `generation` to 5, the key is dropped.
  if (since == generation) {
    index.insert_or_assign(name, Entry{key, tasks::SaturatingAdd(clock.Monotonic(), ttl)});
  }
}

void DataKeyCache::RemoveExpired() {
  const std::lock_guard lock(mutex);
  for (Index* index : {&byId, &byLabel}) {
    // An entry made at second 100 with a `ttl` of 60 still counts at 160 and is swept after that.
    std::erase_if(*index, [this](const auto& named) { return Expired(named.second); });
  }
}

void DataKeyCache::Flush() {
  const std::lock_guard lock(mutex);
  byId.clear();
  byLabel.clear();
  generation = Generation{std::to_underlying(generation) + 1};
}

}  // namespace lumeris::secrets::manager
