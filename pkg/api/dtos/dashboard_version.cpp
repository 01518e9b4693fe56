/*
 * Gives the JSON keys for comparing and restoring dashboard versions, and marks as Required for
 * binding what such a request must name.
 */
#include "pkg/api/dtos/dashboard_version.h"

namespace lumeris::dtos {

DESCRIBE(CalculateDiffTarget, FIELD(DashboardId, .json = "dashboardId"), FIELD(Version, .json = "version"));

DESCRIBE(CalculateDiffOptions, FIELD(Base, .json = "base", .binding = "Required"),
         FIELD(New, .json = "new", .binding = "Required"), FIELD(DiffType, .json = "diffType", .binding = "Required"));

DESCRIBE(RestoreDashboardVersionCommand, FIELD(Version, .json = "version", .binding = "Required"));

}  // namespace lumeris::dtos
