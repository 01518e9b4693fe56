#pragma once

#include "pkg/tsdb/intervalv2/intervalv2.h"

namespace lumeris::datasources {
struct DataSource;
}
namespace lumeris::legacydata {
struct DataTimeRange;
}
namespace lumeris::simplejson {
class Json;
}

/// The intervals of legacy alerting.
namespace lumeris::interval {

using intervalv2::Interval;

/// Like the `Calculate` of intervalv2 at the default resolution, but rounds to 10 ms or more.
Interval Calculate(const legacydata::DataTimeRange& range, Duration minInterval);

/// The "interval" or "intervalMs" of the query, else the "timeInterval" of the data source, if there is one, else the
/// default. Fails for a text that intervalv2 cannot read.
Result<Duration> GetIntervalFrom(const datasources::DataSource* dataSource, const simplejson::Json& query,
                                 Duration defaultInterval);

}  // namespace lumeris::interval
