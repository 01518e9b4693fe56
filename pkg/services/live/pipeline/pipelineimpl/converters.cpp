/*
 * Turns the body of a message into data frames, each with the name of a channel for it.
 * NewConverter picks a converter by the configured type, and the caller then gives it one body per
 * Convert. Two converters hand the body to a parser that builds the frames. The automatic JSON one
 * flattens it with a Walk, and the exact one evaluates configured expressions on a Payload, both
 * made anew for each body, so no state passes from one conversion to the next. The first error
 * ends a conversion, and no frame comes out of it.
 */
#include <unordered_set>

#include "base/json/reader.h"
#include "base/jsonpath/jsonpath.h"
#include "base/logging/throttle.h"
#include "base/script/script.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/live/convert/convert.h"
#include "pkg/services/live/pipeline/pipelineimpl/components.h"
#include "pkg/services/live/pipeline/pipelineimpl/required.h"

namespace lumeris::pipeline {
namespace {

/// A document of a few megabytes can have more values than the memory has room for columns.
constexpr size_t MaxColumns = 100'000;
/// Each value has all the keys above it in its name.
constexpr size_t MaxNames = 64 << 20;

// The empty name leaves the frame on the channel being processed, unlike the longer names that
// AutoInfluxConverter makes. The braces copy the element into the vector, but that copies a shared
// pointer and not the frame.
std::vector<ChannelFrame> OnOwnChannel(data::FramePtr frame) {
  return {{.Channel = "", .Frame = std::move(frame)}};
}

class AutoInfluxConverter final : public Converter {
 public:
  AutoInfluxConverter(AutoInfluxConverterConfig config, const tasks::Clock& clock)
      : config(std::move(config)), clock(clock) {}

  std::string_view Type() const override { return "influxAuto"; }

  Result<std::vector<ChannelFrame>> Convert(const Context& /*ctx*/, const Vars& vars, std::string_view body) override {
    std::vector<ChannelFrame> frames;
    for (data::FramePtr& frame : TRY(convert::Convert(body, config.FrameFormat, clock))) {
      // Built before the frame is moved away, since it needs the frame's name. A frame "cpu" from
      // the channel "stream/influx/input" goes to "stream/influx/input/cpu".
      std::string channel = text::Concat(vars.Channel, "/", frame->Name);
      frames.push_back({std::move(channel), std::move(frame)});
    }
    return frames;
  }

 private:
  const AutoInfluxConverterConfig config;
  const tasks::Clock& clock;
};

class JsonFrameConverter final : public Converter {
 public:
  std::string_view Type() const override { return "jsonFrame"; }

  Result<std::vector<ChannelFrame>> Convert(const Context& /*ctx*/, const Vars& /*vars*/,
                                            std::string_view body) override {
    auto frame = std::make_shared<data::Frame>();
    // The body is a frame in its own JSON form, so no settings are needed. If it can't be read,
    // the half-filled frame is dropped with the error.
    TRY(frame->UnmarshalJSON(body));
    return OnOwnChannel(std::move(frame));
  }
};

/// Flattens a document into one row.
class Walk {
 public:
  Walk(std::string_view body, const std::map<std::string, Field>& tips) : reader(body), tips(tips) {}

  // Can be called once per Walk: it reads the body to its end and gives the frame away. The
  // columns are "Time", then the document's values in their order, then the missing tips sorted by
  // name, as the map is.
  Result<data::FramePtr> ToFrame(std::string_view name, Time now) {
    frame = data::NewFrame(std::string(name), {data::NewField<Time>("Time", {}, {now})});
    TRY(Next());
    // Text after the document is an error too. The status has to be asked for here, because Next
    // returns success after reading a bare value, even if that read failed.
    reader.ExpectEnd();
    TRY(reader.Status());
    // "Time" is there already, so fewer than two means that no value gave a column, as for {} or
    // for {"a":null} without a tip. Tips are added only after this, so they don't make up for an
    // empty document.
    if (frame->Fields.size() < 2) {
      return errors::New("no fields found");
    }
    for (const auto& [tipped, tip] : tips) {
      // A tip that the document didn't meet still gets its column, holding null. If the type of
      // such a tip can't hold null, the conversion fails.
      if (!written.contains(tipped)) {
        TRY(AddNull(tipped, tip));
        frame->Fields.back()->Config = tip.Config ? std::make_shared<data::FieldConfig>(*tip.Config) : nullptr;
      }
    }
    return std::move(frame);
  }

