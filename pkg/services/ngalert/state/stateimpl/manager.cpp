#include "pkg/services/ngalert/state/stateimpl/manager.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/state/stateimpl/next_state.h"
#include "pkg/services/ngalert/state/stateimpl/stored_state.h"
#include "pkg/services/ngalert/state/stateimpl/transitions.h"
#include "pkg/services/ngalert/store/instances.h"
#include "pkg/services/ngalert/store/rules.h"

namespace lumeris::ngalert::state {
namespace {

using models::AlertInstance;
using models::AlertRule;
using models::InstanceLabels;
using models::SaveAlertInstanceCommand;

constexpr Duration MetricsInterval = 15s;

/// A database that hangs must not hold up the rule's next evaluation.
constexpr Duration ForgetTimeout = 10s;

/// A database that hangs must not delay the news that a rule's alerts are resolved.
constexpr Duration LastSaveTimeout = 5s;

constexpr Duration ForgetInterval = 10min;

}  // namespace

ManagerImpl::ManagerImpl(Dependencies given)
    : dependencies(std::move(given)),
      templates(dependencies.ExternalURL, dependencies.Metrics.Registerer),
      changes({.DashboardService = dependencies.DashboardService,
               .AnnotationsRepo = dependencies.AnnotationsRepo,
               .Clock = dependencies.Clock,
               .Logger = logger,
               .Position = dependencies.Position}),
      metricsTask(dependencies.Clock, [this](const Context&) {
        metricsTask.WakeAfter(MetricsInterval);
        logger.Debug("recording state cache metrics", "now", dependencies.Clock.Now());
        cache.RecordMetrics(dependencies.Metrics.State);
      }) {
  metricsTask.WakeAfter(MetricsInterval);
}

bool ManagerImpl::ProcessEvalResults(const Context& ctx, const Time& evaluatedAt, const PreparedRule& prepared,
                                     const eval::Results& results, const SendStates& sendStates) {
  const AlertRule& rule = *prepared.Rule;
  const log::Logger ruleLogger = logger.New("rule_uid", rule.UID, "org_id", rule.OrgID);
  ruleLogger.Debug("state manager processing evaluation results", "resultCount", results.size());

  StatesByID states = StatesOf(rule.GetKey());
  Descriptions descriptions(ctx, prepared, templates, ruleLogger);
  const bool fails =
      std::ranges::all_of(results, [](const auto& result) { return result.State == eval::State::Error; });
  PeerStates peers;
  if (dependencies.HasPeers) {
    const std::optional<Time> lastSuccess =
        fails ? lastSuccesses.Find(rule.GetKey(), evaluatedAt, states) : lastSuccesses.Forget(rule.GetKey());
    if (lastSuccess) {  // This evaluation fails, or the one before it did.
      peers = AskPeers(evaluatedAt, prepared.Rule, fails, *lastSuccess, ruleLogger);
    }
  }
  const std::vector<StatePtr> resolvedElsewhere =
      peers.ApplyTo(states, [&](const AlertInstance& instance) { return Restore(instance, rule, &descriptions); });
  std::optional<std::vector<Finding>> findings = ChooseResults(ctx, results, rule, peers, descriptions, states);
  if (!findings) {
    return false;  // Nobody needs the results any more.
  }

  Screenshot screenshot(dependencies.ImageService, ctx, rule, ruleLogger);
  Transitions transitions(prepared.Rule, evaluatedAt, peers, dependencies.HasPeers, screenshot, changes);
  for (Finding& finding : *findings) {
    ruleLogger.Debug("setting alert state", "uid", rule.UID);
    transitions.Apply(std::move(finding));
  }
  std::ranges::copy(resolvedElsewhere, std::back_inserter(transitions.Processed));
  transitions.ContinueUnseen(results, states);
  // By the clock as it is now: one that stops with the power is set right only after the start.
  const Time evaluatingSince = startedAt ? dependencies.Clock.Now() - dependencies.Clock.Since(*startedAt) : Time();
  Cache::States present;
  Cache::States forgotten;
  for (const auto& [cacheID, state] : states) {
    if (!IsStale(*state, evaluatedAt, rule, evaluatingSince)) {
      present.push_back(state);
    } else if (!transitions.Resolve(*state)) {
      forgotten.push_back(state);
    }
  }
  cache.Replace(rule.GetKey(), std::move(present));
  sendStates(transitions.Processed);
  Forget(ctx, rule.GetKey(), forgotten, ruleLogger);
  SaveWithUnsaved(rule.GetKey(), std::move(transitions.Saves), forgotten, ruleLogger);
  return dependencies.HasPeers && fails && !peers.HaveFinished();
}

bool ManagerImpl::FollowOthers(const Context& ctx, const Time& evaluatedAt, const PreparedRule& prepared,
                               const SendStates& sendStates) {
  const AlertRule& rule = *prepared.Rule;
  const log::Logger ruleLogger = logger.New("rule_uid", rule.UID, "org_id", rule.OrgID);
  StatesByID states = StatesOf(rule.GetKey());
  // Also after the first evaluation of a rule, what other servers have found out at the same time is news.
  const Time lastSuccess = std::min(lastSuccesses.Find(rule.GetKey(), evaluatedAt, states), evaluatedAt - 1s);
  PeerStates peers = AskPeers(evaluatedAt, prepared.Rule, true, lastSuccess, ruleLogger);
  if (peers.CanQuery()) {
    Descriptions descriptions(ctx, prepared, templates, ruleLogger);
    std::vector<StatePtr> changed =
        peers.ApplyTo(states, [&](const AlertInstance& instance) { return Restore(instance, rule, &descriptions); });
    if (ctx.IsDone()) {
      return false;  // As in `ProcessEvalResults`.
    }
    Cache::States present;
    for (auto& [cacheID, state] : states) {
      if (state->LastEvaluationTime != evaluatedAt) {
        state = std::make_shared<const State>(
            ContinueState(*state, rule, {.EvaluatedAt = evaluatedAt, .EvaluationDuration = state->EvaluationDuration}));
        changed.push_back(state);
      }
      present.push_back(state);
    }
    cache.Replace(rule.GetKey(), std::move(present));
    sendStates(changed);
  }
  return !peers.HaveFinished();
}

StatesByID ManagerImpl::StatesOf(const models::AlertRuleKey& key) const {
  StatesByID states;
  for (StatePtr& state : cache.GetStatesForRuleUID(key)) {
    states.emplace(state->CacheID, std::move(state));
  }
  return states;
}

PeerStates ManagerImpl::AskPeers(const Time& evaluatedAt, const models::AlertRulePtr& rule, bool fails,
                                 const Time& lastSuccess, const log::Logger& ruleLogger) {
  Result<std::vector<AlertInstance>> stored =
      dependencies.InstanceStore.ListAlertInstancesByRule(rule->GetKey(), lastSuccess);
  if (!stored.Ok()) {
    if (askingTroubles.Admits(dependencies.Clock.Monotonic())) {
      ruleLogger.Error("unable to fetch what other servers know of the rule", "err", stored.Err());
    }
    return {};
  }
  return {rule, evaluatedAt, fails, lastSuccess, *std::move(stored)};
}

Unsaved::States ManagerImpl::Save(Unsaved::States states, const log::Logger& ruleLogger, const Context& limit) {
  ruleLogger.Debug("saving new states to the database", "count", states.size());
  const std::vector<Result<>> outcomes = dependencies.InstanceStore.SaveAlertInstances(states, limit);
  Unsaved::States failed;
  for (size_t i = 0; i < states.size(); ++i) {
    if (!outcomes[i]) {
      failed.push_back(std::move(states[i]));
    }
  }
  if (!failed.empty() && savingTroubles.Admits(dependencies.Clock.Monotonic())) {
    ruleLogger.Error("failed to save alert state", "labels", failed.front().Labels, "state", failed.front().State,
                     "err", std::ranges::find(outcomes, false, &Result<>::Ok)->Err(), "count", failed.size());
  }
  return failed;
}

void ManagerImpl::SaveWithUnsaved(const models::AlertRuleKey& key, Unsaved::States states,
                                  const Cache::States& forgotten, const log::Logger& ruleLogger) {
  Unsaved::States late = unsaved.Take(key);
  if (!late.empty()) {
    std::set<std::string> newer;
    for (const SaveAlertInstanceCommand& state : states) {
      newer.insert(state.Labels.StringKey());
    }
    for (const StatePtr& state : forgotten) {
      newer.insert(state->CacheID);
    }
    std::erase_if(late, [&](const auto& state) { return newer.contains(state.Labels.StringKey()); });
    std::ranges::move(late, std::back_inserter(states));
  }
  Unsaved::States failed = Save(std::move(states), ruleLogger);
  if (failed.empty()) {
    return;
  }
  // The next evaluation may fail, and then brings no newer state of an alert that goes on. But while an outage lasts,
  // states of labels that change must not pile up.
  const StatesByID present = StatesOf(key);
  std::erase_if(failed, [&](const auto& state) { return state.IsLate && !present.contains(state.Labels.StringKey()); });
  for (SaveAlertInstanceCommand& state : failed) {
    state.IsLate = true;
    if (const auto found = present.find(state.Labels.StringKey()); found != present.end()) {
      State again = *found->second;
      again.SavedAt = {};  // The next evaluation saves it, too: after the clock was set back, a late save seems old.
      cache.Set(std::make_shared<const State>(std::move(again)));
    }
  }
  unsaved.Keep(key, std::move(failed));
}

void ManagerImpl::SaveUnsaved(const Context& ctx) {
  Unsaved::States states = unsaved.TakeAll();
  if (!dependencies.HasPeers) {  // Otherwise, each evaluation saves all that it may.
    for (const StatePtr& state : cache.GetAll()) {
      // One that has changed is among the unsaved, or goes on despite an error and isn't saved: see `Apply`.
      if (!state->SavedAt.IsZero() && state->SavedAt != state->LastEvaluationTime) {
        states.push_back(SaveCommand(*state, KeyOf(*state)));
        states.back().IsLate = states.back().IsUnchanged = true;  // A new server may have taken over already.
      }
    }
  }
  if (!states.empty()) {
    Save(std::move(states), logger, ctx);
  }
}

void ManagerImpl::SaveUnsavedOf(const Context& ctx, const models::AlertRuleKey& key, const log::Logger& ruleLogger) {
  Unsaved::States late = unsaved.Take(key);
  if (late.empty()) {
    return;
  }
  const Result<std::vector<int64_t>> orgIDs = dependencies.InstanceStore.FetchOrgIds(ctx);
  if (!orgIDs.Ok()) {
    ruleLogger.Error("failed to save alert state", "err", orgIDs.Err(), "count", late.size());
  } else if (std::ranges::find(*orgIDs, key.OrgID) != orgIDs->end()) {  // Otherwise the organisation was deleted.
    Save(std::move(late), ruleLogger, ctx.WithTimeout(LastSaveTimeout));
  }
}

void ManagerImpl::Forget(const Context& ctx, const models::AlertRuleKey& key, const Cache::States& states,
                         const log::Logger& ruleLogger) {
  if (states.empty()) {
    return;
  }
  std::vector<std::string> hashes;
  for (const StatePtr& state : states) {
    ruleLogger.Debug("removing stale state entry", "orgID", key.OrgID, "alertRuleUID", key.UID, "cacheID",
                     state->CacheID);
    hashes.push_back(crypto::Sha1Hex(state->CacheID));
  }
  const CancelScope limited = ctx.WithTimeout(ForgetTimeout);
  if (const Result<> deleted = dependencies.InstanceStore.DeleteAlertInstances(limited, key, hashes); !deleted) {
    ruleLogger.Error("unable to delete stale instance from database", "err", deleted.Err(), "orgID", key.OrgID,
                     "alertRuleUID", key.UID, "count", states.size());
  }
}

void ManagerImpl::ForgetVanished(const Context& ctx) {
  forgetting.WakeAfter(ForgetInterval);
  const Result<> deleted = dependencies.InstanceStore.DeleteVanishedAlertInstances(ctx, dependencies.Clock.Now());
  if (!deleted && !ctx.IsDone()) {
    logger.Error("unable to delete the states of vanished series from database", "err", deleted.Err());
  }
}

void ManagerImpl::SaveResolvedErrors(const Context& ctx, const models::AlertRuleKey& key, const Cache::States& states,
                                     const log::Logger& ruleLogger) {
  Unsaved::States saves;
  InstanceLabels stored;
  for (const StatePtr& state : states) {
    InstanceLabels labels(state->Labels);
    if (state->State == eval::State::Error && labels.StringKey() != state->CacheID) {
      SaveAlertInstanceCommand& save =
          saves.emplace_back(SaveCommand(ResolveState(*state, dependencies.Clock.Now()), std::move(labels)));
      save.LastEvalTime = state->LastEvaluationTime;
      stored = KeyOf(*state);
    }
  }
  // A deleted organisation has taken the rule's states with it, and gets no new ones.
  const auto isLeft = [&] {
    return dependencies.InstanceStore
        .GetAlertInstance(ctx, {.RuleOrgID = key.OrgID, .RuleUID = key.UID, .Labels = stored})
        .Ok();
  };
  if (!saves.empty() && isLeft()) {
    Save(std::move(saves), ruleLogger);
  }
}

std::vector<StatePtr> ManagerImpl::ResetStateByRuleUID(const Context& ctx, const models::AlertRuleKey& key) {
  const log::Logger ruleLogger = logger.New("rule_uid", key.UID, "org_id", key.OrgID);
  ruleLogger.Debug("resetting state of the rule");
  std::vector<StatePtr> states = cache.RemoveByRuleUID(key);
  lastSuccesses.Forget(key);
  SaveUnsavedOf(ctx, key, ruleLogger);
  if (!states.empty()) {
    std::optional<Time> until;
    if (dependencies.HasPeers) {
      until = (*std::ranges::max_element(states, {}, &State::LastEvaluationTime))->LastEvaluationTime;
    }
    if (const Result<> ended = dependencies.InstanceStore.EndAlertInstances(ctx, key.OrgID, {key.UID}, until); ended) {
      SaveResolvedErrors(ctx, key, states, ruleLogger);
    } else {
      ruleLogger.Error("failed to delete states that belong to a rule from database", "err", ended.Err());
    }
  }
  ruleLogger.Info("rules state was reset", "deleted_states", states.size());
  return states;
}

void ManagerImpl::Put(const std::vector<StatePtr>& states) {
  for (const StatePtr& state : states) {
    cache.Set(state);
  }
}

}  // namespace lumeris::ngalert::state
