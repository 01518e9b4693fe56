/*
 * Turns a JSON list of conditions into a command that reduces each condition's input to numbers
 * and tests them against thresholds. `UnmarshalConditionsCmd` checks the conditions up front, so
 * `Execute` can rely on known reducers and on the parameters that each evaluator needs. `Execute`
 * then joins the outcomes from left to right into one number, 1 or 0, or null for no data, and
 * puts the values that matched into its metadata.
 */
#include "pkg/expr/classic/classic.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "pkg/expr/classic/reduce.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::classic {
namespace {

using mathexp::NullableFloat;
using mathexp::Number;
using mathexp::Series;

struct ConditionEvalJSON {
  std::vector<double> Params;
  std::string Type;
};
DESCRIBE(ConditionEvalJSON, FIELD(Params, .json = "params"), FIELD(Type, .json = "type"));

struct ConditionOperatorJSON {
  std::string Type;
};
DESCRIBE(ConditionOperatorJSON, FIELD(Type, .json = "type"));

struct ConditionQueryJSON {
  std::vector<std::string> Params;
};
DESCRIBE(ConditionQueryJSON, FIELD(Params, .json = "params"));

struct ConditionReducerJSON {
  std::string Type;
};
DESCRIBE(ConditionReducerJSON, FIELD(Type, .json = "type"));

struct ConditionJSON {
  ConditionEvalJSON Evaluator;
  ConditionOperatorJSON Operator;
  ConditionQueryJSON Query;
  ConditionReducerJSON Reducer;
};
DESCRIBE(ConditionJSON, FIELD(Evaluator, .json = "evaluator"), FIELD(Operator, .json = "operator"),
         FIELD(Query, .json = "query"), FIELD(Reducer, .json = "reducer"));

/// Says whether a number is worth an alert.
class Evaluator {
 public:
  static Result<Evaluator> New(const ConditionEvalJSON& model) {
    const std::string& type = model.Type;
    const bool isRange = type == "within_range" || type == "outside_range";
    if (type != "gt" && type != "lt" && type != "no_value" && !isRange) {
      return errors::Format("evaluator invalid evaluator type: %s", type);
    }
    // Further parameters are ignored, and `no_value` needs none.
    if ((type == "gt" || type == "lt") && model.Params.empty()) {
      return errors::Format("evaluator '%v' is missing the threshold parameter", type);
    }
    if (isRange && model.Params.size() != 2) {
      return errors::New("ranged evaluator requires 2 parameters");
    }
    return Evaluator(type, model.Params);
  }

  // NaN isn't null, and it fires in no case: `no_value` wants a null, and each comparison here
  // with NaN is false.
  bool Fires(NullableFloat value) const {
    if (!value || type == "no_value") {
      return !value && type == "no_value";
    }
    if (type == "gt" || type == "lt") {
      return type == "gt" ? *value > params[0] : *value < params[0];
    }
    // The bounds may come in either order and belong to neither range: with 10 and 5, 7 is within,
    // 4 is outside, and 5 itself fires neither type.
    const auto [lower, upper] = std::ranges::minmax(params);
    return type == "within_range" ? lower < *value && *value < upper : *value < lower || upper < *value;
  }

 private:
  // Private, so that `New` has checked the parameters that `Fires` indexes.
  Evaluator(std::string type, std::vector<double> params) : type(std::move(type)), params(std::move(params)) {}

  std::string type;
  std::vector<double> params;
};

struct Condition {
  std::string InputRefID;
  classic::Reducer Reducer;
  classic::Evaluator Evaluator;
  bool IsOr;  ///< How it joins those before it.
};

/// `number` counts from 1.
Result<Condition> NewCondition(const ConditionJSON& model, size_t number) {
  const std::string& joined = model.Operator.Type;
  // The first condition's operator isn't checked, since `Execute` doesn't use it.
  if (number > 1 && joined != "and" && joined != "or") {
    return errors::Format("condition %v operator must be `and` or `or`", number);
  }
  // The first parameter is the variable that the condition reads; any others are ignored.
  if (model.Query.Params.empty() || model.Query.Params[0].empty()) {
    return errors::Format("condition %v is missing the query RefID argument", number);
  }
  const Reducer reducer = FindReducer(model.Reducer.Type);
  if (reducer == nullptr) {
    return errors::Format("invalid reducer '%v' in condition %v", model.Reducer.Type, number);
  }
  Evaluator evaluator = TRY(Evaluator::New(model.Evaluator));
  return Condition{model.Query.Params[0], reducer, std::move(evaluator), joined == "or"};
}

json::Value Match(std::string_view metric, const mathexp::SharedLabels& labels, NullableFloat value) {
  return json::Value::Object({
      {"value", value ? text::FormatFloat(*value, text::FloatLayout::Plain) : ""},
      {"metric", metric},
      {"labels", labels ? json::Value::ObjectOf(*labels) : json::Value()},
  });
}

class ConditionsCmd final : public expr::Command {
 public:
  explicit ConditionsCmd(std::vector<Condition> conditions) : conditions(std::move(conditions)) {}

