#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/errors/result.h"

/// Numbers and booleans from and to text, independent of any locale. A parser takes the whole text, without white
/// space. Its error reads `parsing "12x": invalid syntax` and is ErrSyntax or ErrRange.
namespace lumeris::text {

inline constexpr errors::Named ErrSyntax{"invalid syntax"};
inline constexpr errors::Named ErrRange{"value out of range"};

/// As `base`: the text says it ("0x" 16, "0o" or a bare "0" 8, "0b" 2, else 10) and may have single underscores
/// between its digits.
inline constexpr int BaseFromPrefix = 0;

/// An optional sign and digits of `base` (2 to 36), fitting a signed integer of `bits` bits.
Result<int64_t> ParseInt(std::string_view text, int base = 10, int bits = 64);

/// Digits without a sign, fitting an unsigned integer of `bits` bits.
Result<uint64_t> ParseUint(std::string_view text, int base = 10, int bits = 64);

/// A decimal integer for readers that never fail: 0 when it is none, the nearest limit when it is out of range.
int64_t ParseIntClamped(std::string_view text);

/// An optional sign and a decimal ("1.5e3") or hexadecimal ("0x1.8p3") number, with single underscores allowed
/// between digits; or "inf", "infinity" or (unsigned) "nan" in any case. Too large is ErrRange, too small is zero.
Result<double> ParseFloat(std::string_view text);
Result<float> ParseFloat32(std::string_view text);

/// The double with the same shortest digits, so that 0.1 does not turn into 0.10000000149.
double WidenFloat(float value);

/// Exactly 1, t, T, true, True, TRUE or 0, f, F, false, False, FALSE.
Result<bool> ParseBool(std::string_view text);

constexpr std::string_view FormatBool(bool value) {
  return value ? "true" : "false";
}

/// Digits of `base` (2 to 36) in lower case.
std::string FormatInt(int64_t value, int base = 10);
std::string FormatUint(uint64_t value, int base = 10);
void AppendInt(std::string& out, int64_t value, int base = 10);
void AppendUint(std::string& out, uint64_t value, int base = 10);

/// Ways to lay out the fewest digits that read back as the same number. Stored data and peers depend on which one is
/// used, so none stands in for another. All write the special values as NaN, +Inf and -Inf.
enum class FloatLayout {
  /// The printed form (%v, %g): an exponent below 1e-04 and from 1e+06, in at least two digits.
  General,
  /// Never an exponent: 1000000000000000000000, 0.0000001.
  Plain,
  /// Always an exponent: 1e+00, 1.5e-07.
  Exponent,
  /// As browsers write JSON: an exponent below 1e-6 and from 1e+21, without padding. JSON has no special values;
  /// whoever writes it must test for them first.
  Json,
  /// The cells of data frames: like `Json`, but with at least two digits in the exponent (1e-07).
  JsonPadded,
};

/// The longest text of any layout: a sign, "0." and the 324 places of the smallest number.
inline constexpr size_t MaxFloatLength = 327;

/// Writes to where `MaxFloatLength` bytes are free, and returns the end of the text.
char* WriteFloat(char* out, double value, FloatLayout layout);
char* WriteFloat(char* out, float value, FloatLayout layout);

std::string FormatFloat(double value, FloatLayout layout);
std::string FormatFloat(float value, FloatLayout layout);
void AppendFloat(std::string& out, double value, FloatLayout layout);
void AppendFloat(std::string& out, float value, FloatLayout layout);

/// With exactly `decimals` digits after the point (%.3f), an exact tie rounded to even.
std::string FormatFixed(double value, int decimals);

/// With an exponent and exactly `decimals` digits after the point (%.3e).
std::string FormatScientific(double value, int decimals);

/// With at most `digits` significant digits and an exponent only where they don't reach the point (%.3g).
std::string FormatSignificant(double value, int digits);

}  // namespace lumeris::text
