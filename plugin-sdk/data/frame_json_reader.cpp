/*
 * Reads frame JSON into a frame, straight from the reader. The schema makes empty fields, the
 * values fill them column by column, and the entities then put NaN and the infinities over cells,
 * so each step needs the one before. The first column converts its values and sets the number of
 * rows that later columns must match. Errors travel in two ways: as returned results, and as a
 * failure kept in the reader, which the functions pick up through `Status()`.
 */
#include <limits>
#include <utility>

#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/unicode.h"
#include "plugin-sdk/data/frame_json.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::data {
namespace {

constexpr errors::Named ErrNoFields{"fields is nil, malformed key order or frame without schema"};
constexpr errors::Named ErrUnableToConvert{"unable to conver"};
constexpr errors::Named ErrReadingTime{"error reading time"};

// The schema part.

struct FieldTypeInfo {
  FieldType Frame;
  bool Nullable = false;
};
DESCRIBE(FieldTypeInfo, FIELD(Frame, .json = "frame"), FIELD(Nullable, .json = "nullable"));

struct SchemaField {
  std::string Name;
  std::optional<data::Labels> Labels;
  std::shared_ptr<FieldConfig> Config;
  FieldTypeInfo TypeInfo;
};
DESCRIBE(SchemaField, FIELD(Name, .json = "name"), FIELD(Labels, .json = "labels"), FIELD(Config, .json = "config"),
         FIELD(TypeInfo, .json = "typeInfo"));

struct FrameSchema {
  std::string Name;
  std::vector<SchemaField> Fields;
  std::string RefID;
  std::shared_ptr<FrameMeta> Meta;
};
DESCRIBE(FrameSchema, FIELD(Name, .json = "name"), FIELD(Fields, .json = "fields"), FIELD(RefID, .json = "refId"),
         FIELD(Meta, .json = "meta"));

Result<> ReadSchemaPart(Frame& frame, json::Reader& reader) {
  FrameSchema schema;
  // The whole schema is read before the frame is touched, so a malformed one changes nothing in
  // it.
  TRY(json::Read(reader, schema));
  frame.Name = std::move(schema.Name);
  frame.RefID = std::move(schema.RefID);
  frame.Meta = std::move(schema.Meta);
  for (SchemaField& described : schema.Fields) {
    const auto [type, nullable] = described.TypeInfo;
    if (!type.Valid()) {
      return errors::Format("field %d of the schema has no type", frame.Fields.size());
    }
    // The flag can make a type nullable but not plain: "*int8" stays nullable when `nullable` is
    // false or absent.
    Field& field = *frame.Fields.emplace_back(NewFieldFromFieldType(nullable ? type.NullableType() : type, 0));
    field.Name = std::move(described.Name);
    field.Labels = std::move(described.Labels);
    field.Config = std::move(described.Config);
  }
  return {};
}

// The first column, which converts what it can.

template <std::integral Integer, std::integral Wide>
Result<Integer> Narrowed(const Result<Wide>& wide) {
  // `std::in_range` compares by value across signedness, so -1 does not fit `uint8_t` and 300 does
  // not fit `int8_t`. A failed parse gives the same error as a value out of range.
  if (!wide || !std::in_range<Integer>(*wide)) {
    return ErrUnableToConvert;
  }
  return static_cast<Integer>(*wide);
}

/// An integer literal is read exactly, any other through a float.
template <std::integral Integer>
Result<Integer> IntegerFromLiteral(std::string_view literal) {
  // A double would turn 9007199254740993 into 9007199254740992, hence the integer parsers for a
  // literal without point or exponent. The sign chooses between them, because the upper half of
  // `uint64_t` needs the unsigned one. The float path reads 1e3 as 1000 and cuts 2.9 to 2.
  if (literal.find_first_of(".eE") == std::string_view::npos) {
    return literal.starts_with('-') ? Narrowed<Integer>(text::ParseInt(literal))
                                    : Narrowed<Integer>(text::ParseUint(literal));
  }
  const Result<double> number = text::ParseFloat(literal);
  const std::optional<Integer> whole = number ? Truncate<Integer>(*number) : std::nullopt;
  if (!whole) {
    return ErrUnableToConvert;
  }
  return *whole;
}

template <std::floating_point Float>
Result<Float> FloatFromText(std::string_view text) {
  // Signed spellings of NaN are taken here in any letter case, before `ParseFloat` sees them, and
  // lose their sign.
  if (text::EqualFold(text, "+nan") || text::EqualFold(text, "-nan")) {
    return std::numeric_limits<Float>::quiet_NaN();
  }
  // Also run for `float`, so a text that is no number returns the parser's own error. One that
  // parses as a double but not as a `float` gives `ErrUnableToConvert`.
  const double wide = TRY(text::ParseFloat(text));
  if constexpr (std::same_as<Float, float>) {
    // From the text again: rounding twice would not give back every float that was written.
    return TRY_OR(text::ParseFloat32(text), ErrUnableToConvert);
  }
  return wide;
}

template <NumericElement E>
Result<E> ConvertNumber(json::Reader& reader) {
  const json::Kind kind = reader.Peek();
  if (kind != json::Kind::Number && kind != json::Kind::String) {
    return ErrUnableToConvert;
  }
  const std::string_view text = kind == json::Kind::Number ? reader.ReadNumber() : reader.ReadString();
  if constexpr (std::floating_point<E>) {
    return FloatFromText<E>(text);
  } else if (kind == json::Kind::Number) {
    return IntegerFromLiteral<E>(text);
  } else {
    // The prefix of the text chooses the base. A text that does not parse returns the parser's
    // error, a value too large for the column `ErrUnableToConvert`.
    return Narrowed<E, int64_t>(TRY(text::ParseInt(text, text::BaseFromPrefix)));
  }
}

Result<std::string> ConvertText(json::Reader& reader) {
  switch (reader.Peek()) {
    case json::Kind::String:
      return std::string(reader.ReadString());
    case json::Kind::Number:
      // Goes through a double, so the text is the number's usual form and not the literal as it
      // stood in the input.
      return text::ToString(reader.ReadDouble());
    default:
      // Booleans, lists and objects keep their JSON text, so true becomes "true". Nulls do not get
      // here, since `ReadFirstColumn` takes them first.
      return std::string(reader.ReadRaw());
  }
}

Result<Time> ConvertTime(json::Reader& reader) {
  if (reader.Peek() != json::Kind::Number) {
    return ErrReadingTime;
  }
  // Milliseconds with a fraction are cut, so 1.5 is read as 1.
  return Time::FromUnixMilli(TRY_OR(IntegerFromLiteral<int64_t>(reader.ReadNumber()), ErrReadingTime)).UTC();
}

// The other columns, which take only their own kind.

template <NumericElement E>
E ReadNumber(json::Reader& reader) {
  const std::string_view literal = reader.ReadNumber();
  // Starts as an error, so an integer column given 1.0 or 1e3 matches no branch and fails. The
  // first column would take both.
  Result<E> number = ErrUnableToConvert;
  if constexpr (std::same_as<E, double>) {
    number = text::ParseFloat(literal);
  } else if constexpr (std::same_as<E, float>) {
    number = text::ParseFloat32(literal);
  } else if (literal.find_first_of(".eE") == std::string_view::npos) {
    number = IntegerFromLiteral<E>(literal);
  }
  if (!number) {
    reader.Fail(text::Format("the number does not fit the type %s", FieldTypeOf<E>.ItemTypeString()));
  }
  // The 0 is a mere placeholder after a failure; the failure itself lies in the reader, and the
  // caller must ask its `Status()`.
  return number.Or(0);
}

template <Element E>
E ReadElement(json::Reader& reader) {
  if constexpr (NumericElement<E>) {
    return ReadNumber<E>(reader);
  } else if constexpr (std::same_as<E, std::string>) {
    return std::string(reader.ReadString());
  } else if constexpr (std::same_as<E, bool>) {
    return reader.ReadBool();
  } else if constexpr (std::same_as<E, Time>) {
    return Time::FromUnixMilli(ReadNumber<int64_t>(reader));
  } else {
    return RawMessage(std::string(reader.ReadRaw()));
  }
}

template <Element E>
Result<E> ConvertElement(json::Reader& reader) {
  if constexpr (NumericElement<E>) {
    return ConvertNumber<E>(reader);
  } else if constexpr (std::same_as<E, std::string>) {
    return ConvertText(reader);
  } else if constexpr (std::same_as<E, Time>) {
    return ConvertTime(reader);
  } else {
    // Booleans and raw JSON are not converted. Their failures stay in the reader, not in the
    // result.
    return ReadElement<E>(reader);
  }
}

// The data part.

/// Begins a list and returns whether it has an item. Null is a list without any.
bool FirstItem(json::Reader& reader) {
  if (reader.SkipNull()) {
    return false;
  }
  reader.BeginArray();
  return reader.NextItem();
}

template <Element E>
Result<> ReadFirstColumn(Field& field, json::Reader& reader) {
  for (bool more = FirstItem(reader); more; more = reader.NextItem()) {
    if (reader.SkipNull()) {
      field.PushNull();
      continue;
    }
    Result<E> element = ConvertElement<E>(reader);
    // Comes before the element's own error, so malformed JSON is reported as such and not as a
    // failed conversion.
    TRY(reader.Status());
    field.Push<E>(TRY(std::move(element)));
  }
  return reader.Status();
}

/// How errors name the reading of a column: "readInt8VectorJSON", "readNullableStringVectorJSON".
std::string OperationFor(FieldType type) {
  // Plain and nullable share one name for these two kinds, so the star plays no part.
  if (type.Time() || type.JSON()) {
    return type.Time() ? "readTimeVectorJSON" : "readJSONVectorJSON";
  }
  std::string element(type.NonNullableType().ItemTypeString());
  element[0] = text::AsciiUpper(element[0]);
  return text::Format("read%s%sVectorJSON", type.Nullable() ? "Nullable" : "", element);
}

template <Element E>
Result<> ReadLaterColumn(Field& field, int64_t rows, json::Reader& reader) {
  field.Reserve(rows);
  bool more = FirstItem(reader);
  // The loop stops at a full column without reading the next item, so `more` is still true when
  // there are too many. With 2 rows and a list of 3, it ends at length 2 with `more` set, and the
  // check below fails the reader; a list of 1 ends with a length below `rows`.
  for (; more && field.Len() < rows; more = reader.NextItem()) {
    reader.SkipNull() ? field.PushNull() : field.Push(ReadElement<E>(reader));
  }
  const FieldType type = field.Type();
  if (field.Len() < rows) {
    reader.Fail(OperationFor(type) + ": expected array");
  } else if (more) {
    reader.Fail((type.Nullable() && !type.Time() && !type.JSON() ? OperationFor(type) : "read") +
                ": expected close array");
  }
  return reader.Status();
}

Result<Field*> FieldFor(Frame& frame, size_t index, std::string_view list) {
  if (index >= frame.Fields.size() || !frame.Fields[index]) {
    return errors::Format("%q has an item at index %d, where the frame has no field", list, index);
  }
  return frame.Fields[index].get();
}

Result<> ReadValues(Frame& frame, json::Reader& reader) {
  size_t index = 0;
  for (bool more = FirstItem(reader); more; more = reader.NextItem(), ++index) {
    // Values without any field mean that the schema is absent or came after the data. An empty
    // list does not enter the loop and passes.
    if (frame.Fields.empty()) {
      return ErrNoFields;
    }
    Field& field = *TRY(FieldFor(frame, index, "values"));
    // Values replace the rows that a field had. Deleting from the end leaves no later rows to
    // shift.
    while (field.Len() > 0) {
      field.Delete(field.Len() - 1);
    }
    TRY(VisitElementType(field.Type(), [&]<class E>() {
      // From index 1 on, `frame.Rows()` is the length of the first column, which this loop has
      // just read.
      return index == 0 ? ReadFirstColumn<E>(field, reader) : ReadLaterColumn<E>(field, frame.Rows(), reader);
    }));
  }
  return reader.Status();
}

double EntityValue(std::string_view name) {
  using Limits = std::numeric_limits<double>;
  // Any name but the two infinities counts as NaN.
  return name == "Inf" ? Limits::infinity() : name == "NegInf" ? -Limits::infinity() : Limits::quiet_NaN();
}

Result<> ReadFieldEntities(Field& field, json::Reader& reader) {
  const FieldType plain = field.Type().NonNullableType();
  reader.BeginObject();
  while (const std::optional<std::string_view> name = reader.NextKey()) {
    // Checked for each name and not before the loop, so an empty object is accepted for a field of
    // any type.
    if (plain != types::Float32 && plain != types::Float64) {
      return errors::Format("a field of type %s has no entities", field.Type());
    }
    const double value = EntityValue(*name);
    for (bool more = FirstItem(reader); more; more = reader.NextItem()) {
      const int64_t row = reader.ReadInt64();
      // Must precede the range check, which would otherwise judge a row number that was not read
      // properly.
      TRY(reader.Status());
      if (row < 0 || row >= field.Len()) {
        return errors::Format("an entity is at row %d of a field with %d rows", row, field.Len());
      }
      // `Put` takes the exact element type of the field, so a `float` field needs the cast; NaN
      // and the infinities survive it.
      plain == types::Float32 ? field.Put(row, static_cast<float>(value)) : field.Put(row, value);
    }
  }
  return reader.Status();
}

Result<> ReadEntities(Frame& frame, json::Reader& reader) {
  size_t index = 0;
  for (bool more = FirstItem(reader); more; more = reader.NextItem(), ++index) {
    Field& field = *TRY(FieldFor(frame, index, "entities"));
    if (reader.Peek() == json::Kind::Object) {
      TRY(ReadFieldEntities(field, reader));
    } else {
      // Anything but an object, such as null, means no entities for this field. It is skipped but
      // still counted, which keeps `index` in step with the fields.
      reader.Skip();
    }
  }
  return reader.Status();
}

Result<> ReadDataPart(Frame& frame, json::Reader& reader) {
  if (reader.SkipNull()) {
    return {};
  }
  bool hadValues = false;
  reader.BeginObject();
  while (const std::optional<std::string_view> key = reader.NextKey()) {
    if (*key == "values") {
      TRY(ReadValues(frame, reader));
      // Entities refer to rows that `ReadValues` has made, and reading values clears whatever the
      // fields held. Entities that came first would be checked against the wrong rows and then
      // lost, so they are refused.
      hadValues = true;
    } else if (*key != "entities") {
      reader.Fail(text::Format("bind l2: unexpected field: %s", *key));
    } else if (hadValues) {
      TRY(ReadEntities(frame, reader));
    } else {
      reader.Fail(R"("entities" comes before "values")");
    }
  }
  return reader.Status();
}

}  // namespace

Result<> ReadDataFrameJSON(Frame& frame, json::Reader& reader) {
  if (reader.SkipNull()) {
    return {};
  }
  reader.BeginObject();
  // The parts are handled in the order of the text, so data ahead of its schema finds no fields in
  // a new frame. A frame that already has fields can take data alone, as from a stream that sent
  // its schema earlier.
  while (const std::optional<std::string_view> key = reader.NextKey()) {
    if (*key == "schema") {
      TRY(ReadSchemaPart(frame, reader));
    } else if (*key == "data") {
      TRY(ReadDataPart(frame, reader));
    } else {
      reader.Fail(text::Format("bind l1: unexpected field: %s", *key));
    }
  }
  return reader.Status();
}

Result<> Frame::UnmarshalJSON(std::string_view text) {
  json::Reader reader(text);
  TRY(ReadDataFrameJSON(*this, reader));
  // Refuses text that follows the frame. `ReadJSON` makes no such check, because its frame may be
  // one value within a larger text.
  reader.ExpectEnd();
  return reader.Status();
}

Result<> Frame::ReadJSON(json::Reader& reader) {
  Frame read;
  TRY(ReadDataFrameJSON(read, reader));
  *this = std::move(read);
  return {};
}

}  // namespace lumeris::data
