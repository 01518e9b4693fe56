/*
 * Converts floats, texts and wire bytes to a 128-bit integer with a sign and a scale, and writes
 * that form as text or as 32-bit words. The integer holds the magnitude alone, so the sign is
 * handled apart from it throughout. Input that would outgrow 128 bits is refused before a Decimal
 * is made.
 */
#include "pellow/decimal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "base/text/byte_order.h"

namespace lumeris::pellow {
namespace {

constexpr int MoneyScale = 4;
constexpr size_t WordSize = 4;

constexpr auto PowersOfTen = [] {
  std::array<double, MaxDecimalScale + 1> powers{};
  double power = 1;
  for (double& entry : powers) {
    entry = power;
    power *= 10;
  }
  return powers;
}();

/// False when the number outgrows its bits.
bool AppendDigit(Uint128& number, unsigned digit) {
  return !__builtin_mul_overflow(number, Uint128{10}, &number) && !__builtin_add_overflow(number, digit, &number);
}

Decimal Money(int64_t tenThousandths) {
  // Negating the unsigned bits also works for the lowest int64_t, whose magnitude of 2^63 has no
  // signed counterpart.
  const auto bits = static_cast<uint64_t>(tenThousandths);
  return {.Integer = tenThousandths < 0 ? -bits : bits, .Positive = tenThousandths >= 0, .Scale = MoneyScale};
}

}  // namespace

std::string Decimal::String() const {
  std::string text;
  AppendTo(text);
  return text;
}

void Decimal::AppendTo(std::string& out) const {
  // A sign, 39 digits and the point, written from the end.
  char buffer[48];
  char* begin = std::end(buffer);
  int places = 0;
  const auto put = [&](unsigned digit) {
    // The point goes in once Scale digits stand behind it: 1500 at scale 3 puts 0, 0, 5, then the
    // point and 1.
    if (places == Scale && Scale > 0) {
      *--begin = '.';
    }
    *--begin = static_cast<char>('0' + digit);
    ++places;
  };
  Uint128 rest = Integer;
  // Divides in 128 bits only while the rest needs them, then goes on in 64 bits.
  for (; rest > UINT64_MAX; rest /= 10) {
    put(static_cast<unsigned>(rest % 10));
  }
  // At least Scale + 1 digits are written, so 5 at scale 2 becomes 0.05 and zero still gets a
  // digit.
  for (auto small = static_cast<uint64_t>(rest); small > 0 || places <= Scale; small /= 10) {
    put(static_cast<unsigned>(small % 10));
  }
  if (!Positive && Integer != 0) {
    *--begin = '-';
  }
  out.append(begin, std::end(buffer));
}

Result<Decimal> Float64ToDecimalScale(double value, int scale) {
  if (std::isnan(value)) {
    return errors::New("NaN");
  }
  if (std::isinf(value)) {
    return errors::New("Infinity can't be converted to decimal");
  }
  const double scaled = std::abs(value) * PowersOfTen[scale];
  // Must come before the cast, since converting a double that doesn't fit the integer is
  // undefined.
  if (scaled >= 0x1p128) {
    return errors::New("Float value is out of range");
  }
  // Rounds the magnitude, so -0.5 at scale 0 becomes -1. The added 1 can't overflow, because
  // doubles this close to 2^128 have no fraction.
  const double whole = std::trunc(scaled);
  return Decimal{.Integer = static_cast<Uint128>(whole) + (scaled - whole >= 0.5 ? 1 : 0),
                 .Positive = value >= 0,
                 .Scale = static_cast<uint8_t>(scale)};
}

Result<Decimal> StringToDecimalScale(std::string_view text, int scale) {
  std::string digits(text);
  size_t places = 0;
  // Takes out the last point only; an earlier one stays and fails the digit check below.
  if (const size_t point = digits.rfind('.'); point != std::string::npos) {
    digits.erase(point, 1);
    places = digits.size() - point;
  }
  if (places > UINT8_MAX) {
    return errors::Format("can't parse %q as a decimal number: scale too large", text);
  }

  const bool negative = digits.starts_with('-');
  if (negative || digits.starts_with('+')) {
    digits.erase(0, 1);
  }
  if (digits.empty() || digits.find_first_not_of("0123456789") != std::string::npos) {
    return errors::Format("can't parse %q as a decimal number", text);
  }
  // Surplus places are refused even when they are zeros. This check also keeps the subtraction
  // below from wrapping; 1.5 at scale 3 is padded to 1500.
  if (places > static_cast<size_t>(scale)) {
    return errors::Format(
        "can't parse %q as a decimal number: scale %d is larger than the scale %d of the target column", text, places,
        scale);
  }
  digits.append(scale - places, '0');

  Uint128 integer = 0;
  for (const char digit : digits) {
    if (!AppendDigit(integer, digit - '0')) {
      return errors::Format("can't parse %q as a decimal number: precision too large", text);
    }
  }
  return Decimal{.Integer = integer, .Positive = !negative || integer == 0, .Scale = static_cast<uint8_t>(scale)};
}

Result<> EncodeDecimal(std::string& out, const Decimal& value, int precision) {
  const size_t words = precision <= 9 ? 1 : precision <= 19 ? 2 : precision <= 28 ? 3 : 4;
  // Four words hold any value, and shifting by all 128 bits would be undefined, so that case skips
  // the shift.
  if (words < 4 && value.Integer >> (8 * WordSize * words) != 0) {
    return errors::Format("decimal out of range: %s", value.String());
  }
  out += static_cast<char>(value.Positive ? 1 : 0);
  for (size_t i = 0; i < words; ++i) {
    text::AppendLittleEndian(out, static_cast<uint32_t>(value.Integer >> (8 * WordSize * i)));
  }
  return {};
}

Decimal DecodeDecimal(std::string_view bytes, int scale) {
  Decimal value{.Positive = bytes[0] != 0, .Scale = static_cast<uint8_t>(scale)};
  // Walks from the last word, the highest, down to the one after the sign byte.
  for (size_t end = bytes.size(); end > WordSize; end -= WordSize) {
    value.Integer = value.Integer << (8 * WordSize) | text::ReadLittleEndian<uint32_t>(bytes.substr(end - WordSize));
  }
  return value;
}

Decimal DecodeMoney(std::string_view bytes) {
  // The high half comes first, though each half is itself little-endian.
  const auto high = static_cast<uint64_t>(text::ReadLittleEndian<uint32_t>(bytes));
  return Money(static_cast<int64_t>(high << 32U | text::ReadLittleEndian<uint32_t>(bytes.substr(4))));
}

Decimal DecodeMoney4(std::string_view bytes) {
  return Money(text::ReadLittleEndian<int32_t>(bytes));
}

}  // namespace lumeris::pellow
