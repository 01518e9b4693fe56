#pragma once

#include <any>
#include <map>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>

#include "base/tasks/clock.h"

namespace lumeris::localcache {

/// As an expiry: that of the cache.
inline constexpr Duration DefaultExpiration = 0s;
/// As an expiry: keep the entry until it is deleted. Any negative duration does that.
inline constexpr Duration NoExpiration = -1ns;

/// Values of any type in the memory of this instance, each for a limited time. Safe to use from any thread.
///
/// It stores and hands out copies; keep what is large as a `shared_ptr<const T>`.
class CacheService {
 public:
  /// Expired entries are invisible at once and freed every `cleanupInterval`, or never if that is not positive.
  CacheService(tasks::Clock& clock, Duration defaultExpiration, Duration cleanupInterval);

  void Set(std::string key, std::any value, Duration expiry);

  /// Nothing when there is no such entry, it has expired, or it holds another type.
  template <class T>
  std::optional<T> Get(std::string_view key) const {
    const std::shared_lock lock(mutex);
    const T* value = std::any_cast<T>(Find(key));
    return value != nullptr ? std::optional<T>(*value) : std::nullopt;
  }

  void Delete(std::string_view key);

 private:
  struct Entry {
    std::any value;
    Instant expires;
  };

  const std::any* Find(std::string_view key) const;
  void Sweep();

  const tasks::Clock& clock;
  const Duration defaultExpiration;
  const Duration cleanupInterval;
  mutable std::shared_mutex mutex;
  std::map<std::string, Entry, std::less<>> entries;
  tasks::Timer sweeper;
};

/// A cache for one service alone.
std::unique_ptr<CacheService> New(tasks::Clock& clock, Duration defaultExpiration, Duration cleanupInterval);

/// The cache that the services share: entries last 5 minutes by default.
std::unique_ptr<CacheService> ProvideService(tasks::Clock& clock = tasks::Clock::System());

}  // namespace lumeris::localcache
