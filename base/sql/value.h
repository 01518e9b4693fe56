#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/errors/result.h"
#include "base/records/records.h"
#include "base/text/bytes.h"
#include "base/time/time.h"

namespace lumeris::sql {

enum class Kind : uint8_t { Null, Int, Float, Bool, Text, Bytes, Time, Special };

/// An argument that is more than a value, such as one with a name or one that takes something back. A driver knows its
/// own and refuses all others.
class SpecialArgument {
 public:
  virtual ~SpecialArgument() = default;

  /// The form for messages and logs.
  virtual std::string String() const = 0;
};

/// What messages call it: "int64".
std::string_view KindName(Kind kind);

/// An argument of a statement or a column of a row. It owns its text or bytes.
class Value {
 public:
  Value() : integer(0) {}
  Value(std::nullptr_t) : Value() {}
  Value(std::nullopt_t) : Value() {}

  /// Unsigned 64-bit numbers keep their bits, so the large ones are stored as negative numbers.
  template <std::integral T>
  Value(T value) : kind(std::is_same_v<T, bool> ? Kind::Bool : Kind::Int), integer(static_cast<int64_t>(value)) {}

  template <class T, std::enable_if_t<std::is_enum_v<T>, int> = 0>
  Value(T value) : Value(static_cast<std::underlying_type_t<T>>(value)) {}

  Value(double value) : kind(Kind::Float), real(value) {}
  Value(Duration value) : Value(value.count()) {}
  Value(std::string value) : kind(Kind::Text), integer(0), text(std::move(value)) {}
  Value(std::string_view value) : Value(std::string(value)) {}
  Value(const char* value) : Value(std::string(value)) {}
  Value(const Bytes& value) : Value() { SetBytes(AsText(value)); }
  /// As an argument it is written like a DATETIME column: "YYYY-MM-DD HH:MM:SS" in the zone of the database.
  Value(const Time& value) : kind(Kind::Time), instant(value) {}

  /// Only refers to the argument, which must outlive the call that it is given to.
  Value(const SpecialArgument& argument) : kind(Kind::Special), special(&argument) {}

  template <class T>
  Value(const std::optional<T>& value) : Value(value ? Value(*value) : Value()) {}

  static Value FromBytes(std::string_view bytes);
  /// The reading of a column that has no zone. `wallClock` shows it in UTC.
  static Value Zoneless(const Time& wallClock);
  /// Reads a time as databases write it; zone-less unless the text has an offset.
  static Result<Value> ParseTime(std::string_view text);

  sql::Kind Kind() const { return kind; }
  bool IsNull() const { return kind == Kind::Null; }

  // Each reader is for the kind that its name says; `Text` also serves bytes.
  int64_t Int() const { return integer; }
  double Float() const { return real; }
  bool Bool() const { return integer != 0; }
  const std::string& Text() const { return text; }
  const Time& Instant() const { return instant; }
  const SpecialArgument& Special() const { return *special; }
  /// Whether `Instant` is only a wall-clock reading, shown in UTC.
  bool IsZoneless() const { return kind == Kind::Time && zoneless; }

  // Conversions, for the same column comes in different kinds from different servers. NULL converts to nothing.
  Result<int64_t> ToInt() const;
  Result<double> ToFloat() const;
  /// Takes the integers 1 and 0 and the texts of `text::ParseBool`.
  Result<bool> ToBool() const;
  /// Times are written as RFC 3339.
  Result<std::string> ToText() const;
  /// Takes zone-less times and texts as readings in `zone`, integers as Unix seconds, and "" as the zero time.
  Result<Time> ToTime(const Zone& zone) const;

  /// The form for messages and logs.
  std::string String() const;

  bool operator==(const Value& other) const;

  // The hooks through which a field, or the element of a list or map, takes a column as it comes.
  Result<> Scan(const Value& column);
  Result<> ToValue(Value& argument) const;

  // For drivers, which fill the same values row after row: the memory of earlier texts is used again.
  void SetNull() { kind = Kind::Null; }
  void SetInt(int64_t value) {
    kind = Kind::Int;
    integer = value;
  }
  void SetFloat(double value) {
    kind = Kind::Float;
    real = value;
  }
  void SetBool(bool value) {
    kind = Kind::Bool;
    integer = value ? 1 : 0;
  }
  void SetTime(const Time& value) {
    kind = Kind::Time;
    zoneless = false;
    instant = value;
  }
  void SetZoneless(const Time& wallClock) {
    SetTime(wallClock);
    zoneless = true;
  }
  void SetText(std::string_view value) {
    kind = Kind::Text;
    text.assign(value);
  }
  void SetBytes(std::string_view value) {
    kind = Kind::Bytes;
    text.assign(value);
  }
  // An empty text or byte string, to be filled in place.
  std::string& StartText() {
    SetText("");
    return text;
  }
  std::string& StartBytes() {
    SetBytes("");
    return text;
  }

 private:
  Error Unconvertible(std::string_view target) const;

  sql::Kind kind = Kind::Null;
  bool zoneless = false;
  union {
    int64_t integer;
    double real;
    Time instant;
    const SpecialArgument* special;
  };
  std::string text;
};

RECORD(Value);

using Values = std::vector<Value>;

/// An argument that goes by its name, which is written without the server's prefix.
class Named final : public SpecialArgument {
 public:
  Named(std::string name, Value value) : Name(std::move(name)), Value(std::move(value)) {}

  std::string String() const override { return Name + "=" + Value.String(); }

  const std::string Name;
  const sql::Value Value;
};

/// The arguments of one call, as a view: `{id, name}` or a `Values`.
class Args : public std::span<const Value> {
 public:
  Args() = default;
  Args(std::initializer_list<Value> values) : span(values.begin(), values.size()) {}
  Args(const Values& values) : span(values) {}
  Args(std::span<const Value> values) : span(values) {}
};

}  // namespace lumeris::sql