  // A variable that two conditions read is listed twice.
  std::vector<std::string> NeedsVars() const override {
    std::vector<std::string> refIDs;
    std::ranges::transform(conditions, std::back_inserter(refIDs), &Condition::InputRefID);
    return refIDs;
  }

  Result<mathexp::Results> Execute(const Context& /*ctx*/, const mathexp::Vars& vars,
                                   mathexp::Budget& budget) const override {
    // These values last only when there are no conditions, and the result is then null.
    Outcome all{.Fires = true, .HasNoData = true};
    json::Value matches = json::Value::Array();
    for (const Condition& condition : conditions) {
      const Outcome own = TRY(Evaluate(condition, vars, matches, budget));
      if (&condition == &conditions.front()) {
        all = own;
      } else if (condition.IsOr) {
        // There is no precedence: A or B and C is read as (A or B) and C. If A fires with data and
        // B has none, `or` gives both fires and no data, and the result of the two is null.
        all = {all.Fires || own.Fires, all.HasNoData || own.HasNoData};
      } else {
        all = {all.Fires && own.Fires, all.HasNoData && own.HasNoData};
      }
      // An input of nulls under `no_value` has by now added its own match, and gets this entry as
      // well.
      if (own.HasNoData) {
        matches.Append(Match("NoData", nullptr, {}));
        all.HasNoData = true;  // Until a condition with data follows that is joined by "and".
      }
    }
    // A lack of data outweighs firing, and as null it can be told apart from conditions that don't
    // fire, which give 0.
    const NullableFloat result = all.HasNoData ? std::nullopt : NullableFloat(all.Fires ? 1 : 0);
    auto meta = std::make_shared<data::FrameMeta>();
    meta->Custom = std::move(matches);
    return mathexp::Results{{Number{.Value = result, .Meta = std::move(meta)}}};
  }

 private:
  struct Outcome {
    bool Fires = false;
    bool HasNoData = false;
  };

  static Result<Outcome> Evaluate(const Condition& condition, const mathexp::Vars& vars, json::Value& matches,
                                  mathexp::Budget& budget) {
    // Stays so for an unknown variable and for one without values.
    Outcome outcome{.Fires = false, .HasNoData = true};
    const auto input = vars.find(condition.InputRefID);
    if (input == vars.end()) {
      return outcome;
    }
    for (const mathexp::Value& value : input->second.Values) {
      const auto* series = value.As<Series>();
      const auto* number = value.As<Number>();
      // Series, numbers and no-data values are accepted; a value of another kind ends the whole
      // evaluation.
      if (series == nullptr && number == nullptr && value.As<mathexp::NoData>() == nullptr) {
        return errors::Format("can only reduce type series, got type %v", value.Type());
      }
      // A series goes through the reducer, a number is taken as it is, and no data becomes null,
      // which `no_value` can fire on.
      const NullableFloat reduced = series != nullptr   ? condition.Reducer(*series)
                                    : number != nullptr ? number->Value
                                                        : std::nullopt;
      if (condition.Evaluator.Fires(reduced)) {
        // Taken before the match is stored, so a used-up budget ends the run instead of letting
        // the list grow.
        TRY_OR(budget.Take(1), errors::Format("matching conditions %w", error));
        const std::string metric = series != nullptr ? series->GetName() : number != nullptr ? number->Name : "";
        matches.Append(Match(metric, value.GetLabels(), reduced));
        outcome.Fires = true;
      }
      // One value that isn't null is enough to clear this: null, 3, null gives false.
      outcome.HasNoData &= !reduced;
    }
    return outcome;
  }

  const std::vector<Condition> conditions;
};

}  // namespace

Result<std::unique_ptr<expr::Command>> UnmarshalConditionsCmd(const json::Value& model) {
  std::vector<ConditionJSON> models;
  TRY_OR(json::FromValue(model["conditions"], models),
         errors::Format("failed to unmarshal remarshaled classic condition body: %w", error));
  std::vector<Condition> conditions;
  for (const ConditionJSON& condition : models) {
    // The number is the count so far plus one, so a message names the first faulty condition,
    // counting from 1.
    conditions.push_back(TRY(NewCondition(condition, conditions.size() + 1)));
  }
  return std::make_unique<ConditionsCmd>(std::move(conditions));
}

}  // namespace lumeris::classic
