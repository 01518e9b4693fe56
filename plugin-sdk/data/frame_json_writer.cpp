/*
 * Writes frames as a JSON object with up to two parts: a schema that describes the fields, and
 * data that holds the values column by column. The schema is first built as a text of its own and
 * then spliced in, while the data goes straight to the caller's writer once the row lengths have
 * been checked. Floats that JSON lacks are written as null and listed by row beside the values. A
 * cache keeps both parts as finished texts and joins them on request, by the same rules for which
 * part to include.
 */
#include <algorithm>
#include <cmath>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "plugin-sdk/data/frame_json.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::data {
namespace {

bool HasSchemaPart(FrameInclude include) {
  return include == IncludeBothParts || include == IncludeSchemaPart;
}

bool HasDataPart(FrameInclude include) {
  return include == IncludeBothParts || include == IncludeDataPart;
}

// A coarse word; the exact type goes into typeInfo. A nullable int64 is a "number", a raw message
// is "other".
std::string_view TypeWord(FieldType type) {
  if (type.Numeric()) {
    return "number";
  }
  const FieldType plain = type.NonNullableType();
  return plain == types::String ? "string" : plain == types::Bool ? "boolean" : plain.Time() ? "time" : "other";
}

// An empty name leaves out the key. The escaping is given explicitly because the schema's writer
// is set to Html.
void WriteName(json::Writer& writer, std::string_view key, std::string_view name) {
  if (!name.empty()) {
    writer.Key(key).String(name, json::Escaping::Plain);
  }
}

Result<> WriteFieldSchema(const Field& field, json::Writer& writer) {
  WriteName(writer.BeginObject(), "name", field.Name);
  writer.Key("type").String(TypeWord(field.Type()));
  writer.Key("typeInfo").BeginObject().Key("frame").String(field.Type().NonNullableType().ItemTypeString());
  if (field.Nullable()) {
    writer.Key("nullable").Bool(true);
  }
  writer.EndObject();
  // Tests for presence, not content: labels that exist but are empty are written as {}.
  if (field.Labels) {
    TRY(field.Labels->WriteJSON(writer.Key("labels")));
  }
  if (field.Config) {
    TRY(json::Write(writer.Key("config"), *field.Config));
  }
  return writer.EndObject().Status();
}

/// Uses a writer of its own: the escaping doesn't depend on the text around it, and a failure leaves that untouched.
Result<std::string> SchemaPart(const Frame& frame) {
  json::Writer writer({.Escape = json::Escaping::Html});
  WriteName(writer.BeginObject(), "name", frame.Name);
  WriteName(writer, "refId", frame.RefID);
  if (frame.Meta) {
    TRY(json::Write(writer.Key("meta"), *frame.Meta));
  }
  writer.Key("fields").BeginArray();
  for (size_t i = 0; i < frame.Fields.size(); ++i) {
    if (!frame.Fields[i]) {
      return errors::Format("frame's field at index %v is nil", i);
    }
    TRY(WriteFieldSchema(*frame.Fields[i], writer));
  }
  return writer.EndArray().EndObject().Finish();
}

template <Element E>
void WriteElement(const E& element, json::Writer& writer) {
  // Must come before the integral branches: bool also satisfies std::unsigned_integral and would
  // be written as a number.
  if constexpr (std::same_as<E, bool>) {
    writer.Bool(element);
  } else if constexpr (std::signed_integral<E>) {
    writer.Int(element);
  } else if constexpr (std::unsigned_integral<E>) {
    writer.Uint(element);
  } else if constexpr (std::same_as<E, float>) {
    writer.Float(element, text::FloatLayout::JsonPadded);
  } else if constexpr (std::same_as<E, double>) {
    writer.Double(element, text::FloatLayout::JsonPadded);
  } else if constexpr (std::same_as<E, std::string>) {
    // Given explicitly, since the data part uses the caller's writer, which may be set to another
    // escaping.
    writer.String(element, json::Escaping::Html);
  } else if constexpr (std::same_as<E, Time>) {
    writer.Int(EpochMilliseconds(element));
  } else if (!writer.Verbatim(element.String())) {
    // The text was not a single JSON value, as with "1,2" or an empty message, and copying it
    // would break the document.
    writer.Null();
  }
}

/// An entity is a float that JSON cannot hold.
template <Element E>
bool IsEntity(const E& element) {
  if constexpr (std::floating_point<E>) {
    return !std::isfinite(element);
  }
  return false;
}

/// Returns whether the column has entities.
template <Cell C>
bool WriteColumn(std::span<const C> cells, json::Writer& writer) {
  bool hasEntities = false;
  writer.BeginArray();
  for (const C& cell : cells) {
    const auto* element = ElementIn(cell);
    if (element != nullptr && !IsEntity(*element)) {
      WriteElement(*element, writer);
    } else {
      // A null cell and a NaN both come out as null; only the latter sets the flag, so that its
      // row gets listed in the entities.
      hasEntities = hasEntities || element != nullptr;
      writer.Null();
    }
  }
  writer.EndArray();
  return hasEntities;
}

/// The rows are sought again, not remembered, so that writing to a stream needs no memory that grows with them.
template <std::floating_point E>
void WriteEntityRows(const Field& field, std::string_view key, bool (*matches)(E), json::Writer& writer) {
  bool begun = false;
  for (int64_t row = 0, rows = field.Len(); row < rows; ++row) {
    if (const E* element = field.Find<E>(row); element != nullptr && matches(*element)) {
      // The key is written at the first match, so a kind without rows leaves no empty list. For
      // the cells -Inf, null, NaN, Inf, NaN the search for NaN writes "NaN":[2,4].
      if (!std::exchange(begun, true)) {
        writer.Key(key).BeginArray();
      }
      writer.Int(row);
    }
  }
  if (begun) {
    writer.EndArray();
  }
}

template <std::floating_point E>
void WriteEntities(const Field& field, json::Writer& writer) {
  const auto isNaN = [](E value) { return std::isnan(value); };
  const auto isPlusInfinity = [](E value) { return std::isinf(value) && value > 0; };
  const auto isMinusInfinity = [](E value) { return std::isinf(value) && value < 0; };
  writer.BeginObject();
  WriteEntityRows<E>(field, "NaN", isNaN, writer);
  WriteEntityRows<E>(field, "Inf", isPlusInfinity, writer);
  WriteEntityRows<E>(field, "NegInf", isMinusInfinity, writer);
  writer.EndObject();
}

/// The frame has passed `RowLen`.
void WriteDataPart(const Frame& frame, json::Writer& writer) {
  std::vector<bool> hasEntities;
  writer.BeginObject().Key("values").BeginArray();
  for (const FieldPtr& field : frame.Fields) {
    hasEntities.push_back(field->Visit([&](const auto& vector) { return WriteColumn(vector.Cells(), writer); }));
  }
  writer.EndArray();

  // Left out when no column has entities. Otherwise it has one entry for each field, null where
  // there are none, since readers match entries to columns by position.
  if (std::ranges::count(hasEntities, true) > 0) {
    writer.Key("entities").BeginArray();
    for (size_t i = 0; i < hasEntities.size(); ++i) {
      const Field& field = *frame.Fields[i];
      if (!hasEntities[i]) {
        writer.Null();
      } else if (field.Type().NonNullableType() == types::Float32) {
        WriteEntities<float>(field, writer);
      } else {
        // Only float and double columns can set the flag, so what is not float32 here is double.
        WriteEntities<double>(field, writer);
      }
    }
    writer.EndArray();
  }
  writer.EndObject();
}

}  // namespace

