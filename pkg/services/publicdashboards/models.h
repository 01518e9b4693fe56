#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::publicdashboards {

/// The payload of a failure that the API answers with a status of its own. Compared by value.
struct PublicDashboardErr {
  int StatusCode = 0;
  std::string Reason;

  const std::string& Text() const { return Reason; }

  bool operator==(const PublicDashboardErr&) const = default;
};

inline const Error ErrBadRequest = errors::Of(PublicDashboardErr{400, "bad Request"});
inline const Error ErrUidGenerationFailed =
    errors::Of(PublicDashboardErr{500, "failed to generate unique public dashboard id"});
inline const Error ErrHasTemplateVariables =
    errors::Of(PublicDashboardErr{422, "public dashboard has template variables"});
inline const Error ErrAccessTokenMissing = errors::Of(PublicDashboardErr{400, "no Uid for public dashboard specified"});
inline const Error ErrPublicDashboardNotFound = errors::Of(PublicDashboardErr{404, "public dashboard not found"});
inline const Error ErrPanelNotFound = errors::Of(PublicDashboardErr{404, "panel not found in dashboard"});

/// A range as the time picker of dashboards writes it: "now-6h" to "now".
struct TimeSettings {
  std::string From;
  std::string To;

  // It is stored as JSON.
  Result<std::optional<std::string>> ToDB() const;
  Result<> FromDB(std::string_view stored);
};
RECORD(TimeSettings);

/// A row of the table "dashboard_public": how a dashboard is shown to whoever has the token. A dashboard has one, but
/// some have several from the time when each save made another. That of a dashboard from a file outlives it, for the
/// dashboard may be made anew.
struct PublicDashboard {
  std::string Uid;
  std::string DashboardUid;
  int64_t OrgId = 0;
  /// For the front end. Queries take the dashboard's own range.
  std::optional<publicdashboards::TimeSettings> TimeSettings;
  bool IsEnabled = false;
  std::string AccessToken;
  int64_t CreatedBy = 0;
  int64_t UpdatedBy = 0;
  Time CreatedAt;
  Time UpdatedAt;

  std::string TableName() const { return "dashboard_public"; }
};
RECORD(PublicDashboard);

/// What a viewer may choose about a panel's queries.
struct PublicDashboardQueryDTO {
  int64_t IntervalMs = 0;
  int64_t MaxDataPoints = 0;
};
RECORD(PublicDashboardQueryDTO);

}  // namespace lumeris::publicdashboards
