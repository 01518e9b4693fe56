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

namespace {

void UpdateState(AlertStatus& status) {
  const bool isMuted = !status.SilencedBy.empty() || !status.InhibitedBy.empty();
  status.State = isMuted ? AlertState::Suppressed : AlertState::Active;
}

}  // namespace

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
  AlertStatus& status = statuses[alert];
  status.SilencesVersion = version;
  status.SilencedBy = std::move(activeIDs);
  status.PendingSilences = std::move(pendingIDs);
  UpdateState(status);
}

void Marker::SetInhibited(Fingerprint alert, std::vector<std::string> ids) {
  const std::lock_guard lock(mutex);
  AlertStatus& status = statuses[alert];
  status.InhibitedBy = std::move(ids);
  UpdateState(status);
}

AlertStatus Marker::Status(Fingerprint alert) const {
  const std::shared_lock lock(mutex);
  const auto found = statuses.find(alert);
  return found != statuses.end() ? found->second : AlertStatus();
}

size_t Marker::Count() const {
  const std::shared_lock lock(mutex);
  return statuses.size();
}

size_t Marker::Count(AlertState state) const {
  const std::shared_lock lock(mutex);
  return std::ranges::count_if(statuses, [&](const auto& entry) { return entry.second.State == state; });
}

void Marker::Delete(Fingerprint alert) {
  const std::lock_guard lock(mutex);
  statuses.erase(alert);
}

}  // namespace lumeris::alertmanager::types
