#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::text {
namespace {

Error Refusal(std::string_view text, const Error& reason) {
  return errors::Format("parsing %q: %w", text, reason);
}

/// Takes a sign off the text and tells whether it was a minus.
bool ConsumeSign(std::string_view& text) {
  return !ConsumePrefix(text, "+") && ConsumePrefix(text, "-");
}

bool ConsumeBasePrefix(std::string_view& text, std::string_view prefix) {
  if (!AsciiStartsWithFold(text, prefix)) {
    return false;
  }
  text.remove_prefix(prefix.size());
  return true;
}

int ConsumeBase(std::string_view& text) {
  if (ConsumeBasePrefix(text, "0x")) {
    return 16;
  }
  if (ConsumeBasePrefix(text, "0b")) {
    return 2;
  }
  return ConsumeBasePrefix(text, "0o") || text.starts_with('0') ? 8 : 10;
}

/// Whether each underscore stands before a digit, and after a digit or the base prefix that was taken off.
bool UnderscoresSeparateDigits(std::string_view digits, int base) {
  const auto isDigit = base == 16 ? IsHexDigit : IsAsciiDigit;
  for (size_t at = digits.find('_'); at != std::string_view::npos; at = digits.find('_', at + 1)) {
    const bool followsDigit = at == 0 ? base != 10 : isDigit(digits[at - 1]);
    if (!followsDigit || at + 1 == digits.size() || !isDigit(digits[at + 1])) {
      return false;
    }
  }
  return true;
}

/// Fails with the bare reason, since only the caller has the whole text.
Result<uint64_t> ReadDigits(std::string_view digits, int base) {
  uint64_t value = 0;
  const auto [end, status] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
  if (status == std::errc::invalid_argument || end != digits.data() + digits.size()) {
    return ErrSyntax;
  }
  if (status == std::errc::result_out_of_range) {
    return ErrRange;
  }
  return value;
}

Result<uint64_t> ReadMagnitude(std::string_view text, int base) {
  if (base != BaseFromPrefix) {
    return ReadDigits(text, base);
  }
  base = ConsumeBase(text);
  if (!UnderscoresSeparateDigits(text, base)) {
    return ErrSyntax;
  }
  return ReadDigits(ReplaceAll(text, "_", ""), base);
}

Result<int64_t> ReadSigned(std::string_view text, int base, int bits) {
  const bool negative = ConsumeSign(text);
  const uint64_t magnitude = TRY(ReadMagnitude(text, base));
  const uint64_t largest = (uint64_t{1} << (bits - 1)) - (negative ? 0 : 1);
  if (magnitude > largest) {
    return ErrRange;
  }
  return static_cast<int64_t>(negative ? 0 - magnitude : magnitude);
}

Result<uint64_t> ReadUnsigned(std::string_view text, int base, int bits) {
  const uint64_t value = TRY(ReadMagnitude(text, base));
  if (value > std::numeric_limits<uint64_t>::max() >> (64 - bits)) {
    return ErrRange;
  }
  return value;
}

/// For a well-formed number that a float can't hold: whether it is too large, not too small. The library reports both
/// alike, but they lie so far apart that the place of the first digit tells.
bool IsHuge(std::string_view number, int base) {
  const size_t exponentMark = number.find_first_of(base == 16 ? "pP" : "eE");
  const std::string_view mantissa = number.substr(0, exponentMark);
  const int64_t exponent =
      exponentMark == std::string_view::npos ? 0 : ParseIntClamped(number.substr(exponentMark + 1));
  const auto point = static_cast<int64_t>(std::min(mantissa.find('.'), mantissa.size()));
  const auto firstDigit = static_cast<int64_t>(mantissa.find_first_not_of("0."));
  return exponent > (firstDigit - point) * (base == 16 ? 4 : 1);
}

template <class Float>
Result<Float> ReadFiniteFloat(std::string_view number, int base) {
  // The library would also take a second sign, words, and a hexadecimal number without its exponent.
  const bool startsWell = number.starts_with('.') || (!number.empty() && IsHexDigit(number.front()));
  if (!startsWell || (base == 16 && number.find_first_of("pP") == std::string_view::npos)) {
    return ErrSyntax;
  }
  Float value = 0;
  const auto format = base == 16 ? std::chars_format::hex : std::chars_format::general;
  const auto [end, status] = std::from_chars(number.data(), number.data() + number.size(), value, format);
  if (status == std::errc::invalid_argument || end != number.data() + number.size()) {
    return ErrSyntax;
  }
  if (status != std::errc::result_out_of_range) {
    return value;
  }
  if (IsHuge(number, base)) {
    return ErrRange;
  }
  return Float{0};
}

template <class Float>
Result<Float> ReadUnsignedFloat(std::string_view text) {
  if (AsciiEqualFold(text, "inf") || AsciiEqualFold(text, "infinity")) {
    return std::numeric_limits<Float>::infinity();
  }
  const int base = ConsumeBasePrefix(text, "0x") ? 16 : 10;
  if (!text.contains('_')) {
    return ReadFiniteFloat<Float>(text, base);
  }
  if (!UnderscoresSeparateDigits(text, base)) {
    return ErrSyntax;
  }
  return ReadFiniteFloat<Float>(ReplaceAll(text, "_", ""), base);
}

template <class Float>
Result<Float> ReadFloat(std::string_view text) {
  if (AsciiEqualFold(text, "nan")) {
    return std::numeric_limits<Float>::quiet_NaN();
  }
  const bool negative = ConsumeSign(text);
  const Float magnitude = TRY(ReadUnsignedFloat<Float>(text));
  return negative ? -magnitude : magnitude;
}

/// The value of a plain decimal such as "-12.75", as most numbers are. Nothing for long ones and any other text.
std::optional<double> ReadPlainDecimal(std::string_view text) {
  static constexpr double PowersOfTen[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8, 1e9,
                                           1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18};
  constexpr uint64_t LargestExact = uint64_t{1} << std::numeric_limits<double>::digits;

  const bool negative = text.starts_with('-');
  text.remove_prefix(negative ? 1 : 0);
  if (text.empty() || text.size() > std::size(PowersOfTen) || !IsAsciiDigit(text.back())) {
    return std::nullopt;
  }
  uint64_t digits = 0;
  size_t decimals = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    if (IsAsciiDigit(text[at])) {
      digits = digits * 10 + static_cast<uint64_t>(text[at] - '0');
    } else if (text[at] == '.' && decimals == 0) {
      decimals = text.size() - at - 1;
    } else {
      return std::nullopt;
    }
  }
  double magnitude = 0;
  if (digits <= LargestExact) {
    magnitude = static_cast<double>(digits) / PowersOfTen[decimals];  // Of exact numbers, so it is the nearest double.
  } else {
    std::from_chars(text.data(), text.data() + text.size(), magnitude);
  }
  return negative ? -magnitude : magnitude;
}

