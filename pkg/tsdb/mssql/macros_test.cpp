/*
 * Expands macros over one fixed minute and compares the SQL, or the error, word for word.
 */
#include "pkg/tsdb/mssql/macros.h"

#include "base/testkit/expect.h"

namespace lumeris::mssql {
namespace {

// The start has 5 ms and both ends are in a zone one hour ahead of UTC. So the cases show that
// quoted times are turned back to UTC without the fraction, and that the nanosecond macros keep
// it: 1600000000005000000.
Result<std::string> Expand(std::string_view sql) {
  const backend::TimeRange range{Time::FromUnix(1600000000, 5'000'000).In(Zone::Fixed(3600)),
                                 Time::FromUnix(1600000060).In(Zone::Fixed(3600))};
  sqleng::QueryJson query;
  return MSSQLMacroEngine().Interpolate(query, range, sql);
}

// The interval is divided out and multiplied back, so with 30 s a time of 95 falls to 90. A third
// argument, the fill value, leaves no trace in the SQL.
TEST(MSSQLMacrosTest, BecomeSQL) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"SELECT $__time(at), $__time()", "SELECT at AS time,  AS time"},
      {"$__timeEpoch(at)", "DATEDIFF(second, '1970-01-01', at) AS time"},
      {"$__timeFilter( at )", "at BETWEEN '2020-09-13T12:26:40Z' AND '2020-09-13T12:27:40Z'"},
      {"$__timeFrom() $__timeTo()", "'2020-09-13T12:26:40Z' '2020-09-13T12:27:40Z'"},
      {"$__timeGroup(at, '1h'), v", "FLOOR(DATEDIFF(second, '1970-01-01', at)/3600)*3600, v"},
      {"$__timeGroup(at, \"12d\")", "FLOOR(DATEDIFF(second, '1970-01-01', at)/1036800)*1036800"},
      {"$__timeGroup(at, 2500ms)", "FLOOR(DATEDIFF(second, '1970-01-01', at)/2)*2"},
      {"$__timeGroupAlias(at, 1h, previous)", "FLOOR(DATEDIFF(second, '1970-01-01', at)/3600)*3600 AS [time]"},
      {"$__unixEpochFilter(t)", "t >= 1600000000 AND t <= 1600000060"},
      {"$__unixEpochNanoFilter(t)", "t >= 1600000000005000000 AND t <= 1600000060000000000"},
      {"$__unixEpochNanoFrom() $__unixEpochNanoTo()", "1600000000005000000 1600000060000000000"},
      {"$__unixEpochGroup(t, 30s), v", "FLOOR(t/30)*30, v"},
      {"$__unixEpochGroup(t, 500ms)", "FLOOR(t/0.5)*0.5"},
      {"$__unixEpochGroupAlias(t, '12d', NULL)", "FLOOR(t/1.0368e+06)*1.0368e+06 AS [time]"},
  };
  for (const auto& [sql, expanded] : cases) {
    EXPECT_EQ(MUST(Expand(sql)), expanded);
  }
}

// The alias forms report the name of the plain macro. Double quotes around an interval are
// accepted by `__timeGroup` but not by `__unixEpochGroup`, and names are matched with their case.
TEST(MSSQLMacrosTest, FailWithWhatIsWrong) {
  const std::pair<std::string_view, std::string> cases[] = {
      {"$__timeGroupAlias(at)", "macro __timeGroup needs time column and interval"},
      {"$__unixEpochGroupAlias()", "macro __unixEpochGroup needs time column and interval and optional fill value"},
      {"$__timeGroup(at, 'x')", "error parsing interval 'x'"},
      {"$__unixEpochGroup(t, \"5m\")", "error parsing interval \"5m\""},
      {"$__timeGroup(t, 5m, none)", "error parsing fill value none"},
      {"$__unixEpochFrom(t)", "unknown macro \"__unixEpochFrom\""},
      {"$__TIME(t)", "unknown macro \"__TIME\""},
  };
  for (const auto& [sql, error] : cases) {
    EXPECT_FAILS(Expand(sql), error);
  }
}

}  // namespace
}  // namespace lumeris::mssql
