#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/records/records.h"
#include "plugin-sdk/backend/data.h"

/// What one query of a panel asks of a Prometheus server, whichever way its answer is read.
namespace lumeris::prometheus::models {

/// The JSON that query editors send and dashboards store.
struct QueryModel {
  std::string Expr;  ///< May hold variables such as "$__interval".
  std::string LegendFormat;
  std::string Interval;  ///< The shortest step, or a variable.
  int64_t IntervalMS = 0;
  std::string StepMode;  ///< Nothing depends on it.
  bool RangeQuery = false;
  bool InstantQuery = false;
  bool ExemplarQuery = false;
  int64_t IntervalFactor = 0;  ///< 0 counts as 1.
  int64_t UtcOffsetSec = 0;
};
RECORD(QueryModel);

struct TimeRange {
  Time Start;
  Time End;
  Duration Step{};
};

struct Query {
  std::string Expr;  ///< With all variables replaced.
  Duration Step{};
  std::string LegendFormat;
  Time Start;  ///< As the caller asked, not aligned, and so is `End`.
  Time End;
  std::string RefId;
  bool InstantQuery = false;
  bool RangeQuery = false;
  bool ExemplarQuery = false;
  int64_t UtcOffsetSec = 0;

  /// Aligned to the step, in the time zone of the offset.
  models::TimeRange TimeRange() const;

  /// "instant", "range", "exemplar" or "unknown": the first that is asked for.
  std::string_view Type() const;

  /// The name by which saved dashboards know a series with these labels. Empty where the panel is to make one.
  std::string SeriesName(const data::Labels& labels) const;

  /// For the metadata of frames: "Expr: up\nStep: 15s".
  std::string ExecutedQueryString() const;
};

/// `timeInterval` is the data source's scrape interval, or empty. Alert queries get no exemplars.
Result<Query> Parse(const backend::DataQuery& query, std::string_view timeInterval, bool fromAlert);

/// `Parse` without its first step, the reading of the query's JSON. Fails only when an interval is unreadable.
Result<Query> Parse(const backend::DataQuery& query, const QueryModel& model, std::string_view timeInterval,
                    bool fromAlert);

/// Back to the last multiple of the step on a clock that is `offset` seconds ahead of UTC. A step that is not positive
/// changes nothing.
Time AlignTimeRange(const Time& time, Duration step, int64_t offset);

/// "matrix", "vector" or "exemplar" when the frame's metadata says so, else empty.
std::string_view ResultTypeFromFrame(const data::Frame& frame);

}  // namespace lumeris::prometheus::models
