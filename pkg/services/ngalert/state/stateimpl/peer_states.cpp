#include "pkg/services/ngalert/state/stateimpl/peer_states.h"

#include <algorithm>

#include "base/time/duration_text.h"
#include "pkg/services/ngalert/state/stateimpl/next_state.h"

namespace lumeris::ngalert::state {
namespace {

using models::AlertInstance;
using models::AlertRule;

bool IsError(std::string_view reason) {
  return reason == eval::String(eval::State::Error);
}

bool HasNumbers(const AlertInstance& instance) {
  const auto numbers = instance.Annotations.find(models::ValuesAnnotation);
  return numbers != instance.Annotations.end() && !numbers->second.empty();
}

}  // namespace

bool IsMadeByError(const State& state, const AlertRule& rule) {
  const bool makesOthers =
      rule.ExecErrState.IsOneOf(models::ExecutionErrorStateAlerting, models::ExecutionErrorStateOK);
  return state.State == eval::State::Error || (makesOthers && IsError(state.StateReason));
}

Time LastSuccesses::Find(const models::AlertRuleKey& key, const Time& evaluatedAt, const StatesByID& states) {
  const std::lock_guard lock(mutex);
  const auto [entry, isNew] = successes.try_emplace(key);
  Time& success = entry->second;
  if (isNew) {
    for (const auto& [cacheID, state] : states) {
      if (state->State != eval::State::Error && !IsError(state->StateReason)) {
        success = std::max(success, state->LastEvaluationTime);
      }
    }
    if (success.IsZero() || success > evaluatedAt) {  // Later only when the clock was set back.
      success = evaluatedAt;
    }
  }
  return success;
}

std::optional<Time> LastSuccesses::Forget(const models::AlertRuleKey& key) {
  const std::lock_guard lock(mutex);
  const auto entry = successes.extract(key);
  return entry ? std::optional(entry.mapped()) : std::nullopt;
}

PeerStates::PeerStates(models::AlertRulePtr given, const Time& evaluatedAt, bool fails, const Time& lastSuccess,
                       std::vector<AlertInstance> states)
    : rule(std::move(given)), evaluatedAt(evaluatedAt), fails(fails), lastSuccess(lastSuccess) {
  for (AlertInstance& instance : states) {
    // Where errors are taken for an all-clear, servers whose evaluations fail store series as gone, too.
    if (IsNews(instance) && instance.CurrentReason != ReasonMissingSeries) {
      // When nothing new has been stored for so long, no other server sees more than this one: `ApplyTo` keeps all
      // states.
      canQuery |= instance.LastEvalTime + LifetimeOf(*rule) > evaluatedAt;
      haveFinished |= instance.LastEvalTime >= evaluatedAt;
    }
    // Older servers stored labels that aren't UTF-8 under another hash, so there may be a second row of the same alert.
    AlertInstance& latest = stored[instance.Labels.StringKey()];
    if (latest.LastEvalTime <= instance.LastEvalTime) {
      latest = std::move(instance);
    }
  }
}

bool PeerStates::IsNews(const AlertInstance& instance) const {
  return instance.CurrentState != models::InstanceStateError && !IsError(instance.CurrentReason) &&
         instance.LastEvalTime > lastSuccess;
}

bool PeerStates::IsRecent(const Time& evaluation) const {
  return evaluation + 2 * SpanOf(rule->IntervalSeconds, 1s) > evaluatedAt;
}

const AlertInstance* PeerStates::Find(std::string_view cacheID) const {
  const auto found = stored.find(cacheID);
  return found != stored.end() ? &found->second : nullptr;
}

bool PeerStates::HaveStored(std::string_view cacheID) const {
  const AlertInstance* instance = Find(cacheID);
  return instance != nullptr && IsRecent(instance->LastEvalTime);
}

std::vector<StatePtr> PeerStates::ApplyTo(StatesByID& states, const Restore& restore) {
  std::vector<StatePtr> resolved;
  if (!canQuery) {
    // Where errors are taken for an all-clear, other servers first get the time to store that the alert still fires.
    const bool mustWait = rule && rule->ExecErrState == models::ExecutionErrorStateOK && IsRecent(lastSuccess);
    for (const auto& [cacheID, state] : states) {
      if (mustWait && state->Fires()) {
        settled.insert(cacheID);
      }
    }
    return resolved;
  }
  for (const auto& [cacheID, instance] : stored) {
    states.try_emplace(cacheID);
  }
  for (auto& [cacheID, state] : states) {
    const AlertInstance* instance = Find(cacheID);
    const Decision decision = Decide(state.get(), instance);
    if (decision == Decision::Theirs) {
      state = Join(state.get(), *instance, restore);
      settled.insert(cacheID);
    } else if (decision == Decision::Ended) {
      state = End(*state, instance);
      if (state->Resolved) {
        resolved.push_back(state);
        settled.insert(cacheID);
      }
    }
  }
  std::erase_if(states, [](const auto& entry) {
    const StatePtr& state = entry.second;
    return state == nullptr || state->StateReason == ReasonMissingSeries;
  });
  return resolved;
}

PeerStates::Decision PeerStates::Decide(const State* own, const AlertInstance* instance) const {
  // The state of a series that is gone is stored only once, so its age says nothing.
  const bool isGone = instance == nullptr || instance->CurrentReason == ReasonMissingSeries;
  if (!isGone && !IsNews(*instance)) {
    return Decision::Own;
  }
  const bool wasAlert = own != nullptr && own->State == eval::State::Alerting;
  const bool isActive = instance != nullptr && instance->CurrentState != models::InstanceStateNormal;
  if (isActive && !(wasAlert && instance->CurrentState == models::InstanceStatePending)) {
    return Decision::Theirs;
  }
  if (own == nullptr || !fails || IsMadeByError(*own, *rule)) {
    return Decision::Own;
  }
  return isGone || own->State != eval::State::Normal ? Decision::Ended : Decision::Own;
}

StatePtr PeerStates::Join(const State* own, const AlertInstance& instance, const Restore& restore) const {
  const bool isSame = own != nullptr && eval::String(own->State) == instance.CurrentState.String();
  // A state that was restored before its numbers were stored lacks them.
  const bool isComplete = isSame && (!own->LastEvaluationString.empty() || !HasNumbers(instance));
  State state = isComplete ? *own : *restore(instance);
  state.StartsAt = instance.CurrentStateSince;
  state.LastEvaluationTime = fails ? Time() : instance.LastEvalTime;  // After a failure, `ContinueState` sets it.
  return std::make_shared<const State>(std::move(state));
}

StatePtr PeerStates::End(const State& own, const AlertInstance* instance) const {
  Time end = evaluatedAt;
  if (instance != nullptr) {
    const bool hasEnd = instance->CurrentStateEnd > own.StartsAt;  // Not if the alert never fired on the other server.
    end = hasEnd ? std::min(instance->CurrentStateEnd, instance->LastEvalTime) : instance->LastEvalTime;
  }
  State state = ResolveState(own, end);
  if (instance != nullptr && instance->CurrentReason != ReasonMissingSeries) {
    state.StateReason = instance->CurrentReason;
    state.StartsAt = end;
  }
  state.Error.reset();
  state.Resolved = own.State == eval::State::Alerting;
  state.LastEvaluationTime = evaluatedAt;
  return std::make_shared<const State>(std::move(state));
}

}  // namespace lumeris::ngalert::state
