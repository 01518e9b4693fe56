/*
 * Keeps values in a map with a fixed instant of expiry for each, computed when it is set. Reads
 * treat an expired entry as absent without removing it; a timer erases such entries later and arms
 * itself again. One mutex guards the map, shared for reads and exclusive for changes.
 */
#include "base/localcache/cache.h"

namespace lumeris::localcache {

CacheService::CacheService(tasks::Clock& clock, Duration defaultExpiration, Duration cleanupInterval)
    : clock(clock),
      defaultExpiration(defaultExpiration),
      cleanupInterval(cleanupInterval),
      sweeper(clock, [this] { Sweep(); }) {
  if (cleanupInterval > 0s) {
    sweeper.Set(cleanupInterval);
  }
}

void CacheService::Set(std::string key, std::any value, Duration expiry) {
  const Duration lifetime = expiry == DefaultExpiration ? defaultExpiration : expiry;
  // A default that is not positive also means no expiry. The saturating sum keeps a huge lifetime
  // from wrapping into the past.
  const Instant expires = lifetime > 0s ? tasks::SaturatingAdd(clock.Monotonic(), lifetime) : Never;
  Entry entry{std::move(value), expires};
  // The earlier value is destroyed after the lock is released.
  const std::lock_guard lock(mutex);
  std::swap(entries[std::move(key)], entry);
}

void CacheService::Delete(std::string_view key) {
  const std::lock_guard lock(mutex);
  if (const auto found = entries.find(key); found != entries.end()) {
    entries.erase(found);
  }
}

// The caller must hold the lock for as long as it uses the pointer. The last instant still counts,
// which matches the strict comparison in Sweep.
const std::any* CacheService::Find(std::string_view key) const {
  const auto found = entries.find(key);
  return found != entries.end() && clock.Monotonic() <= found->second.expires ? &found->second.value : nullptr;
}

void CacheService::Sweep() {
  const Instant now = clock.Monotonic();
  {
    const std::lock_guard lock(mutex);
    std::erase_if(entries, [now](const auto& entry) { return entry.second.expires < now; });
  }
  sweeper.Set(cleanupInterval);
}

std::unique_ptr<CacheService> New(tasks::Clock& clock, Duration defaultExpiration, Duration cleanupInterval) {
  return std::make_unique<CacheService>(clock, defaultExpiration, cleanupInterval);
}

std::unique_ptr<CacheService> ProvideService(tasks::Clock& clock) {
  return New(clock, 5min, 10min);
}

}  // namespace lumeris::localcache
