#pragma once

#include <string>

#include "base/errors/error.h"

namespace lumeris::dashboards {

/// The payload of a failure that the API answers with a status of its own. Compared by value.
struct DashboardErr {
  int StatusCode = 0;
  std::string Status;  ///< A word for programs; may be empty.
  std::string Reason;

  std::string Text() const { return Reason.empty() ? "Dashboard Error" : Reason; }
  bool operator==(const DashboardErr&) const = default;
};

inline const Error ErrDashboardIdentifierMissing =
    errors::Of(DashboardErr{.StatusCode = 400, .Reason = "Unique identifier needed to be able to get a dashboard"});
inline const Error ErrDashboardNotFound =
    errors::Of(DashboardErr{.StatusCode = 404, .Status = "not-found", .Reason = "Dashboard not found"});
inline const Error ErrDashboardUidGenerationFailed =
    errors::Of(DashboardErr{.StatusCode = 500, .Reason = "Failed to generate unique dashboard id"});

}  // namespace lumeris::dashboards
