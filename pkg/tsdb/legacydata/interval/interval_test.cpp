/*
 * Checks the legacy intervals with relative time ranges and with queries as JSON. The cases
 * concentrate on what differs from intervalv2: the floor of 10 ms and the settings that come from
 * a data source.
 */
#include "pkg/tsdb/legacydata/interval/interval.h"

#include "base/testkit/expect.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/datasources/models.h"
#include "pkg/tsdb/legacydata/time_range.h"

namespace lumeris::interval {
namespace {

TEST(LegacyInterval, SuitsTheRange) {
  // One second over 1500 points is about 0.67 ms. Without a minimum that becomes 10 ms, while a
  // minimum of 1 ms is larger than it and is taken unrounded.
  const struct {
    std::string_view from;
    Duration minimum;
    std::string_view expected;
  } cases[] = {{"now-6h", 0ns, "15s"}, {"now-6h", 1min, "1m"}, {"now-1s", 0ns, "10ms"}, {"now-1s", 1ms, "1ms"}};
  for (const auto& test : cases) {
    const legacydata::DataTimeRange range{std::string(test.from), "now", Time::FromUnix(1'600'000'000)};
    EXPECT_EQ(Calculate(range, test.minimum).Text, test.expected) << test.from;
  }
}

TEST(LegacyInterval, TakesTheMinimumFromTheQueryFirst) {
  datasources::DataSource every20s;
  every20s.JsonData = MUST(simplejson::NewJson(R"({"timeInterval":">20s"})"));
  const datasources::DataSource plain;
  // The number 30 is no text and is passed over for the 250 ms, whereas "45" is read as seconds. A
  // data source without the setting and a null one both lead to the default.
  const struct {
    std::string_view query;
    const datasources::DataSource* dataSource;
    Duration expected;
  } cases[] = {
      {R"({"interval":"<2m","intervalMs":250})", &every20s, 2min},
      {R"({"interval":30,"intervalMs":250})", &every20s, 250ms},
      {R"({"interval":"45"})", &every20s, 45s},
      {R"({})", &every20s, 20s},
      {R"({})", &plain, 1ms},
      {R"({})", nullptr, 1ms},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(MUST(GetIntervalFrom(test.dataSource, MUST(simplejson::NewJson(test.query)), 1ms)), test.expected)
        << test.query;
  }
  // The data source has a valid interval, but it doesn't stand in for a text that can't be read.
  EXPECT_FALSE(GetIntervalFrom(&every20s, MUST(simplejson::NewJson(R"({"interval":"1x"})")), 1ms).Ok());
}

}  // namespace
}  // namespace lumeris::interval
