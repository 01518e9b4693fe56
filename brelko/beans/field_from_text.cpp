/*
 * Turns the text of a column into a field's value, going by the field's kind first and the
 * column's SQL type second. `Bytes2Value` makes a `Decoder` for one value. Its `Into` picks the
 * rule and, for most optionals, calls itself on the inner value with `inOptional` set, which makes
 * the rules for numbers and booleans stricter. Related records go through `LoadRelated`, which
 * hands the key to the caller's loader, and JSON goes through `DecodeJSON`. Both fill a temporary
 * box and copy it into the field only on success.
 */
#include "base/sql/assign.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "brelko/beans/convert.h"
#include "brelko/beans/field_value.h"
#include "brelko/beans/json.h"
#include "brelko/engine.h"
#include "brelko/error.h"

namespace lumeris::brelko {
namespace {

using records::Kind;
using records::Ref;

/// Decodes the text of one column.
class Decoder {
 public:
  // Keeps references and a view, so the engine, column, text and loader must outlive the decoder.
  Decoder(Engine& engine, const Column& column, std::string_view bytes, const CascadeLoader& cascade)
      : engine(engine), column(column), bytes(bytes), cascade(cascade) {}

  Result<> Into(Ref field) {
    const records::Type& type = *field.type;
    if (IsConversion(type)) {
      const Result<> converted = type.hooks.FromDB(field.value, bytes);
      // A value whose `ToDB` gave nothing was stored as the empty text, so reading that must not fail.
      return bytes.empty() ? Result<>() : converted;
    }
    switch (type.kind) {
      case Kind::Text:
        *static_cast<std::string*>(field.value) = bytes;
        return {};
      case Kind::Bool:
        return describe("bool", intoBool(*static_cast<bool*>(field.value)));
      case Kind::Float32:
      case Kind::Float64:
        return intoFloat(field);
      case Kind::Time:
        *static_cast<Time*>(field.value) = TRY(Str2Time(engine, column, bytes));
        return {};
      case Kind::Bytes:
      case Kind::Array:
      case Kind::List:
      case Kind::Map:
        return intoCollection(field);
      case Kind::Record:
      case Kind::Opaque:
        return intoRecord(field);
      case Kind::Optional:
        return intoOptional(field);
      default:
        return describe("int", intoInteger(field));
    }
  }

 private:
  // Adds the column and kind to a failure and passes success through. Reading "09" into an integer
  // of column c gives `arg c as int: parsing "09": invalid syntax`, and the cause can still be
  // matched through the wrapping.
  Result<> describe(std::string_view kind, const Result<>& outcome) const {
    TRY_OR(outcome, errors::Format("arg %v as %s: %w", column.Name, kind, error));
    return {};
  }

  // Text such as "False" starts with neither byte 0 nor byte 1, so it is parsed; the empty text is
  // false. Inside an optional everything is parsed, so the empty text is a syntax error there.
  Result<> intoBool(bool& field) const {
    // A BIT column gives the byte itself.
    if (!inOptional && (bytes.empty() || bytes.front() == 0 || bytes.front() == 1)) {
      field = bytes.starts_with('\1');
    } else {
      field = TRY(text::ParseBool(bytes));
    }
    return {};
  }

  Result<> intoFloat(Ref field) const {
    const bool narrow = field.type->kind == Kind::Float32;
    // The field's range counts, not the column's: "1e300" from a double column fails for a float32
    // field.
    return describe(narrow && inOptional ? "float32" : "float64", sql::ParseFloatInto(bytes, field));
  }

  Result<> intoInteger(Ref field) const {
    // Unsigned fields skip the special forms of `signedInteger`. A uint64 is bound with its bits
    // as a signed integer, so "-1" must read back as 18446744073709551615, while a uint32 refuses
    // it.
    if (records::IsUnsigned(field.type->kind)) {
      return sql::ParseIntegerInto(bytes, field);
    }
    return Int64ToIntValue(TRY(signedInteger()), field);
  }

