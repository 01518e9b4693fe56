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

  void AppendWithExponent(std::string& out, bool padded) const {
    out += mantissa;
    out += exponent < 0 ? "e-" : "e+";
    if (padded && std::abs(exponent) < 10) {
      out += '0';
    }
    AppendInt(out, std::abs(exponent));
  }

  void AppendPlain(std::string& out) const {
    const char first = mantissa.front();
    const std::string_view others = mantissa.substr(std::min<size_t>(2, mantissa.size()));
    if (exponent < 0) {
      out += "0.";
      out.append(static_cast<size_t>(-exponent - 1), '0');
      out += first;
      out += others;
      return;
    }
    const auto othersBeforePoint = static_cast<size_t>(exponent);
    out += first;
    out += others.substr(0, othersBeforePoint);
    if (others.size() > othersBeforePoint) {
      out += '.';
      out += others.substr(othersBeforePoint);
    } else {
      out.append(othersBeforePoint - others.size(), '0');
    }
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
      return digits.ExponentWithin(-6, 20);
    case FloatLayout::Plain:
      return true;
    case FloatLayout::Exponent:
      break;
  }
  return false;
}

template <class Float>
void AppendShortest(std::string& out, Float value, FloatLayout layout) {
  if (!std::isfinite(value)) {
    out += SpecialText(value);
    return;
  }
  if (std::signbit(value)) {
    out += '-';
  }
  const ShortestDigits digits(std::abs(value));
  if (IsWrittenPlain(digits, layout)) {
    digits.AppendPlain(out);
  } else {
    digits.AppendWithExponent(out, layout != FloatLayout::Json);
  }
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