 private:
  // Takes the value at `path` with everything beneath it, and leaves the path as it was unless it
  // fails, which ends the walk. {"a":{"b":[1,true]}} gives the columns "a.b[0]" and "a.b[1]";
  // objects and arrays get none of their own.
  Result<> Next() {
    const json::Kind kind = reader.Peek();
    if (reader.Failed()) {
      return errors::New("invalid value", reader.Status().Err());
    }
    // "Time" counts as a field, so 100,000 values fit beside it and whatever value comes next is
    // refused.
    if (frame->Fields.size() > MaxColumns) {
      return errors::Format("more than %d fields", MaxColumns);
    }
    // Objects and arrays count as well: {"a":{"b":[1,true]}} adds 0 + 1 + 3 + 6 + 6 = 16 bytes.
    sizeOfNames += path.size();
    if (sizeOfNames > MaxNames) {
      return errors::New("the names of the fields are too long");
    }
    switch (kind) {
      case json::Kind::String:
        // If a read fails, a meaningless column may be added, but the reader keeps its error, and
        // the Status calls in NextItems, NextMembers or ToFrame report it.
        Add(std::string(reader.ReadString()));
        return {};
      case json::Kind::Number:
        Add(reader.ReadDouble());
        return {};
      case json::Kind::Bool:
        Add(reader.ReadBool());
        return {};
      case json::Kind::Null:
        reader.SkipNull();
        return TakeNull();
      case json::Kind::Array:
        return NextItems();
      case json::Kind::Object:
        return NextMembers();
    }
    return {};
  }

  Result<> NextItems() {
    // Cutting the path back to this length removes just the index, so all the items share one
    // buffer.
    const size_t length = path.size();
    reader.BeginArray();
    for (size_t i = 0; reader.NextItem(); ++i) {
      path += text::Format("[%d]", i);
      TRY(Next());
      path.resize(length);
    }
    return reader.Status();
  }

  Result<> NextMembers() {
    const size_t length = path.size();
    reader.BeginObject();
    while (const std::optional<std::string_view> key = reader.NextKey()) {
      // There is no dot at the start of a name, but there is one after an index, as in "[0].a".
      path.append(length > 0 ? "." : "").append(*key);
      TRY(Next());
      path.resize(length);
    }
    return reader.Status();
  }

  template <class Value>
  void Add(Value value) {
    // The column can hold null although this value isn't one, so its type matches that of a tip
    // like "*float64" for the same name.
    frame->Fields.push_back(data::NewField<data::Optional<Value>>(path, {}, {std::move(value)}));
    written.insert(path);
  }

  /// Nothing tells the type of a null but a tip.
  Result<> TakeNull() {
    if (const auto tip = tips.find(path); tip != tips.end()) {
      return AddNull(path, tip->second);
    }
    static const log::Logger logger = log::New("live.pipeline");
    // One throttle serves all walks of the program, since a body that comes often would otherwise
    // log its nulls each time.
    static logging::Throttle throttle;
    if (throttle.Admits()) {
      logger.Warn("Skip nil field", "key", path);
    }
    return {};
  }

  Result<> AddNull(const std::string& name, const Field& tip) {
    if (!tip.Type.Nullable()) {
      return errors::Format("the type of field %q can't hold null", name);
    }
    // The one row stays as it was created, which is null for a type that can hold it.
    frame->Fields.push_back(data::NewFieldFromFieldType(tip.Type, 1));
    frame->Fields.back()->Name = name;
    written.insert(name);
    return {};
  }

  json::Reader reader;
  const std::map<std::string, Field>& tips;
  data::FramePtr frame;
  std::string path;
  size_t sizeOfNames = 0;
  // The names that have a column, so that ToFrame finds the missing tips without searching the
  // fields.
  std::unordered_set<std::string> written;
};

class AutoJsonConverter final : public Converter {
 public:
  AutoJsonConverter(AutoJsonConverterConfig config, const tasks::Clock& clock)
      : config(std::move(config)), clock(clock) {}

  std::string_view Type() const override { return "jsonAuto"; }

  Result<std::vector<ChannelFrame>> Convert(const Context& /*ctx*/, const Vars& vars, std::string_view body) override {
    return OnOwnChannel(TRY(Walk(body, config.FieldTips).ToFrame(vars.Path, clock.Now())));
  }

