/*
 * Describes the configuration records for JSON and supplies by hand the forms that a list of
 * fields cannot express. These are numbers that may not be finite, and value mappings, whose
 * "type" member decides how their "options" are read. Writing and reading mappings both take the
 * type names from GetType, so the two directions stay in step.
 */
#include "plugin-sdk/data/field_config.h"

#include <cmath>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::data {

DESCRIBE_AS(ConfFloat64, double);
DESCRIBE_AS(ThresholdsMode, std::string);
DESCRIBE(Threshold, FIELD(Value, .json = "value,omitempty"), FIELD(Color, .json = "color,omitempty"),
         FIELD(State, .json = "state,omitempty"));
// Unlike the members of a threshold, these two carry no omitempty.
DESCRIBE(ThresholdsConfig, FIELD(Mode, .json = "mode"), FIELD(Steps, .json = "steps"));
DESCRIBE(DataLink, FIELD(Title, .json = "title,omitempty"), FIELD(TargetBlank, .json = "targetBlank,omitempty"),
         FIELD(URL, .json = "url,omitempty"));
DESCRIBE(ValueMappingResult, FIELD(Text, .json = "text,omitempty"), FIELD(Color, .json = "color,omitempty"),
         FIELD(Index, .json = "index,omitempty"));
DESCRIBE_AS(ValueMapper, std::map<std::string, ValueMappingResult>);
DESCRIBE(RangeValueMapper, FIELD(From, .json = "from,omitempty"), FIELD(To, .json = "to,omitempty"),
         FIELD(Result, .json = "result"));
DESCRIBE_AS(SpecialValueMatch, std::string);
DESCRIBE(SpecialValueMapper, FIELD(Match, .json = "match"), FIELD(Result, .json = "result"));
// The elements are variants, so the two methods of ValueMappings below do the work.
DESCRIBE_OPAQUE(ValueMappings);
DESCRIBE(FieldConfig, FIELD(DisplayName, .json = "displayName,omitempty"),
         FIELD(DisplayNameFromDS, .json = "displayNameFromDS,omitempty"), FIELD(Path, .json = "path,omitempty"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Filterable, .json = "filterable,omitempty"),
         FIELD(Writeable, .json = "writeable,omitempty"), FIELD(Unit, .json = "unit,omitempty"),
         FIELD(Decimals, .json = "decimals,omitempty"), FIELD(Min, .json = "min,omitempty"),
         FIELD(Max, .json = "max,omitempty"), FIELD(Interval, .json = "interval,omitempty"),
         FIELD(Mappings, .json = "mappings,omitempty"), FIELD(Thresholds, .json = "thresholds,omitempty"),
         FIELD(Color, .json = "color,omitempty"), FIELD(Links, .json = "links,omitempty"),
         FIELD(NoValue, .json = "noValue,omitempty"), FIELD(Custom, .json = "custom,omitempty"));

namespace {

template <class Mapper>
Result<ValueMapping> MappingOf(std::string_view options) {
  return TRY(json::Unmarshal<Mapper>(options));
}

/// The options may come before the type, so both are kept as text first.
Result<ValueMapping> ReadMapping(json::Reader& reader) {
  // Views into this map are used until the end, so it must outlive them. Looking up a missing
  // member adds an entry, which leaves the views into a std::map valid.
  std::map<std::string, json::Raw> members;
  TRY(json::Read(reader, members));
  // The text is raw JSON and still has its quotes: "range" must lose them before it can equal
  // GetType.
  const std::string_view type = text::Trim(members["type"].Text, "\"");
  const std::string_view options = members["options"].Text;
  if (type == ValueMapper::GetType()) {
    return MappingOf<ValueMapper>(options);
  }
  if (type == RangeValueMapper::GetType()) {
    return MappingOf<RangeValueMapper>(options);
  }
  if (type == SpecialValueMapper::GetType()) {
    return MappingOf<SpecialValueMapper>(options);
  }
  return errors::Format("unknown mapping type: %s", type);
}

}  // namespace

Result<> ConfFloat64::WriteJSON(json::Writer& writer) const {
  // JSON has no way to write NaN or an infinity as a number.
  return (std::isfinite(Value) ? writer.Double(Value, text::FloatLayout::General) : writer.Null()).Status();
}

Result<> ConfFloat64::ReadJSON(json::Reader& reader) {
  if (reader.SkipNull()) {
    return {};
  }
  const std::string_view written = reader.ReadRaw();
  // Comes before the parsing, so that malformed JSON is reported as the reader's error and not as
  // a bad number.
  TRY(reader.Status());
  Value = TRY(text::ParseFloat(written));
  return {};
}

Result<> ValueMappings::WriteJSON(json::Writer& writer) const {
  const auto write = [&](const auto& mapper) {
    // Leaves the object open after its options; the loop below closes it. A range mapping becomes
    // {"type":"range","options":{...}}.
    writer.BeginObject().Key("type").String(mapper.GetType()).Key("options");
    return json::Write(writer, mapper);
  };
  writer.BeginArray();
  for (const ValueMapping& mapping : *this) {
    TRY(std::visit(write, mapping));
    writer.EndObject();
  }
  return writer.EndArray().Status();
}

// Null gives an empty list and so clears earlier mappings, unlike null for a ConfFloat64, which
// keeps the old number.
Result<> ValueMappings::ReadJSON(json::Reader& reader) {
  // Collected apart, so that a mapping of unknown type returns its error with the old list
  // untouched.
  ValueMappings read;
  if (!reader.SkipNull()) {
    for (reader.BeginArray(); reader.NextItem();) {
      Result<ValueMapping> mapping = ReadMapping(reader);
      // Asked before the mapping's own result, so that a failure of the reader ends the loop and
      // is returned by the last line.
      if (reader.Failed()) {
        break;
      }
      read.push_back(TRY(std::move(mapping)));
    }
  }
  *this = std::move(read);
  return reader.Status();
}

// Returns the configuration itself, as the other setters do, so that calls can be chained:
// SetMin(0).SetMax(100).
FieldConfig& FieldConfig::SetDecimals(uint16_t decimals) {
  Decimals = decimals;
  return *this;
}

// A minimum of 0 is a set value and differs from having none.
FieldConfig& FieldConfig::SetMin(double min) {
  Min = min;
  return *this;
}

FieldConfig& FieldConfig::SetMax(double max) {
  Max = max;
  return *this;
}

// False is stored as a choice, distinct from leaving the member unset.
FieldConfig& FieldConfig::SetFilterable(bool filterable) {
  Filterable = filterable;
  return *this;
}

}  // namespace lumeris::data
