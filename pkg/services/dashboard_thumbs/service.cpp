/*
 * Lists the fields of the stale thumbnail record for DESCRIBE, nothing more.
 */
#include "pkg/services/dashboard_thumbs/service.h"

namespace lumeris::dashboardthumbs {

DESCRIBE(DashboardWithStaleThumbnail, FIELD(Id), FIELD(OrgId), FIELD(Uid), FIELD(Version), FIELD(Slug));

}  // namespace lumeris::dashboardthumbs
