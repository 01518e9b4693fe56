#pragma once

#include <functional>

#include "pkg/components/null/float.h"

namespace lumeris::simplejson {
class Json;
}

namespace lumeris::alerting::conditions {

/// Whether a value fires. Only a "no_value" evaluator does for one that is null, and none does for NaN.
using AlertEvaluator = std::function<bool(const null::Float& value)>;

/// Reads the "evaluator" of a condition: its "type" and the numbers in "params".
Result<AlertEvaluator> NewAlertEvaluator(const simplejson::Json& model);

}  // namespace lumeris::alerting::conditions
