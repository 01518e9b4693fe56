/*
 * Turns the JSON models of "math", "reduce" and "resample" into commands and runs them. Each
 * `Unmarshal` function reads the members it needs, fails with a message at the first one that is
 * wrong, and hands the values to a command whose fields are constant. `Execute` later looks up the
 * input by its reference id, takes from the shared budget and names the results after the
 * command's own query, apart from values without data.
 */
#include "pkg/expr/commands.h"

#include "base/json/json.h"
#include "base/time/duration_text.h"
#include "pkg/expr/mathexp/expr.h"
#include "pkg/expr/mathexp/reduce.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::expr {
namespace {

using mathexp::Budget;
using mathexp::NoData;
using mathexp::Number;
using mathexp::ReduceMapper;
using mathexp::Results;
using mathexp::Series;
using mathexp::Value;
using mathexp::Vars;

// Gives a reference into `vars`, which must outlive it. The empty list is static so that the
// reference also holds for an id that isn't there.
const std::vector<Value>& ValuesOf(const Vars& vars, const std::string& refID) {
  static const std::vector<Value> none;
  const auto found = vars.find(refID);
  return found != vars.end() ? found->second.Values : none;
}

/// The reference id in "$A" or "A".
std::string Referenced(std::string_view expression) {
  // Only one "$" is taken off, so "$$A" refers to a query that is itself named "$A".
  return std::string(expression.substr(expression.starts_with('$') ? 1 : 0));
}

/// A text member of a model. The error is `missing` when there is none, and `format` with the type when it is no text.
Result<std::string> ReadText(const json::Value& model, std::string_view key, std::string_view missing,
                             std::string_view format) {
  // A member that is present but null isn't missing: it goes on to the type check and is reported
  // as "<nil>".
  const json::Value* member = model.Find(key);
  if (member == nullptr) {
    return errors::New(std::string(missing));
  }
  if (!member->IsString()) {
    return errors::Format(format, TypeName(*member));
  }
  return std::string(*member->AsString());
}

// Holds an expression that is already parsed, so syntax errors show when the command is made and
// not when it runs. A variable used twice is also listed twice by `NeedsVars`: "$S + ${S}" gives S
// and S.
class MathCommand final : public Command {
 public:
  MathCommand(std::string_view refID, mathexp::Expr expression) : refID(refID), expression(std::move(expression)) {}

  std::vector<std::string> NeedsVars() const override { return expression.VarNames(); }

  Result<Results> Execute(const Context& ctx, const Vars& vars, Budget& budget) const override {
    return expression.Execute(ctx, refID, vars, budget);
  }

 private:
  const std::string refID;
  const mathexp::Expr expression;
};

// Makes one value of each input value, in the same order. Series are reduced, while numbers and
// values without data pass through.
class ReduceCommand final : public Command {
 public:
  ReduceCommand(std::string_view refID, std::string reducer, std::string varToReduce, ReduceMapper mapper)
      : refID(refID), reducer(std::move(reducer)), varToReduce(std::move(varToReduce)), mapper(mapper) {}

  std::vector<std::string> NeedsVars() const override { return {varToReduce}; }

  Result<Results> Execute(const Context& /*ctx*/, const Vars& vars, Budget& budget) const override {
    const std::vector<Value>& values = ValuesOf(vars, varToReduce);
    // Each input makes one result of a single point, so the cost is known beforehand and a spent
    // budget stops the command before it computes anything.
    TRY_OR(budget.Take(1, values.size()), errors::Format("reducing %w", error));
    Results results;
    for (const Value& value : values) {
      if (value.As<NoData>() != nullptr) {
        results.Values.emplace_back(NoData());
      } else if (const auto* number = value.As<Number>()) {
        results.Values.emplace_back(PassOn(*number));
      } else if (const auto* series = value.As<Series>()) {
        results.Values.emplace_back(TRY(series->Reduce(refID, reducer, mapper)));
      } else {
        // One value of another type, such as a scalar, fails the whole command, and the results
        // made so far are dropped.
        return errors::Format("can only reduce type series, got type %v", value.Type());
      }
    }
    return results;
  }

 private:
  // The number gets this command's name and keeps its labels and value. Neither reducer nor mapper
  // is applied, so a NaN stays one even in the mode "replaceNN". The metadata is new and holds
  // only the warning.
  Number PassOn(const Number& number) const {
    auto meta = std::make_shared<data::FrameMeta>();
    meta->Notices.push_back(
        {.Severity = data::NoticeSeverity::Warning,
         .Text = text::Format("Reduce operation is not needed. Input query or expression %s is already reduced data.",
                              varToReduce)});
    return {.Name = refID, .Labels = number.Labels, .Value = number.Value, .Meta = std::move(meta)};
  }

  const std::string refID;
  const std::string reducer;
  const std::string varToReduce;
  const ReduceMapper mapper;
};

class ResampleCommand final : public Command {
 public:
  ResampleCommand(std::string_view refID, Duration window, std::string varToResample, std::string downsampler,
                  std::string upsampler, const TimeRange& timeRange)
      : refID(refID),
        window(window),
        varToResample(std::move(varToResample)),
        downsampler(std::move(downsampler)),
        upsampler(std::move(upsampler)),
        timeRange(timeRange) {}

  std::vector<std::string> NeedsVars() const override { return {varToResample}; }

