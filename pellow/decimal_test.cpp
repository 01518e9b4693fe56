/*
 * Checks conversions into Decimal by their printed text, or by the error's text, and the encoded
 * form by its hex. The cases gather where behaviour changes: the largest 128-bit integer, halves
 * that round, and precisions on both sides of each word count.
 */
#include "pellow/decimal.h"

#include <cmath>
#include <limits>

#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"

namespace lumeris::pellow {
namespace {

constexpr double Infinity = std::numeric_limits<double>::infinity();

/// The text of the number, or of the error.
std::string Outcome(const Result<Decimal>& result) {
  // Folding both results into one string lets a table mix good and failing cases.
  return result.Ok() ? result->String() : std::string(result.Err().Text());
}

// One more than the largest integer overflows while its digits are added. The largest itself
// overflows at scale 1, where padding appends a zero. The text with 256 places is stopped by the
// limit of 255 before its places are compared with the target scale.
TEST(DecimalTest, TakesTextsExactly) {
  const std::string most = "340282366920938463463374607431768211455";  // 128 bits.
  const struct {
    std::string Text;
    int Scale;
    std::string Expected;
  } cases[] = {
      {"1.5", 3, "1.500"},
      {"-.05", 2, "-0.05"},
      {"+7", 0, "7"},
      {"-0", 2, "0.00"},
      {"12345678901234567890123456789012345678", 0, "12345678901234567890123456789012345678"},
      {"0." + std::string(37, '0') + "1", 38, "0." + std::string(37, '0') + "1"},
      {most, 0, most},
      {"340282366920938463463374607431768211456", 0,
       "can't parse \"340282366920938463463374607431768211456\" as a decimal number: precision too large"},
      {most, 1, "can't parse \"" + most + "\" as a decimal number: precision too large"},
      {"1.2345", 2,
       R"(can't parse "1.2345" as a decimal number: scale 4 is larger than the scale 2 of the target column)"},
      {"1." + std::string(256, '0'), 2,
       "can't parse \"1." + std::string(256, '0') + "\" as a decimal number: scale too large"},
      {"1e5", 2, R"(can't parse "1e5" as a decimal number)"},
      {"1.2.3", 2, R"(can't parse "1.2.3" as a decimal number)"},
      {"-", 2, R"(can't parse "-" as a decimal number)"},
      {"", 2, R"(can't parse "" as a decimal number)"},
  };
  for (const auto& [text, scale, expected] : cases) {
    EXPECT_EQ(Outcome(StringToDecimalScale(text, scale)), expected) << text;
  }
}

// Infinity is told apart from finite values that are too large. 4e38 lies just above 2^128, about
// 3.4e38, while 1e300 at scale 38 overflows the double itself to infinity and is caught by the
// same comparison.
TEST(DecimalTest, RoundsFloatsHalfUp) {
  const struct {
    double Value;
    int Scale;
    std::string Expected;
  } cases[] = {
      {12.345, 2, "12.35"},
      {-0.5, 0, "-1"},
      {-0.0, 1, "0.0"},
      {4294967295.5, 0, "4294967296"},  // Carries into the next word.
      {0x1p127, 0, "170141183460469231731687303715884105728"},
      {NAN, 0, "NaN"},
      {-Infinity, 0, "Infinity can't be converted to decimal"},
      {4e38, 0, "Float value is out of range"},
      {1e30, 20, "Float value is out of range"},
      {1e300, 38, "Float value is out of range"},
  };
  for (const auto& [value, scale, expected] : cases) {
    EXPECT_EQ(Outcome(Float64ToDecimalScale(value, scale)), expected) << value;
  }
}

// The first byte is the sign, 1 for positive, and the words follow lowest first: 500 is f4010000.
// The failing rows are 2^32 and 2^64, the first values too large for one and for two words.
TEST(DecimalTest, TakesAsManyWordsAsItsPrecisionNeeds) {
  const struct {
    std::string Text;
    int Precision;
    std::string Expected;
  } cases[] = {
      {"500", 9, "01f4010000"},
      {"-500", 10, "00f401000000000000"},
      {"18446744073709551615", 19, "01ffffffffffffffff"},
      {"18446744073709551615", 20, "01ffffffffffffffff00000000"},
      {"1", 28, "01010000000000000000000000"},
      {"1", 29, "0101000000000000000000000000000000"},
      {"4294967296", 9, "decimal out of range: 4294967296"},
      {"18446744073709551616", 19, "decimal out of range: 18446744073709551616"},
  };
  for (const auto& [text, precision, expected] : cases) {
    std::string out;
    // Scale 0 makes the integer equal to the text's number, so the precision alone decides the
    // length.
    const Result<> written = EncodeDecimal(out, MUST(StringToDecimalScale(text, 0)), precision);
    EXPECT_EQ(written.Ok() ? crypto::HexEncode(out) : std::string(written.Err().Text()), expected) << text;
  }
}

}  // namespace
}  // namespace lumeris::pellow
