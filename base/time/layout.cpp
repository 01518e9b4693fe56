// Times as text: writing and reading by layout.

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <span>

#include "base/text/ascii.h"
#include "base/time/time.h"

namespace lumeris {
namespace {

constexpr std::array<std::string_view, 12> MonthNames = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                         "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
constexpr std::array<std::string_view, 7> WeekdayNames = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
// A nanosecond count padded to this width is exactly the digits after the point.
constexpr int FractionDigits = 9;

/// One step of a layout: a field, or a character that stands for itself.
struct Element {
  bool isField = false;
  char letter = 0;
  // Set by a digit after the percent sign, as in "%3F"; only the writing of fractions uses it.
  int digits = FractionDigits;
};

// Cuts one element off the front of `layout`, which must not be empty. Writing and reading both
// step through layouts with it, so they agree on the syntax.
Element TakeElement(std::string_view& layout) {
  Element element;
  // A percent sign at the very end has no letter after it and stands for itself.
  if (layout.size() > 1 && layout.front() == '%') {
    layout.remove_prefix(1);
    // The digit counts as a precision only if a letter can still follow, so `front` below never
    // meets an empty layout.
    if (layout.size() > 1 && text::IsAsciiDigit(layout.front())) {
      element.digits = layout.front() - '0';
      layout.remove_prefix(1);
    }
    element.isField = layout.front() != '%';
  }
  element.letter = layout.front();
  layout.remove_prefix(1);
  return element;
}

// `width` counts digits without the sign and may be at most 10, the size of the buffer. Longer
// numbers are written in full: -5 at width 4 gives "-0005", and 12024 stays "12024".
void AppendPadded(std::string& out, int value, int width, char padding = '0') {
  if (value < 0) {
    out += '-';
  }
  std::array<char, 10> digits{};
  auto first = digits.end();
  // The second condition makes the loop run once for zero, which would otherwise have no digit.
  for (int rest = std::abs(value); rest != 0 || first == digits.end(); rest /= 10) {
    *--first = static_cast<char>('0' + rest % 10);
  }
  while (digits.end() - first < width) {
    *--first = padding;
  }
  out.append(first, digits.end());
}

// Writes all nine digits, then cuts from the right, so the fraction is never rounded up.
// 120,000,000 ns with 3 digits gives ".120", or ".12" with `dropZeros`.
void AppendFraction(std::string& out, int nanoseconds, int digits, bool dropZeros) {
  out += '.';
  AppendPadded(out, nanoseconds, FractionDigits);
  out.resize(out.size() - static_cast<size_t>(FractionDigits - digits));
  if (dropZeros) {
    // The search stops at the point at the latest, so zeros written before it stay.
    out.resize(out.find_last_not_of('0') + 1);
  }
  if (out.back() == '.') {
    out.pop_back();
  }
}

void AppendOffset(std::string& out, int offset, std::string_view separator) {
  const int minutes = offset / 60;
  // The sign comes from the total minutes, since the hours may be zero: -1800 seconds is "-00:30".
  // Seconds of an offset are dropped.
  out += minutes < 0 ? '-' : '+';
  AppendPadded(out, std::abs(minutes) / 60, 2);
  out += separator;
  AppendPadded(out, std::abs(minutes) % 60, 2);
}

// `civil` must be the reading of `time` in its own zone; the caller works it out once for all
// fields.
void AppendField(std::string& out, const Element& field, const Time& time, const Civil& civil) {
  switch (field.letter) {
    case 'Y':
      return AppendPadded(out, civil.Year, 4);
    case 'y':
      return AppendPadded(out, std::abs(civil.Year) % 100, 2);
    case 'm':
      return AppendPadded(out, civil.Month, 2);
    case 'd':
      return AppendPadded(out, civil.Day, 2);
    case 'e':
      return AppendPadded(out, civil.Day, 2, ' ');
    case 'H':
      return AppendPadded(out, civil.Hour, 2);
    case 'M':
      return AppendPadded(out, civil.Minute, 2);
    case 'S':
      return AppendPadded(out, civil.Second, 2);
    case 'f':
      return AppendFraction(out, civil.Nanosecond, field.digits, true);
    case 'F':
      return AppendFraction(out, civil.Nanosecond, field.digits, false);
    case 'z':
      return AppendOffset(out, time.Offset(), "");
    case 'b':
      out += MonthNames[static_cast<size_t>(civil.Month - 1)];
      return;
    case 'a':
      out += WeekdayNames[static_cast<size_t>(time.Weekday())];
      return;
    case 'K':
      if (const int offset = time.Offset(); offset != 0) {
        return AppendOffset(out, offset, ":");
      }
      out += 'Z';
      return;
    case 'Z': {
      // One lookup gives both abbreviation and offset, so the fallback describes the same period.
      const Zone::Period period = time.Location().At(time.Unix());
      if (period.Abbreviation.empty()) {
        return AppendOffset(out, period.Offset, "");
      }
      out += period.Abbreviation;
      return;
    }
    default:
      errors::Fail("unknown field in a time layout");
  }
}

/// Takes the parts of a time off the front of a text. Every step returns whether it found what it wanted.
class Reader {
 public:
  explicit Reader(std::string_view text) : text(text), rest(text) {}

