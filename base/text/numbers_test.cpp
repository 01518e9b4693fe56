/*
 * Checks the conversions between numbers and text in both directions. The parsers run through
 * tables of accepted and refused texts, with syntax errors kept apart from range errors, and
 * `ParseFloat` is also compared with `strtod` on many generated decimals. The formatting tests
 * take values on both sides of the points where a layout switches to an exponent, and the longest
 * outputs.
 */
#include "base/text/numbers.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <random>
#include <vector>

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::text {
namespace {

using Limits = std::numeric_limits<int64_t>;

// A leading zero means octal only with `BaseFromPrefix`: "010" is 10 in base 10 but 8 there. The
// sign stands before the prefix, and an underscore may follow it, so "-0X_1f" is -(16 + 15) = -31.
TEST(ParseInt, ReadsSignsAndBases) {
  const struct {
    std::string_view text;
    int base;
    int64_t value;
  } cases[] = {
      {"+7", 10, 7},
      {"010", 10, 10},
      {"9223372036854775807", 10, Limits::max()},
      {"-9223372036854775808", 10, Limits::min()},
      {"-Ff", 16, -255},
      {"0", BaseFromPrefix, 0},
      {"010", BaseFromPrefix, 8},
      {"0o17", BaseFromPrefix, 15},
      {"-0X_1f", BaseFromPrefix, -31},
      {"0b101", BaseFromPrefix, 5},
      {"1_000", BaseFromPrefix, 1000},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(MUST(ParseInt(each.text, each.base)), each.value) << each.text;
  }
}

TEST(ParseInt, TellsSyntaxFromRange) {
  // With an explicit base, prefixes and underscores are syntax errors as well.
  for (const std::string_view text : {"", "-", "+-1", "--1", " 1", "1 ", "1.0", "1e3", "0x1", "1_0"}) {
    EXPECT_FAILS(ParseInt(text), ErrSyntax) << text;
  }
  // A prefix needs digits after it, "08" has a digit that octal lacks, and underscores must stand
  // singly between digits or after the prefix.
  for (const std::string_view text : {"0x", "0x_", "08", "_1", "1_", "1__0", "0x-1"}) {
    EXPECT_FAILS(ParseInt(text, BaseFromPrefix), ErrSyntax) << text;
  }
  // The first two are one past each limit. The third does not even fit 64 unsigned bits, so the
  // accumulation itself must notice the overflow.
  for (const std::string_view text : {"9223372036854775808", "-9223372036854775809", "99999999999999999999"}) {
    EXPECT_FAILS(ParseInt(text), ErrRange) << text;
  }
  EXPECT_FAILS(ParseInt("12x"), R"(parsing "12x": invalid syntax)");
  EXPECT_FAILS(ParseInt("128", 10, 8), R"(parsing "128": value out of range)");
  EXPECT_EQ(MUST(ParseInt("-128", 10, 8)), -128);
}

TEST(ParseUint, TakesNoSign) {
  EXPECT_EQ(MUST(ParseUint("18446744073709551615")), std::numeric_limits<uint64_t>::max());
  EXPECT_FAILS(ParseUint("18446744073709551616"), ErrRange);
  EXPECT_FAILS(ParseUint("65536", 10, 16), ErrRange);
  EXPECT_FAILS(ParseUint("+1"), ErrSyntax);
  // Any sign is refused, even where the value would be a plain zero.
  EXPECT_FAILS(ParseUint("-0"), ErrSyntax);
}

TEST(ParseIntClamped, NeverFails) {
  EXPECT_EQ(ParseIntClamped("-12"), -12);
  EXPECT_EQ(ParseIntClamped("x"), 0);
  EXPECT_EQ(ParseIntClamped("99999999999999999999"), Limits::max());
  EXPECT_EQ(ParseIntClamped("-99999999999999999999"), Limits::min());
}

// A hexadecimal mantissa is scaled by a power of two: 0x1.8p3 is 1.5 * 8 = 12. The last exponent
// in the table is too long for a 64-bit integer and must still give zero, not an error.
TEST(ParseFloat, ReadsEveryNotation) {
  const std::pair<std::string_view, double> cases[] = {
      {"+1.5E3", 1500},   {"-.5", -0.5},     {"5.", 5},           {"1_0.2_5", 10.25},
      {"0x1.8p3", 12},    {"-0X.8P0", -0.5}, {"-Inf", -HUGE_VAL}, {"iNfInItY", HUGE_VAL},
      {"5e-324", 5e-324}, {"1e-400", 0},     {"0x1p-5000", 0},    {"1000e-99999999999999999999", 0},
  };
  for (const auto& [text, value] : cases) {
    EXPECT_EQ(MUST(ParseFloat(text)), value) << text;
  }
  // Tested apart from the table because NaN does not equal itself.
  EXPECT_TRUE(std::isnan(MUST(ParseFloat("NaN"))));
  EXPECT_EQ(MUST(ParseFloat("0." + std::string(400, '0') + "1")), 0);
}

TEST(ParseFloat, FindsTheNearestDouble) {
  // The default seed is fixed, so a failure comes back on the next run.
  std::mt19937_64 random;
  // Gives one to `most` digits, possibly with leading zeros.
  const auto digits = [&](size_t most) {
    std::string text(random() % most + 1, '0');
    std::ranges::generate(text, [&] { return static_cast<char>('0' + random() % 10); });
    return text;
  };
  // 9007199254740993 is 2^53 + 1, halfway between two doubles, so it shows whether ties go to the
  // even one.
  std::vector<std::string> texts = {"-0", "0.0", "9007199254740993", "-9007199254740993.0", "0.000000000000000001"};
  for (int i = 0; i < 100'000; ++i) {
    const std::string_view sign = random() % 2 == 0 ? "-" : "";
    // The three shapes cover integers of up to 20 digits, decimals with up to 20 digits in all,
    // and longer ones scaled down by as much as e-99.
    texts.push_back(Concat(sign, digits(20)));
    texts.push_back(Concat(sign, digits(9), ".", digits(11)));
    texts.push_back(Concat(sign, digits(2), ".", digits(20), "e-", digits(2)));
  }
  for (const std::string& text : texts) {
    // Their bits, for -0 equals 0.
    ASSERT_EQ(std::bit_cast<uint64_t>(MUST(ParseFloat(text))),
              std::bit_cast<uint64_t>(std::strtod(text.c_str(), nullptr)))
        << text;
  }
}

TEST(ParseFloat, TellsSyntaxFromRange) {
  // A hexadecimal number needs its "p" exponent, so "0x10" is refused here although `ParseInt` can
  // read it.
  for (const std::string_view text : {"", "-", ".", "-.", "1.2.3", "1..", "e1", "1e", "+-1", "1,5", " 1", "1_.5",
                                      "0x10", "0xp1", "0x1p", "-nan", "nan(1)", "infinit"}) {
    EXPECT_FAILS(ParseFloat(text), ErrSyntax) << text;
  }
  EXPECT_FAILS(ParseFloat("-1e309"), ErrRange);
  EXPECT_FAILS(ParseFloat("0x1p1024"), ErrRange);
  // The exponent takes off only 5 of 400 places, which leaves 1e395, still too large for a double.
  EXPECT_FAILS(ParseFloat("1" + std::string(400, '0') + "e-5"), ErrRange);
  // Within the range of a double, but above the largest float of about 3.4e38.
  EXPECT_FAILS(ParseFloat32("1e39"), ErrRange);
}

TEST(ParseBool, KnowsOnlyItsTwelveWords) {
  for (const std::string_view text : {"1", "t", "T", "true", "True", "TRUE"}) {
    EXPECT_TRUE(MUST(ParseBool(text))) << text;
  }
  for (const std::string_view text : {"0", "f", "F", "false", "False", "FALSE"}) {
    EXPECT_FALSE(MUST(ParseBool(text))) << text;
  }
  for (const std::string_view text : {"", "yes", "on", "tRUE"}) {
    EXPECT_FAILS(ParseBool(text), ErrSyntax) << text;
  }
}

// Neighbouring rows straddle the bounds: `General` changes between 999999 and 1e6, and between
// 1e-4 and 1e-5, while `Json` changes between 1e20 and 1e21, and between 1e-6 and 1.5e-7. The
// double nearest to 1e23 lies slightly below it, yet "1e+23" reads back as the same number and is
// the shortest text that does.
TEST(FormatFloat, EachLayoutSwitchesAtItsOwnBounds) {
  const struct {
    double value;
    std::string_view general, plain, exponent, json;
  } cases[] = {
      {0, "0", "0", "0e+00", "0"},
      {-0.0, "-0", "-0", "-0e+00", "-0"},
      {-12.5, "-12.5", "-12.5", "-1.25e+01", "-12.5"},
      {0.1 + 0.2, "0.30000000000000004", "0.30000000000000004", "3.0000000000000004e-01", "0.30000000000000004"},
      {999999, "999999", "999999", "9.99999e+05", "999999"},
      {1e6, "1e+06", "1000000", "1e+06", "1000000"},
      {1e20, "1e+20", "100000000000000000000", "1e+20", "100000000000000000000"},
      {1e21, "1e+21", "1000000000000000000000", "1e+21", "1e+21"},
      {1e23, "1e+23", "100000000000000000000000", "1e+23", "1e+23"},
      {1e-4, "0.0001", "0.0001", "1e-04", "0.0001"},
      {1e-5, "1e-05", "0.00001", "1e-05", "0.00001"},
      {1e-6, "1e-06", "0.000001", "1e-06", "0.000001"},
      {1.5e-7, "1.5e-07", "0.00000015", "1.5e-07", "1.5e-7"},
      {-HUGE_VAL, "-Inf", "-Inf", "-Inf", "-Inf"},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(FormatFloat(each.value, FloatLayout::General), each.general);
    EXPECT_EQ(FormatFloat(each.value, FloatLayout::Plain), each.plain);
    EXPECT_EQ(FormatFloat(each.value, FloatLayout::Exponent), each.exponent);
    EXPECT_EQ(FormatFloat(each.value, FloatLayout::Json), each.json);
  }
  // Needs the float overload: widened to a double first, the value would print as
  // 0.10000000149011612.
  EXPECT_EQ(FormatFloat(0.1F, FloatLayout::Plain), "0.1");
}

TEST(FormatFloat, PadsTheExponentOfFrameCellsAndComparesLimitsAtTheNumbersOwnWidth) {
  const std::pair<double, std::string_view> wide[] = {
      {1e-7, "1e-07"},    {1e-6, "0.000001"}, {-1.5e21, "-1.5e+21"},
      {1e-300, "1e-300"}, {-0.0, "-0"},       {1.2345678901234567e20, "123456789012345670000"},
  };
  for (const auto& [value, text] : wide) {
    EXPECT_EQ(FormatFloat(value, FloatLayout::JsonPadded), text);
  }
  // 1e-6F is slightly less than the double 1e-6, so a comparison in double would wrongly choose an
  // exponent. For 123456792 the eight digits 12345679 already identify the float, and a zero fills
  // the last place.
  const std::pair<float, std::string_view> narrow[] = {
      {1e-6F, "0.000001"}, {9.9e-7F, "9.9e-07"}, {1e21F, "1e+21"}, {123456792.0F, "123456790"}, {0.1F, "0.1"}};
  for (const auto& [value, text] : narrow) {
    EXPECT_EQ(FormatFloat(value, FloatLayout::JsonPadded), text);
  }
  // The smallest normal double, 2.2250738585072014e-308, needs 308 + 16 = 324 places. With the
  // sign and "0." that makes 327.
  EXPECT_EQ(FormatFloat(-std::numeric_limits<double>::min(), FloatLayout::Plain).size(), MaxFloatLength);
}

TEST(FormatFixed, HasRoomForTheLargestNumber) {
  const std::string text = FormatFixed(std::numeric_limits<double>::lowest(), 2);
  // A sign, 309 digits, the point and two decimals. The ending 368 shows that the digits are
  // exact, not the shortest ones filled up with zeros.
  EXPECT_EQ(text.size(), 313U);
  EXPECT_TRUE(text.ends_with("368.00"));
}

}  // namespace
}  // namespace lumeris::text
