#include "pkg/services/ngalert/state/state.h"

#include <algorithm>
#include <limits>

#include "base/text/strings.h"
#include "base/time/duration_text.h"

namespace lumeris::ngalert::state {

Duration LifetimeOf(const models::AlertRule& rule) {
  return 3 * std::max(SpanOf(rule.IntervalSeconds, 1s), ResendDelay);
}

data::Labels State::GetLabels(const std::vector<models::LabelOption>& options) const {
  data::Labels labels = Labels;
  for (const models::LabelOption& option : options) {
    option(labels);
  }
  return labels;
}

std::optional<std::map<std::string, double>> State::GetLastEvaluationValuesForCondition() const {
  if (Results.empty()) {
    return std::nullopt;
  }
  const Evaluation& last = *Results.back();
  std::map<std::string, double> values;
  for (const auto& [name, value] : last.Values) {
    if (name.contains(last.Condition)) {
      values.emplace(name, value.value_or(std::numeric_limits<double>::quiet_NaN()));
    }
  }
  return values;
}

bool State::NeedsSending(const Time& now) const {
  if (!Fires()) {
    return Resolved;
  }
  const bool isSetBack = LastSentAt > now;  // The clock.
  return isSetBack || LastSentAt + ResendDelay <= now;
}

std::string InstanceStateAndReason::String() const {
  return Reason.empty() ? std::string(eval::String(State)) : text::Format("%s (%s)", State, Reason);
}

}  // namespace lumeris::ngalert::state
