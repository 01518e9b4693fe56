/*
 * Turns each series of an answer into a frame with a field of times and a field of values, which
 * carries the tags as labels. ToDataFrames stops at the first series that fails, so one bad
 * timestamp leaves no frames at all.
 */
#include "pkg/tsdb/opentsdb/response.h"

#include <limits>

#include "base/text/numbers.h"

namespace lumeris::opentsdb {
namespace {

Result<data::FramePtr> ToDataFrame(const OpenTsdbResponse& series, const log::Logger& logger) {
  // Keyed by number to sort the points by time: as text, "100" would come before "20".
  std::map<int64_t, double> points;
  for (const auto& [timestamp, value] : series.DataPoints) {
    const Result<int64_t> seconds = text::ParseInt(timestamp);
    if (!seconds) {
      logger.Info("Failed to unmarshal opentsdb timestamp", "timestamp", timestamp);
      return seconds.Err();
    }
    // A null stays as a NaN at its time, so the gap remains visible in the frame.
    points[*seconds] = value.value_or(std::numeric_limits<double>::quiet_NaN());
  }

  const data::FieldPtr times = data::NewField<Time>("time");
  const data::FieldPtr values = data::NewField<double>("value", data::Labels(series.Tags.begin(), series.Tags.end()));
  times->Reserve(static_cast<int64_t>(points.size()));
  values->Reserve(static_cast<int64_t>(points.size()));
  for (const auto& [seconds, value] : points) {
    times->Push(Time::FromUnix(seconds).UTC());
    values->Push(value);
  }
  return data::NewFrame(series.Metric, {times, values});
}

}  // namespace

DESCRIBE(OpenTsdbResponse, FIELD(Metric, .json = "metric"), FIELD(Tags, .json = "tags"),
         FIELD(DataPoints, .json = "dps"));

Result<data::Frames> ToDataFrames(const std::vector<OpenTsdbResponse>& series, const log::Logger& logger) {
  data::Frames frames;
  for (const OpenTsdbResponse& one : series) {
    frames.push_back(TRY(ToDataFrame(one, logger)));
  }
  return frames;
}

}  // namespace lumeris::opentsdb
