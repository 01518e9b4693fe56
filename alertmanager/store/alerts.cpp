/*
 * Keeps alerts in a hash map from fingerprint to shared pointer, behind one mutex that each method
 * holds while it touches the map. A single call is thus atomic, but two in a row are not: between
 * a Get and a Delete another thread may Set. As the pointers are shared, an alert that was read
 * outlives its removal.
 */
#include "alertmanager/store/alerts.h"

namespace lumeris::alertmanager::store {

void Alerts::Set(types::Fingerprint fingerprint, types::AlertPtr alert) {
  const std::lock_guard lock(mutex);
  alerts.insert_or_assign(fingerprint, std::move(alert));
}

types::AlertPtr Alerts::Get(types::Fingerprint fingerprint) const {
  const std::lock_guard lock(mutex);
  const auto found = alerts.find(fingerprint);
  return found != alerts.end() ? found->second : nullptr;
}

void Alerts::Delete(types::Fingerprint fingerprint, const types::AlertPtr& alert) {
  const std::lock_guard lock(mutex);
  // Compares pointers, not contents, so even an equal alert that was set anew stays.
  if (const auto found = alerts.find(fingerprint); found != alerts.end() && found->second == alert) {
    alerts.erase(found);
  }
}

types::AlertSlice Alerts::List() const {
  types::AlertSlice list;
  const std::lock_guard lock(mutex);
  list.reserve(alerts.size());
  for (const auto& [fingerprint, alert] : alerts) {
    list.push_back(alert);
  }
  return list;
}

bool Alerts::Empty() const {
  const std::lock_guard lock(mutex);
  return alerts.empty();
}

// The mutex isn't recursive, so `removed` must not call this store.
void Alerts::Collect(const Time& now, const std::function<void(const types::Alert&)>& removed) {
  const std::lock_guard lock(mutex);
  std::erase_if(alerts, [&](const auto& entry) {
    const bool isResolved = entry.second->ResolvedAt(now);
    if (isResolved) {
      removed(*entry.second);
    }
    return isResolved;
  });
}

}  // namespace lumeris::alertmanager::store
