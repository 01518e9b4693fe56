#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/errors/error.h"

namespace lumeris::alerting {

/// The payload of a refusal that its user can put right: of an alert's definition or of a channel's settings.
struct ValidationError {
  std::string Reason;
  std::optional<lumeris::Error> Err{};

  // Of the alert; 0 for none.
  int64_t AlertID = 0;
  int64_t DashboardID = 0;
  int64_t PanelID = 0;

  /// "alert validation error: ", the cause's text, the reason and the ids.
  std::string Text() const;
  const std::optional<lumeris::Error>& Cause() const { return Err; }
};

}  // namespace lumeris::alerting
