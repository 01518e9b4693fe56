/*
 * Reads the same texts as the start and as the end of a range, with a fixed `Now`, and checks the
 * counts since 1970.
 */
#include "pkg/tsdb/legacydata/time_range.h"

#include "base/testkit/expect.h"

namespace lumeris::legacydata {
namespace {

TEST(DataTimeRange, ReadsEachWayOfWritingATime) {
  const Time now = MUST(Time::Parse(layouts::RFC3339, "2024-05-15T10:20:30Z"));
  const struct {
    std::string_view text;
    std::string_view from;
    // Both ends are alike unless a case rounds to a unit, as "now/d" does.
    std::string_view to = from;
  } cases[] = {
      {"now-6h", "2024-05-15T04:20:30Z"},
      {"now/d", "2024-05-15T00:00:00Z", "2024-05-15T23:59:59.999999999Z"},
      {"6h", "2024-05-15T04:20:30Z"},
      {"1h30m", "2024-05-15T08:50:30Z"},
      {"1600000000000", "2020-09-13T12:26:40Z"},
      {"2024-05-01", "2024-05-01T00:00:00Z"},
      {"tomorrow", "1970-01-01T00:00:00Z"},
      {"9223372036854775807", "9999-12-31T00:00:00Z"},
      {"-9223372036854775808", "0001-01-01T00:00:00Z"},
      {"now-99999999999999999999y", "0001-01-01T00:00:00Z"},
  };
  for (const auto& test : cases) {
    const DataTimeRange range{std::string(test.text), std::string(test.text), now};
    EXPECT_EQ(range.GetFromAsTimeUTC().Format(layouts::RFC3339Nano), test.from) << test.text;
    EXPECT_EQ(range.GetToAsTimeUTC().Format(layouts::RFC3339Nano), test.to) << test.text;
  }
  // `ParseFrom` reports the failure that the getters above turn into 1970.
  EXPECT_FALSE((DataTimeRange{"tomorrow", "now", now}.ParseFrom().Ok()));

  // The day is rounded in the given zone: midnight in Berlin is 22:00 UTC on the day before.
  const Zone& berlin = *MUST(Zone::Load("Europe/Berlin"));
  EXPECT_EQ(MUST((DataTimeRange{"now/d", "now", now}.ParseFrom({.Location = berlin}))).Format(layouts::RFC3339),
            "2024-05-15T00:00:00+02:00");
}

TEST(DataTimeRange, CountsFrom1970) {
  // Neither text refers to `Now`, so an empty time will do. For the end, -1500 ms becomes -1 s,
  // not -2.
  const DataTimeRange range{"1600000000123", "-1500", Time()};
  EXPECT_EQ(range.GetFromAsMsEpoch(), 1600000000123);
  EXPECT_EQ(range.GetFromAsSecondsEpoch(), 1600000000);
  EXPECT_EQ(range.GetToAsMsEpoch(), -1500);
  EXPECT_EQ(range.GetToAsSecondsEpoch(), -1);
}

}  // namespace
}  // namespace lumeris::legacydata
