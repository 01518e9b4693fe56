#pragma once

#include <functional>
#include <optional>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "alertmanager/types/label_set.h"
#include "alertmanager/types/state_gauges.h"

namespace lumeris::alertmanager::types {

enum class AlertState : uint8_t {
  Unprocessed,  ///< Nobody has asked yet whether it is muted.
  Active,
  Suppressed
};

/// "unprocessed", "active" or "suppressed".
std::string_view String(AlertState state);

struct AlertStatus {
  AlertState State = AlertState::Unprocessed;
  std::vector<std::string> SilencedBy;       ///< The ids of active silences.
  std::vector<std::string> InhibitedBy;      ///< The fingerprints of alerts, as texts.
  std::vector<std::string> PendingSilences;  ///< The ids of matching silences that have not begun.
  int64_t SilencesVersion = 0;               ///< Of the silence store, when it was asked for the two lists of ids.
};

/// What the muters last said of each alert. Safe to use from any thread, and but for `Retain` under any lock.
class Marker {
 public:
  /// `registry` must outlive the marker.
  explicit Marker(prom::Registry& registry);

  void SetActiveOrSilenced(Fingerprint alert, int64_t version, std::vector<std::string> activeIDs,
                           std::vector<std::string> pendingIDs);

  /// Without a source it takes an earlier inhibition back.
  void SetInhibited(Fingerprint alert, std::optional<Fingerprint> source);

  /// For an alert that it does not know: "unprocessed", with empty lists and version 0.
  AlertStatus Status(Fingerprint alert) const;

  /// How many of the alerts that it knows are in a state.
  size_t Count(AlertState state) const;

  /// Forgets the alerts that are not known any more. `isKnown` must not call the marker.
  void Retain(const std::function<bool(Fingerprint)>& isKnown);

 private:
  struct Marks {
    AlertState State() const;

    std::vector<std::string> SilencedBy;
    std::vector<std::string> PendingSilences;
    int64_t SilencesVersion = 0;
    std::optional<Fingerprint> InhibitedBy;
  };

  mutable std::shared_mutex mutex;
  std::unordered_map<Fingerprint, Marks> marks;
  StateGauges gauges;
};

}  // namespace lumeris::alertmanager::types
