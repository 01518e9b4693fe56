#include "pkg/services/ngalert/state/stateimpl/transitions.h"

#include <algorithm>
#include <unordered_map>

#include "base/time/duration_text.h"
#include "pkg/services/ngalert/image/image.h"
#include "pkg/services/ngalert/state/stateimpl/next_state.h"
#include "pkg/services/ngalert/state/stateimpl/stored_state.h"
#include "pkg/services/screenshot/screenshot.h"

namespace lumeris::ngalert::state {
namespace {

using models::AlertRule;
using models::InstanceLabels;

/// The state from which an evaluation goes on, with the labels and annotations of its result. But an `Alerting` state
/// keeps its own if the result is an error.
State Renew(const State& state, const eval::Result& result, const data::Labels& labels, models::LabelMap annotations) {
  State renewed = state;
  if (state.State == eval::State::Alerting && result.State == eval::State::Error) {
    return renewed;
  }
  renewed.Labels = labels;
  renewed.LastEvaluationString = result.EvaluationString;
  renewed.Annotations.swap(annotations);
  for (auto& [name, value] : annotations) {
    if (models::InternalAnnotationNames.contains(name)) {
      renewed.Annotations.emplace(name, std::move(value));
    }
  }
  return renewed;
}

/// How much a result counts for an alert that several series share: most if the alert then fires, less if it is
/// pending, and still less if it reports missing data or an error. `previous` is null for a new alert.
int WeightOf(const eval::Result& result, const StatePtr& previous, const AlertRule& rule) {
  State next;
  if (previous) {
    next.State = previous->State;
    next.StartsAt = previous->StartsAt;
  }
  next = NextState(std::move(next), rule, result);
  const int weight = next.State == eval::State::Alerting ? 3 : next.State == eval::State::Pending ? 2 : next.Fires();
  // An error leaves an alert as it was, so the numbers of another result tell more.
  return 2 * weight + (result.State == eval::State::Error ? 0 : 1);
}

InstanceStateAndReason StateAndReason(const State& state) {
  return {state.State, state.StateReason};
}

/// How old the row of an unchanged state may be. SQLite writes 64 KB to save a single state, and memory cards wear out.
/// To a start, such a row looks as if the server had stopped earlier.
constexpr Duration MaxRowAge = 1h;

/// Whether a start could go on with the row that `state` has.
bool HasUsableRow(const State& state, const AlertRule& rule) {
  const Duration age = state.LastEvaluationTime - state.SavedAt;  // Below zero if the clock was set back.
  return age >= 0s && age < MaxRowAge && state.SavedAt > rule.Updated;
}

}  // namespace

std::shared_ptr<const models::Image> Screenshot::Take() {
  if (!std::exchange(tried, true)) {
    Result<models::Image> taken = images.NewImage(ctx, rule);
    if (taken.Ok()) {
      image = std::make_shared<const models::Image>(*std::move(taken));
    } else if (!taken.Is(screenshot::ErrScreenshotsUnavailable) && !taken.Is(image::ErrRuleWithoutDashboard) &&
               !taken.Is(image::ErrRuleWithoutPanel)) {
      logger.Warn("Failed to take an image", "dashboard", rule.GetDashboardUID(), "panel", rule.GetPanelID(), "error",
                  taken.Err());
    }
  }
  return image;
}

std::optional<std::vector<Finding>> ChooseResults(const Context& ctx, const eval::Results& results,
                                                  const AlertRule& rule, const PeerStates& peers,
                                                  Descriptions& descriptions, StatesByID& states) {
  std::vector<Finding> findings;
  std::unordered_map<const StatesByID::value_type*, size_t> places;
  for (const eval::Result& result : results) {
    Description description = descriptions.Describe(result);
    if (ctx.IsDone()) {
      return std::nullopt;
    }
    InstanceLabels labels(std::move(description.Labels));
    std::string cacheID = labels.StringKey();
    if (result.State == eval::State::Error && peers.HaveSettled(cacheID)) {
      continue;
    }
    StatesByID::value_type& alert = *states.try_emplace(std::move(cacheID)).first;
    Finding finding{&alert, &result, std::move(labels), std::move(description.Annotations)};
    const auto [place, isFirst] = places.try_emplace(&alert, findings.size());
    if (isFirst) {
      findings.push_back(std::move(finding));
    } else if (Finding& other = findings[place->second];
               WeightOf(result, alert.second, rule) >= WeightOf(*other.Result, alert.second, rule)) {
      other = std::move(finding);
    }
  }
  std::ranges::sort(findings, {}, &Finding::Result);  // Pictures are taken in the order of the results.
  return findings;
}

bool IsStale(const State& state, const Time& now, const AlertRule& rule, const Time& evaluatingSince) {
  return std::max(state.LastEvaluationTime, evaluatingSince) + 2 * SpanOf(rule.IntervalSeconds, 1s) <= now;
}

void Transitions::Apply(Finding finding) {
  const eval::Result& result = *finding.Result;
  StatePtr& state = finding.Alert->second;
  if (!state) {
    state = std::make_shared<const State>(
        State{.OrgID = rule->OrgID, .AlertRuleUID = rule->UID, .CacheID = finding.Alert->first});
  }
  const InstanceStateAndReason previous = StateAndReason(*state);
  State next = NextState(Renew(*state, result, finding.Labels, std::move(finding.Annotations)), *rule, result);
  if (next.Labels != state->Labels) {
    next.LastSentAt = {};  // An error of another query: to the alert managers that is another alert.
  }
  const bool fires = next.State == eval::State::Alerting;
  if (next.Resolved || (fires && (previous.State != eval::State::Alerting || !next.Image))) {
    if (std::shared_ptr<const models::Image> image = screenshot.Take()) {
      next.Image = std::move(image);
    }
  }
  NoteChange(previous, next);
  if (StateAndReason(next) != previous || next.StartsAt != state->StartsAt) {
    next.SavedAt = {};
  }
  // An alert that goes on despite the error isn't saved: another server may see more, and have stored a newer state.
  if ((result.State != eval::State::Error || (IsMadeByError(next, *rule) && !peers.HaveStored(next.CacheID))) &&
      (hasPeers || !HasUsableRow(next, *rule))) {
    next.SavedAt = evaluatedAt;
    Saves.push_back(SaveCommand(next, std::move(finding.Labels)));
  }
  state = std::make_shared<const State>(std::move(next));
  Processed.push_back(state);
}

void Transitions::ContinueUnseen(const eval::Results& results, StatesByID& states) {
  // A series that no result names may be there all the same: when a query failed, unless the rule takes errors for an
  // all-clear and no other server sees more, and when it was last seen by a clock that has been set back since.
  const bool failed = results.HasErrors() && (peers.CanQuery() || rule->ExecErrState != models::ExecutionErrorStateOK);
  for (auto& [cacheID, state] : states) {
    const Time last = state->LastEvaluationTime;
    if (failed ? last != evaluatedAt : last > evaluatedAt) {
      // Not saved: a server that still reaches the data source may have stored a newer one.
      state = std::make_shared<const State>(ContinueState(*state, *rule, results.front()));
      Processed.push_back(state);
    }
  }
}

bool Transitions::Resolve(const State& state) {
  State resolved = ResolveState(state, evaluatedAt);
  const bool mustBeSaved = resolved.EndsAt + MaxVanishedLifetime > evaluatedAt;
  if (mustBeSaved) {
    Saves.push_back(SaveCommand(resolved, KeyOf(state)));
  }
  if (state.State == eval::State::Alerting) {
    resolved.Image = screenshot.Take();
    NoteChange(StateAndReason(state), resolved);
    Processed.push_back(std::make_shared<const State>(std::move(resolved)));
  }
  return mustBeSaved;
}

void Transitions::NoteChange(const InstanceStateAndReason& previous, const State& next) {
  if (StateAndReason(next) != previous) {
    changes.Add({rule, next.Labels, evaluatedAt, StateAndReason(next), previous});
  }
}

}  // namespace lumeris::ngalert::state
