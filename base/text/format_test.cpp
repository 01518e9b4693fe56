/*
 * Pins the exact text the formatter gives for its verbs, flags and kinds of argument. Most cases
 * are rows of a format, one argument and the expected text, which a shared loop hands straight to
 * `FormatList`, so those formats are only read at run time. Misuse goes through `Format` instead,
 * with formats wrapped in a `string_view`, because the same mistakes in a literal would not
 * compile.
 */
#include "base/text/format.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <map>
#include <optional>
#include <unordered_map>
#include <vector>

#include "base/errors/error.h"

namespace lumeris::text {
namespace {

constexpr errors::Named ErrFull{"disk full"};

struct Point {
  std::string String() const { return "(1, 2)"; }
};

// `value` only views its argument. The rows therefore have to be written inside the call of
// `ExpectAll`, whose temporaries live until that call ends.
struct Case {
  std::string_view format;
  Arg value;
  std::string_view expected;
};

void ExpectAll(std::initializer_list<Case> cases) {
  for (const Case& each : cases) {
    EXPECT_EQ(FormatList(each.format, {&each.value, 1}), each.expected) << each.format;
  }
}

// With "%06.3d" the precision has already made "007", so the width is filled with spaces, not
// zeros. A minus flag beats a zero flag in the same way, and a plus has no effect on %v.
TEST(Format, Integers) {
  ExpectAll({
      {"%d", std::numeric_limits<int64_t>::min(), "-9223372036854775808"},
      {"%v", std::numeric_limits<uint64_t>::max(), "18446744073709551615"},
      {"%+d", 5, "+5"},
      {"% d", 5, " 5"},
      {"%+v", 5, "5"},
      {"%5d|", -42, "  -42|"},
      {"%-5d|", -42, "-42  |"},
      {"%05d", -42, "-0042"},
      {"%-05d|", 42, "42   |"},
      {"%06.3d", 7, "   007"},
      {"%016x", 0xbeef, "000000000000beef"},
      {"%#X", 255, "0XFF"},
      {"%x", -255, "-ff"},
      {"%#o", 8, "010"},
      {"%b", 5, "101"},
      {"%c", U'é', "é"},
      {"%c", -1, "\uFFFD"},
      {"%q", '\n', R"('\n')"},
  });
}

// An exact tie goes to the even digit, so 2.5 becomes "2". Zeros go between sign and digits, but
// infinity is padded with spaces even under the zero flag.
TEST(Format, Reals) {
  ExpectAll({
      {"%v", 123456.0, "123456"},
      {"%g", 1234567.0, "1.234567e+06"},
      {"%v", 0.1F, "0.1"},
      {"%f", 1.5, "1.500000"},
      {"%.0f", 2.5, "2"},
      {"%1.3f", -0.25, "-0.250"},
      {"%+08.2f", 3.14159, "+0003.14"},
      {"%.2E", 1234.5, "1.23E+03"},
      {"%.3g", 1234.5, "1.23e+03"},
      {"%.4g", 100.0, "100"},
      {"%06.1f", HUGE_VAL, "  +Inf"},
      {"%v", -NAN, "NaN"},
  });
}

// "äö" has four bytes but two characters, so a width of 4 adds two spaces. %x is the exception and
// prints bytes. Verbs inside an argument are not expanded.
TEST(Format, TextsCountCharactersNotBytes) {
  ExpectAll({
      {"%4s|", "äö", "  äö|"},
      {"%-4v|", "äö", "äö  |"},
      {"%.2s", "äöü", "äö"},
      {"%.2q", "äöü", R"("äö")"},
      {"%+q", "ä", R"("\u00e4")"},
      {"%#v", "a", R"("a")"},
      {"%x", "\x01\xff", "01ff"},
      {"100%% %s", "%d", "100% %d"},
  });
}

// Unordered maps print sorted by the value of the key: 9 comes before 10, which a comparison as
// text would reverse. %d shows a duration as its count of nanoseconds.
TEST(Format, OtherKinds) {
  ExpectAll({
      {"%t", true, "true"},
      {"%v", std::optional<int>(), "<nil>"},
      {"%d", std::optional(3), "3"},
      {"%s", 90s, "1m30s"},
      {"%d", 2ms, "2000000"},
      {"%w", ErrFull, "disk full"},
      {"%q", errors::New("no"), R"("no")"},
      {"%s", Point(), "(1, 2)"},
      {"%T", "a", "string"},
      {"%q", std::vector<std::string>{"a", ""}, R"(["a" ""])"},
      {"%v", std::vector<std::vector<int>>{{1, 2}, {}}, "[[1 2] []]"},
      {"%v", std::unordered_map<int, std::string>{{10, "x"}, {9, "y"}, {-1, "z"}}, "map[-1:z 9:y 10:x]"},
      {"%v", std::map<std::string, bool>{{"b", true}, {"a", false}}, "map[a:false b:true]"},
  });
}

TEST(Format, MarksMisuse) {
  EXPECT_EQ(Format(std::string_view("%d"), "a"), "%!d(string=a)");
  EXPECT_EQ(Format(std::string_view("%s"), nullptr), "%!s(<nil>)");
  EXPECT_EQ(Format(std::string_view("%s %s"), "a"), "a %!s(MISSING)");
  EXPECT_EQ(Format(std::string_view("a"), 1, true), "a%!(EXTRA int=1, bool=true)");
  EXPECT_EQ(Format(std::string_view("50%")), "50%!(NOVERB)");
}

// Both numbers are too long for any integer type, so they must be capped, not overflow. The value
// itself takes 309 digits before the point.
TEST(Format, BoundsWidthAndPrecision) {
  EXPECT_LT(Format("%99999999999999999999999.99999999999999f", 1e308).size(), 20'000U);
}

}  // namespace
}  // namespace lumeris::text
