/*
 * Checks ReplaceMacros, ExpandCommonMacro and ReadTimeGroup without a database. Mark and Literal
 * play the part of a dialect's callbacks and write what they were given between angle brackets, so
 * the expected texts show which names, arguments and times arrived. The time group cases also look
 * at what a call leaves behind in the QueryJson it is handed, after success and after failure.
 */
#include "pkg/tsdb/sqleng/macros.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::sqleng {
namespace {

/// Shows each call in angle brackets, and fails for "$fail".
Result<std::string> Mark(const MacroCall& call) {
  if (call.Name == "fail") {
    return errors::Format("failed: %s", call.Text);
  }
  return text::Format("<%s|%s>", call.Name, text::Join(call.Arguments, "|"));
}

TEST(ReplaceMacrosTest, FindsCallsWithTheirArguments) {
  // A name must follow the dollar sign and a parenthesis must follow the name directly, so "$x
  // (a)" and $1 stay as they are, and so does the unclosed "$f(a". Arguments are trimmed and may
  // be empty: "( u ,, '5m'\n)" gives u, nothing and '5m'. A call ends at the first closing
  // parenthesis, so $f(max(a), b) has the single argument "max(a" and leaves ", b)" in the text.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""},
      {"SELECT $1, $x, $x (a) FROM t", "SELECT $1, $x, $x (a) FROM t"},
      {"$__a() ", "<__a|> "},
      {"a$__time(created)b$$x1( u ,, '5m'\n)", "a<__time|created>b$<x1|u||'5m'>"},
      {"$f(max(a), b) $g($h(x))", "<f|max(a>, b) <g|$h(x>)"},
      {"$f(a", "$f(a"},
      {"$é(a) \xff$b(\xff)", "$é(a) \xff<b|\xff>"},
  };
  for (const auto& [sql, expanded] : cases) {
    EXPECT_EQ(MUST(ReplaceMacros(sql, Mark)), expanded);
  }
  // The first failing call ends the replacement, so $fail(2) never shows up in the error.
  EXPECT_FAILS(ReplaceMacros("$a() $fail(1) $fail(2)", Mark), "failed: $fail(1)");
}

std::string Literal(const Time& time) {
  return text::Format("<%d>", time.Unix());
}

TEST(CommonMacrosTest, NameTheRange) {
  // The start lies 5 ns after its second, which tells the two units apart: Unix() gives -1, while
  // the nanoseconds are -1000000000 + 5 = -999999995.
  const backend::TimeRange range{Time::FromUnix(-1, 5), Time::FromUnix(2)};
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"__timeFilter", "t BETWEEN <-1> AND <2>"},
      {"__timeFrom", "<-1>"},
      {"__timeTo", "<2>"},
      {"__unixEpochFilter", "t >= -1 AND t <= 2"},
      {"__unixEpochNanoFilter", "t >= -999999995 AND t <= 2000000000"},
      {"__unixEpochNanoFrom", "-999999995"},
      {"__unixEpochNanoTo", "2000000000"},
  };
  for (const auto& [name, expanded] : cases) {
    EXPECT_EQ(ExpandCommonMacro({.Name = name, .Arguments = {"t"}}, range, Literal), expanded);
  }
  // An unknown name gives nullopt and not an error, so that a caller can go on to look for a macro
  // of its own.
  EXPECT_EQ(ExpandCommonMacro({.Name = "__time", .Arguments = {"t"}}, range, Literal), std::nullopt);

  // Both ends lie outside what 64-bit nanoseconds since 1970 can hold, roughly the years 1677 to
  // 2262. They must stop at the limits of int64_t instead of wrapping around.
  const backend::TimeRange ever{Time(), MUST(Time::Parse(layouts::RFC3339, "9999-12-31T00:00:00Z"))};
  EXPECT_EQ(ExpandCommonMacro({.Name = "__unixEpochNanoFilter", .Arguments = {"t"}}, ever, Literal),
            "t >= -9223372036854775808 AND t <= 9223372036854775807");
}

TEST(TimeGroupTest, ReadsTheIntervalAndSetsUpTheFill) {
  struct Case {
    std::vector<std::string_view> Arguments;
    double Seconds;
    std::string_view FillMode = "";
    double FillValue = 0;
  };
  // An empty FillMode stands for a query that must stay without filling. That is also expected of
  // the last case: with a fourth argument, the third one no longer sets up a fill.
  const Case cases[] = {
      {{"t", "'5m'"}, 300},
      {{"t", "1.5s", "0"}, 1.5, "value"},
      {{"t", "\"1d\"", "-2.5"}, 86400, "value", -2.5},
      {{"t", "1h", "NULL"}, 3600, "null"},
      {{"t", "1h", "previous"}, 3600, "previous"},
      {{"t", "1h", "0", "1"}, 3600},
  };
  for (const Case& test : cases) {
    QueryJson query;
    const TimeGroup group = MUST(ReadTimeGroup({.Name = "m", .Arguments = test.Arguments}, "'\"", "", query));
    EXPECT_EQ(group.Column, "t");
    EXPECT_EQ(group.Seconds, test.Seconds);
    EXPECT_EQ(query.Fill, !test.FillMode.empty());
    EXPECT_EQ(query.FillInterval, query.Fill ? test.Seconds : 0);
    EXPECT_EQ(query.FillMode, test.FillMode);
    EXPECT_EQ(query.FillValue, test.FillValue);
  }

  // The first message says __timeGroup although the call is named __timeGroupAlias. "null" is
  // refused because the word counts only in capitals, and "NaN" because a fill value must be
  // finite.
  const std::pair<std::vector<std::string_view>, std::string> failures[] = {
      {{"t"}, "macro __timeGroup needs a column"},
      {{"t", "'x'"}, "error parsing interval 'x'"},
      {{"t", "1h", "null"}, "error parsing fill value null"},
      {{"t", "1h", "NaN"}, "error parsing fill value NaN"},
  };
  for (const auto& [arguments, error] : failures) {
    QueryJson query;
    EXPECT_FAILS(ReadTimeGroup({.Name = "__timeGroupAlias", .Arguments = arguments}, "'", "a column", query), error);
    EXPECT_FALSE(query.Fill);
  }
}

}  // namespace
}  // namespace lumeris::sqleng