 private:
  const AutoJsonConverterConfig config;
  const tasks::Clock& clock;
};

/// How a column or a label gets its value: "$.a.b", "{x.a * 2}", or as it stands.
struct Expression {
  explicit Expression(std::string_view text) : Text(text) {
    if (text.starts_with('$')) {
      // Parsed once for all conversions. A constructor can't return an error, so that of a bad
      // path is kept and comes out of Find in each conversion that uses it.
      Path = jsonpath::Path::Parse(text);
    } else if (text.starts_with('{')) {
      // "{x.a * 2}" becomes "x.a * 2". It is only run later, by Payload::Run.
      Script = text::Trim(text, "{}");
    }
  }

  // Counts only if the other two are unset: a fixed label, or "#{now}", which starts with '#' and
  // so isn't taken for a script.
  std::string Text;
  std::optional<Result<jsonpath::Path>> Path;
  std::optional<std::string> Script;
};

/// What expressions are evaluated on.
class Payload {
 public:
  // A body that isn't JSON fails here, before any column is made. The payload refers to the
  // context and the body, so it must not outlive the call of Convert.
  static Result<Payload> Parse(const Context& ctx, std::string_view body) {
    return Payload(ctx, body, TRY(json::Parse(body)));
  }

  /// The one match, or nothing. `tooMany` is the error for several.
  Result<std::optional<json::Value>> Find(const Result<jsonpath::Path>& path, std::string_view tooMany) const {
    // Two matches are enough to tell one from several, so no more are asked for. The inner TRY
    // returns the error of a path that couldn't be parsed.
    const std::vector<json::Value> matches = TRY(TRY(path).Select(document, 2));
    if (matches.size() > 1) {
      return errors::New(std::string(tooMany));
    }
    return matches.empty() ? std::nullopt : std::optional(matches.front());
  }

  /// All scripts of a conversion share their variables, of which `x` is the document.
  Result<json::Value> Run(std::string_view script) {
    // Made for the first script, so a conversion with paths alone does without it. The body goes
    // in as the text of a variable and not as a part of the script, so quotes in it can't end a
    // literal. Callers give up the conversion on an error, so a runtime without `x` isn't used
    // again.
    if (!runtime) {
      runtime = std::make_unique<script::Runtime>();
      TRY(runtime->SetText("__body", body));
      TRY(runtime->Run(ctx, "var x = JSON.parse(__body)"));
    }
    return runtime->Run(ctx, script);
  }

 private:
  Payload(const Context& ctx, std::string_view body, json::Value document)
      : ctx(ctx), body(body), document(std::move(document)) {}

  const Context& ctx;
  std::string_view body;
  json::Value document;
  std::unique_ptr<script::Runtime> runtime;
};

class ExactJsonConverter final : public Converter {
 public:
  ExactJsonConverter(const ExactJsonConverterConfig& config, const tasks::Clock& clock) : clock(clock) {
    for (const Field& field : config.Fields.value_or(std::vector<Field>())) {
      // The reference holds only until the next column is added, when the vector may move its
      // elements. The column copies the field, because the settings live no longer than the call
      // of NewConverter.
      Column& column = columns.emplace_back(field, Expression(field.Value));
      for (const Label& label : field.Labels) {
        column.Labels.emplace_back(label.Name, Expression(label.Value));
      }
    }
  }

  std::string_view Type() const override { return "jsonExact"; }

  Result<std::vector<ChannelFrame>> Convert(const Context& ctx, const Vars& vars, std::string_view body) override {
    Payload payload = TRY(Payload::Parse(ctx, body));
    data::FramePtr frame = data::NewFrame(vars.Path);
    // The configured order matters: each column's value is evaluated before its labels, and a
    // script can use variables that an earlier one has set.
    for (const Column& column : columns) {
      if (!column.Field.Type.Valid()) {
        return errors::Format("field %q has no type", column.Field.Name);
      }
      data::Field& field = *frame->Fields.emplace_back(data::NewFieldFromFieldType(column.Field.Type, 1));
      field.Name = column.Field.Name;
      if (column.Field.Config) {
        field.SetConfig(*column.Field.Config);
      }
      TRY(Fill(field, column.Value, payload));
      if (!column.Labels.empty()) {
        field.Labels = TRY(LabelsOf(column, payload));
      }
    }
    return OnOwnChannel(std::move(frame));
  }

 private:
  struct Column {
    // The type needs its namespace here, as the member has the same name.
    pipeline::Field Field;
    Expression Value;
    std::vector<std::pair<std::string, Expression>> Labels;
  };

