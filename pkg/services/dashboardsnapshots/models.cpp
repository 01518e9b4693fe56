#include "pkg/services/dashboardsnapshots/models.h"

namespace lumeris::dashboardsnapshots {

DESCRIBE(DashboardSnapshot, FIELD(Id), FIELD(Name), FIELD(Key), FIELD(DeleteKey), FIELD(OrgId), FIELD(UserId),
         FIELD(External), FIELD(ExternalUrl), FIELD(ExternalDeleteUrl), FIELD(Expires), FIELD(Created), FIELD(Updated),
         FIELD(Dashboard), FIELD(DashboardEncrypted));

DESCRIBE(DashboardSnapshotDTO, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Key, .json = "key"),
         FIELD(OrgId, .json = "orgId"), FIELD(UserId, .json = "userId"), FIELD(External, .json = "external"),
         FIELD(ExternalUrl, .json = "externalUrl"), FIELD(Expires, .json = "expires"),
         FIELD(Created, .json = "created"), FIELD(Updated, .json = "updated"));

DESCRIBE(CreateDashboardSnapshotCommand, FIELD(Dashboard, .json = "dashboard", .binding = "Required"),
         FIELD(Name, .json = "name"), FIELD(Expires, .json = "expires"), FIELD(External, .json = "external"),
         FIELD(ExternalUrl, .json = "-"), FIELD(ExternalDeleteUrl, .json = "-"), FIELD(Key, .json = "key"),
         FIELD(DeleteKey, .json = "deleteKey"), FIELD(OrgId, .json = "-"), FIELD(UserId, .json = "-"));

}  // namespace lumeris::dashboardsnapshots
