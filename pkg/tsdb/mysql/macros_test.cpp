/*
 * Compares the SQL that MySQL's macros expand to, the errors for wrong calls, and the refusal of
 * queries about the account. Everything goes through Expand, which uses a fresh engine and query
 * each time, so the cases do not affect each other.
 */
#include "pkg/tsdb/mysql/macros.h"

#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"

namespace lumeris::mysql {
namespace {

// The start has 5 extra milliseconds. Macros in nanoseconds must show them, as
// 1600000000005000000, and those in seconds must drop them.
Result<std::string> Expand(std::string_view sql, int64_t from = 1600000000) {
  const backend::TimeRange range{Time::FromUnix(from, 5'000'000), Time::FromUnix(1600000060)};
  sqleng::QueryJson query;
  return MySQLMacroEngine(log::New("test")).Interpolate(query, range, sql);
}

// Intervals appear in seconds: "5m" as 300 and 12d as 1036800. A third argument such as previous
// or NULL is a fill value and leaves no trace in the SQL.
TEST(MySQLMacrosTest, BecomeSQL) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"SELECT $__time(at), $__time()", "SELECT UNIX_TIMESTAMP(at) as time_sec, UNIX_TIMESTAMP() as time_sec"},
      {"$__timeEpoch(at)", "UNIX_TIMESTAMP(at) as time_sec"},
      {"$__timeFilter( at )", "at BETWEEN FROM_UNIXTIME(1600000000) AND FROM_UNIXTIME(1600000060)"},
      {"$__timeFrom() $__timeTo()", "FROM_UNIXTIME(1600000000) FROM_UNIXTIME(1600000060)"},
      {"$__timeGroup(at, \"5m\"), v", "UNIX_TIMESTAMP(at) DIV 300 * 300, v"},
      {"$__timeGroup(at, '500ms')", "UNIX_TIMESTAMP(at) DIV 0 * 0"},
      {"$__timeGroup(at, 1500ms)", "UNIX_TIMESTAMP(at) DIV 2 * 2"},
      {"$__timeGroupAlias(at, 12d, previous)", R"(UNIX_TIMESTAMP(at) DIV 1036800 * 1036800 AS "time")"},
      {"$__unixEpochFilter(t)", "t >= 1600000000 AND t <= 1600000060"},
      {"$__unixEpochNanoFilter(t)", "t >= 1600000000005000000 AND t <= 1600000060000000000"},
      {"$__unixEpochNanoFrom() $__unixEpochNanoTo()", "1600000000005000000 1600000060000000000"},
      {"$__unixEpochGroup(t, 1500ms), v", "t DIV 1.5 * 1.5, v"},
      {"$__unixEpochGroupAlias(t, '12d', NULL)", R"(t DIV 1.0368e+06 * 1.0368e+06 AS "time")"},
  };
  for (const auto& [sql, expanded] : cases) {
    EXPECT_EQ(MUST(Expand(sql)), expanded);
  }
  // A minute before 1970, the start is written as an offset from time 0.
  EXPECT_EQ(MUST(Expand("$__timeFilter(at)", -60)),
            "at BETWEEN DATE_ADD(FROM_UNIXTIME(0), INTERVAL -60 SECOND) AND FROM_UNIXTIME(1600000060)");
}

// The errors name the macro without "Alias", even if the alias form was called. Double quotes
// around an interval are accepted by `__timeGroup` but not by `__unixEpochGroup`.
TEST(MySQLMacrosTest, FailWithWhatIsWrong) {
  const std::pair<std::string_view, std::string> cases[] = {
      {"$__timeGroupAlias(at)", "macro __timeGroup needs time column and interval"},
      {"$__unixEpochGroup()", "macro __unixEpochGroup needs time column and interval and optional fill value"},
      {"$__timeGroup(at, 'x')", "error parsing interval 'x'"},
      {"$__unixEpochGroup(t, \"5m\")", "error parsing interval \"5m\""},
      {"$__timeGroup(t, 5m, none)", "error parsing fill value none"},
      {"$__unixEpochFrom(t)", "unknown macro __unixEpochFrom"},
  };
  for (const auto& [sql, error] : cases) {
    EXPECT_FAILS(Expand(sql), error);
  }
}

TEST(MySQLMacrosTest, NeverAskForTheAccount) {
  const testkit::LogCapture log;
  // Covers upper and lower case, repeated spaces, line breaks, and a comma or semicolon next to
  // the function.
  const std::string_view refused[] = {
      "select user()",
      "SELECT CURRENT_USER;",
      "show  grants",
      "select 1, session_user()",
      "SELECT\nuser()\n",
      "select system_user( ), 1",
      "select current_user\n from t",
  };
  for (const std::string_view sql : refused) {
    EXPECT_FAILS(Expand(sql), "invalid query - inspect Ardentix lumeris server log for details") << sql;
  }
  // Each refusal writes one line, so the count must equal the number of queries.
  EXPECT_THAT(log.Find("show grants, session_user(), current_user(), system_user() or user() not allowed in query"),
              testing::SizeIs(std::size(refused)));
  // Names that merely contain "user", or a column of that name, come back unchanged.
  for (const std::string_view sql :
       {"select username from users", "select user_id from t", "select t.user, 1 from t"}) {
    EXPECT_EQ(MUST(Expand(sql)), sql);
  }
}

}  // namespace
}  // namespace lumeris::mysql
