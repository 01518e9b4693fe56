/*
 * Ties each field of the usage report to the name that it has in JSON.
 */
#include "pkg/infra/usagestats/usagestats.h"

namespace lumeris::usagestats {

DESCRIBE(Report, FIELD(Version, .json = "version"), FIELD(Metrics, .json = "metrics"), FIELD(Os, .json = "os"),
         FIELD(Arch, .json = "arch"), FIELD(Packaging, .json = "packaging"),
         FIELD(UsageStatsId, .json = "usageStatsId"));

}  // namespace lumeris::usagestats
