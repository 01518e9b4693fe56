/*
 * Checks the way from stored JSON to finished script. The helper wraps a script and its options in
 * a DataQuery, passes it through GetQueryModel and Interpolate and returns the text; "own" and
 * "org" come from the data source where the options are silent.
 */
#include "pkg/tsdb/influxdb/flux/query_model.h"

#include "base/testkit/expect.h"
#include "base/text/format.h"
#include "base/text/quote.h"

namespace lumeris::flux {
namespace {

TEST(FluxScripts, HaveTheirVariablesReplaced) {
  influxdb::models::DatasourceInfo info;
  info.DefaultBucket = "own";
  info.Organization = "org";
  // An offset of one hour shows the conversion to UTC, 01:00+01:00 becoming 00:00Z, and the .25
  // shows that fractions are kept.
  const backend::TimeRange range{.From = MUST(Time::Parse(layouts::RFC3339, "2024-01-01T01:00:00+01:00")),
                                 .To = MUST(Time::Parse(layouts::RFC3339, "2024-01-01T01:00:00.25Z"))};
  const auto interpolate = [&](std::string_view script, std::string_view options = "{}", Duration interval = 1min) {
    const backend::DataQuery query{
        .Interval = interval, .JSON = text::Format(R"({"query": %s, "options": %s})", text::Quote(script), options)};
    return Interpolate(MUST(GetQueryModel(query, range, info)));
  };

  EXPECT_EQ(interpolate("from(bucket: v.bucket) |> range(start: v.timeRangeStart, stop: v.timeRangeStop) |> "
                        "aggregateWindow(every: v.windowPeriod, fn: mean)",
                        R"({"bucket": "b"})"),
            "from(bucket: \"b\") |> range(start: 2024-01-01T00:00:00Z, stop: 2024-01-01T01:00:00.25Z) |> "
            "aggregateWindow(every: 1m0s, fn: mean)");
  // In x.y.bucket the match is x.y, which is no variable, and the remaining .bucket has no word
  // before its dot.
  EXPECT_EQ(interpolate("v.bucketName r.bucket v.bucket v.bucket2 x.y.bucket v.other"),
            "v.bucketName \"own\" \"own\" \"own\"2 x.y.bucket v.other");

  constexpr std::string_view Names = "v.bucket v.defaultBucket v.organization";
  EXPECT_EQ(interpolate(Names), R"("own" "own" "org")");
  EXPECT_EQ(interpolate(Names, R"({"defaultBucket": "d", "organization": "o"})"), R"("d" "d" "o")");

  constexpr std::string_view Intervals = "$__interval_ms $__interval v.windowPeriod";
  // One interval has three spellings: 90 seconds are 90000 milliseconds, 1m in the coarser form of
  // $__interval, and 1m30s in the exact form of v.windowPeriod.
  EXPECT_EQ(interpolate(Intervals, "{}", 90s), "90000 1m 1m30s");
  EXPECT_EQ(interpolate(Intervals, "{}", 1500us), "1 1ms 1.5ms");
  // Less than a millisecond is raised to 1ms before any replacement, while the 1500us above keep
  // their fraction in v.windowPeriod.
  EXPECT_EQ(interpolate(Intervals, "{}", 999us), "1 1ms 1ms");
}

}  // namespace
}  // namespace lumeris::flux
