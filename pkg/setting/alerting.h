#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/time/duration.h"

namespace lumeris::setting {

/// Alerting by rules inside dashboards: [alerting].
struct LegacyAlertingSettings {
  /// Never on together with unified alerting. Absent when neither section says anything.
  std::optional<bool> Enabled;
  bool ExecuteAlerts = false;
  int64_t RenderLimit = 0;
  std::string ErrorOrTimeout;
  std::string NoDataOrNullValues;
  Duration EvaluationTimeout{};
  Duration NotificationTimeout{};
  int64_t MaxAttempts = 0;
  int64_t MinIntervalSeconds = 0;
};

struct UnifiedAlertingScreenshotSettings {
  bool Capture = false;
  int64_t MaxConcurrentScreenshots = 0;
  bool UploadExternalImageStorage = false;
};

struct UnifiedAlertingReservedLabelSettings {
  std::set<std::string, std::less<>> DisabledLabels;

  bool IsReservedLabelDisabled(std::string_view label) const { return DisabledLabels.contains(label); }
};

/// [unified_alerting] and its subsections.
struct UnifiedAlertingSettings {
  Duration AdminConfigPollInterval{};
  Duration AlertmanagerConfigPollInterval{};
  std::string HAListenAddr;
  std::string HAAdvertiseAddr;
  std::vector<std::string> HAPeers;
  Duration HAPeerTimeout{};
  Duration HAGossipInterval{};
  Duration HAPushPullInterval{};
  int64_t MaxAttempts = 0;
  Duration MinInterval{};
  Duration EvaluationTimeout{};
  bool ExecuteAlerts = false;
  /// The alert manager configuration, as JSON, with which an organisation starts.
  std::string DefaultConfiguration;
  std::optional<bool> Enabled;
  std::set<int64_t> DisabledOrgs;
  /// The scheduler's tick. The interval of every rule is a multiple of it.
  Duration BaseInterval{};
  Duration DefaultRuleEvaluationInterval{};
  UnifiedAlertingScreenshotSettings Screenshots;
  UnifiedAlertingReservedLabelSettings ReservedLabels;

  bool IsEnabled() const { return Enabled.value_or(true); }
};

}  // namespace lumeris::setting
