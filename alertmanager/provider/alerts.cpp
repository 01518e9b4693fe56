#include "alertmanager/provider/alerts.h"

#include <algorithm>

#include "alertmanager/types/marker.h"
#include "base/logging/logger.h"

namespace lumeris::alertmanager::provider {
namespace {

bool IsWithin(const Time& time, const types::Alert& alert) {
  return alert.StartsAt < time && time < alert.EndsAt;
}

}  // namespace

Alerts::Alerts(types::Marker& marker, Duration collectionInterval, AlertStoreCallback* callback,
               const logging::Logger& logger, prom::Registry& registry, tasks::Clock& clock)
    : marker(marker),
      callback(callback),
      logger(logger),
      clock(clock),
      start(clock.Now()),
      gauges(registry, {.Name = "alertmanager_alerts", .Help = "How many alerts by state."},
             {{"active", [this] { return Count(types::AlertState::Active); }},
              {"suppressed", [this] { return Count(types::AlertState::Suppressed); }},
              {"unprocessed", [this] { return Count(types::AlertState::Unprocessed); }}}),
      collection(clock, [this, collectionInterval](const Context&) {
        collection.WakeAfter(collectionInterval);
        Collect();
      }) {
  collection.WakeAfter(collectionInterval);
}

void Alerts::Put(const types::AlertSlice& reports) {
  const Time now = clock.Now();
  // One post at a time, so that no report is merged with one that has just been replaced, and all subscribers get them
  // in the same order. They get a whole post at once, or a notification might have only a part of it.
  const std::lock_guard lock(mutex);
  AlertIterator::News news;
  for (const types::AlertPtr& report : reports) {
    if (types::AlertPtr alert = Put(report, now)) {
      news.emplace_back(alert->Fingerprint(), std::move(alert));
    }
  }
  for (AlertIterator* listener : listeners) {
    listener->Add(news);
  }
}

types::AlertPtr Alerts::Put(const types::AlertPtr& report, const Time& now) {
  const types::Fingerprint fingerprint = report->Fingerprint();
  const types::AlertPtr existing = stored.Get(fingerprint);
  types::AlertPtr alert = report;
  const bool isAhead = existing && existing->UpdatedAt > now;  // By a clock that has been set back since.
  if (existing && !isAhead && (IsWithin(report->EndsAt, *existing) || IsWithin(report->StartsAt, *existing))) {
    alert = std::make_shared<types::Alert>(existing->Merge(*report, now));
  }
  if (!alert->Unconfirmed && (existing ? existing->Unconfirmed : alert->StartsAt < start)) {
    types::Alert first = *alert;
    first.FirstSinceRestart = true;
    alert = std::make_shared<types::Alert>(std::move(first));
  }
  if (callback != nullptr) {
    if (const Result<> accepted = callback->PreStore(*alert, existing != nullptr); !accepted) {
      logger.Error("pre-store callback returned error on set alert", "component", "provider", "err", accepted.Err());
      return nullptr;
    }
  }
  stored.Set(fingerprint, alert);
  if (callback != nullptr) {
    callback->PostStore(*alert, existing != nullptr);
  }
  return alert;
}

std::unique_ptr<AlertIterator> Alerts::Subscribe() {
  std::unique_ptr<AlertIterator> iterator(new AlertIterator(*this));
  const std::lock_guard lock(mutex);
  AlertIterator::News news;
  for (types::AlertPtr& alert : stored.List()) {
    news.emplace_back(alert->Fingerprint(), std::move(alert));
  }
  iterator->Add(news);
  listeners.push_back(iterator.get());
  return iterator;
}

void Alerts::Collect() {
  stored.Collect(clock.Now(), [this](const types::Alert& alert) {
    if (callback != nullptr) {
      callback->PostDelete(alert);
    }
  });
  // Not only the alerts just removed: a later flush of a resolved alert asks the muters once more, and marks it again.
  marker.Retain([this](types::Fingerprint alert) { return stored.Get(alert) != nullptr; });
}

size_t Alerts::Count(types::AlertState state) const {
  const Time now = clock.Now();
  return std::ranges::count_if(stored.List(), [&](const types::AlertPtr& alert) {
    return !alert->ResolvedAt(now) && marker.Status(alert->Fingerprint()).State == state;
  });
}

AlertIterator::~AlertIterator() {
  const std::lock_guard lock(provider.mutex);
  std::erase(provider.listeners, this);
}

store::ByFingerprint AlertIterator::Next() {
  const std::lock_guard lock(mutex);
  return std::exchange(pending, {});
}

bool AlertIterator::HasNext() const {
  const std::lock_guard lock(mutex);
  return !pending.empty();
}

void AlertIterator::Add(const News& news) {
  const std::lock_guard lock(mutex);
  for (const auto& [fingerprint, alert] : news) {
    types::AlertPtr& latest = pending[fingerprint];
    if (latest && latest->FirstSinceRestart && !alert->FirstSinceRestart) {
      types::Alert first = *alert;  // This subscriber has missed the first report, so this one takes its place.
      first.FirstSinceRestart = true;
      latest = std::make_shared<types::Alert>(std::move(first));
    } else {
      latest = alert;
    }
  }
  Changed();
}

}  // namespace lumeris::alertmanager::provider
