/*
 * Tests the reading of queries, the alignment of times, the names of series and the result types
 * of frames, without a server. Each test but the last runs a table through a loop and compares
 * with literal values, so a new case is a new row. The first two go through the `Parse` that takes
 * JSON, so model, step and variables are tested together; the others call their function directly.
 */
#include "pkg/tsdb/prometheus/models/query.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::prometheus::models {
namespace {

using testing::HasSubstr;

constexpr Duration Day = 24h;
// What a step becomes when its factor makes it overflow.
constexpr Duration Endless = Duration::max();

// The start is fixed, so nothing depends on when the test runs.
backend::DataQuery Over(Duration range, int64_t maxDataPoints, std::string model) {
  const Time from = Time::FromUnix(1'700'000'000);
  return {.RefID = "A", .MaxDataPoints = maxDataPoints, .TimeRange = {from, from + range}, .JSON = std::move(model)};
}

TEST(PrometheusQuery, FindsTheStepAndReplacesTheVariables) {
  // Names each variable bare and one in braces. The object's own braces are left out, so that a
  // row can append members after a leading comma.
  constexpr std::string_view All =
      R"("expr": "$__interval $__interval_ms $__range $__range_s $__range_ms $__rate_interval ${__interval}")";
  // A day over 1000 points is 86.4s, rounded to 1min, and 15s scrapes make the rate interval 75s.
  // An hour over 200 points is 18s, rounded to 20s, which the factor 3 makes 1min. With
  // "$__rate_interval" the factor is ignored and 4 * 15s gives the same step, but the rate
  // interval is then the step itself, 1m0s and not 1m15s.
  const struct {
    Duration Range;
    int64_t MaxDataPoints;
    std::string_view ScrapeInterval;
    std::string_view Members;
    Duration Step;
    std::string_view Expr;
  } cases[] = {
      {1h, 0, "", "", 15s, "15s 15000 3600s 3600 3600000 1m0s 15s"},
      {Day, 1000, "15s", "", 1min, "1m 60000 86400s 86400 86400000 1m15s 1m"},
      {30 * Day, 100'000, "", "", 5min, "5m 300000 2592000s 2592000 2592000000 5m15s 5m"},
      {1h, 200, "15s", R"(, "intervalFactor": 3)", 1min, "1m 60000 3600s 3600 3600000 1m15s 1m"},
      {1h, 200, "15s", R"(, "intervalFactor": 3, "interval": "$__rate_interval")", 1min,
       "1m 60000 3600s 3600 3600000 1m0s 1m"},
      {1h, 200, "90s", R"(, "interval": "${__rate_interval}")", 6min, "6m 360000 3600s 3600 3600000 6m0s 6m"},
      {1h, 0, "30", R"(, "interval": "$__interval")", 30s, "30s 30000 3600s 3600 3600000 2m0s 30s"},
      // The page that shows the query writes "intervalMs".
      {1h, 0, "30s", R"(, "interval": "$__interval", "intervalMs": 40000)", 40s,
       "40s 40000 3600s 3600 3600000 2m0s 40s"},
      {1h, 0, "30s", R"(, "interval": ">1m")", 1min, "1m 60000 3600s 3600 3600000 2m0s 1m"},
      {1499ms, 1, "", R"(, "interval": "10ms")", 1s, "1s 1000 1s 1 1499 1m0s 1s"},
      {1500ms, 1, "", R"(, "interval": "10ms")", 1s, "1s 1000 2s 2 1500 1m0s 1s"},
      // Servers refuse range requests for more than 11,000 points. The final step counts.
      {2 * Day, 43'200, "", R"(, "intervalMs": 1000)", 20s, "20s 20000 172800s 172800 172800000 1m0s 20s"},
      {2 * Day, 43'200, "", R"(, "intervalMs": 1000, "instant": true)", 15s,
       "15s 15000 172800s 172800 172800000 1m0s 15s"},
      {2 * Day, 43'200, "", R"(, "intervalMs": 1000, "intervalFactor": 2)", 30s,
       "30s 30000 172800s 172800 172800000 1m0s 30s"},
      {3 * Day, 43'200, "", R"(, "intervalMs": 25000)", 25s, "25s 25000 259200s 259200 259200000 1m0s 25s"},
      // An unreadable scrape interval matters only where it is needed.
      {1h, 0, "often", R"(, "interval": "1m")", 1min, "1m 60000 3600s 3600 3600000 0s 1m"},
      {1h, 0, "often", R"(, "intervalMs": 1000, "interval": "$__rate_interval")", 0s,
       "1ms 0 3600s 3600 3600000 0s 1ms"},
      {1h, 0, "", R"(, "intervalFactor": 9223372036854775807)", Endless,
       "292y 9223372036854 3600s 3600 3600000 2562047h47m16.854775807s 292y"},
  };
  for (const auto& test : cases) {
    const std::string model = text::Concat("{", All, test.Members, "}");
    const Query query = MUST(Parse(Over(test.Range, test.MaxDataPoints, model), test.ScrapeInterval, false));
    EXPECT_EQ(query.Step, test.Step) << model;
    EXPECT_EQ(query.Expr, test.Expr) << model;
  }
  // Three kinds of failure: an interval that can't be read, a member of the wrong type and no JSON
  // at all. The first two errors must name the culprit.
  EXPECT_FAILS(Parse(Over(1h, 0, R"({"interval": "often"})"), "", false), HasSubstr("often"));
  EXPECT_FAILS(Parse(Over(1h, 0, R"({"expr": 7})"), "", false), HasSubstr("expr"));
  EXPECT_FAILS(Parse(Over(1h, 0, ""), "", false), testing::_);
}

TEST(PrometheusQuery, SaysWhatToAskFor) {
  // The third column lists all that is asked for, the fourth the one type that stands for it. The
  // last row alone comes from an alert, and it loses its exemplars.
  const std::tuple<std::string, bool, std::string_view, std::string_view> cases[] = {
      {"{}", false, "range", "range"},
      {R"({"instant": true})", false, "instant", "instant"},
      {R"({"instant": true, "range": true, "exemplar": true})", false, "instant range exemplar", "instant"},
      {R"({"exemplar": true})", false, "range exemplar", "range"},
      {R"({"exemplar": true})", true, "range", "range"},
  };
  for (const auto& [model, fromAlert, requests, type] : cases) {
    const Query query = MUST(Parse(Over(1h, 0, model), "", fromAlert));
    // Collected in a fixed order, so that one text compares all three flags and a failure shows
    // which differ.
    std::vector<std::string_view> asked;
    for (const auto& [name, wanted] :
         {std::pair("instant", query.InstantQuery), {"range", query.RangeQuery}, {"exemplar", query.ExemplarQuery}}) {
      if (wanted) {
        asked.emplace_back(name);
      }
    }
    EXPECT_EQ(text::Join(asked, " "), requests) << model;
    EXPECT_EQ(query.Type(), type) << model;
  }
}

TEST(PrometheusQuery, AlignsTimesInTheCallersZone) {
  // The third row is noon at +02:00, which is 10:00Z; with an offset of 3600 that day began at
  // 23:00Z. So the offset decides, not the zone written in the time. The later rows cover a time
  // before 1970, steps that aren't positive and a result past the latest time that 64-bit
  // nanoseconds hold.
  const std::tuple<std::string_view, Duration, int64_t, std::string_view> cases[] = {
      {"2022-06-01T10:07:30Z", 5min, 0, "2022-06-01T10:05:00Z"},
      {"2022-06-01T10:05:00Z", 5min, 0, "2022-06-01T10:05:00Z"},
      {"2022-06-01T12:00:00+02:00", Day, 3600, "2022-05-31T23:00:00Z"},
      {"1969-12-31T23:59:59Z", 10s, 0, "1969-12-31T23:59:50Z"},
      {"2022-06-01T10:07:30Z", 0s, 0, "2022-06-01T10:07:30Z"},
      {"2022-06-01T10:07:30Z", -5s, 0, "2022-06-01T10:07:30Z"},
      {"9999-06-01T10:07:30Z", 5min, INT64_MAX, "2262-04-11T23:47:16.854775807Z"},
  };
  for (const auto& [time, step, offset, aligned] : cases) {
    const Time result = AlignTimeRange(MUST(Time::Parse(layouts::RFC3339, time)), step, offset);
    EXPECT_EQ(result.Format(layouts::RFC3339Nano), aligned);
  }
}

TEST(PrometheusQuery, NamesSeriesAsSavedDashboardsKnowThem) {
  const data::Labels labels{{"__name__", "up"}, {"job", "api"}, {"instance", "a:1"}};
  // Labels are sorted however they were given, and a0 comes before a, as it does when names are
  // compared along with their equals sign. Quotes, backslashes and control characters are escaped,
  // while ö stays. In a legend an unknown label becomes empty, unclosed braces stay as written,
  // and $1 and \1 have no special meaning.
  const std::tuple<std::string_view, data::Labels, std::string_view> cases[] = {
      {"", labels, R"(up{instance="a:1", job="api"})"},
      {"", {{"job", "api"}}, R"({job="api"})"},
      {"", {{"__name__", "up"}}, "up"},
      {"", {{"__name__", ""}}, ""},
      {"", {}, "sum(up)"},
      {"", {{"a", "1"}, {"a0", "2"}}, R"({a0="2", a="1"})"},
      {"", {{"path", "C:\\\"ö\"\n\x01"}}, R"({path="C:\\\"ö\"\n\x01"})"},
      {"__auto", labels, ""},
      {"__auto", {}, "sum(up)"},
      {"{{job}} - {{ instance }}", labels, "api - a:1"},
      {"{{job}} - {{none}}", labels, "api - "},
      {"{{none}}", labels, ""},
      {"{{ {{job}} }}", labels, " }}"},
      {"{{}} {{job", labels, "{{}} {{job"},
      {"{}", labels, "sum(up)"},
      {"$1 \\1", labels, "$1 \\1"},
  };
  for (const auto& [legend, series, name] : cases) {
    // No label holds sum(up), so that name shows that the expression stood in.
    const Query query{.Expr = "sum(up)", .LegendFormat = std::string(legend)};
    EXPECT_EQ(query.SeriesName(series), name) << legend << " " << series.String();
  }
}

TEST(PrometheusQuery, KnowsThreeResultTypes) {
  const auto typeOf = [](json::Value custom) {
    data::Frame frame;
    frame.EnsureMeta().Custom = std::move(custom);
    return ResultTypeFromFrame(frame);
  };
  const auto object = [](const char* type) { return json::Value::Object({{"resultType", type}}); };
  EXPECT_EQ(typeOf(object("matrix")), "matrix");
  EXPECT_EQ(typeOf(object("vector")), "vector");
  EXPECT_EQ(typeOf(object("exemplar")), "exemplar");
  EXPECT_EQ(typeOf(object("scalar")), "");
  // Text in place of an object is no result type, whatever it says.
  EXPECT_EQ(typeOf("matrix"), "");
  EXPECT_EQ(ResultTypeFromFrame(data::Frame()), "");
}

}  // namespace
}  // namespace lumeris::prometheus::models
