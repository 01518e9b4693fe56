/*
 * Chooses intervals for legacy alerting from its own range and query types, and leaves the
 * rounding and the reading of text to intervalv2.
 */
#include "pkg/tsdb/legacydata/interval/interval.h"

#include <algorithm>

#include "base/time/duration_text.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/datasources/models.h"
#include "pkg/tsdb/legacydata/time_range.h"

namespace lumeris::interval {

Interval Calculate(const legacydata::DataTimeRange& range, Duration minInterval) {
  // The floor applies to rounded intervals only. One second gives 1 ms after rounding and is
  // raised to 10 ms, but a minimum of 1 ms is returned as it is.
  constexpr Duration Finest = 10ms;
  const Duration interval = (range.MustGetTo() - range.MustGetFrom()) / intervalv2::DefaultResolution;
  return Interval(interval < minInterval ? minInterval : std::max(Finest, intervalv2::RoundInterval(interval)));
}

Result<Duration> GetIntervalFrom(const datasources::DataSource* dataSource, const simplejson::Json& query,
                                 Duration defaultInterval) {
  // An "interval" that is not a string, such as 30, reads as empty, so that "intervalMs" is used.
  std::string interval = query.Get("interval").MustString();
  if (const int64_t milliseconds = query.Get("intervalMs").MustInt64(); interval.empty() && milliseconds != 0) {
    return SpanOf(milliseconds, 1ms);
  }
  if (interval.empty() && dataSource != nullptr) {
    interval = dataSource->JsonData.Get("timeInterval").MustString();
  }
  return interval.empty() ? defaultInterval : intervalv2::ParseIntervalStringToTimeDuration(interval);
}

}  // namespace lumeris::interval
