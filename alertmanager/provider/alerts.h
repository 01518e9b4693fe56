#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "alertmanager/store/alerts.h"
#include "alertmanager/types/alert.h"
#include "alertmanager/types/state_gauges.h"
#include "base/tasks/sleeper.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::alertmanager::types {
class Marker;
enum class AlertState : uint8_t;
}  // namespace lumeris::alertmanager::types

namespace lumeris::alertmanager::provider {

class AlertIterator;

/// Called when an alert is stored or deleted; `existing` says that an earlier report was there. The calls come from the
/// threads that post alerts and from the collection. The callbacks must not call `Alerts`.
class AlertStoreCallback {
 public:
  virtual ~AlertStoreCallback() = default;

  /// A failure keeps this alert out, which is logged.
  virtual Result<> PreStore(const types::Alert& alert, bool existing) = 0;
  virtual void PostStore(const types::Alert& alert, bool existing) = 0;
  virtual void PostDelete(const types::Alert& alert) = 0;
};

/// The alerts of one organisation: keeps the latest report of each, hands it to its subscribers, and forgets alerts
/// some time after they were resolved. Safe to use from any thread; nothing here waits.
class Alerts {
 public:
  /// Removes resolved alerts, also from the marker, every `collectionInterval`. All that it is given must outlive it,
  /// and it must outlive its iterators. `callback` may be null.
  Alerts(types::Marker& marker, Duration collectionInterval, AlertStoreCallback* callback,
         const logging::Logger& logger, prom::Registry& registry, tasks::Clock& clock);
  Alerts(const Alerts&) = delete;
  Alerts& operator=(const Alerts&) = delete;

  /// Stores each alert, merged with the stored report if both overlap in time. A stored report that is dated in the
  /// future, by a clock that has been set back since, is replaced.
  void Put(const types::AlertSlice& reports);

  /// Null when there is none.
  types::AlertPtr Get(types::Fingerprint fingerprint) const { return stored.Get(fingerprint); }

  /// All stored alerts as they are now, in no particular order.
  types::AlertSlice GetPending() const { return stored.List(); }

  /// Begins with all stored alerts, and misses none that comes later.
  std::unique_ptr<AlertIterator> Subscribe();

 private:
  friend class AlertIterator;

  /// Returns what it has stored; null when that was refused.
  types::AlertPtr Put(const types::AlertPtr& report, const Time& now);
  void Collect();
  size_t Count(types::AlertState state) const;

  types::Marker& marker;
  AlertStoreCallback* const callback;
  const logging::Logger& logger;
  tasks::Clock& clock;
  const Time start;
  store::Alerts stored;
  std::mutex mutex;
  std::vector<AlertIterator*> listeners;
  types::StateGauges gauges;
  tasks::Sleeper collection;
};

/// The alerts that a subscriber has not taken yet, in their latest reports, so they can't pile up. Destroying it ends
/// the subscription.
class AlertIterator final : public tasks::Source {
 public:
  ~AlertIterator();

  /// Takes all that there is, without waiting.
  store::ByFingerprint Next();
  bool HasNext() const;

 private:
  friend class Alerts;

  explicit AlertIterator(Alerts& provider) : provider(provider) {}

  using News = std::vector<std::pair<types::Fingerprint, types::AlertPtr>>;

  void Add(const News& news);
  bool IsReady() const override { return !pending.empty(); }

  Alerts& provider;
  store::ByFingerprint pending;
};

}  // namespace lumeris::alertmanager::provider
