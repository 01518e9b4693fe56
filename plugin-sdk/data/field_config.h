#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"
#include "base/records/records.h"
#include "base/text/text_type.h"

namespace lumeris::data {

/// A number whose JSON form is null for NaN and the infinities. Reading null leaves it as it is.
struct ConfFloat64 {
  constexpr ConfFloat64(double value = 0) : Value(value) {}

  double Value;

  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);

  friend bool operator==(ConfFloat64, ConfFloat64) = default;
};
RECORD(ConfFloat64);

/// Only the browser interprets it.
struct ThresholdsMode : text::TextType<ThresholdsMode> {
  using TextType::TextType;
};
RECORD(ThresholdsMode);

struct Threshold {
  ConfFloat64 Value;
  std::string Color;
  std::string State;
};
RECORD(Threshold);

struct ThresholdsConfig {
  ThresholdsMode Mode;
  std::optional<std::vector<Threshold>> Steps;
};
RECORD(ThresholdsConfig);

struct DataLink {
  std::string Title;
  bool TargetBlank = false;
  std::string URL;
};
RECORD(DataLink);

/// What is shown in place of a value.
struct ValueMappingResult {
  std::string Text;
  std::string Color;
  int64_t Index = 0;
};
RECORD(ValueMappingResult);

/// By the text of the value.
struct ValueMapper : std::map<std::string, ValueMappingResult> {
  using map::map;

  static constexpr std::string_view GetType() { return "value"; }
};
RECORD(ValueMapper);

struct RangeValueMapper {
  std::optional<ConfFloat64> From;
  std::optional<ConfFloat64> To;
  ValueMappingResult Result;

  static constexpr std::string_view GetType() { return "range"; }
};
RECORD(RangeValueMapper);

/// Names a special value, such as null. Only the browser interprets it.
struct SpecialValueMatch : text::TextType<SpecialValueMatch> {
  using TextType::TextType;
};
RECORD(SpecialValueMatch);

struct SpecialValueMapper {
  SpecialValueMatch Match;
  ValueMappingResult Result;

  static constexpr std::string_view GetType() { return "special"; }
};
RECORD(SpecialValueMapper);

using ValueMapping = std::variant<ValueMapper, RangeValueMapper, SpecialValueMapper>;

/// In JSON a list of objects with "type" and "options".
struct ValueMappings : std::vector<ValueMapping> {
  using vector::vector;

  bool IsZero() const { return empty(); }
  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);
};
RECORD(ValueMappings);

/// How the browser names, formats, colours and links the values of a field.
struct FieldConfig {
  std::string DisplayName;
  std::string DisplayNameFromDS;  ///< The name that the data source chose.
  std::string Path;
  std::string Description;
  std::optional<bool> Filterable;
  std::optional<bool> Writeable;
  std::string Unit;
  std::optional<uint16_t> Decimals;
  std::optional<ConfFloat64> Min;
  std::optional<ConfFloat64> Max;
  double Interval = 0;  ///< Milliseconds.
  ValueMappings Mappings;
  std::optional<ThresholdsConfig> Thresholds;
  std::map<std::string, json::Value> Color;
  std::vector<DataLink> Links;
  std::string NoValue;
  std::map<std::string, json::Value> Custom;

  FieldConfig& SetDecimals(uint16_t decimals);
  FieldConfig& SetMin(double min);
  FieldConfig& SetMax(double max);
  FieldConfig& SetFilterable(bool filterable);
};
RECORD(FieldConfig);

}  // namespace lumeris::data
