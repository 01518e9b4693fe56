/*
 * Turns alert rules and the states held for them into the groups, rules and alerts that a
 * Prometheus-style listing shows. `ToRuleGroup` begins each rule as inactive and healthy, then
 * folds its states in one after the other with `Add`, which also appends the state as an alert
 * through `ToAlert`. Nothing is kept between calls: what is shown depends on the arguments alone.
 */
#include "pkg/services/ngalert/api/prometheus/statuses.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/api/visible_groups.h"

namespace lumeris::ngalert::api {
namespace {

using definitions::AlertingRule;
using models::AlertRule;

// Fractions survive the conversion, so 1500ms become 1.5.
double Seconds(Duration duration) {
  return std::chrono::duration<double>(duration).count();
}

/// The numbers behind the condition, with their names if there are several.
std::string FormatValues(const state::State& state) {
  const auto values = state.GetLastEvaluationValuesForCondition();
  // Without numbers for the condition, the text of the last evaluation stands in for them.
  if (!values || values->empty()) {
    return state.LastEvaluationString;
  }
  const auto format = [](double value) { return text::FormatFloat(value, text::FloatLayout::Exponent); };
  if (values->size() == 1) {
    return format(values->begin()->second);
  }
  std::vector<std::string> lines;
  for (const auto& [name, value] : *values) {
    lines.push_back(text::Concat(name, ": ", format(value)));
  }
  // The order is that of the text, not of the numbers in the names: `B10` comes before `B2`.
  std::ranges::sort(lines);
  return text::Join(lines, ", ");
}

/// The expressions of the rule's queries. If there is none, or a query can't be read, all queries as JSON.
std::string RuleToQuery(const AlertRule& rule) {
  std::vector<std::string> expressions;
  bool allRead = true;
  for (const models::AlertQuery& query : rule.Data) {
    const Result<std::string> expression = query.GetQuery();
    if (expression) {
      // A query that merely lacks an expression is skipped and does not spoil the others.
      expressions.push_back(*expression);
    } else if (!expression.Is(models::ErrQueryExprMissing)) {
      static const log::Logger logger = log::New("ngalert.api");
      logger.Debug("failed to parse a query", "err", expression.Err());
      // One unreadable query discards the expressions collected so far, since a part of them would
      // pass for the whole.
      allRead = false;
      break;
    }
  }
  if (allRead && !expressions.empty()) {
    return text::Join(expressions, " | ");
  }
  // If even the JSON fails, the text of that error is shown as the query.
  return TRY_OR(json::Marshal(rule.Data), std::string(error.Text()));
}

void Add(const state::State& state, const LabelOptions& labelOptions, AlertingRule& rule) {
  rule.Alerts.push_back(ToAlert(state, labelOptions));
  rule.LastEvaluation = std::max(rule.LastEvaluation, state.LastEvaluationTime);
  rule.EvaluationTime = Seconds(state.EvaluationDuration);
  switch (state.State) {
    case eval::State::Normal:
      break;
    case eval::State::Pending:
      // Pending lifts a rule from inactive but doesn't lower one that another state has already
      // set to firing.
      rule.State = rule.State == "inactive" ? "pending" : rule.State;
      break;
    case eval::State::Alerting:
      rule.State = "firing";
      break;
    case eval::State::NoData:
      rule.Health = "nodata";
      break;
    case eval::State::Error:
      rule.Health = "error";
      break;
  }
  // Comes after the switch so that an error outweighs the health set there: a `NoData` state that
  // carries an error ends as "error".
  if (state.Error) {
    rule.LastError = state.Error->Text();
    rule.Health = "error";
  }
}

}  // namespace

definitions::Alert ToAlert(const state::State& state, const LabelOptions& labelOptions) {
  // For other states the value stays empty, even if numbers were evaluated.
  const bool isActive = state.State == eval::State::Alerting || state.State == eval::State::Pending;
  return {.Labels = state.GetLabels(labelOptions),
          .Annotations = state.Annotations,
          .State = state::InstanceStateAndReason{state.State, state.StateReason}.String(),
          .ActiveAt = state.StartsAt,
          .Value = isActive ? FormatValues(state) : ""};
}

definitions::RuleGroup ToRuleGroup(const VisibleGroup& group, const state::AlertInstanceManager& states,
                                   const LabelOptions& labelOptions) {
  definitions::RuleGroup shown{.Name = group.Name, .File = group.Folder.Title};
  for (const models::AlertRulePtr& rule : group.Rules) {
    AlertingRule status{.State = "inactive",
                        .Name = rule->Title,
                        .Query = RuleToQuery(*rule),
                        .Duration = Seconds(rule->For),
                        .Annotations = rule->Annotations,
                        .Labels = rule->GetLabels(labelOptions),
                        .Health = "ok",
                        .Type = "alerting"};
    // A rule without states keeps the inactive state and the "ok" health it starts with.
    for (const state::StatePtr& state : states.GetStatesForRuleUID(rule->OrgID, rule->UID)) {
      Add(*state, labelOptions, status);
    }
    shown.Interval = static_cast<double>(rule->IntervalSeconds);
    // The group takes these figures from the rule handled last. They must be read before `status`
    // is moved into the list.
    shown.LastEvaluation = status.LastEvaluation;
    shown.EvaluationTime = status.EvaluationTime;
    shown.Rules.push_back(std::move(status));
  }
  return shown;
}

}  // namespace lumeris::ngalert::api
