/*
 * Translates field types between their numbers and their texts, for messages and for JSON. Both
 * directions rest on one table of nullable names: a plain name is the same entry without its star,
 * and the lookup by text compares with the strings that the types themselves give. The other
 * spellings are understood on reading but not kept, so "int" is written back as "int64".
 */
#include "plugin-sdk/data/field_type.h"

#include "base/json/reader.h"
#include "base/json/writer.h"

namespace lumeris::data {
namespace {

/// By the number of the plain type, halved. A plain type's own string lacks the star.
constexpr std::string_view NullableItemTypes[] = {
    "*int8",   "*int16",   "*int32",   "*int64",  "*uint8", "*uint16",    "*uint32",
    "*uint64", "*float32", "*float64", "*string", "*bool",  "*time.Time", "*json.RawMessage",
};

constexpr std::pair<std::string_view, FieldType> OtherSpellings[] = {
    {"int", types::Int64},    {"float", types::Float64}, {"double", types::Float64},
    {"boolean", types::Bool}, {"time", types::Time},     {"json", types::JSON},
};

}  // namespace

DESCRIBE_AS(FieldType, int);

std::string_view FieldType::ItemTypeString() const {
  if (!Valid()) {
    return "invalid/unsupported type";
  }
  // A plain type and its nullable twin share an entry: 19 and 20 both give index 9, "*float64",
  // from which 19 drops the star.
  return NullableItemTypes[(number - 1) / 2].substr(Nullable() ? 0 : 1);
}

std::string FieldType::String() const {
  // Numbers up to 0 get no brackets; one past the range, such as 29, gives "[]invalid/unsupported
  // type".
  return number <= 0 ? "invalid/unsupported" : "[]" + std::string(ItemTypeString());
}

void FieldType::FailUnsupported() const {
  errors::Fail("unsupported vector ptype: %v", *this);
}

Result<> FieldType::WriteJSON(json::Writer& writer) const {
  return writer.String(ItemTypeString()).Status();
}

Result<> FieldType::ReadJSON(json::Reader& reader) {
  const std::string_view text = reader.SkipNull() ? "" : reader.ReadString();
  // Checked before the lookup, so that a value that is not a string is reported as the reader's
  // error and not as an unknown type.
  TRY(reader.Status());
  const std::optional<FieldType> found = FieldTypeFromItemTypeString(text);
  if (!found) {
    return errors::Format("unknown field type: %s", text);
  }
  *this = *found;
  return {};
}

std::optional<FieldType> FieldTypeFromItemTypeString(std::string_view text) {
  for (int number = 1; number <= FieldType::Count; ++number) {
    if (FieldType(number).ItemTypeString() == text) {
      return FieldType(number);
    }
  }
  for (const auto& [spelling, type] : OtherSpellings) {
    if (spelling == text) {
      return type;
    }
  }
  return std::nullopt;
}

}  // namespace lumeris::data
