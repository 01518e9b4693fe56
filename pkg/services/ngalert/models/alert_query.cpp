/*
 * Reads, writes and prepares the queries of alert rules. Time ranges go through `WrittenRange`,
 * whose `Seconds` turn a span into a number and back in JSON and YAML. A query's model is parsed
 * by `ReadModel` and written by `WriteModel`, which fills in defaults, so `GetModel` and `PreSave`
 * produce the same text from the same model, while `GetQuery` only looks up the expression.
 */
#include "base/json/json.h"
#include "base/yaml/yaml.h"
#include "pkg/expr/data_source.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::ngalert::models {
namespace {

constexpr double DefaultMaxDataPoints = 43200;  // A point a second for twelve hours.
constexpr double DefaultIntervalMS = 1000;

// The largest whole number of seconds that a `Duration` holds, as the division drops the rest.
constexpr int64_t MaxSeconds = Duration::max() / 1s;

/// A span as documents have it: a number of seconds.
struct Seconds {
  Duration Span{};

  Result<> WriteJSON(json::Writer& writer) const {
    return writer.Double(std::chrono::duration<double>(Span).count()).Status();
  }

  Result<> ReadJSON(json::Reader& reader) {
    const json::Value value = reader.ReadValue();
    TRY(reader.Status());
    const std::optional<double> number = value.AsDouble();
    // A value that gives no number is passed on as `nullopt`, so that `Set` refuses it with the
    // same message as one out of range.
    return Set(number ? data::Truncate<int64_t>(*number) : std::nullopt, value.String());
  }

  Result<> WriteYAML(yaml::Writer& writer) const {
    // `ReadYAML` takes integers only, so whole seconds are written as an integer, such as 600, to
    // be readable again.
    return (Span % 1s == 0s ? writer.Int(Span / 1s) : writer.Double(std::chrono::duration<double>(Span).count()))
        .Status();
  }

  Result<> ReadYAML(const yaml::Node& node) {
    return Set(node.GetKind() == yaml::Kind::Integer ? node.AsInt64() : std::nullopt, node.ToJson().String());
  }

 private:
  Result<> Set(std::optional<int64_t> seconds, const std::string& written) {
    // The bounds are checked before the multiplication, which could overflow beyond them. On
    // failure `Span` keeps its old value.
    if (!seconds || *seconds > MaxSeconds || *seconds < -MaxSeconds) {
      return errors::Format("invalid duration %v", written);
    }
    Span = *seconds * 1s;
    return {};
  }
};
DESCRIBE_OPAQUE(Seconds);

/// A `RelativeTimeRange` as documents have it.
struct WrittenRange {
  Seconds From;
  Seconds To;
};
DESCRIBE(WrittenRange, FIELD(From, .json = "from"), FIELD(To, .json = "to"));

/// The properties of a query's model, with all numbers as doubles.
Result<json::Value> ReadModel(const json::Raw& model) {
  const auto failure = [](const Error& cause) { return errors::Format("failed to unmarshal query model: %w", cause); };
  json::Value properties = TRY_OR(json::Parse(model.Text, json::Numbers::Double), failure(error));
  // A model of null counts as an empty object, so `WriteModel` still gives it the defaults.
  if (properties.IsNull()) {
    return json::Value::Object();
  }
  if (!properties.IsObject()) {
    return failure(errors::Format("it is no object but of type %s", json::KindName(properties.GetKind())));
  }
  return properties;
}

void SetDefault(json::Value& properties, std::string_view name, double value) {
  // A missing property, one that isn't a number and a zero are treated alike: a "maxDataPoints" of
  // 0 becomes 43200, while 100 stays.
  if (properties[name].AsDouble().value_or(0) == 0) {
    properties.Set(name, value);
  }
}

Result<std::string> WriteModel(json::Value properties) {
  SetDefault(properties, "maxDataPoints", DefaultMaxDataPoints);
  SetDefault(properties, "intervalMs", DefaultIntervalMS);
  return TRY_OR(json::Marshal(properties), errors::Format("unable to marshal query model: %w", error));
}

}  // namespace

DESCRIBE(RelativeTimeRange, FIELD(From), FIELD(To));

DESCRIBE(AlertQuery, FIELD(RefID, .json = "refId"), FIELD(QueryType, .json = "queryType"),
         FIELD(RelativeTimeRange, .json = "relativeTimeRange"), FIELD(DatasourceUID, .json = "datasourceUid"),
         FIELD(Model, .json = "model"));

DESCRIBE(Condition, FIELD(Condition, .json = "condition"), FIELD(Data, .json = "data"));

Result<> RelativeTimeRange::WriteJSON(json::Writer& writer) const {
  return json::Write(writer, WrittenRange{{From}, {To}});
}

Result<> RelativeTimeRange::ReadJSON(json::Reader& reader) {
  // Starts from the present values and is copied back only after a successful read, so a failed
  // one changes nothing.
  WrittenRange range{{From}, {To}};
  TRY(json::Read(reader, range));
  *this = {range.From.Span, range.To.Span};
  return {};
}

Result<> RelativeTimeRange::WriteYAML(yaml::Writer& writer) const {
  return yaml::Write(writer, WrittenRange{{From}, {To}});
}

Result<> RelativeTimeRange::ReadYAML(const yaml::Node& node) {
  WrittenRange range{{From}, {To}};
  TRY(yaml::Read(node, range));
  *this = {range.From.Span, range.To.Span};
  return {};
}

bool AlertQuery::IsExpression() const {
  return expr::IsDataSource(DatasourceUID);
}

Result<std::string> AlertQuery::GetQuery() const {
  const json::Value properties = TRY(ReadModel(Model));
  const json::Value* expression = properties.Find("expr");
  if (expression == nullptr) {
    // A model without "expr" has an error of its own, apart from the one for an "expr" that isn't
    // a string.
    return ErrQueryExprMissing;
  }
  if (!expression->IsString()) {
    return errors::Format("failed to cast query to string: %v", *expression);
  }
  return expression->String();
}

Result<std::string> AlertQuery::GetModel() const {
  return WriteModel(TRY(ReadModel(Model)));
}

Result<> AlertQuery::PreSave() {
  const auto noQueryType = [](const Error& cause) {
    return errors::Format("failed to set query type to query model: %w", cause);
  };
  const json::Value properties = TRY_OR(ReadModel(Model), noQueryType(error));
  // The model's type wins over the field. If the model has none, the field stays as it was.
  if (const json::Value* type = properties.Find("queryType")) {
    if (!type->IsString()) {
      return noQueryType(errors::Format("failed to get queryType from query model: %v", *type));
    }
    QueryType = type->String();
  }
  Model.Text = TRY(WriteModel(properties));
  // `From` has to be greater than `To`: 600 s to 0 s passes, and equal ends fail. Expressions are
  // exempt. The query type and the model have already been updated when this fails.
  if (!IsExpression() && RelativeTimeRange.To >= RelativeTimeRange.From) {
    return errors::Format("invalid relative time range: {From:%v To:%v}", RelativeTimeRange.From, RelativeTimeRange.To);
  }
  return {};
}

}  // namespace lumeris::ngalert::models
