/*
 * Checks the text that `PostgresMacroEngine` puts in place of macros, with and without the
 * TimescaleDB function, and the errors for calls that it refuses. No database is needed: tables
 * pair a query with the expected text, and `Expand` runs each one over the same fixed time range.
 */
#include "pkg/tsdb/postgres/macros.h"

#include "base/testkit/expect.h"

namespace lumeris::postgres {
namespace {

Result<std::string> Expand(std::string_view sql, bool timescaledb = false) {
  // The range starts 5 ms past a full second and lies in a zone an hour off UTC. So the cases show
  // that times are written in UTC, and that the fraction stays in texts and nanoseconds but is
  // dropped from epoch seconds.
  const backend::TimeRange range{Time::FromUnix(1600000000, 5'000'000).In(Zone::Fixed(3600)),
                                 Time::FromUnix(1600000060).In(Zone::Fixed(3600))};
  sqleng::QueryJson query;
  return PostgresMacroEngine(timescaledb).Interpolate(query, range, sql);
}

TEST(PostgresMacrosTest, BecomeSQL) {
  // In the case with three groups, `b` gets no alias because a space comes before its comma. The
  // last `a` gets one though nothing follows it, since the search finds the same text at the
  // start, where a comma follows. 12d is 1036800 seconds, which `%v` writes as 1.0368e+06.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"SELECT $__time(at), $__time()", R"(SELECT at AS "time",  AS "time")"},
      {"$__timeEpoch(at)", R"(extract(epoch from at) as "time")"},
      {"$__timeFilter( at )", "at BETWEEN '2020-09-13T12:26:40.005Z' AND '2020-09-13T12:27:40Z'"},
      {"$__timeFrom() $__timeTo()", "'2020-09-13T12:26:40.005Z' '2020-09-13T12:27:40Z'"},
      {"GROUP BY $__timeGroup(at, '5m')", "GROUP BY floor(extract(epoch from at)/300)*300"},
      {"SELECT $__timeGroup(at,'500ms', 0), v", R"(SELECT floor(extract(epoch from at)/0.5)*0.5 AS "time", v)"},
      {"$__timeGroup(a,1h), $__timeGroup(b,1h) , $__timeGroup(a,1h)",
       R"(floor(extract(epoch from a)/3600)*3600 AS "time", floor(extract(epoch from b)/3600)*3600 , )"
       R"(floor(extract(epoch from a)/3600)*3600 AS "time")"},
      {"$__timeGroupAlias(at, 12d)", R"(floor(extract(epoch from at)/1.0368e+06)*1.0368e+06 AS "time")"},
      {"$__unixEpochFilter(t)", "t >= 1600000000 AND t <= 1600000060"},
      {"$__unixEpochNanoFilter(t)", "t >= 1600000000005000000 AND t <= 1600000060000000000"},
      {"$__unixEpochNanoFrom() $__unixEpochNanoTo()", "1600000000005000000 1600000060000000000"},
      {"$__unixEpochGroup(t, 30s), v", "floor((t)/30)*30, v"},
      {"$__unixEpochGroupAlias(t, '30s', NULL)", R"(floor((t)/30)*30 AS "time")"},
  };
  for (const auto& [sql, expanded] : cases) {
    EXPECT_EQ(MUST(Expand(sql)), expanded);
  }
  // The interval is written with three decimals, so 500ms becomes 0.500s. Groups of epoch numbers
  // stay plain arithmetic even with the extension.
  const std::pair<std::string_view, std::string_view> ofTimescale[] = {
      {"$__timeGroup(at, '5m')", "time_bucket('300.000s',at)"},
      {"$__timeGroup(at, 500ms), v", R"(time_bucket('0.500s',at) AS "time", v)"},
      {"$__timeGroupAlias(at, 5m)", R"(time_bucket('300.000s',at) AS "time")"},
      {"$__unixEpochGroup(t, 5m)", "floor((t)/300)*300"},
  };
  for (const auto& [sql, expanded] : ofTimescale) {
    EXPECT_EQ(MUST(Expand(sql, true)), expanded);
  }
}

TEST(PostgresMacrosTest, FailWithWhatIsWrong) {
  // A call of `__timeGroupAlias` is reported under the name without `Alias`. Names are compared
  // with their case, so `$__TIME` is unknown.
  const std::pair<std::string_view, std::string> cases[] = {
      {"$__timeGroupAlias(at)", "macro __timeGroup needs time column and interval and optional fill value"},
      {"$__unixEpochGroup()", "macro __unixEpochGroup needs time column and interval and optional fill value"},
      {"$__timeGroup(at, 'x')", "error parsing interval 'x'"},
      {"$__unixEpochGroup(t, 5m, none)", "error parsing fill value none"},
      {"$__unixEpochFrom(t)", "unknown macro \"__unixEpochFrom\""},
      {"$__TIME(t)", "unknown macro \"__TIME\""},
  };
  for (const auto& [sql, error] : cases) {
    EXPECT_FAILS(Expand(sql), error);
  }
}

}  // namespace
}  // namespace lumeris::postgres
