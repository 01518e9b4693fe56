/*
 * Reads and writes time spans in three notations, each driven by a table of units. Parsing cuts
 * digits and unit names off the front of a shrinking view, sums the terms as unsigned 128-bit
 * nanoseconds and narrows to 64 bits only after a range check. The extended parser tries its own
 * units first and hands other text to the plain one. Formatting works on the unsigned magnitude
 * and puts the sign in front.
 */
#include "base/time/duration_text.h"

#include <algorithm>
#include <array>
#include <span>

namespace lumeris {
namespace {

// Wide enough for any sum of products of two 64-bit numbers that is checked after each term.
__extension__ using Wide = unsigned __int128;

constexpr Wide Longest = Duration::max().count();
constexpr std::string_view Digits = "0123456789";
constexpr Duration Day = 24h;

struct Unit {
  std::string_view name;
  Duration span;
  // Matters only when writing: such a unit is used only if it divides what is left exactly.
  bool onlyWithoutRest = false;

  uint64_t Nanoseconds() const { return static_cast<uint64_t>(span.count()); }
};

constexpr std::array<Unit, 8> PlainUnits = {
    {{"ns", 1ns}, {"us", 1us}, {"\u00b5s", 1us}, {"\u03bcs", 1us}, {"ms", 1ms}, {"s", 1s}, {"m", 1min}, {"h", 1h}}};
constexpr std::array<Unit, 4> ExtendedUnits = {{{"d", Day}, {"w", 7 * Day}, {"M", 2629800s}, {"y", 31557600s}}};
constexpr std::array<Unit, 7> MetricsUnits = {
    {{"y", 365 * Day, true}, {"w", 7 * Day, true}, {"d", Day}, {"h", 1h}, {"m", 1min}, {"s", 1s}, {"ms", 1ms}}};

const Unit* FindUnit(std::span<const Unit> units, std::string_view name) {
  const auto found = std::find_if(units.begin(), units.end(), [name](const Unit& unit) { return unit.name == name; });
  return found != units.end() ? &*found : nullptr;
}

// `end` may be npos, when a search found nothing: the whole text is then taken.
std::string_view TakeUpTo(std::string_view& text, size_t end) {
  const std::string_view taken = text.substr(0, end);
  text.remove_prefix(taken.size());
  return taken;
}

std::string_view TakeDigits(std::string_view& text) {
  return TakeUpTo(text, text.find_first_not_of(Digits));
}

/// So many units in nanoseconds. Exact up to a value that is well out of range, where it stays.
Wide WholeUnits(std::string_view digits, const Unit& unit) {
  Wide count = 0;
  for (const char digit : digits) {
    // The cap is out of range even for 1ns, so a capped count still fails the later check. Times
    // the longest unit, about 2^55 ns, it stays below 2^120.
    count = std::min(count * 10 + static_cast<Wide>(digit - '0'), Longest * 2);
  }
  return count * unit.Nanoseconds();
}

/// The digits after a point, as that fraction of a unit in nanoseconds, rounded down.
Wide FractionOfUnit(std::string_view digits, const Unit& unit) {
  Wide nanoseconds = 0;
  // Going from the last digit to the first keeps the value small at any length. ".25" of 1s: 5
  // gives 500,000,000, then 2 gives (500,000,000 + 2,000,000,000) / 10 = 250,000,000.
  for (auto digit = digits.rbegin(); digit != digits.rend(); ++digit) {
    nanoseconds = (nanoseconds + static_cast<Wide>(*digit - '0') * unit.Nanoseconds()) / 10;
  }
  return nanoseconds;
}

uint64_t Magnitude(Duration duration) {
  const auto bits = static_cast<uint64_t>(duration.count());
  // Unsigned negation also works for the smallest duration, whose magnitude 2^63 does not fit in
  // int64_t.
  return duration < 0ns ? 0 - bits : bits;
}

/// `value` divided by `scale`, a power of ten, without trailing zeros.
std::string Decimal(uint64_t value, uint64_t scale) {
  std::string text = std::to_string(value / scale);
  if (value % scale != 0) {
    text += '.';
    // Adding `scale` puts a 1 in front and so keeps leading zeros: 1050 by 1000 leaves 50, which
    // becomes "1050", then "050", and the result is "1.05".
    text += std::to_string(value % scale + scale).substr(1);
    text.resize(text.find_last_not_of('0') + 1);
  }
  return text;
}

}  // namespace

std::string FormatDuration(Duration duration) {
  constexpr uint64_t Microsecond = 1000;
  constexpr uint64_t Millisecond = 1000 * Microsecond;
  constexpr uint64_t Second = 1000 * Millisecond;
  constexpr uint64_t Minute = 60 * Second;
  constexpr uint64_t Hour = 60 * Minute;

  const uint64_t span = Magnitude(duration);
  std::string text = duration < 0ns ? "-" : "";
  if (span == 0) {
    return "0s";
  }
  if (span < Microsecond) {
    return text + Decimal(span, 1) + "ns";
  }
  if (span < Millisecond) {
    return text + Decimal(span, Microsecond) + "\u00b5s";
  }
  if (span < Second) {
    return text + Decimal(span, Millisecond) + "ms";
  }
  if (span >= Hour) {
    text += std::to_string(span / Hour) + "h";
  }
  // Tests the whole span, not the rest, so minutes follow hours even when zero: "1h0m0s".
  if (span >= Minute) {
    text += std::to_string(span % Hour / Minute) + "m";
  }
  return text + Decimal(span % Minute, Second) + "s";
}

Result<Duration> ParsePlainDuration(std::string_view text) {
  const auto invalid = [text] { return errors::Format("time: invalid duration %q", text); };
  const bool negative = text.starts_with('-');
  std::string_view rest = text.substr(negative || text.starts_with('+') ? 1 : 0);
  if (rest == "0") {
    return 0ns;
  }
  Wide total = 0;
  // Runs at least once, so that empty text or a lone sign is refused.
  do {
    const std::string_view whole = TakeDigits(rest);
    std::string_view fraction;
    if (rest.starts_with('.')) {
      rest.remove_prefix(1);
      fraction = TakeDigits(rest);
    }
    if (whole.empty() && fraction.empty()) {
      return invalid();
    }
    const std::string_view unitName = TakeUpTo(rest, rest.find_first_of(".0123456789"));
    if (unitName.empty()) {
      return errors::Format("time: missing unit in duration %q", text);
    }
    const Unit* unit = FindUnit(PlainUnits, unitName);
    if (unit == nullptr) {
      return errors::Format("time: unknown unit %q in duration %q", unitName, text);
    }
    total += WholeUnits(whole, *unit) + FractionOfUnit(fraction, *unit);
    // Negative spans reach one nanosecond further. Checking after each term also keeps the sum
    // from wrapping on long input.
    if (total > Longest + (negative ? 1 : 0)) {
      return invalid();
    }
  } while (!rest.empty());
  // The subtraction wraps, and its low 64 bits are the negative value; 2^63 gives
  // `Duration::min()`.
  return Duration(static_cast<int64_t>(negative ? 0 - total : total));
}

Result<Duration> ParseExtendedDuration(std::string_view text) {
  std::string_view rest = text;
  const std::string_view count = TakeDigits(rest);
  // All that follows the digits must be one unit, so "1d1h" goes to the plain parser, which fails
  // on "d".
  const Unit* unit = FindUnit(ExtendedUnits, rest);
  if (count.empty() || unit == nullptr) {
    return ParsePlainDuration(text);
  }
  const Wide total = WholeUnits(count, *unit);
  if (total > Longest) {
    return errors::Format("parsing %q: value out of range", text);
  }
  return Duration(static_cast<int64_t>(total));
}

Result<Duration> ParseMetricsDuration(std::string_view text) {
  if (text.empty()) {
    return errors::New("empty duration string");
  }
  if (text == "0") {
    return 0ns;
  }
  Wide total = 0;
  std::span<const Unit> allowed = MetricsUnits;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view count = TakeDigits(rest);
    const Unit* unit = FindUnit(allowed, TakeUpTo(rest, rest.find_first_of(Digits)));
    if (count.empty() || unit == nullptr) {
      return errors::Format("not a valid duration string: %q", text);
    }
    // Drops the found unit and those before it, which enforces the order and forbids repeats:
    // after "m" only "s" and "ms" are left. With at most seven terms, one range check at the end
    // is enough.
    allowed = allowed.subspan(static_cast<size_t>(unit - allowed.data()) + 1);
    total += WholeUnits(count, *unit);
  }
  if (total > Longest) {
    return errors::New("duration out of range");
  }
  return Duration(static_cast<int64_t>(total));
}

std::string FormatMetricsDuration(Duration duration) {
  // The remainder has the sign of `duration`, so this cuts towards zero: -1.5ms becomes -1ms.
  uint64_t rest = Magnitude(duration - duration % 1ms);
  if (rest == 0) {
    return "0s";
  }
  std::string text = duration < 0ns ? "-" : "";
  for (const Unit& unit : MetricsUnits) {
    if (rest >= unit.Nanoseconds() && (!unit.onlyWithoutRest || rest % unit.Nanoseconds() == 0)) {
      text.append(std::to_string(rest / unit.Nanoseconds())).append(unit.name);
      rest %= unit.Nanoseconds();
    }
  }
  return text;
}

}  // namespace lumeris
