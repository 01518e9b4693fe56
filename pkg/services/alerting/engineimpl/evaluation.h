#pragma once

#include "pkg/services/alerting/condition.h"

namespace lumeris::alerting {

/// Evaluates the conditions of the rule. The first that fails ends it, and its error stays in the evaluation.
void Evaluate(const Context& ctx, EvalContext& evaluation, const ConditionServices& services);

/// The state that the rule gets after an evaluation.
models::AlertStateType GetNewState(const EvalContext& evaluation, const Time& now);

/// Fills "${tag}" in the rule's name and message with the values that the series have for the tag. Call it only once:
/// a value may itself look like a placeholder.
void EvaluateNotificationTemplateFields(EvalContext& evaluation);

}  // namespace lumeris::alerting
