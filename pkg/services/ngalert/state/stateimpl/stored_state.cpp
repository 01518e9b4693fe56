#include "pkg/services/ngalert/state/stateimpl/stored_state.h"

#include "base/json/writer.h"

namespace lumeris::ngalert::state {
namespace {

using models::AlertInstance;
using models::AlertRule;
using models::InstanceLabels;
using models::SaveAlertInstanceCommand;

/// One statement saves 128 states, and databases refuse those that are too long.
constexpr size_t MaxStoredAnnotations = size_t{16} << 10;

/// The annotations and `LastEvaluationString` in the form in which they are saved. Made without a copy of the map,
/// which would cost as much as all the rest of saving.
std::string StoredAnnotations(const State& state) {
  if (state.EndsAt + MaxVanishedLifetime <= state.LastEvaluationTime) {
    return "";  // Nobody is notified of it any more, and there may be 100,000 such states.
  }
  json::Writer writer;
  writer.BeginObject();
  for (const auto& [name, text] : state.Annotations) {
    if (name != models::ValuesAnnotation) {
      writer.Key(name).String(text);
    }
  }
  writer.Key(models::ValuesAnnotation).String(state.LastEvaluationString).EndObject();
  std::string stored = MUST(writer.Finish());
  return stored.size() <= MaxStoredAnnotations ? stored : "";
}

eval::State StateFrom(std::string_view stored) {
  for (const eval::State state :
       {eval::State::Normal, eval::State::Alerting, eval::State::Pending, eval::State::NoData}) {
    if (eval::String(state) == stored) {
      return state;
    }
  }
  return eval::State::Error;
}

}  // namespace

SaveAlertInstanceCommand SaveCommand(const State& state, InstanceLabels labels) {
  return {.RuleOrgID = state.OrgID,
          .RuleUID = state.AlertRuleUID,
          .Labels = std::move(labels),
          .State = models::InstanceStateType(eval::String(state.State)),
          .StateReason = state.StateReason,
          .LastEvalTime = state.LastEvaluationTime,
          .CurrentStateSince = state.StartsAt,
          .CurrentStateEnd = state.EndsAt,
          .Annotations = StoredAnnotations(state)};
}

InstanceLabels KeyOf(const State& state) {
  InstanceLabels labels;
  MUST(labels.FromDB(state.CacheID));
  return labels;
}

StatePtr Restore(const AlertInstance& instance, const AlertRule& rule, Descriptions* descriptions) {
  State state{.OrgID = instance.RuleOrgID,
              .AlertRuleUID = instance.RuleUID,
              .CacheID = instance.Labels.StringKey(),
              .State = StateFrom(instance.CurrentState.String()),
              .StateReason = instance.CurrentReason,
              .Labels = instance.Labels,
              .StartsAt = instance.CurrentStateSince,
              .EndsAt = instance.CurrentStateEnd,
              .LastEvaluationTime = instance.LastEvalTime,
              .SavedAt = instance.LastEvalTime};
  if (!instance.Annotations.empty() && instance.LastEvalTime > rule.Updated) {  // Else the rule may say something new.
    state.Annotations = instance.Annotations;
    if (auto values = state.Annotations.extract(std::string(models::ValuesAnnotation))) {
      state.LastEvaluationString = std::move(values.mapped());
    }
  } else if (descriptions != nullptr) {
    state.Annotations = descriptions->AnnotationsFor(instance.Labels);
  }
  return std::make_shared<const State>(std::move(state));
}

}  // namespace lumeris::ngalert::state