  // Sets the one row of the field. Text that is neither a path, a script nor "#{now}" leaves the
  // row as it was created.
  Result<> Fill(data::Field& field, const Expression& value, Payload& payload) const {
    if (value.Path) {
      return FillFromPath(field, TRY(payload.Find(*value.Path, "too many values")));
    }
    if (value.Script) {
      return FillFromScript(field, *value.Script, payload);
    }
    if (value.Text == "#{now}") {
      if (!field.Type().Time()) {
        return Unsupported(field);
      }
      field.Put(0, clock.Now());
    }
    return {};
  }

  // Without a match the row stays null if it can. With one, only "*string" and "*float64" are
  // supported: a string column takes nothing but a string, while a number column also accepts a
  // JSON null and stays null.
  static Result<> FillFromPath(data::Field& field, const std::optional<json::Value>& match) {
    if (!match) {
      return field.Nullable() ? Result<>() : errors::Format("no value for field %q, which can't hold null", field.Name);
    }
    if (field.Type() == data::types::NullableString) {
      if (!match->IsString()) {
        return errors::New("malformed string type");
      }
      field.Put(0, std::string(*match->AsString()));
    } else if (field.Type() != data::types::NullableFloat64) {
      return Unsupported(field);
    } else if (const std::optional<double> number = match->AsDouble()) {
      field.Put(0, *number);
    } else if (!match->IsNull()) {
      return errors::Format("malformed float64 type for %s: %s", field.Name, json::KindName(match->GetKind()));
    }
    return {};
  }

  // The type is checked before the script runs. The result must be a number or a bool as the
  // column demands; nothing is converted, so a script that returns "1" fails for both.
  static Result<> FillFromScript(data::Field& field, std::string_view script, Payload& payload) {
    const bool isNumber = field.Type() == data::types::NullableFloat64;
    if (!isNumber && field.Type() != data::types::NullableBool) {
      return Unsupported(field);
    }
    const json::Value value = TRY(payload.Run(script));
    if (isNumber) {
      if (!value.IsNumber()) {
        return errors::Format("unexpected return value: %s", json::KindName(value.GetKind()));
      }
      field.Put(0, *value.AsDouble());
    } else {
      if (!value.IsBool()) {
        return errors::New("unexpected return value");
      }
      field.Put(0, *value.AsBool());
    }
    return {};
  }

  static Error Unsupported(const data::Field& field) {
    return errors::Format("unsupported field type: %s (%s)", field.Type(), field.Name);
  }

  static Result<data::Labels> LabelsOf(const Column& column, Payload& payload) {
    data::Labels labels;
    for (const auto& [name, expression] : column.Labels) {
      // The later of two labels with the same name wins.
      labels.insert_or_assign(name, TRY(TextOf(expression, payload)));
    }
    return labels;
  }

  // A path without a match gives an empty label, and a match of another kind than string gives its
  // text. A script is held to more: it must return a string.
  static Result<std::string> TextOf(const Expression& expression, Payload& payload) {
    if (expression.Path) {
      const auto match = TRY(payload.Find(*expression.Path, "too many values for a label"));
      return match ? match->String() : "";
    }
    if (!expression.Script) {
      return expression.Text;
    }
    const json::Value value = TRY(payload.Run(*expression.Script));
    if (!value.IsString()) {
      return errors::Format("unexpected return value: %v (%s), script: %s", value, json::KindName(value.GetKind()),
                            *expression.Script);
    }
    return value.String();
  }

  const tasks::Clock& clock;
  std::vector<Column> columns;
};

}  // namespace

// "jsonAuto" works without settings and "jsonFrame" has none, but the other two fail here if
// theirs are missing. The clock is kept by reference and must outlive the converter.
Result<std::unique_ptr<Converter>> NewConverter(const ConverterConfig& config, const tasks::Clock& clock) {
  if (config.Type == "jsonAuto") {
    return std::make_unique<AutoJsonConverter>(config.AutoJsonConverterConfig.value_or(AutoJsonConverterConfig()),
                                               clock);
  }
  if (config.Type == "jsonExact") {
    const ExactJsonConverterConfig settings = TRY(Required(config.ExactJsonConverterConfig, config.Type));
    return std::make_unique<ExactJsonConverter>(settings, clock);
  }
  if (config.Type == "influxAuto") {
    AutoInfluxConverterConfig settings = TRY(Required(config.AutoInfluxConverterConfig, config.Type));
    return std::make_unique<AutoInfluxConverter>(std::move(settings), clock);
  }
  if (config.Type == "jsonFrame") {
    return std::make_unique<JsonFrameConverter>();
  }
  return errors::Format("unknown converter type: %s", config.Type);
}

}  // namespace lumeris::pipeline
