/*
 * Turns the "evaluator" of a condition into a function that tells whether a value fires.
 * NewAlertEvaluator picks the kind by its type, and the parameters are checked while reading, so
 * the function itself has no way to fail. It owns copies of its numbers and needs the model no
 * longer.
 */
#include "pkg/services/alerting/conditions/evaluator.h"

#include <algorithm>

#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/alerting/validation_error.h"

namespace lumeris::alerting::conditions {
namespace {

// Uses the first parameter only and compares strictly: "gt" with 5 fires for 5.1 but not for 5.
Result<AlertEvaluator> NewThresholdEvaluator(bool isAbove, const json::Value& params) {
  if (params.At(0).IsNull()) {
    return errors::Format("evaluator '%s' is missing the threshold parameter", isAbove ? "IS ABOVE" : "IS BELOW");
  }
  const std::optional<double> threshold = params.At(0).AsDouble();
  if (!threshold) {
    return errors::New("evaluator has invalid parameter");
  }
  return [isAbove, threshold = *threshold](const null::Float& value) {
    return value.Valid && (isAbove ? value.Float64 > threshold : value.Float64 < threshold);
  };
}

Result<AlertEvaluator> NewRangedEvaluator(bool isWithin, const json::Value& params) {
  if (params.Size() == 0) {
    return errors::Of(ValidationError{"Evaluator missing threshold parameter"});
  }
  const std::optional<double> first = params.At(0).AsDouble();
  if (!first) {
    return errors::Of(ValidationError{"Evaluator has invalid parameter"});
  }
  const std::optional<double> second = params.At(1).AsDouble();
  if (!second) {
    return errors::Of(ValidationError{"Evaluator has invalid second parameter"});
  }
  const auto [lower, upper] = std::minmax(*first, *second);
  // minmax returns references to the two locals. These captures copy the numbers, so the function
  // can outlive the call.
  return [isWithin, lower = lower, upper = upper](const null::Float& value) {
    const double number = value.Float64;
    // The bounds themselves never fire: with 5 and 10, neither kind does for 5 or for 10.
    return value.Valid && (isWithin ? lower < number && number < upper : number < lower || upper < number);
  };
}

}  // namespace

Result<AlertEvaluator> NewAlertEvaluator(const simplejson::Json& model) {
  const std::string type = model.Get("type").MustString();
  const json::Value params = model.Get("params");
  if (type.empty()) {
    return errors::New("evaluator missing type property");
  }
  if (type == "gt" || type == "lt") {
    return NewThresholdEvaluator(type == "gt", params);
  }
  if (type == "within_range" || type == "outside_range") {
    return NewRangedEvaluator(type == "within_range", params);
  }
  // Ignores "params". A valid NaN isn't null and doesn't fire.
  if (type == "no_value") {
    return [](const null::Float& value) { return !value.Valid; };
  }
  return errors::Format("evaluator invalid evaluator type: %s", type);
}

}  // namespace lumeris::alerting::conditions