  Result<Results> Execute(const Context& /*ctx*/, const Vars& vars, Budget& budget) const override {
    const std::vector<Value>& values = ValuesOf(vars, varToResample);
    // All types are checked before the grid is made, so a wrong input costs no budget and the
    // second loop can use `As<Series>()` without a check. Unlike in "reduce", a value without data
    // is an error here.
    for (const Value& value : values) {
      if (value.As<Series>() == nullptr) {
        return errors::Format("can only resample type series, got type %v", value.Type());
      }
    }
    Results results;
    // Has to come before the grid: without input, even a window longer than the time range is no
    // error.
    if (values.empty()) {
      return results;
    }
    // One grid serves all the series, so their points fall on the same times. A window of 10s over
    // the seconds 0 to 20 gives 0, 10 and 20.
    const data::FieldPtr grid = TRY(mathexp::NewGrid(window, timeRange.From, timeRange.To, values.size(), budget));
    for (const Value& value : values) {
      results.Values.emplace_back(TRY(value.As<Series>()->Resample(refID, grid, downsampler, upsampler)));
    }
    return results;
  }

 private:
  const std::string refID;
  const Duration window;
  const std::string varToResample;
  const std::string downsampler;
  const std::string upsampler;
  const TimeRange timeRange;
};

// Says what to do with points that are no numbers. Without settings, or with a mode that is absent
// or empty, the default mapper is used. Modes are compared exactly, so "DropNN" is refused, and a
// mode that is no text ends up in the same error.
Result<ReduceMapper> ReadMapper(std::string_view refID, const json::Value& model) {
  const json::Value* settings = model.Find("settings");
  if (settings == nullptr) {
    return ReduceMapper();
  }
  if (!settings->IsObject()) {
    return errors::Format("field settings must be an object, got %s for refId %v", TypeName(*settings), refID);
  }
  const json::Value* mode = settings->Find("mode");
  if (mode == nullptr || mode->AsString() == "") {
    return ReduceMapper();
  }
  if (mode->AsString() == "dropNN") {
    return ReduceMapper{ReduceMapper::DropNonNumber};
  }
  if (mode->AsString() != "replaceNN") {
    return errors::Format("reducer mode '%s' is not supported. Supported only: [dropNN,replaceNN]", *mode);
  }
  const json::Value* replacement = settings->Find("replaceWithValue");
  if (replacement == nullptr) {
    return errors::New("setting replaceWithValue must be specified when mode is 'replaceNN'");
  }
  if (!replacement->IsNumber()) {
    return errors::Format("setting replaceWithValue must be a number, got %s", TypeName(*replacement));
  }
  ReduceMapper mapper{ReduceMapper::ReplaceNonNumberWithValue};
  // A JSON number may still not fit a double: 1e999 passes the check above and fails here.
  TRY_OR(json::FromValue(*replacement, mapper.Value), errors::Format("setting replaceWithValue: %w", error));
  return mapper;
}

}  // namespace

std::string_view TypeName(const json::Value& value) {
  switch (value.GetKind()) {
    case json::Kind::Null:
      return "<nil>";
    case json::Kind::Bool:
      return "bool";
    case json::Kind::Number:
      return "float64";
    case json::Kind::String:
      return "string";
    case json::Kind::Array:
      return "list";
    case json::Kind::Object:
      return "map";
  }
  // The switch has no default, so that a compiler can warn when a kind is added. This return is
  // for a value outside the listed kinds.
  return "<nil>";
}

Result<std::unique_ptr<Command>> UnmarshalMathCommand(std::string_view refID, const json::Value& model) {
  const std::string text = TRY(ReadText(model, "expression", "command is missing an expression",
                                        "math expression is expected to be a string, got %s"));
  mathexp::Expr expression = TRY_OR(mathexp::Expr::New(text), errors::Format("invalid math command type: %w", error));
  return std::make_unique<MathCommand>(refID, std::move(expression));
}

Result<std::unique_ptr<Command>> UnmarshalReduceCommand(std::string_view refID, const json::Value& model) {
  const std::string expression =
      TRY(ReadText(model, "expression",
                   "no expression ID is specified to reduce. Must be a reference to an existing query or expression",
                   "expression ID is expected to be a string, got %s"));
  std::string reducer =
      TRY(ReadText(model, "reducer", "no reducer specified", "expected reducer to be a string, got %s"));
  // The settings are read before the reducer's name is checked, so a model with both wrong reports
  // the settings.
  const ReduceMapper mapper = TRY(ReadMapper(refID, model));
  // Only the check matters here and the function found is dropped. An unknown reducer thus fails
  // while the model is read, and the command keeps the name.
  TRY(mathexp::GetReduceFunc(reducer));
  return std::make_unique<ReduceCommand>(refID, std::move(reducer), Referenced(expression), mapper);
}

Result<std::unique_ptr<Command>> UnmarshalResampleCommand(std::string_view refID, const json::Value& model,
                                                          const TimeRange& timeRange) {
  const std::string expression = TRY(ReadText(
      model, "expression", "no expression ID to resample. must be a reference to an existing query or expression",
      "expected resample input variable to be type string, but got type %s"));
  const std::string window =
      TRY(ReadText(model, "window", "no time duration specified for the window in resample command",
                   "resample window is expected to be a string, got %s"));
  std::string downsampler = TRY(ReadText(model, "downsampler", "no downsampler function specified in resample command",
                                         "expected resample downsampler to be a string, got type %s"));
  std::string upsampler = TRY(ReadText(model, "upsampler", "no upsampler specified in resample command",
                                       "expected resample upsampler to be a string, got type %s"));
  // The window is parsed only after all texts are read, so a missing sampler is reported before a
  // malformed duration. The names of the samplers aren't checked here; even empty ones are taken.
  const Duration span =
      TRY_OR(ParseExtendedDuration(window),
             errors::Format("failed to parse resample \"window\" duration field %q: %w", window, error));
  return std::make_unique<ResampleCommand>(refID, span, Referenced(expression), std::move(downsampler),
                                           std::move(upsampler), timeRange);
}

}  // namespace lumeris::expr