  Result<int64_t> signedInteger() const {
    // MySQL gives a raw byte here, so this test must precede the text forms: a byte of value 48 is
    // the character '0' and would be parsed as octal. The unsigned cast keeps bytes above 127 from
    // becoming negative.
    if (column.SQLType.Is("BIT") && engine.DBType() == dbtype::MySQL) {
      return bytes.size() == 1 ? static_cast<uint8_t>(bytes.front()) : 0;
    }
    // Tested before the single leading zero, because "0x1f" is 31 in base 16 but no octal number.
    // Below, "010" is octal and gives 8.
    if (bytes.starts_with("0x")) {
      return text::ParseInt(bytes.substr(2), 16);
    }
    if (bytes.starts_with('0')) {
      return text::ParseInt(bytes, 8);
    }
    if (!inOptional && text::AsciiEqualFold(bytes, "true")) {
      return 1;
    }
    if (!inOptional && text::AsciiEqualFold(bytes, "false")) {
      return 0;
    }
    return text::ParseInt(bytes);
  }

  Result<> intoCollection(Ref field) const {
    // A text column holds JSON even for bytes, as `CollectionValue` writes it. Only a binary
    // column holds bytes and byte arrays raw.
    if (column.SQLType.IsText()) {
      return DecodeJSON(engine, bytes, field);
    }
    if (!column.SQLType.IsBlob()) {
      return ErrUnSupportedType;
    }
    if (field.type->kind == Kind::Bytes) {
      *static_cast<Bytes*>(field.value) = ToBytes(bytes);
    } else if (IsByteArray(*field.type)) {
      // Copies at most the array's length, so longer column data cannot write past its end.
      bytes.copy(static_cast<char*>(field.value), field.type->length(field.value));
    } else {
      return DecodeJSON(engine, bytes, field);
    }
    return {};
  }

  // The type's own `Scan` comes first, then JSON for opaque types. Otherwise the text is the key
  // of a related row; without a loader the field stays untouched and the read succeeds, whereas
  // `intoOptional` reports an error.
  Result<> intoRecord(Ref field) const {
    const records::Type& type = *field.type;
    if (type.hooks.Scan != nullptr) {
      TRY_OR(type.hooks.Scan(field.value, sql::Value::FromBytes(bytes)),
             errors::Format("Scan(%q) failed: %w", bytes, error));
      return {};
    }
    if (type.kind == Kind::Opaque) {
      return DecodeJSON(engine, bytes, field);
    }
    return cascade ? intoRelated(field) : Result<>();
  }

  Result<> intoOptional(Ref field) {
    const records::Type& inner = field.type->element();
    // The optional itself is decoded, not its element, so that the JSON can tell absent from
    // empty.
    if (IsJSONCollection(inner)) {
      return intoCollection(field);
    }
    if (IsConversion(inner) && bytes.empty()) {
      return {};
    }
    if (inner.kind != Kind::Record || IsConversion(inner) || inner.hooks.Scan != nullptr) {
      inOptional = true;
      return sql::SetThroughOptional(field, [this](Ref value) { return Into(value); });
    }
    if (!cascade) {
      return errors::Format("unsupported struct type in Scan: %s", records::TypeName(*field.type));
    }
    return intoRelated(field);
  }

  Result<> intoRelated(Ref field) const {
    const TablePtr related = TRY(engine.AutoMapType(WithoutOptional(*field.type)));
    if (related->PrimaryKeys.size() != 1) {
      return errors::New(related->PrimaryKeys.empty() ? "unsupported non or composited primary key cascade"
                                                      : "unsupported composited primary key cascade");
    }
    // Parsing by the related key's own type gives the loader the value 7, not the text "7", when
    // that key is an integer.
    const sql::Value key = TRY(Str2PK(bytes, related->PKColumns().front()->Field.FieldType()));
    return LoadRelated(engine, field, key, cascade);
  }

