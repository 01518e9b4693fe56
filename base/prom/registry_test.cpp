/*
 * Checks the registry together with the text it is exposed as, and the summary's quantiles over
 * time. One helper fills a registry with awkward cases, which the exposition tests then compare
 * with exact text, with patterns and with the verdict of promtool. The registry tests go through
 * refusals, prefixes and callbacks, each on a registry of its own, so that they don't meet one
 * another's names.
 */
#include "base/prom/registry.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "base/prom/exposition.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"

namespace lumeris::prom {
namespace {

using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

void Fill(Registry& registry) {
  CounterVec& requests = registry.AddVec<Counter>(
      {.Namespace = "app", .Name = "requests_total", .Help = "Requests \\ \"all\".\n", .ConstLabels = {{"zone", "a"}}},
      {"path"});
  // The last byte is not UTF-8, so the label comes out with U+FFFD in its place; the quote,
  // backslash and newline must come out escaped.
  requests.With({"/b\"\\\n\xff"}).Add(1234567);
  requests.With({"/a"}).Inc();
  // A vector without children must leave no trace in the output, not even its help text.
  registry.AddVec<Gauge>({.Name = "unused", .Help = "Has no series."}, {"label"});

  Histogram& latency = registry.Add<Histogram>({.Name = "latency_seconds", .Help = "Latency.", .Buckets = {0.5, 1}});
  // Bucket bounds are inclusive, so 0.5 falls into the first bucket, 0.75 into the second and 7
  // beyond both. Buckets are cumulative: 1, 2 and 3, with a sum of 8.25.
  latency.Observe(0.5);
  latency.ObserveWithExemplar(0.75, {{"traceID", "abc"}});
  latency.Observe(7);
  // Nothing is observed, so its quantile must be NaN while sum and count are 0.
  registry.Add<Summary>({.Name = "size_bytes", .Help = "Size.", .Objectives = {{0.5, 0.05}}});
}

TEST(Exposition, TextFormat) {
  Registry registry;
  Fill(registry);
  EXPECT_EQ(Expose(registry.Gather()), R"(# HELP app_requests_total Requests \\ "all".\n
# TYPE app_requests_total counter
app_requests_total{path="/a",zone="a"} 1
app_requests_total{path="/b\"\\\n�",zone="a"} 1.234567e+06
# HELP latency_seconds Latency.
# TYPE latency_seconds histogram
latency_seconds_bucket{le="0.5"} 1
latency_seconds_bucket{le="1"} 2
latency_seconds_bucket{le="+Inf"} 3
latency_seconds_sum 8.25
latency_seconds_count 3
# HELP size_bytes Size.
# TYPE size_bytes summary
size_bytes{quantile="0.5"} NaN
size_bytes_sum 0
size_bytes_count 0
)");
}

TEST(Exposition, OpenMetricsCarriesExemplars) {
  Registry registry;
  Fill(registry);
  const std::string exposed = Expose(registry.Gather(), Format::OpenMetrics);
  // OpenMetrics names a counter's family without "_total", while the sample keeps it.
  EXPECT_THAT(exposed, HasSubstr("# TYPE app_requests counter\napp_requests_total{"));
  // The exemplar belongs to the bucket that 0.75 fell into, and ends with its time in Unix
  // seconds, ten digits.
  EXPECT_THAT(exposed, ContainsRegex(R"(_bucket\{le="1\.0"\} 2 # \{traceID="abc"\} 0\.75 [0-9]{10})"));
  EXPECT_THAT(exposed, EndsWith("# EOF\n"));
}

TEST(Exposition, PromtoolReadsItWithTheProcessMetrics) {
  Registry registry;
  Fill(registry);
  // The two texts can be joined because the registries have no family in common. The test needs
  // promtool on the machine.
  const std::string exposed = Expose(registry.Gather()) + Expose(Registry::Default().Gather());
  EXPECT_THAT(exposed, ContainsRegex("\nprocess_resident_memory_bytes [1-9]"));
  const testkit::Outcome checked = testkit::Run({.Arguments = {"promtool", "check", "metrics"}, .Input = exposed});
  EXPECT_EQ(checked.Status, 0) << checked.Output;
}

TEST(Exposition, Negotiation) {
  const std::pair<const char*, Format> cases[] = {
      {"", Format::Text},
      {"*/*", Format::Text},
      {"application/openmetrics-text;version=1.0.0,text/plain;version=0.0.4;q=0.5,*/*;q=0.1", Format::OpenMetrics},
      {"application/openmetrics-text; q=0.2, text/plain", Format::Text},
      {"application/openmetrics-text;q=0", Format::Text},
  };
  for (const auto& [accept, format] : cases) {
    EXPECT_EQ(Negotiate(accept), format) << accept;
  }
}

TEST(Registry, RefusesDuplicatesAndMalformedNames) {
  Registry registry;
  const auto add = [&](Options options, std::vector<std::string> labels = {}) {
    return registry.Register(std::make_shared<HistogramVec>(std::move(options), std::move(labels)));
  };
  // The same name twice is fine as long as the constant labels differ.
  EXPECT_OK(add({.Name = "wait", .ConstLabels = {{"db", "a"}}}));
  EXPECT_OK(add({.Name = "wait", .ConstLabels = {{"db", "b"}}}));
  EXPECT_FAILS(add({.Name = "wait", .ConstLabels = {{"db", "a"}}}), ErrAlreadyRegistered);
  // The constant labels are new, so this gets past the check for duplicates and fails on its help
  // text.
  EXPECT_FAILS(add({.Name = "wait", .Help = "other", .ConstLabels = {{"db", "c"}}}), HasSubstr("another type"));
  EXPECT_FAILS(add({.Name = "9lives"}), HasSubstr("not a valid metric name"));
  // In turn: the label that histograms reserve, a forbidden character, the reserved prefix, and a
  // repeated name. A refused collector isn't kept, so "other" can be tried again each time.
  for (const std::vector<std::string>& labels : {std::vector<std::string>{"le"}, {"a-b"}, {"__a"}, {"a", "b", "a"}}) {
    EXPECT_FAILS(add({.Name = "other"}, labels), HasSubstr("not a valid label name"));
  }
}

TEST(Registry, PrefixesWhatComesThroughAnotherDoor) {
  Registry registry;
  {
    // Both handles are gone before the registry is gathered; the counter must outlive them, since
    // the state is shared.
    const Registry legacy = registry.WithPrefix("legacy_");
    Registry old = legacy.WithPrefix("old_");
    old.Add<Counter>({.Name = "ticks_total", .Help = "Ticks."}).Inc();
  }
  registry.Add<Counter>({.Name = "ticks_total", .Help = "Ticks."});
  EXPECT_EQ(Expose(registry.Gather()), R"(# HELP legacy_old_ticks_total Ticks.
# TYPE legacy_old_ticks_total counter
legacy_old_ticks_total 1
# HELP ticks_total Ticks.
# TYPE ticks_total counter
ticks_total 0
)");
  // The full name without a prefix must clash with the prefixed one. The help text differs as
  // well, but the equal constant labels decide the error.
  const auto again =
      std::make_shared<CounterVec>(Options{.Name = "legacy_old_ticks_total"}, std::vector<std::string>());
  EXPECT_FAILS(registry.Register(again), ErrAlreadyRegistered);
}

TEST(Registry, AsksCallbacksWhenItIsGathered) {
  Registry registry;
  double active = 0;
  const CallbackGauge& gauge =
      registry.AddCallbackGauge({.Name = "alerts", .ConstLabels = {{"state", "active"}}}, [&] { return active; });
  registry.AddCallbackGauge({.Name = "alerts", .ConstLabels = {{"state", "muted"}}}, [] { return 5; });
  // Set after registration, so the 3 below proves that the callback is asked at gathering.
  active = 3;
  // The two gauges are separate collectors, yet their series must stand together as one family,
  // sorted by label.
  EXPECT_THAT(Expose(registry.Gather()), HasSubstr("\nalerts{state=\"active\"} 3\nalerts{state=\"muted\"} 5\n"));

  registry.Unregister(gauge);
  EXPECT_THAT(Expose(registry.Gather()), Not(HasSubstr("active")));
}

TEST(Summary, QuantilesKeepTheirErrorsAndAgeOut) {
  testkit::ManualClock clock;
  const std::vector<Objective> objectives{{0.5, 0.05}, {0.9, 0.01}, {0.99, 0.001}};
  Summary summary({.Objectives = objectives, .Clock = &clock});

  std::vector<double> values(20000);
  // The values are 1 to 20000, so each equals its own rank and an error in rank can be read off
  // the value. For 0.99 with an error of 0.001 the answer must lie within 20 of 19800. The fixed
  // seed gives the same order at each run.
  std::iota(values.begin(), values.end(), 1);
  std::shuffle(values.begin(), values.end(), std::mt19937(1));
  for (const double value : values) {
    summary.Observe(value);
  }
  // After nine minutes the observations still count towards the quantiles; after ten they must be
  // gone, while the total count stays.
  clock.Advance(9min);
  const Series series = summary.Read();
  for (size_t i = 0; i < objectives.size(); ++i) {
    EXPECT_NEAR(series.Quantiles.at(i).Value, objectives[i].Rank * 20000, objectives[i].Error * 20000);
  }

  clock.Advance(1min);
  EXPECT_TRUE(std::isnan(summary.Read().Quantiles.at(0).Value));
  EXPECT_EQ(summary.Read().Count, 20000);
}

}  // namespace
}  // namespace lumeris::prom
