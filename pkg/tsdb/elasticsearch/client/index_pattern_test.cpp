/*
 * Checks `GetIndices` through tables of patterns and ranges: which periods a range touches, what
 * the date tokens become, and which input is refused. The `Indices` helper takes times as text and
 * joins the names with spaces, so a whole result compares as one string.
 */
#include "pkg/tsdb/elasticsearch/client/index_pattern.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::es {
namespace {

Time At(std::string_view text) {
  return MUST(Time::Parse(layouts::RFC3339, text));
}

// A failure of `GetIndices` is passed on, so the same helper serves the tests of errors.
Result<std::string> Indices(std::string_view interval, std::string_view pattern, std::string_view from,
                            std::string_view to) {
  return text::Join(TRY(GetIndices(interval, pattern, {At(from), At(to)})), " ");
}

// A period counts as soon as the range touches it: 22:59:59 to 01:00:00 gives four hours, the last
// for a single instant. The times at -05:00 fall on the next day in UTC, hence 03.08. Sunday
// 2021-01-03 still belongs to week 53 of 2020, and the Monday after it opens week 1.
TEST(IndexPattern, NamesAnIndexForEachPeriod) {
  const struct {
    std::string_view Interval;
    std::string_view Pattern;
    std::string_view From;
    std::string_view To;
    std::string_view Names;
  } cases[] = {
      {"", "[logs-]*,-x", "2024-01-01T00:00:00Z", "2024-12-31T00:00:00Z", "[logs-]*,-x"},
      {"", "", "2024-01-01T00:00:00Z", "2024-12-31T00:00:00Z", ""},
      {"hourly", "[h]HH", "2024-02-28T22:59:59Z", "2024-02-29T01:00:00Z", "h22 h23 h00 h01"},
      {"Hourly", "[logs-]DD", "2024-02-28T10:00:00Z", "2024-02-28T12:00:00Z", "logs-28 logs-28 logs-28"},
      {"Daily", "[logs-]YYYY.MM.DD", "2024-02-28T23:30:00Z", "2024-03-01T00:10:00Z",
       "logs-2024.02.28 logs-2024.02.29 logs-2024.03.01"},
      {"daily", "[logs-]YYYY.MM.DD", "2024-03-07T23:30:00-05:00", "2024-03-07T23:40:00-05:00", "logs-2024.03.08"},
      {"weekly", "[w-]GGGG.WW", "2021-01-03T12:00:00Z", "2021-01-04T00:00:00Z", "w-2020.53 w-2021.01"},
      {"monthly", "[m-]YYYY.MM", "2024-01-31T00:00:00Z", "2024-03-01T00:00:00Z", "m-2024.01 m-2024.02 m-2024.03"},
      {"YEARLY", "YYYY[-y]", "2023-12-31T23:59:59Z", "2025-01-01T00:00:00Z", "2023-y 2024-y 2025-y"},
      {"yearly", "[y]YYYY", "2024-06-01T00:00:00Z", "2021-01-01T00:00:00Z", "y2024"},
      {"daily", "[d]YYYYMMDD", "9999-12-30T12:00:00Z", "9999-12-31T23:59:59Z", "d99991230 d99991231"},
  };
  for (const auto& example : cases) {
    EXPECT_EQ(MUST(Indices(example.Interval, example.Pattern, example.From, example.To)), example.Names)
        << example.Interval << " " << example.Pattern;
  }
}

// The time 09:05:03 is cut to the start of its hour, so minutes and seconds come out as 0, and "X"
// is the Unix time of 09:00:00. 7 March is day 31 + 29 + 7 = 67 of the leap year 2024.
TEST(IndexPattern, RendersEveryToken) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"M MM MMM MMMM", "3 03 Mar March"},
      {"D DD DDD DDDD", "7 07 67 067"},
      {"d dd ddd dddd e E", "4 Thu Thu Thursday 4 4"},
      {"w ww W WW", "10 10 10 10"},
      {"YY YYYY gg GG gggg GGGG Q", "24 2024 24 24 2024 2024 1"},
      {"A a H HH h hh", "AM am 9 09 9 09"},
      {"z zz Z ZZ", "UTC UTC Z +0000"},
      {"X", "1709802000"},
      {"LT|L|l", "9:00 AM|03/07/2024|3/7/2024"},
      {"ll|lll|llll", "Mar 7 2024|Mar 7 2024 9:00 AM|Thu, Mar 7 2024 9:00 AM"},
      {"m mm s ss", "0 00 0 00"},
      // What means nothing here stays whole, and the first alternative wins over a longer one.
      {"Mo Do DDDo do wo YYYYY ggggg SSS LL LLLL Y", "Mo Do DDDo do wo YYYYY ggggg SSS LL LLLL Y"},
      {"MMMMM DDDDD lllll LTS", "March3 0677 Thu, Mar 7 2024 9:00 AM3/7/2024 9:00 AMS"},
      {"[YYYY]", "YYYY"},
      {"YYYY[-a-]MM[-b]", "2024-a-03-b"},
      {"[x]YYYY[y]MM", "x2024y03"},
      {"[a[b]YYYY]", "a[b2024]"},
      {"", ""},
  };
  for (const auto& [pattern, name] : cases) {
    EXPECT_EQ(MUST(Indices("hourly", pattern, "2024-03-07T09:05:03Z", "2024-03-07T09:05:03Z")), name) << pattern;
  }
  // Noon stays 12, and 13 o'clock becomes 1 on the twelve-hour clock.
  EXPECT_EQ(MUST(Indices("hourly", "h hh H a A", "2024-12-30T12:00:00Z", "2024-12-30T13:00:00Z")),
            "12 12 12 pm PM 1 01 13 pm PM");
  // This Monday lies in week 1 of 2025, so "GG" gives 25 where "YY" gives 24. A daily period
  // starts at midnight, which is 12 AM.
  EXPECT_EQ(MUST(Indices("daily", "h A E e Q W GG YY", "2024-12-30T12:00:00Z", "2024-12-30T13:00:00Z")),
            "12 AM 1 1 4 01 25 24");
}

TEST(IndexPattern, RefusesWhatNamesNothing) {
  const std::string_view day = "2024-03-07T00:00:00Z";
  EXPECT_FAILS(Indices("Quarterly", "[x]YYYY", day, day), "unsupported interval 'Quarterly'");
  EXPECT_FAILS(Indices("daily", "YYYY[-a]MM[b", day, day),
               R"(index pattern "YYYY[-a]MM[b" has an opening bracket without a closing one)");
  // The second pattern has an opening bracket, but only after the closing one.
  for (const std::string_view pattern : {"a]", "a]YYYY[b]"}) {
    EXPECT_FAILS(Indices("daily", pattern, day, day),
                 text::Format("index pattern %q has a closing bracket without an opening one", pattern));
  }
  // Over 124 years have more than a million hours. The pattern has no date in it, so the limit
  // counts periods, not distinct names.
  EXPECT_FAILS(Indices("hourly", "[x]", "1900-01-01T00:00:00Z", "2024-03-07T00:00:00Z"), ErrTooManyIndices);
  // Calls `GetIndices` itself, because RFC 3339 text with its four-digit years cannot express
  // these times.
  EXPECT_FAILS(GetIndices("yearly", "[x]", {Time::FromUnixMilli(INT64_MIN), Time::FromUnixMilli(INT64_MAX)}),
               ErrTooManyIndices);
}

}  // namespace
}  // namespace lumeris::es
