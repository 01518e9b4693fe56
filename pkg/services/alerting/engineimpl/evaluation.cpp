/*
 * Runs the conditions of a rule, joins their results into one verdict, turns that into the rule's
 * next state and fills the tag placeholders in its texts. The three public functions share only
 * the EvalContext: Evaluate writes the error, the flags and the matches, GetNewState decides from
 * the error and the flags, and EvaluateNotificationTemplateFields takes its values from the
 * matches. Both therefore rely on Evaluate having run before them.
 */
#include "pkg/services/alerting/engineimpl/evaluation.h"

#include "base/tasks/clock.h"
#include "base/text/ascii.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"

namespace lumeris::alerting {
namespace {

using models::AlertStateType;

AlertStateType StateOfOutcome(const EvalContext& evaluation) {
  static const log::Logger logger = log::New("alerting.evalContext");
  const Rule& rule = evaluation.Rule;
  // The error is checked first because the flags say nothing after a failure: if the very first
  // condition fails, Evaluate leaves both of them true.
  if (evaluation.Error) {
    logger.Error("Alert Rule Result Error", "ruleId", rule.ID, "name", rule.Name, "error", *evaluation.Error,
                 "changing state to", rule.ExecutionErrorState);
    return rule.ExecutionErrorState == models::ExecutionErrorKeepState ? evaluation.PrevAlertState
                                                                       : rule.ExecutionErrorState.ToAlertState();
  }
  if (evaluation.Firing) {
    return models::AlertStateAlerting;
  }
  if (evaluation.NoDataFound) {
    logger.Info("Alert Rule returned no data", "ruleId", rule.ID, "name", rule.Name, "changing state to",
                rule.NoDataState);
    return rule.NoDataState == models::NoDataKeepState ? evaluation.PrevAlertState : rule.NoDataState.ToAlertState();
  }
  return models::AlertStateOK;
}

bool IsWordByte(char byte) {
  return text::IsAsciiAlphanumeric(byte) || byte == '_';
}

/// Whether a word begins or ends before the byte at `place`.
bool IsWordBoundary(std::string_view text, size_t place) {
  const bool before = place > 0 && IsWordByte(text[place - 1]);
  const bool after = place < text.size() && IsWordByte(text[place]);
  return before != after;
}

// Tries each occurrence, since an early one may lie inside a longer word: in "web, we" the "we" at
// 0 runs on into "b", but the one at 5 stands alone.
bool HasAsWord(std::string_view text, std::string_view value) {
  for (size_t place = text.find(value); place != std::string_view::npos; place = text.find(value, place + 1)) {
    if (IsWordBoundary(text, place) && IsWordBoundary(text, place + value.size())) {
      return true;
    }
  }
  return false;
}

using TagValues = std::map<std::string, std::string>;

TagValues BuildTemplateDataMap(const std::vector<EvalMatch>& series) {
  TagValues values;
  for (const EvalMatch& match : series) {
    for (const auto& [name, value] : match.Tags) {
      const auto [listed, isNew] = values.try_emplace(name, value);
      // The joined list itself is searched, so "1" is left out after "web-1": the hyphen is no
      // word byte.
      if (!isNew && !HasAsWord(listed->second, value)) {
        listed->second += ", " + value;
      }
    }
  }
  return values;
}

}  // namespace

void Evaluate(const Context& ctx, EvalContext& evaluation, const ConditionServices& services) {
  bool isFiring = true;
  bool hasNoData = true;
  std::string trace;
  const auto word = [](bool value) { return value ? "true" : "false"; };
  for (const std::shared_ptr<const Condition>& condition : evaluation.Rule.Conditions) {
    const Result<ConditionResult> result = condition->Eval(ctx, evaluation, services);
    if (!result) {
      evaluation.Error = result.Err();
      break;
    }
    // The first condition has nothing to its left, so its operator is ignored. Joined by "or" to
    // the initial true, it would make the rule fire whatever its result.
    if (trace.empty()) {
      isFiring = result->Firing;
      hasNoData = result->NoDataFound;
      trace = word(result->Firing);
    } else {
      // Joins from left to right without precedence: true, OR false, AND false gives [[true OR
      // false] AND false], which is false.
      isFiring = result->Operator == "or" ? isFiring || result->Firing : isFiring && result->Firing;
      hasNoData = hasNoData || result->NoDataFound;
      trace = text::Concat("[", trace, " ", text::AsciiUpper(result->Operator), " ", word(result->Firing), "]");
    }
    std::ranges::copy(result->EvalMatches, std::back_inserter(evaluation.EvalMatches));
    std::ranges::copy(result->AllMatches, std::back_inserter(evaluation.AllMatches));
  }
  evaluation.ConditionEvals = text::Concat(trace, " = ", word(isFiring));
  evaluation.Firing = isFiring;
  evaluation.NoDataFound = hasNoData;
  evaluation.EndTime = services.Clock.Now();
}

AlertStateType GetNewState(const EvalContext& evaluation, const Time& now) {
  const Rule& rule = evaluation.Rule;
  AlertStateType state = StateOfOutcome(evaluation);
  if (state != models::AlertStateAlerting || rule.For == Duration(0) ||
      evaluation.PrevAlertState == models::AlertStateAlerting) {
    return state;
  }
  // The wait counts only from the pending state and must be exceeded: with For at 5 minutes, a
  // change 5 minutes ago still gives pending, one 6 minutes ago gives alerting.
  const bool hasLasted =
      evaluation.PrevAlertState == models::AlertStatePending && now - rule.LastStateChange > rule.For;
  return hasLasted ? state : models::AlertStatePending;
}

void EvaluateNotificationTemplateFields(EvalContext& evaluation) {
  const TagValues values =
      BuildTemplateDataMap(evaluation.EvalMatches.empty() ? evaluation.AllMatches : evaluation.EvalMatches);
  evaluation.Rule.Message = EvaluateTemplate(evaluation.Rule.Message, values);
  evaluation.Rule.Name = EvaluateTemplate(evaluation.Rule.Name, values);
}

}  // namespace lumeris::alerting