  Engine& engine;
  const Column& column;
  std::string_view bytes;
  const CascadeLoader& cascade;
  bool inOptional = false;
};

// Chooses a layout by the length and punctuation of trimmed text. Text without a dash, space or
// colon counts as Unix seconds, so "1700000000" is 2023-11-14T22:13:20Z. With dashes, more than 19
// characters means a fraction or an offset, and exactly 19 a date with a time.
Result<Time> ParseTime(const Engine& engine, const Column& column, std::string_view stored) {
  if (stored == "0000-00-00 00:00:00" || stored == "0001-01-01 00:00:00") {
    return Time();
  }
  if (stored.find_first_of("- :") == std::string_view::npos) {
    // Also the empty text, which is the zero time of a NOT NULL column.
    const Result<int64_t> seconds = text::ParseInt(stored);
    return seconds ? Time::FromUnix(*seconds) : Time();
  }

  const Zone& zone = engine.ZoneOf(column);
  Result<Time> time;
  if (stored.size() > 19 && stored.contains('-')) {
    time = Time::ParseDatabaseText(stored, zone);
    engine.Logger().Debugf("time(1) key[%v]: %+v | sdata: [%v]\n", column.FieldName, time.Or({}), stored);
  } else if (stored.size() == 19 && stored.contains('-')) {
    time = Time::Parse(layouts::DateTime, stored, zone);
  } else if (stored.size() == 10 && stored[4] == '-' && stored[7] == '-') {
    time = Time::Parse(layouts::DateOnly, stored, zone);
  } else if (column.SQLType.Is("TIME")) {
    // A day may precede the clock time: "1 07:08:09" becomes "07:08:09". The caller has trimmed
    // the text, so a space inside it means that a second part exists. The parser needs a date too,
    // hence the fixed one put in front below.
    if (stored.contains(' ')) {
      stored = text::TrimSpace(text::SplitViews(stored, " ")[1]);
    }
    if (engine.DBType() == dbtype::MySQL && stored.size() > 8) {
      stored.remove_prefix(stored.size() - 8);
    }
    time = Time::Parse(layouts::DateTime, text::Concat("2006-01-02 ", stored), zone);
  } else {
    return errors::Format("unsupported time format %v", stored);
  }
  return TRY_OR(time, errors::Format("unsupported time format %v: %v", stored, error));
}

}  // namespace

Result<> Bytes2Value(Engine& engine, const Column& column, Ref field, std::string_view bytes,
                     const CascadeLoader& cascade) {
  return Decoder(engine, column, bytes, cascade).Into(field);
}

Result<> LoadRelated(Engine& engine, Ref field, const sql::Value& key, const CascadeLoader& cascade) {
  const records::Type& record = WithoutOptional(*field.type);
  // Checked before the key, so a table without a single primary key is an error even for a zero
  // key.
  if (TRY(engine.AutoMapType(record))->PrimaryKeys.size() != 1) {
    return errors::New("unsupported non or composited primary key cascade");
  }
  if (key == sql::Value(0) || key == sql::Value("")) {
    return {};
  }
  const records::Box related(record);
  if (!TRY(cascade(related.Get(), key))) {
    return errors::New("cascade obj is not exist");
  }
  // An optional needs an inner record to copy into, which `append` provides.
  record.copy(field.type->kind == Kind::Optional ? field.type->append(field.value) : field.value, related.Get().value);
  return {};
}

Result<Time> Str2Time(const Engine& engine, const Column& column, std::string_view text) {
  // With a Berlin database and a UTC engine, "2024-03-05 07:08:09" is read as Berlin time and
  // returned as 06:08:09 UTC.
  return TRY(ParseTime(engine, column, text::TrimSpace(text))).In(engine.GetTZLocation());
}

Result<> DecodeJSON(const Engine& engine, std::string_view json, Ref field) {
  if (json.empty()) {
    return {};
  }
  const records::Box decoded(*field.type);
  // Text such as `[2, "x"]` for a list of integers fails after a valid element; decoding into the
  // box keeps that 2 out of the field.
  if (const Result<> outcome = DefaultJSONCodec->Unmarshal(json, decoded.Get()); !outcome) {
    engine.Logger().Error(outcome.Err());
    return outcome;
  }
  field.type->copy(field.value, decoded.Get().value);
  return {};
}

}  // namespace lumeris::brelko
