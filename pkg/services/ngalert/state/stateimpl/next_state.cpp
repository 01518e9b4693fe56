/*
 * Works out the state an alert takes after an evaluation, with functions that take the old State
 * by value and return the new one. NextState records the evaluation, lets the Result function for
 * the result's state set State, StartsAt and EndsAt, and then derives StateReason, LastSentAt and
 * Resolved by comparing old and new. A rule's `For` makes an alert wait in Pending: StartsAt then
 * marks when the waiting began, and firing sets it anew. ContinueState and ResolveState serve
 * alerts that got no result of their own.
 */
#include "pkg/services/ngalert/state/stateimpl/next_state.h"

#include <algorithm>

#include "base/time/duration_text.h"
#include "pkg/expr/nodes.h"
#include "pkg/services/ngalert/state/manager.h"

namespace lumeris::ngalert::state {
namespace {

using models::AlertRule;

Time EndOf(const AlertRule& rule, const eval::Result& result) {
  return result.EvaluatedAt + LifetimeOf(rule);
}

void Begin(State& state, eval::State next, const AlertRule& rule, const eval::Result& result) {
  state.State = next;
  state.StartsAt = result.EvaluatedAt;
  state.EndsAt = EndOf(rule, result);
}

/// Changes a pending state to `next` if the rule's `For` is over.
void EndPending(State& state, eval::State next, const AlertRule& rule, const eval::Result& result) {
  // Until then both times stay, since the waiting is measured from StartsAt. With a `For` of 5m, a
  // state pending since 12:00:00 changes at 12:05:00 but not at 12:04:59.
  if (result.EvaluatedAt - state.StartsAt >= rule.For) {
    Begin(state, next, rule, result);
  }
}

void ResultNormal(State& state, const eval::Result& result) {
  // Needed when an error counts as normal: NextState has already copied the result's error into
  // the state.
  state.Error.reset();
  if (state.State != eval::State::Normal) {
    state.State = eval::State::Normal;
    state.StartsAt = state.EndsAt = result.EvaluatedAt;
  }
}

void ResultAlerting(State& state, const AlertRule& rule, const eval::Result& result) {
  switch (state.State) {
    case eval::State::Alerting:
      state.EndsAt = EndOf(rule, result);
      break;
    case eval::State::Pending:
      EndPending(state, eval::State::Alerting, rule, result);
      break;
    default:
      Begin(state, rule.For > 0s ? eval::State::Pending : eval::State::Alerting, rule, result);
  }
}

/// Says in the alert which query has failed.
void NameFailedQuery(State& state, const AlertRule& rule) {
  const auto* failure = state.Error ? state.Error->As<expr::QueryError>() : nullptr;
  if (failure == nullptr) {
    return;
  }
  // A RefID that the rule doesn't have leaves the labels alone; the annotation is still set.
  const auto query = std::ranges::find(rule.Data, failure->RefID, &models::AlertQuery::RefID);
  if (query != rule.Data.end()) {
    state.Labels.insert_or_assign("ref_id", query->RefID);
    state.Labels.insert_or_assign("datasource_uid", query->DatasourceUID);
  }
  state.Annotations.insert_or_assign("Error", failure->Text());
}

void ResultError(State& state, const AlertRule& rule, const eval::Result& result) {
  if (rule.ExecErrState == models::ExecutionErrorStateOK) {
    return ResultNormal(state, result);
  }
  const bool asError = rule.ExecErrState == models::ExecutionErrorStateError;
  const bool asAlert = rule.ExecErrState == models::ExecutionErrorStateAlerting;
  // An unknown option is treated like Error from here on, but the error text names the option and
  // the failed query isn't added to the labels.
  if (!asError && !asAlert && state.Error) {
    state.Error =
        errors::Format("cannot map error to a state because option [%s] is not supported. evaluation error: %w",
                       rule.ExecErrState, *state.Error);
  }
  if (state.State == eval::State::Alerting) {  // The error doesn't say that the alert is over.
    state.EndsAt = EndOf(rule, result);
    return;
  }
  if (asError) {
    NameFailedQuery(state, rule);
  }
  const eval::State target = asAlert ? eval::State::Alerting : eval::State::Error;
  switch (state.State) {
    case eval::State::Error:
      // An Error state becomes Alerting at once, without waiting for `For`, and keeps its
      // StartsAt.
      state.State = target;
      state.EndsAt = EndOf(rule, result);
      break;
    case eval::State::Pending:
      EndPending(state, target, rule, result);
      break;
    default:
      // Only an alert waits; Error begins at once whatever `For` is.
      Begin(state, target == eval::State::Alerting && rule.For > 0s ? eval::State::Pending : target, rule, result);
  }
}

void ResultNoData(State& state, const AlertRule& rule, const eval::Result& result) {
  // StartsAt is kept even when the state changes below; only a state that has none yet gets one.
  // An option other than the three below leaves the state as it was.
  if (state.StartsAt.IsZero()) {
    state.StartsAt = result.EvaluatedAt;
  }
  state.EndsAt = EndOf(rule, result);
  if (rule.NoDataState == models::NoDataStateAlerting) {
    state.State = eval::State::Alerting;
  } else if (rule.NoDataState == models::NoDataStateNoData) {
    state.State = eval::State::NoData;
  } else if (rule.NoDataState == models::NoDataStateOK) {
    state.State = eval::State::Normal;
  }
}

/// Keeps as many results as there are evaluations in the rule's `For`: ten at most, and ten if there are none.
void TrimResults(State& state, const AlertRule& rule) {
  constexpr int64_t Most = 10;
  // Whole intervals only: 90s at an interval of 60s gives 1, while 30s gives 0 and so ten.
  const int64_t awaited = rule.For / SpanOf(rule.IntervalSeconds, 1s);
  const int64_t surplus = std::ssize(state.Results) - (awaited == 0 ? Most : std::min(awaited, Most));
  if (surplus > 0) {
    state.Results.erase(state.Results.begin(), state.Results.begin() + surplus);
  }
}

void NoteEvaluation(State& state, const eval::Result& result) {
  state.LastEvaluationTime = result.EvaluatedAt;
  state.EvaluationDuration = result.EvaluationDuration;
  state.StartsAt = std::min(state.StartsAt, result.EvaluatedAt);  // The clock may have been set back.
}

void AddEvaluation(State& state, const AlertRule& rule, const eval::Result& result) {
  Evaluation evaluation{result.EvaluatedAt, result.State, {}, rule.Condition};
  evaluation.Values.reserve(result.Values.size());
  for (const auto& [name, number] : result.Values) {
    evaluation.Values.emplace_back(name, number.Value);
  }
  // Shared and const, so copies of a State can hold the same evaluation.
  state.Results.push_back(std::make_shared<const Evaluation>(std::move(evaluation)));
  TrimResults(state, rule);
}

}  // namespace

State NextState(State state, const AlertRule& rule, const eval::Result& result) {
  const eval::State previous = state.State;
  NoteEvaluation(state, result);
  AddEvaluation(state, rule, result);

  // Set before the switch because ResultError and NameFailedQuery read the error from the state.
  state.Error = result.Error;
  state.StateReason.clear();
  switch (result.State) {
    case eval::State::Normal:
      ResultNormal(state, result);
      break;
    case eval::State::Alerting:
      ResultAlerting(state, rule, result);
      break;
    case eval::State::Error:
      ResultError(state, rule, result);
      break;
    case eval::State::NoData:
      ResultNoData(state, rule, result);
      break;
    case eval::State::Pending:
      break;
  }
  if (result.State != state.State && (result.State == eval::State::Error || result.State == eval::State::NoData)) {
    state.StateReason = eval::String(result.State);
  }
  if (state.State != previous) {
    state.LastSentAt = {};  // What was sent was the previous state.
  }
  state.Resolved = previous == eval::State::Alerting && state.State == eval::State::Normal;
  if (state.Resolved) {
    // ResultNoData with the OK option has put the end in the future; a resolved alert ends now.
    state.EndsAt = result.EvaluatedAt;
  }
  return state;
}

State ContinueState(State state, const AlertRule& rule, const eval::Result& result) {
  NoteEvaluation(state, result);
  // Otherwise an alert resolved by the evaluation before would count as resolved once more.
  state.Resolved = false;
  if (state.Fires()) {
    state.EndsAt = EndOf(rule, result);
  }
  return state;
}

State ResolveState(State state, const Time& now) {
  // Fires() is asked before State is overwritten below. A state that doesn't fire keeps a past
  // end, while a future one is cut to now.
  state.EndsAt = state.Fires() ? now : std::min(state.EndsAt, now);
  state.State = eval::State::Normal;
  state.StateReason = ReasonMissingSeries;
  state.LastEvaluationTime = now;
  state.Resolved = true;
  return state;
}

}  // namespace lumeris::ngalert::state