DESCRIBE_OPAQUE(Frame);
DESCRIBE_OPAQUE(FrameJSONCache);

size_t EstimateJSONSize(const Frame& frame) {
  constexpr size_t SchemaPerField = 256;
  size_t size = 0;
  for (const FieldPtr& field : frame.Fields) {
    // FrameToJSON asks for the estimate before the frame is checked, so a null field must be
    // passed over here and be reported later.
    if (field) {
      // Three characters for each byte of a number, a sign and a comma. Texts and times count as the longest number.
      const size_t width =
          VisitElementType(field->Type(), []<class E>() { return std::min(sizeof(E), sizeof(double)); });
      size += SchemaPerField + static_cast<size_t>(field->Len()) * (3 * width + 2);
    }
  }
  return size;
}

Result<> WriteDataFrame(const Frame& frame, json::Writer& writer, FrameInclude include) {
  // Both steps that can reject the frame come before BeginObject, so a null field or unequal
  // lengths leave nothing half-written in the caller's writer.
  std::string schema;
  if (HasSchemaPart(include)) {
    schema = TRY(SchemaPart(frame));
  }
  if (HasDataPart(include)) {
    TRY(frame.RowLen());
  }

  writer.BeginObject();
  if (HasSchemaPart(include)) {
    writer.Key("schema").Splice(schema);
  }
  if (HasDataPart(include)) {
    WriteDataPart(frame, writer.Key("data"));
  }
  return writer.EndObject().Status();
}

Result<std::string> FrameToJSON(const Frame& frame, FrameInclude include) {
  json::Writer writer;
  writer.Reserve(HasDataPart(include) ? EstimateJSONSize(frame) : 0);
  TRY(WriteDataFrame(frame, writer, include));
  return writer.Finish();
}

Result<std::string> Frame::MarshalJSON() const {
  return FrameToJSON(*this, IncludeBothParts);
}

Result<> Frame::WriteJSON(json::Writer& writer) const {
  return WriteDataFrame(*this, writer, IncludeBothParts);
}

Result<FrameJSONCache> FrameToJSONCache(const Frame& frame) {
  FrameJSONCache cache;
  cache.schema = TRY(SchemaPart(frame));
  TRY(frame.RowLen());
  json::Writer writer;
  writer.Reserve(EstimateJSONSize(frame));
  // Relies on the RowLen check above, as it reads the columns without comparing their lengths.
  WriteDataPart(frame, writer);
  cache.data = TRY(writer.Finish());

  // A cache lives long, and a writer leaves room to grow.
  cache.schema.shrink_to_fit();
  cache.data.shrink_to_fit();
  return cache;
}

void FrameJSONCache::Write(json::Writer& writer, FrameInclude include) const {
  writer.BeginObject();
  // An empty text means that the part was not filled in, so a default cache writes {} whatever is
  // asked for.
  if (!schema.empty() && HasSchemaPart(include)) {
    writer.Key("schema").Splice(schema);
  }
  if (!data.empty() && HasDataPart(include)) {
    writer.Key("data").Splice(data);
  }
  writer.EndObject();
}

std::string FrameJSONCache::Bytes(FrameInclude include) const {
  json::Writer writer;
  writer.Reserve(std::size(R"({"schema":,"data":})") + schema.size() + (HasDataPart(include) ? data.size() : 0));
  Write(writer, include);
  return MUST(writer.Finish());
}

Result<> FrameJSONCache::WriteJSON(json::Writer& writer) const {
  Write(writer, IncludeBothParts);
  return writer.Status();
}

}  // namespace lumeris::data
