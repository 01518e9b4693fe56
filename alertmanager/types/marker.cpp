/*
 * Keeps the last verdicts of silencing and of inhibition under each alert's fingerprint, and
 * derives the state from both whenever it is read. The two setters write different fields of one
 * entry, so neither undoes the other and their order does not matter. Setters and clean-up take
 * the mutex exclusively; status queries and the gauges' counts share it.
 */
#include "alertmanager/types/marker.h"

#include <algorithm>
#include <mutex>

namespace lumeris::alertmanager::types {

std::string_view String(AlertState state) {
  switch (state) {
    case AlertState::Unprocessed:
      return "unprocessed";
    case AlertState::Active:
      return "active";
    case AlertState::Suppressed:
      return "suppressed";
  }
  return {};
}

AlertState Marker::Marks::State() const {
  return SilencedBy.empty() && !InhibitedBy ? AlertState::Active : AlertState::Suppressed;
}

// The callbacks read the marks under the lock at gathering time. As the last member, `gauges` is
// destroyed first, so they are withdrawn before the marks and the mutex go.
Marker::Marker(prom::Registry& registry)
    : gauges(registry,
             {.Name = "alertmanager_marked_alerts",
              .Help = "How many alerts by state are currently marked in the Alertmanager regardless of their expiry."},
             {{"active", [this] { return Count(AlertState::Active); }},
              {"suppressed", [this] { return Count(AlertState::Suppressed); }},
              {"unprocessed", [this] { return Count(AlertState::Unprocessed); }}}) {}

void Marker::SetActiveOrSilenced(Fingerprint alert, int64_t version, std::vector<std::string> activeIDs,
                                 std::vector<std::string> pendingIDs) {
  const std::lock_guard lock(mutex);
  Marks& own = marks[alert];
  own.SilencesVersion = version;
  own.SilencedBy = std::move(activeIDs);
  own.PendingSilences = std::move(pendingIDs);
}

void Marker::SetInhibited(Fingerprint alert, std::optional<Fingerprint> source) {
  const std::lock_guard lock(mutex);
  // Creates the entry if need be, so even a call without a source turns an unknown alert from
  // "unprocessed" to "active".
  marks[alert].InhibitedBy = source;
}

AlertStatus Marker::Status(Fingerprint alert) const {
  const std::shared_lock lock(mutex);
  const auto found = marks.find(alert);
  if (found == marks.end()) {
    return {};
  }
  const Marks& own = found->second;
  AlertStatus status{.State = own.State(),
                     .SilencedBy = own.SilencedBy,
                     .PendingSilences = own.PendingSilences,
                     .SilencesVersion = own.SilencesVersion};
  if (own.InhibitedBy) {
    status.InhibitedBy.push_back(types::String(*own.InhibitedBy));
  }
  return status;
}

// An entry is either active or suppressed, so the count for `Unprocessed` is 0.
size_t Marker::Count(AlertState state) const {
  const std::shared_lock lock(mutex);
  return std::ranges::count_if(marks, [&](const auto& entry) { return entry.second.State() == state; });
}

void Marker::Retain(const std::function<bool(Fingerprint)>& isKnown) {
  const std::lock_guard lock(mutex);
  // Runs `isKnown` under the exclusive lock, where a call back into the marker would deadlock.
  std::erase_if(marks, [&](const auto& entry) { return !isKnown(entry.first); });
}

}  // namespace lumeris::alertmanager::types
