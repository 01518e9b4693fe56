#include "pkg/services/dashver/service.h"

namespace lumeris::dashver {

DESCRIBE(DashboardVersion, FIELD(ID, .json = "id", .orm = "pk autoincr 'id'"),
         FIELD(DashboardID, .json = "dashboardId", .orm = "dashboard_id"),
         FIELD(ParentVersion, .json = "parentVersion"), FIELD(RestoredFrom, .json = "restoredFrom"),
         FIELD(Version, .json = "version"), FIELD(Created, .json = "created"), FIELD(CreatedBy, .json = "createdBy"),
         FIELD(Message, .json = "message"), FIELD(Data, .json = "data"));

DESCRIBE(DashboardVersionDTO, FIELD(ID, .json = "id", .orm = "id"),
         FIELD(DashboardID, .json = "dashboardId", .orm = "dashboard_id"),
         FIELD(DashboardUID, .json = "dashboardUid", .orm = "-"), FIELD(ParentVersion, .json = "parentVersion"),
         FIELD(RestoredFrom, .json = "restoredFrom"), FIELD(Version, .json = "version"),
         FIELD(Created, .json = "created"), FIELD(CreatedBy, .json = "createdBy"), FIELD(Message, .json = "message"));

DESCRIBE(DashboardVersionMeta, FIELD(ID, .json = "id"), FIELD(DashboardID, .json = "dashboardId"),
         FIELD(DashboardUID, .json = "uid"), FIELD(ParentVersion, .json = "parentVersion"),
         FIELD(RestoredFrom, .json = "restoredFrom"), FIELD(Version, .json = "version"),
         FIELD(Created, .json = "created"), FIELD(Message, .json = "message"), FIELD(Data, .json = "data"),
         FIELD(CreatedBy, .json = "createdBy"));

}  // namespace lumeris::dashver
