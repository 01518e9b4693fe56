#include "pkg/services/ngalert/state/stateimpl/manager.h"

#include <algorithm>
#include <unordered_map>

#include "base/crypto/hash.h"
#include "base/json/writer.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/services/ngalert/image/image.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/state/stateimpl/transitions.h"
#include "pkg/services/ngalert/store/instances.h"
#include "pkg/services/ngalert/store/rules.h"
#include "pkg/services/screenshot/screenshot.h"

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

constexpr std::string_view KVNamespace = "ngalert.state";
constexpr Duration FirstForgetting = 1h;
constexpr Duration ForgetInterval = 10min;

/// The picture of a rule's panel, taken for the first alert that wants it. A renderer that hangs costs an evaluation
/// its time limit once, not once for each alert.
class Screenshot {
 public:
  Screenshot(image::ImageService& images, const Context& ctx, const AlertRule& rule, const log::Logger& logger)
      : images(images), ctx(ctx), rule(rule), logger(logger) {}

  /// Null when there is none.
  std::shared_ptr<const models::Image> Take() {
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

 private:
  image::ImageService& images;
  const Context& ctx;
  const AlertRule& rule;
  const log::Logger& logger;
  bool tried = false;
  std::shared_ptr<const models::Image> image;
};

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

/// What an evaluation says of an alert.
struct Finding {
  StatesByID::value_type* Alert;  ///< Its state is null if the alert is new.
  const eval::Result* Result;
  InstanceLabels Labels;
  models::LabelMap Annotations;
};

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

/// Whether its series has been missing for two intervals. Before `evaluatingSince`, nobody could see it.
bool IsStale(const State& state, const Time& now, const AlertRule& rule, const Time& evaluatingSince) {
  return std::max(state.LastEvaluationTime, evaluatingSince) + 2 * SpanOf(rule.IntervalSeconds, 1s) <= now;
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

/// The labels under which a state is saved.
InstanceLabels KeyOf(const State& state) {
  InstanceLabels labels;
  MUST(labels.FromDB(state.CacheID));
  return labels;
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

/// Whether an older server has stored the row: labels that aren't UTF-8 had another hash. No evaluation saves it again.
bool IsOutdated(const AlertInstance* instance) {
  return instance->LabelsHash != instance->Labels.StringAndHash().Hash;
}

/// Whether its series was gone, or its rule changed or deleted.
bool HasVanished(const AlertInstance* instance) {
  return instance->CurrentReason == ReasonMissingSeries;
}

/// `descriptions` are those of the rule, and null if it has been deleted.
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

/// Returns which result decides on each alert, in the order of the results, and adds new alerts to `states`. Labels of
/// the rule may replace those that tell its series apart. Such series share an alert, and the result that counts most
/// decides on it; of equal ones the last. Returns nothing once the context has ended, for the labels may then be wrong.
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

/// Gives the alerts of a rule the states that follow on one evaluation.
class Transitions {
 public:
  /// All that it is given must outlive it.
  Transitions(const models::AlertRulePtr& rule, const Time& evaluatedAt, const PeerStates& peers, bool hasPeers,
              Screenshot& screenshot, ChangeLog& changes)
      : rule(rule),
        evaluatedAt(evaluatedAt),
        peers(peers),
        hasPeers(hasPeers),
        screenshot(screenshot),
        changes(changes) {}

  /// Gives the alert the state that follows on the result.
  void Apply(Finding finding);

  /// Keeps alerts that no result names, though their series may be there all the same. Called after `Apply`, with all
  /// states of the rule.
  void ContinueUnseen(const eval::Results& results, StatesByID& states);

  /// Ends an alert whose series has vanished. Returns whether its last state is among `Saves`; otherwise what is stored
  /// of it can be deleted.
  bool Resolve(const State& state);

  std::vector<StatePtr> Processed;  ///< May have to be sent, in this order.
  std::vector<SaveAlertInstanceCommand> Saves;

 private:
  void NoteChange(const InstanceStateAndReason& previous, const State& next) {
    if (StateAndReason(next) != previous) {
      changes.Add({rule, next.Labels, evaluatedAt, StateAndReason(next), previous});
    }
  }

  const models::AlertRulePtr& rule;
  const Time& evaluatedAt;
  const PeerStates& peers;
  const bool hasPeers;  ///< They learn from the rows when a series was last there.
  Screenshot& screenshot;
  ChangeLog& changes;
};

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

std::map<int64_t, std::vector<RestoredRule>> ManagerImpl::Warm(const Context& ctx) {
  logger.Info("warming cache for startup");
  // Not now: after a long pause, people may still have to be notified that alerts are resolved.
  forgetting.WakeAfter(FirstForgetting);
  if (!dependencies.HasPeers) {
    // Otherwise the other servers have gone on evaluating, and all must find series gone at the same time.
    startedAt = dependencies.Clock.Monotonic();
  }
  cache.Reset();
  std::map<int64_t, std::vector<RestoredRule>> restored;
  const Result<std::vector<int64_t>> orgIDs = dependencies.InstanceStore.FetchOrgIds(ctx);
  if (!orgIDs.Ok()) {
    logger.Error("unable to fetch orgIds", "msg", orgIDs.Err());
    return restored;
  }
  const Time neededAt = FindPauseStart(ctx);
  for (const int64_t orgID : *orgIDs) {
    restored[orgID] = WarmOrg(ctx, orgID, neededAt);
  }
  return restored;
}

Time ManagerImpl::FindPauseStart(const Context& ctx) const {
  const int64_t now = dependencies.Clock.Now().Unix();
  const Result<Time> last = dependencies.InstanceStore.LastEvaluation(ctx, dependencies.Clock.Now());
  if (!last.Ok()) {
    logger.Error("unable to fetch previous state", "msg", last.Err());
    return {};
  }
  // The first evaluations hide the pause from a second start, which may come before all notifications were sent.
  int64_t from = last->Unix();
  const Result<> noted = dependencies.KVStore.Update(
      ctx, kvstore::AllOrganizations, KVNamespace, "last_pause", [&](const auto& value) -> Result<std::string> {
        from = last->Unix();
        if (value) {
          const text::Halves pause = text::Cut(*value, " ");
          const Duration age = SpanOf(now - text::ParseInt(pause.After).Or(0), 1s);
          if (age >= 0s && age < FirstForgetting) {
            from = std::min(from, text::ParseInt(pause.Before).Or(from));
            return *value;
          }
        }
        return text::Format("%d %d", from, now);
      });
  if (!noted) {
    logger.Error("unable to note when the server was started", "err", noted.Err());
  }
  return Time::FromUnix(from);
}

std::vector<RestoredRule> ManagerImpl::WarmOrg(const Context& ctx, int64_t orgID, const Time& neededAt) {
  // In this order, or a rule that another server has just begun to evaluate could seem deleted.
  const Result<std::vector<AlertInstance>> instances =
      dependencies.InstanceStore.ListAlertInstances(ctx, {.RuleOrgID = orgID, .NeededAt = neededAt});
  const Result<models::RulesGroup> listed = dependencies.RuleStore.ListAlertRules(ctx, {.OrgID = orgID});
  for (const Result<>& outcome : {listed.Status(), instances.Status()}) {
    if (!outcome) {
      logger.Error("unable to fetch previous state", "msg", outcome.Err());
      return {};
    }
  }
  const Time now = dependencies.Clock.Now();
  std::vector<RestoredRule> restored;
  std::map<std::string_view, std::vector<const AlertInstance*>> byRule;
  for (const AlertInstance& instance : *instances) {
    byRule[instance.RuleUID].push_back(&instance);
  }
  for (const models::AlertRulePtr& rule : *listed) {
    const auto found = byRule.extract(rule->UID);
    if (!found) {
      continue;
    }
    std::erase_if(found.mapped(), IsOutdated);
    const PreparedRule prepared(rule, {});
    Descriptions descriptions(ctx, prepared, templates, logger);
    RestoredRule& entry = restored.emplace_back(rule);
    // When a change of the rule has ended all alerts, and it was not evaluated since, they may go on.
    const bool haveEnded = !std::ranges::all_of(found.mapped(), HasVanished);
    std::ranges::partition(found.mapped(), HasVanished);  // The order of `RestoredRule`.
    for (const AlertInstance* instance : found.mapped()) {
      StatePtr state = Restore(*instance, *rule, &descriptions);
      if (!HasVanished(instance)) {
        cache.Set(state);
      } else if (haveEnded) {
        state = std::make_shared<const State>(ResolveState(*state, now));
      }
      entry.States.push_back(std::move(state));
    }
  }

  std::vector<std::string> unended;
  for (const auto& [ruleUID, left] : byRule) {
    const AlertRule deleted{.OrgID = orgID, .UID = std::string(ruleUID)};
    RestoredRule& entry = restored.emplace_back(std::make_shared<const AlertRule>(deleted));
    for (const AlertInstance* instance : left) {
      entry.States.push_back(std::make_shared<const State>(ResolveState(*Restore(*instance, deleted, nullptr), now)));
    }
    if (!std::ranges::all_of(left, HasVanished)) {
      unended.push_back(deleted.UID);  // Its folder was deleted, or another server has saved them since.
    }
  }
  if (!unended.empty()) {
    if (const Result<> ended = dependencies.InstanceStore.EndAlertInstances(ctx, orgID, unended, {}); !ended) {
      logger.Error("unable to end the states of deleted rules", "err", ended.Err());
    }
  }
  return restored;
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