  bool AtEnd() const { return rest.empty(); }

  bool Skip(char wanted) {
    if (!rest.starts_with(wanted)) {
      return false;
    }
    rest.remove_prefix(1);
    return true;
  }

  // Stops at the first element that does not match and leaves `rest` there, which is the place
  // `Finish` quotes.
  bool Read(std::string_view layout) {
    while (!layout.empty()) {
      const Element element = TakeElement(layout);
      if (!(element.isField ? ReadField(element.letter) : Skip(element.letter))) {
        return false;
      }
    }
    return true;
  }

  /// "Z", or hours with optional minutes and seconds, with or without colons.
  bool ReadAnyOffset() {
    if (Skip('Z')) {
      offset = 0;
      return true;
    }
    const int sign = ReadSign();
    int hours = 0;
    int minutes = 0;
    int seconds = 0;
    // Minutes and seconds stay 0 when the text ends early: "-0330" gives -(3 * 3600 + 30 * 60) =
    // -12600.
    if (sign == 0 || !ReadNumber(hours, 2, 0, 23) || !ReadOffsetPart(minutes) || !ReadOffsetPart(seconds)) {
      return false;
    }
    offset = sign * (hours * 3600 + minutes * 60 + seconds);
    return true;
  }

  /// The time that was read, given whether all steps succeeded.
  Result<Time> Finish(bool succeeded, const Zone& zone) const {
    // A failure with nothing left means the text was too short; with something left, the rest is
    // what did not fit.
    if (!succeeded && AtEnd()) {
      return errors::Format("parsing time %q: unexpected end", text);
    }
    if (!succeeded) {
      return errors::Format("parsing time %q: cannot parse %q", text, rest);
    }
    if (!AtEnd()) {
      return errors::Format("parsing time %q: extra text: %q", text, rest);
    }
    // `FromCivil` rolls 31 April over to 1 May, so a changed day shows that the date does not
    // exist. UTC keeps zone changes out of the check, and every month has 28 days. Without a year
    // in the layout the year is 1, no leap year, so 29 February is refused.
    if (civil.Day > 28 && Time::FromCivil(civil, Zone::UTC()).Day() != civil.Day) {
      return errors::Format("parsing time %q: day out of range", text);
    }
    // An offset in the text wins over `zone`, even an offset of 0, because the test is whether one
    // was read.
    return Time::FromCivil(civil, offset ? Zone::Fixed(*offset) : zone);
  }

 private:
  bool ReadField(char letter) {
    switch (letter) {
      case 'Y':
        return ReadNumber(civil.Year, 4, 0, 9999);
      case 'y':
        return ReadShortYear();
      case 'm':
        return ReadNumber(civil.Month, 2, 1, 12);
      case 'd':
        return ReadNumber(civil.Day, 2, 1, 31);
      case 'e':
        // Matches how `%e` is written: a space and one digit, or two digits.
        return Skip(' ') ? ReadNumber(civil.Day, 1, 1, 9) : ReadNumber(civil.Day, 2, 1, 31);
      case 'H':
        return ReadNumber(civil.Hour, 2, 0, 23);
      case 'M':
        return ReadNumber(civil.Minute, 2, 0, 59);
      case 'S':
        return ReadSeconds();
      case 'f':
      case 'F':
        return true;  // The fraction is read with the seconds.
      case 'b':
        // A failed match leaves 0 in `Month`, but the read then fails and the value is not used.
        return (civil.Month = ReadName(MonthNames)) != 0;
      case 'a':
        // The weekday must be a known name but is not compared with the date.
        return ReadName(WeekdayNames) != 0;
      case 'z':
        return ReadOffset(false);
      case 'K':
        // `ReadAnyOffset` is used only for "Z" here; for numbers it would also take forms without
        // a colon or minutes.
        return rest.starts_with('Z') ? ReadAnyOffset() : ReadOffset(true);
      case 'Z':
        return SkipAbbreviation();
      default:
        errors::Fail("unknown field in a time layout");
    }
  }

  // Needs exactly `digits` digits. On failure neither `rest` nor `target` changes, so a number out
  // of range is still there for the error message.
  bool ReadNumber(int& target, size_t digits, int least, int most) {
    if (rest.size() < digits) {
      return false;
    }
    int value = 0;
    for (const char c : rest.substr(0, digits)) {
      if (!text::IsAsciiDigit(c)) {
        return false;
      }
      value = value * 10 + (c - '0');
    }
    if (value < least || value > most) {
      return false;
    }
    rest.remove_prefix(digits);
    target = value;
    return true;
  }

