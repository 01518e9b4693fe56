#pragma once

#include <memory>

#include "pkg/services/ngalert/eval/eval.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "plugin-sdk/data/labels.h"

namespace lumeris::ngalert::state {

/// One version of a rule, with what its evaluations have in common. Made once for the version, then shared.
struct PreparedRule {
  /// `extraLabels` are the system's own, which no label of the rule or of a series replaces.
  PreparedRule(models::AlertRulePtr rule, data::Labels extraLabels)
      : Rule(std::move(rule)), ExtraLabels(std::move(extraLabels)), Condition(Rule->GetEvalCondition()) {}

  models::AlertRulePtr Rule;
  data::Labels ExtraLabels;
  eval::PreparedCondition Condition;
};

using PreparedRulePtr = std::shared_ptr<const PreparedRule>;

}  // namespace lumeris::ngalert::state
