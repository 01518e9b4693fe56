#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <limits>

#include "base/text/numbers.h"

namespace lumeris::text {
namespace {

template <class Integer>
void AppendInteger(std::string& out, Integer value, int base) {
  std::array<char, 65> buffer;
  const char* end = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, base).ptr;
  out.append(buffer.data(), static_cast<size_t>(end - buffer.data()));
}

std::string_view SpecialText(double value) {
  if (std::isnan(value)) {
    return "NaN";
  }
  return value > 0 ? "+Inf" : "-Inf";
}

char* Copy(char* out, std::string_view text) {
  return out + text.copy(out, text.size());
}

/// The fewest digits that read back as a finite number that is not negative.
class ShortestDigits {
 public:
  template <class Float>
  explicit ShortestDigits(Float value) {
    const char* end =
        std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, std::chars_format::scientific).ptr;
    const std::string_view written(buffer.data(), end);
    const size_t mark = written.rfind('e');
    mantissa = written.substr(0, mark);
    std::from_chars(&written[mark + 2], end, exponent);
    if (written[mark + 1] == '-') {
      exponent = -exponent;
    }
  }

  ShortestDigits(const ShortestDigits&) = delete;
  ShortestDigits& operator=(const ShortestDigits&) = delete;

  bool ExponentWithin(int lowest, int highest) const { return exponent >= lowest && exponent <= highest; }

  char* WriteWithExponent(char* out, bool padded) const {
    out = Copy(out, mantissa);
    out = Copy(out, exponent < 0 ? "e-" : "e+");
    if (padded && std::abs(exponent) < 10) {
      *out++ = '0';
    }
    return std::to_chars(out, out + 3, std::abs(exponent)).ptr;
  }

  char* WritePlain(char* out) const {
    const char first = mantissa.front();
    const std::string_view others = mantissa.substr(std::min<size_t>(2, mantissa.size()));
    if (exponent < 0) {
      out = std::fill_n(Copy(out, "0."), -exponent - 1, '0');
      *out++ = first;
      return Copy(out, others);
    }
    const auto othersBeforePoint = static_cast<size_t>(exponent);
    *out++ = first;
    out = Copy(out, others.substr(0, othersBeforePoint));
    if (others.size() <= othersBeforePoint) {
      return std::fill_n(out, othersBeforePoint - others.size(), '0');
    }
    *out++ = '.';
    return Copy(out, others.substr(othersBeforePoint));
  }

 private:
  std::array<char, 32> buffer;
  std::string_view mantissa;  // "d" or "d.ddd"
  int exponent = 0;
};

bool IsWrittenPlain(const ShortestDigits& digits, FloatLayout layout) {
  switch (layout) {
    case FloatLayout::General:
      return digits.ExponentWithin(-4, 5);
    case FloatLayout::Json:
    case FloatLayout::JsonPadded:
      return digits.ExponentWithin(-6, 20);
    case FloatLayout::Plain:
      return true;
    case FloatLayout::Exponent:
      break;
  }
  return false;
}

/// Whether the library's fixed form is that of the layout, which spares most numbers a second pass. It is not for
/// numbers too large to count in ones: there it gives the exact digits, not the fewest.
template <class Float>
bool IsLibraryFixed(Float magnitude, FloatLayout layout) {
  constexpr auto CountsInOnes = static_cast<Float>(uint64_t{1} << std::numeric_limits<Float>::digits);
  return (layout == FloatLayout::Json || layout == FloatLayout::JsonPadded) && magnitude >= static_cast<Float>(1e-6) &&
         magnitude < CountsInOnes;
}

template <class Float>
char* WriteShortest(char* out, Float value, FloatLayout layout) {
  if (IsLibraryFixed(std::abs(value), layout)) {
    return std::to_chars(out, out + MaxFloatLength, value, std::chars_format::fixed).ptr;
  }
  if (!std::isfinite(value)) {
    return Copy(out, SpecialText(value));
  }
  if (std::signbit(value)) {
    *out++ = '-';
  }
  const ShortestDigits digits(std::abs(value));
  return IsWrittenPlain(digits, layout) ? digits.WritePlain(out)
                                        : digits.WriteWithExponent(out, layout != FloatLayout::Json);
}

template <class Float>
void AppendShortest(std::string& out, Float value, FloatLayout layout) {
  char buffer[MaxFloatLength];
  out.append(buffer, static_cast<size_t>(WriteShortest(buffer, value, layout) - buffer));
}

std::string FormatRounded(double value, std::chars_format format, int precision) {
  if (!std::isfinite(value)) {
    return std::string(SpecialText(value));
  }
  constexpr size_t LongestWithoutFraction = std::numeric_limits<double>::max_exponent10 + 3;
  precision = std::max(precision, 0);
  std::string text(LongestWithoutFraction + static_cast<size_t>(precision), '\0');
  return {text.data(), std::to_chars(text.data(), text.data() + text.size(), value, format, precision).ptr};
}

}  // namespace

void AppendInt(std::string& out, int64_t value, int base) {
  AppendInteger(out, value, base);
}
void AppendUint(std::string& out, uint64_t value, int base) {
  AppendInteger(out, value, base);
}
char* WriteFloat(char* out, double value, FloatLayout layout) {
  return WriteShortest(out, value, layout);
}
char* WriteFloat(char* out, float value, FloatLayout layout) {
  return WriteShortest(out, value, layout);
}
void AppendFloat(std::string& out, double value, FloatLayout layout) {
  AppendShortest(out, value, layout);
}
void AppendFloat(std::string& out, float value, FloatLayout layout) {
  AppendShortest(out, value, layout);
}

std::string FormatInt(int64_t value, int base) {
  std::string text;
  AppendInt(text, value, base);
  return text;
}

std::string FormatUint(uint64_t value, int base) {
  std::string text;
  AppendUint(text, value, base);
  return text;
}

std::string FormatFloat(double value, FloatLayout layout) {
  std::string text;
  AppendFloat(text, value, layout);
  return text;
}

std::string FormatFloat(float value, FloatLayout layout) {
  std::string text;
  AppendFloat(text, value, layout);
  return text;
}

std::string FormatFixed(double value, int decimals) {
  return FormatRounded(value, std::chars_format::fixed, decimals);
}

std::string FormatScientific(double value, int decimals) {
  return FormatRounded(value, std::chars_format::scientific, decimals);
}

std::string FormatSignificant(double value, int digits) {
  return FormatRounded(value, std::chars_format::general, digits);
}

}  // namespace lumeris::text
