/*
 * Converts, compares and prints database values. The work is chosen by `kind`, which tells the
 * member of the union that may be read; integers and booleans share one, and text and bytes share
 * `text` outside it. Kinds without a meaningful conversion end in the error of `Unconvertible`.
 */
#include "base/sql/value.h"

#include <cmath>

#include "base/text/numbers.h"

namespace lumeris::sql {
namespace {

// The search starts behind the date, whose dashes would otherwise count as an offset. A bare
// "2024-03-05" has nothing there and gives false.
bool HasOffset(std::string_view timeText) {
  constexpr size_t DateLength = std::string_view("YYYY-MM-DD").size();
  return timeText.find_first_of("Z+-", DateLength) != std::string_view::npos;
}

}  // namespace

DESCRIBE_OPAQUE(Value);

std::string_view KindName(Kind kind) {
  // In the order of `Kind`, whose number is the index.
  static constexpr std::string_view Names[] = {"NULL",   "int64", "float64", "bool",
                                               "string", "bytes", "Time",    "special"};
  return Names[static_cast<size_t>(kind)];
}

Value Value::FromBytes(std::string_view bytes) {
  Value value;
  value.SetBytes(bytes);
  return value;
}

Value Value::Zoneless(const Time& wallClock) {
  Value value(wallClock);
  value.zoneless = true;
  return value;
}

Result<Value> Value::ParseTime(std::string_view text) {
  // Read in UTC, so a text without an offset yields the wall clock that `Zoneless` expects.
  const Time time = TRY(Time::ParseDatabaseText(text, Zone::UTC()));
  return HasOffset(text) ? Value(time) : Zoneless(time);
}

Result<int64_t> Value::ToInt() const {
  switch (kind) {
    case Kind::Int:
    case Kind::Bool:
      return integer;
    case Kind::Float:
      // NaN fails the first test; infinity and 1e19 pass it and fail the second. From 2^63 on the
      // cast would be undefined.
      if (real == std::trunc(real) && std::abs(real) < 0x1p63) {
        return static_cast<int64_t>(real);
      }
      return Unconvertible("an integer");
    case Kind::Text:
    case Kind::Bytes:
      return text::ParseInt(text);
    default:
      return Unconvertible("an integer");
  }
}

Result<double> Value::ToFloat() const {
  switch (kind) {
    case Kind::Int:
      // Beyond 2^53 this may round to a neighbour.
      return static_cast<double>(integer);
    case Kind::Float:
      return real;
    case Kind::Text:
    case Kind::Bytes:
      return text::ParseFloat(text);
    default:
      return Unconvertible("a number");
  }
}

Result<bool> Value::ToBool() const {
  if (kind == Kind::Text || kind == Kind::Bytes) {
    return text::ParseBool(text);
  }
  if ((kind == Kind::Bool || kind == Kind::Int) && (integer == 0 || integer == 1)) {
    return integer == 1;
  }
  return Unconvertible("a boolean");
}

Result<std::string> Value::ToText() const {
  // Refused here, for `String` would hand out "<nil>" as if it were data.
  if (kind == Kind::Null) {
    return Unconvertible("a text");
  }
  return kind == Kind::Time ? instant.Format(layouts::RFC3339Nano) : String();
}

Result<Time> Value::ToTime(const Zone& zone) const {
  if (kind == Kind::Text || kind == Kind::Bytes) {
    // MySQL's zero date has no real month or day and becomes the zero time.
    if (text.empty() || text.starts_with("0000-00-00")) {
      return Time();
    }
    return TRY(ParseTime(text)).ToTime(zone);
  }
  if (kind == Kind::Time) {
    // Keeps the reading and changes the zone: 07:08:09 at one hour east is 06:08:09 UTC. The zero
    // time is left alone, or it would no longer be zero.
    return zoneless && !instant.IsZero() ? Time::FromCivil(instant.ToCivil(), zone) : instant;
  }
  if (kind == Kind::Int) {
    return Time::FromUnix(integer).In(zone);
  }
  return Unconvertible("a time");
}

std::string Value::String() const {
  switch (kind) {
    case Kind::Null:
      return "<nil>";
    case Kind::Int:
      return text::FormatInt(integer);
    case Kind::Float:
      return text::FormatFloat(real, text::FloatLayout::General);
    case Kind::Bool:
      return std::string(text::FormatBool(Bool()));
    case Kind::Time:
      return instant.String();
    case Kind::Special:
      return special->String();
    default:
      return text;
  }
}

bool Value::operator==(const Value& other) const {
  // So an integer 1 does not equal a boolean true.
  if (kind != other.kind) {
    return false;
  }
  switch (kind) {
    case Kind::Null:
      return true;
    case Kind::Int:
    case Kind::Bool:
      return integer == other.integer;
    case Kind::Float:
      return real == other.real;
    case Kind::Time:
      return instant == other.instant && zoneless == other.zoneless;
    case Kind::Special:
      // Compares addresses: the same object, not an equal one.
      return special == other.special;
    default:
      return text == other.text;
  }
}

Result<> Value::Scan(const Value& column) {
  *this = column;
  return {};
}

Result<> Value::ToValue(Value& argument) const {
  argument = *this;
  return {};
}

Error Value::Unconvertible(std::string_view target) const {
  return errors::Format("sql: cannot convert %s to %s", IsNull() ? "NULL" : String(), target);
}

}  // namespace lumeris::sql
