/*
 * Maps the records to their JSON and table forms through descriptions, and turns a time range into
 * the JSON text that is stored for it and back.
 */
#include "pkg/services/publicdashboards/models.h"

#include "base/json/json.h"

namespace lumeris::publicdashboards {

DESCRIBE(TimeSettings, FIELD(From, .json = "from,omitempty"), FIELD(To, .json = "to,omitempty"));

DESCRIBE(PublicDashboard, FIELD(Uid, .json = "uid", .orm = "pk"), FIELD(DashboardUid, .json = "dashboardUid"),
         FIELD(OrgId, .json = "-"), FIELD(TimeSettings, .json = "timeSettings"), FIELD(IsEnabled, .json = "isEnabled"),
         FIELD(AccessToken, .json = "accessToken"), FIELD(CreatedBy, .json = "createdBy", .machineInt = true),
         FIELD(UpdatedBy, .json = "updatedBy", .machineInt = true), FIELD(CreatedAt, .json = "createdAt"),
         FIELD(UpdatedAt, .json = "updatedAt"));

DESCRIBE(PublicDashboardQueryDTO, FIELD(IntervalMs), FIELD(MaxDataPoints));

Result<std::optional<std::string>> TimeSettings::ToDB() const {
  // An empty range is stored too, as an object without keys, since both fields are left out when
  // empty.
  return std::optional(TRY(json::Marshal(*this)));
}

Result<> TimeSettings::FromDB(std::string_view stored) {
  // Empty text isn't valid JSON, so it leaves the object as it was instead of failing.
  return stored.empty() ? Result<>() : json::Unmarshal(stored, *this);
}

}  // namespace lumeris::publicdashboards
