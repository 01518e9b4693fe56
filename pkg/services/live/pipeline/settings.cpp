/*
 * Ties the members of the settings structs to the JSON keys under which channel rules are stored,
 * so a changed key no longer matches rules stored before. An envelope has a "type" and one
 * optional key for each kind that has settings. Lists and conditional outputs hold envelopes
 * again, which lets components nest.
 */
#include "pkg/services/live/pipeline/settings.h"

namespace lumeris::pipeline {

DESCRIBE(Label, FIELD(Name, .json = "name"), FIELD(Value, .json = "value"));

// Serves the envelopes of both data outputs and frame outputs, so a change here affects both.
DESCRIBE(ZephrinLogOutputConfig, FIELD(UID, .json = "uid"));

DESCRIBE(MultipleSubscriberConfig, FIELD(Subscribers, .json = "subscribers"));

DESCRIBE(SubscriberConfig, FIELD(Type, .json = "type"), FIELD(MultipleSubscriberConfig, .json = "multiple,omitempty"));

DESCRIBE(RedirectDataOutputConfig, FIELD(Channel, .json = "channel"));

DESCRIBE(DataOutputterConfig, FIELD(Type, .json = "type"),
         FIELD(RedirectDataOutputConfig, .json = "redirect,omitempty"),
         FIELD(ZephrinLogOutputConfig, .json = "zephrinlog,omitempty"));

// "type" may be left out because tips for the automatic converter may have none.
DESCRIBE(Field, FIELD(Name, .json = "name"), FIELD(Type, .json = "type,omitempty"), FIELD(Value, .json = "value"),
         FIELD(Labels, .json = "labels,omitempty"), FIELD(Config, .json = "config,omitempty"));

DESCRIBE(AutoJsonConverterConfig, FIELD(FieldTips, .json = "fieldTips,omitempty"));

DESCRIBE(ExactJsonConverterConfig, FIELD(Fields, .json = "fields"));

DESCRIBE(AutoInfluxConverterConfig, FIELD(FrameFormat, .json = "frameFormat"));

DESCRIBE(JsonFrameConverterConfig);

DESCRIBE(ConverterConfig, FIELD(Type, .json = "type"), FIELD(AutoJsonConverterConfig, .json = "jsonAuto,omitempty"),
         FIELD(ExactJsonConverterConfig, .json = "jsonExact,omitempty"),
         FIELD(AutoInfluxConverterConfig, .json = "influxAuto,omitempty"),
         FIELD(JsonFrameConverterConfig, .json = "jsonFrame,omitempty"));

DESCRIBE(DropFieldsFrameProcessorConfig, FIELD(FieldNames, .json = "fieldNames"));

DESCRIBE(KeepFieldsFrameProcessorConfig, FIELD(FieldNames, .json = "fieldNames"));

DESCRIBE(MultipleFrameProcessorConfig, FIELD(Processors, .json = "processors"));

// `FIELD` takes the names of members, which here lack the "Frame" that their types have.
DESCRIBE(FrameProcessorConfig, FIELD(Type, .json = "type"),
         FIELD(DropFieldsProcessorConfig, .json = "dropFields,omitempty"),
         FIELD(KeepFieldsProcessorConfig, .json = "keepFields,omitempty"),
         FIELD(MultipleProcessorConfig, .json = "multiple,omitempty"));

DESCRIBE(MultipleFrameConditionCheckerConfig, FIELD(ConditionType, .json = "conditionType"),
         FIELD(Conditions, .json = "conditions"));

DESCRIBE(NumberCompareFrameConditionConfig, FIELD(FieldName, .json = "fieldName"), FIELD(Op, .json = "op"),
         FIELD(Value, .json = "value"));

DESCRIBE(FrameConditionCheckerConfig, FIELD(Type, .json = "type"),
         FIELD(MultipleConditionCheckerConfig, .json = "multiple,omitempty"),
         FIELD(NumberCompareConditionConfig, .json = "numberCompare,omitempty"));

DESCRIBE(ManagedStreamOutputConfig);

// The key is "outputs", though the member is called `Outputters`.
DESCRIBE(MultipleOutputterConfig, FIELD(Outputters, .json = "outputs"));

DESCRIBE(RedirectOutputConfig, FIELD(Channel, .json = "channel"));

// Holds a single output, not a list. `Outputter` is a shared pointer, since its type isn't
// complete where the struct is declared: it may be null, and copies of these settings share what
// it points to.
DESCRIBE(ConditionalOutputConfig, FIELD(Condition, .json = "condition"), FIELD(Outputter, .json = "output"));

DESCRIBE(ThresholdOutputConfig, FIELD(FieldName, .json = "fieldName"), FIELD(Channel, .json = "channel"));

// An interval that isn't set is 0, with which `ForRemoteWrite` sends all samples.
DESCRIBE(RemoteWriteOutputConfig, FIELD(UID, .json = "uid"), FIELD(SampleMilliseconds, .json = "sampleMilliseconds"));

DESCRIBE(ChangeLogOutputConfig, FIELD(FieldName, .json = "fieldName"), FIELD(Channel, .json = "channel"));

// "multiple" and "conditional" lead back to this envelope, so code that walks the outputs has to
// recurse.
DESCRIBE(FrameOutputterConfig, FIELD(Type, .json = "type"),
         FIELD(ManagedStreamConfig, .json = "managedStream,omitempty"),
         FIELD(MultipleOutputterConfig, .json = "multiple,omitempty"),
         FIELD(RedirectOutputConfig, .json = "redirect,omitempty"),
         FIELD(ConditionalOutputConfig, .json = "conditional,omitempty"),
         FIELD(ThresholdOutputConfig, .json = "threshold,omitempty"),
         FIELD(RemoteWriteOutputConfig, .json = "remoteWrite,omitempty"),
         FIELD(ZephrinLogOutputConfig, .json = "zephrinlog,omitempty"),
         FIELD(ChangeLogOutputConfig, .json = "changeLog,omitempty"));

}  // namespace lumeris::pipeline
