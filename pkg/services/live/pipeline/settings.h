#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/field_type.h"

// How the components of a channel rule are stored. An envelope names the kind of its component in `Type` and may hold
// settings for each kind, of which only those of its own kind count. A null in a list is read as an envelope without a
// type, which no check lets pass.

namespace lumeris::pipeline {

struct Label {
  std::string Name;
  std::string Value;
};
RECORD(Label);

/// Settings of log outputs, by frames and by raw data.
struct ZephrinLogOutputConfig {
  std::string UID;  ///< Of the write configuration.
};
RECORD(ZephrinLogOutputConfig);

// Subscribers.

struct SubscriberConfig;

struct MultipleSubscriberConfig {
  std::optional<std::vector<SubscriberConfig>> Subscribers;
};
RECORD(MultipleSubscriberConfig);

struct SubscriberConfig {
  std::string Type;
  std::optional<pipeline::MultipleSubscriberConfig> MultipleSubscriberConfig;
};
RECORD(SubscriberConfig);

// Data outputs.

struct RedirectDataOutputConfig {
  std::string Channel;
};
RECORD(RedirectDataOutputConfig);

struct DataOutputterConfig {
  std::string Type;
  std::optional<pipeline::RedirectDataOutputConfig> RedirectDataOutputConfig;
  std::optional<pipeline::ZephrinLogOutputConfig> ZephrinLogOutputConfig;
};
RECORD(DataOutputterConfig);

// Converters.

/// A column that a converter makes of JSON.
struct Field {
  std::string Name;
  data::FieldType Type;  ///< Tips may have none.
  std::string Value;     ///< An expression.
  std::vector<Label> Labels;
  std::optional<data::FieldConfig> Config;
};
RECORD(Field);

struct AutoJsonConverterConfig {
  std::map<std::string, Field> FieldTips;
};
RECORD(AutoJsonConverterConfig);

struct ExactJsonConverterConfig {
  std::optional<std::vector<Field>> Fields;
};
RECORD(ExactJsonConverterConfig);

struct AutoInfluxConverterConfig {
  std::string FrameFormat;  ///< "labels_column" or "wide".
};
RECORD(AutoInfluxConverterConfig);

struct JsonFrameConverterConfig {};
RECORD(JsonFrameConverterConfig);

struct ConverterConfig {
  std::string Type;
  std::optional<pipeline::AutoJsonConverterConfig> AutoJsonConverterConfig;
  std::optional<pipeline::ExactJsonConverterConfig> ExactJsonConverterConfig;
  std::optional<pipeline::AutoInfluxConverterConfig> AutoInfluxConverterConfig;
  std::optional<pipeline::JsonFrameConverterConfig> JsonFrameConverterConfig;
};
RECORD(ConverterConfig);

// Frame processors.

struct FrameProcessorConfig;

struct DropFieldsFrameProcessorConfig {
  std::optional<std::vector<std::string>> FieldNames;
};
RECORD(DropFieldsFrameProcessorConfig);

struct KeepFieldsFrameProcessorConfig {
  std::optional<std::vector<std::string>> FieldNames;
};
RECORD(KeepFieldsFrameProcessorConfig);

struct MultipleFrameProcessorConfig {
  std::optional<std::vector<FrameProcessorConfig>> Processors;
};
RECORD(MultipleFrameProcessorConfig);

struct FrameProcessorConfig {
  std::string Type;
  std::optional<DropFieldsFrameProcessorConfig> DropFieldsProcessorConfig;
  std::optional<KeepFieldsFrameProcessorConfig> KeepFieldsProcessorConfig;
  std::optional<MultipleFrameProcessorConfig> MultipleProcessorConfig;
};
RECORD(FrameProcessorConfig);

// Conditions on frames.

struct FrameConditionCheckerConfig;

struct MultipleFrameConditionCheckerConfig {
  std::string ConditionType;  ///< "any" or "all".
  std::optional<std::vector<FrameConditionCheckerConfig>> Conditions;
};
RECORD(MultipleFrameConditionCheckerConfig);

struct NumberCompareFrameConditionConfig {
  std::string FieldName;
  std::string Op;  ///< "eq", "ne", "gt", "gte", "lt" or "lte".
  double Value = 0;
};
RECORD(NumberCompareFrameConditionConfig);

struct FrameConditionCheckerConfig {
  std::string Type;
  std::optional<MultipleFrameConditionCheckerConfig> MultipleConditionCheckerConfig;
  std::optional<NumberCompareFrameConditionConfig> NumberCompareConditionConfig;
};
RECORD(FrameConditionCheckerConfig);

// Frame outputs.

struct FrameOutputterConfig;

struct ManagedStreamOutputConfig {};
RECORD(ManagedStreamOutputConfig);

struct MultipleOutputterConfig {
  std::optional<std::vector<FrameOutputterConfig>> Outputters;
};
RECORD(MultipleOutputterConfig);

struct RedirectOutputConfig {
  std::string Channel;
};
RECORD(RedirectOutputConfig);

struct ConditionalOutputConfig {
  std::optional<FrameConditionCheckerConfig> Condition;
  std::shared_ptr<FrameOutputterConfig> Outputter;
};
RECORD(ConditionalOutputConfig);

struct ThresholdOutputConfig {
  std::string FieldName;
  std::string Channel;
};
RECORD(ThresholdOutputConfig);

struct RemoteWriteOutputConfig {
  std::string UID;  ///< Of the write configuration.
  int64_t SampleMilliseconds = 0;
};
RECORD(RemoteWriteOutputConfig);

struct ChangeLogOutputConfig {
  std::string FieldName;
  std::string Channel;
};
RECORD(ChangeLogOutputConfig);

struct FrameOutputterConfig {
  std::string Type;
  std::optional<ManagedStreamOutputConfig> ManagedStreamConfig;
  std::optional<pipeline::MultipleOutputterConfig> MultipleOutputterConfig;
  std::optional<pipeline::RedirectOutputConfig> RedirectOutputConfig;
  std::optional<pipeline::ConditionalOutputConfig> ConditionalOutputConfig;
  std::optional<pipeline::ThresholdOutputConfig> ThresholdOutputConfig;
  std::optional<pipeline::RemoteWriteOutputConfig> RemoteWriteOutputConfig;
  std::optional<pipeline::ZephrinLogOutputConfig> ZephrinLogOutputConfig;
  std::optional<pipeline::ChangeLogOutputConfig> ChangeLogOutputConfig;
};
RECORD(FrameOutputterConfig);

}  // namespace lumeris::pipeline
