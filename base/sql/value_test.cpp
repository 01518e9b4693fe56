/*
 * Checks which conversions of `Value` are refused, and in which zone a time is read.
 */
#include "base/sql/value.h"

#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"

namespace lumeris::sql {
namespace {

TEST(ValueTest, ConvertsOnlyWithoutLoss) {
  EXPECT_EQ(MUST(Value("-12").ToInt()), -12);
  EXPECT_EQ(MUST(Value(3.0).ToInt()), 3);
  EXPECT_EQ(MUST(Value("2.5").ToFloat()), 2.5);
  EXPECT_TRUE(MUST(Value("true").ToBool()));
  EXPECT_FALSE(MUST(Value(0).ToBool()));
  EXPECT_EQ(MUST(Value(Time::FromUnix(1, 500).UTC()).ToText()), "1970-01-01T00:00:01.0000005Z");
  // All 64 bits set read as -1 once signed.
  EXPECT_EQ(Value(UINT64_MAX), Value(-1));

  EXPECT_FALSE(Value(2.5).ToInt().Ok());
  // 2^63 is about 9.22e18, so this is whole but too large.
  EXPECT_FALSE(Value(1e19).ToInt().Ok());
  EXPECT_FALSE(Value(2).ToBool().Ok());
  EXPECT_FAILS(Value().ToText(), "sql: cannot convert NULL to a text");
}

TEST(ValueTest, OnlyTimesWithoutAZoneAreReadInTheGivenOne) {
  const std::pair<Value, std::string> cases[] = {
      {"2024-03-05 07:08:09", "2024-03-05T06:08:09Z"},
      {"2024-03-05", "2024-03-04T23:00:00Z"},
      {"2024-03-05T07:08:09.5Z", "2024-03-05T07:08:09.5Z"},
      {"2024-03-05 07:08:09-02:00", "2024-03-05T09:08:09Z"},
      {86400, "1970-01-02T00:00:00Z"},
      {"", "0001-01-01T00:00:00Z"},
      {"0001-01-01 00:00:00", "0001-01-01T00:00:00Z"},
  };
  // The zone is one hour east of UTC, so the bare date, midnight there, is 23:00 of the day
  // before. Texts with an offset and Unix seconds ignore it, and the zero time does not shift.
  for (const auto& [value, expected] : cases) {
    EXPECT_EQ(MUST(value.ToTime(Zone::Fixed(3600))).UTC().Format(layouts::RFC3339Nano), expected) << value.String();
  }
}

}  // namespace
}  // namespace lumeris::sql