template <class Number>
Result<Number> Quoting(std::string_view text, Result<Number> number) {
  if (!number) {
    return Refusal(text, number.Err());
  }
  return number;
}

}  // namespace

Result<int64_t> ParseInt(std::string_view text, int base, int bits) {
  return Quoting(text, ReadSigned(text, base, bits));
}

Result<uint64_t> ParseUint(std::string_view text, int base, int bits) {
  return Quoting(text, ReadUnsigned(text, base, bits));
}

int64_t ParseIntClamped(std::string_view text) {
  const auto value = ReadSigned(text, 10, 64);
  if (value) {
    return *value;
  }
  if (value.Is(ErrSyntax)) {
    return 0;
  }
  return text.starts_with('-') ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max();
}

Result<double> ParseFloat(std::string_view text) {
  if (const std::optional<double> plain = ReadPlainDecimal(text)) {
    return *plain;
  }
  return Quoting(text, ReadFloat<double>(text));
}

Result<float> ParseFloat32(std::string_view text) {
  return Quoting(text, ReadFloat<float>(text));
}

double WidenFloat(float value) {
  char digits[MaxFloatLength];
  const char* end = WriteFloat(digits, value, FloatLayout::Exponent);
  return ReadFloat<double>({digits, end}).Or(value);
}

Result<bool> ParseBool(std::string_view text) {
  using Words = std::array<std::string_view, 6>;
  static constexpr Words TrueWords{"1", "t", "T", "true", "True", "TRUE"};
  static constexpr Words FalseWords{"0", "f", "F", "false", "False", "FALSE"};
  if (std::find(TrueWords.begin(), TrueWords.end(), text) != TrueWords.end()) {
    return true;
  }
  if (std::find(FalseWords.begin(), FalseWords.end(), text) != FalseWords.end()) {
    return false;
  }
  return Refusal(text, ErrSyntax);
}

}  // namespace lumeris::text