  bool ReadShortYear() {
    if (!ReadNumber(civil.Year, 2, 0, 99)) {
      return false;
    }
    // 69 to 99 become 1969 to 1999, and 0 to 68 become 2000 to 2068.
    civil.Year += civil.Year >= 69 ? 1900 : 2000;
    return true;
  }

  bool ReadSeconds() {
    if (!ReadNumber(civil.Second, 2, 0, 59)) {
      return false;
    }
    // The point is taken only if a digit follows; otherwise it stays for the next element of the
    // layout.
    if (rest.size() > 1 && text::IsAsciiDigit(rest[1]) && Skip('.')) {
      // From the tenth digit on the weight is 0: more digits are consumed but add nothing, so the
      // fraction is cut.
      for (int weight = 100'000'000; !AtEnd() && text::IsAsciiDigit(rest.front()); weight /= 10) {
        civil.Nanosecond += (rest.front() - '0') * weight;
        rest.remove_prefix(1);
      }
    }
    return true;
  }

  /// The name's number, counted from 1, or 0.
  int ReadName(std::span<const std::string_view> names) {
    // All names have three letters. The match is case-sensitive, and a shorter rest matches none.
    const auto found = std::find(names.begin(), names.end(), rest.substr(0, 3));
    if (found == names.end()) {
      return 0;
    }
    rest.remove_prefix(found->size());
    return static_cast<int>(found - names.begin()) + 1;
  }

  int ReadSign() {
    if (Skip('-')) {
      return -1;
    }
    return Skip('+') ? 1 : 0;
  }

  // The end of the text counts as success and leaves `part` as it was. After a colon, two digits
  // are required.
  bool ReadOffsetPart(int& part) {
    if (AtEnd()) {
      return true;
    }
    Skip(':');
    return ReadNumber(part, 2, 0, 59);
  }

  // The strict form for layouts: minutes are required, and a colon is taken only if `withColon` is
  // set.
  bool ReadOffset(bool withColon) {
    const int sign = ReadSign();
    int hours = 0;
    int minutes = 0;
    if (sign == 0 || !ReadNumber(hours, 2, 0, 23) || (withColon && !Skip(':')) || !ReadNumber(minutes, 2, 0, 59)) {
      return false;
    }
    offset = sign * (hours * 3600 + minutes * 60);
    return true;
  }

  // Abbreviations are ambiguous, so they never decide the zone.
  bool SkipAbbreviation() {
    // Without a space, `find` gives npos and the whole rest is taken.
    const size_t length = std::min(rest.find(' '), rest.size());
    rest.remove_prefix(length);
    return length > 0;
  }

  // Kept whole for the error messages, while `rest` shrinks.
  std::string_view text;
  std::string_view rest;
  Civil civil;
  // Empty until an offset is read, so that "Z" differs from no offset at all.
  std::optional<int> offset;
};

bool ReadDatabaseText(Reader& reader) {
  if (!reader.Read(layouts::DateOnly)) {
    return false;
  }
  // A separator commits to a clock time: "2024-03-05 +01" fails, while "2024-03-05+01" is a date
  // with an offset.
  if (reader.Skip('T') || reader.Skip(' ')) {
    // Seconds are optional, but a colon after the minutes demands them.
    if (!reader.Read("%H:%M") || (reader.Skip(':') && !reader.Read("%S"))) {
      return false;
    }
  }
  if (reader.AtEnd()) {
    return true;
  }
  reader.Skip(' ');
  return reader.ReadAnyOffset();
}

}  // namespace

void Time::AppendFormat(std::string& out, std::string_view layout) const {
  const Civil civil = ToCivil();
  while (!layout.empty()) {
    const Element element = TakeElement(layout);
    if (element.isField) {
      AppendField(out, element, *this, civil);
    } else {
      // Literal characters are copied; `out` keeps what it held before the call.
      out += element.letter;
    }
  }
}

std::string Time::Format(std::string_view layout) const {
  std::string out;
  AppendFormat(out, layout);
  return out;
}

std::string Time::String() const {
  // No point stands before `%f`, since the field brings its own and vanishes for whole seconds.
  return Format("%Y-%m-%d %H:%M:%S%f %z %Z");
}

Result<Time> Time::Parse(std::string_view layout, std::string_view text, const Zone& zone) {
  Reader reader(text);
  // `Read` runs as an argument, so `Finish` sees the reader as it stopped.
  return reader.Finish(reader.Read(layout), zone);
}

Result<Time> Time::Parse(std::string_view layout, std::string_view text) {
  return Parse(layout, text, Zone::UTC());
}

Result<Time> Time::ParseDatabaseText(std::string_view text, const Zone& zone) {
  Reader reader(text);
  return reader.Finish(ReadDatabaseText(reader), zone);
}

}  // namespace lumeris
