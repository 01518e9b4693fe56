#include "pkg/services/ngalert/schedule/scheduleimpl/scheduler.h"

#include <algorithm>

#include "base/crypto/fnv.h"
#include "base/errors/guard.h"
#include "base/tasks/thread.h"
#include "pkg/services/alerting/ticker.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::schedule {
namespace {

using models::AlertRule;
using models::AlertRuleKey;
using models::AlertRulePtr;

constexpr errors::Named ErrRuleDeleted{"rule deleted"};

/// How many tasks clear the states of rules at most. A folder that gets another title resolves the alerts of all its
/// rules at once, but each task writes to the database, so more of them would only wait for each other.
constexpr int MaxClearers = 8;
constexpr Duration ClearTimeout = 10s;
/// The time for telling the alert managers, when the server stops, that the alerts of deleted rules are resolved.
constexpr Duration ShutdownGrace = 5s;

/// How long a tick waits for the database when it can go on with the rules that are held.
constexpr Duration ReadTimeout = 5s;

/// The least time between hand-overs of due rules: with thousands of rules, waking a thread for each costs too much.
constexpr Duration HandOverPace = 10ms;

/// How soon after a failed evaluation a server first asks what the others have found out. Most know it at once, and
/// notify people as soon as a group is due; this server's next notification must not contradict theirs.
constexpr Duration FirstFollowUp = 2s;

double Seconds(Duration duration) {
  return std::chrono::duration<double>(duration).count();
}

int64_t WholeSeconds(Duration duration) {
  return std::chrono::floor<std::chrono::seconds>(duration).count();
}

auto Find(std::vector<AlertRulePtr>& rules, const AlertRuleKey& key) {
  const auto keyOf = [](const AlertRulePtr& rule) { return std::tie(rule->OrgID, rule->UID); };
  const auto wanted = std::tie(key.OrgID, key.UID);
  const auto found = std::ranges::lower_bound(rules, wanted, {}, keyOf);
  return found != rules.end() && keyOf(*found) == wanted ? found : rules.end();
}

bool HasKeyAndVersion(const AlertRulePtr& rule, const models::AlertRuleKeyWithVersion& key) {
  return rule->ID == key.ID && rule->Version == key.Version && rule->OrgID == key.OrgID && rule->UID == key.UID;
}

uint64_t HashUIDs(const std::vector<AlertRulePtr>& rules) {
  std::vector<std::string_view> uids;
  for (const AlertRulePtr& rule : rules) {
    uids.push_back(rule->UID);
  }
  std::ranges::sort(uids);
  uint64_t hash = crypto::Fnv1Hash64("");
  for (const std::string_view uid : uids) {
    hash = crypto::Fnv1Hash64(uid, hash);
  }
  return hash;
}

}  // namespace

/// What the scheduler keeps for each rule. At most one task works for a rule at a time.
struct Scheduler::Routine {
  bool Registered = false;
  Instant PlannedAt;               ///< For when its last evaluation was planned: none overtakes it.
  std::optional<Evaluation> Next;  ///< Due, but not begun.

  bool Busy = false;       ///< A task works for it, or soon will.
  CancelScope Evaluating;  ///< The context of the evaluation that is under way.

  bool Deleted = false;          ///< Its alerts must be resolved.
  int64_t NewVersion = 0;        ///< Announced by `UpdateAlertRule` and not yet handled; 0 for none.
  AlertRulePtr Current;          ///< The version evaluated last; null before the first evaluation.
  bool HasStates = true;         ///< An evaluation, or the one before a restart, may have left some.
  int64_t AnnouncedVersion = 0;  ///< The newest version that `UpdateAlertRule` has announced,
  Time AnnouncedAfter;           ///< and the last tick that had begun by then.
  Time FailedAt;                 ///< The `ScheduledAt` of the last evaluation, if it failed and a follow-up is planned.

  /// Used without the mutex, by the task that works for the rule.
  std::shared_ptr<const state::PreparedRule> Prepared;

  /// Whether it would bring back the alerts of a version that has just been replaced.
  bool IsOutdated(const Evaluation& evaluation) const {
    return evaluation.Rule->Version < AnnouncedVersion && evaluation.ScheduledAt <= AnnouncedAfter;
  }

  bool MustClear() const {
    return Deleted || NewVersion > 0 || (Next && HasStates && Current && !Next->Rule->Continues(*Current));
  }
};

Scheduler::Scheduler(const Dependencies& dependencies)
    : cfg(dependencies.Cfg),
      clock(dependencies.Clock),
      ruleStore(dependencies.RuleStore),
      metrics(dependencies.Metrics),
      runner({.Evaluator = dependencies.Evaluator,
              .StateManager = dependencies.StateManager,
              .AlertsSender = dependencies.AlertsSender,
              .Metrics = dependencies.Metrics,
              .Clock = dependencies.Clock,
              .EvaluationTimeout = cfg.EvaluationTimeout,
              .AppURL = dependencies.AppURL,
              .DisableZephrinFolder = cfg.ReservedLabels.IsReservedLabelDisabled(models::FolderTitleLabel)}),
      handingOver(clock, [this](const Context&) { HandOverDue(); }) {}

Scheduler::~Scheduler() = default;

Result<> Scheduler::Run(const Context& ctx) {
  {
    const std::lock_guard lock(mutex);
    running = ctx;
    lastTick = clock.Now();
  }
  {
    alerting::Ticker ticker(clock, cfg.BaseInterval, metrics.Ticker);
    while (const Result<Time> tick = ticker.Wait(ctx)) {
      // Many are due at once when the clock was set forward or the database is slow. Only the last of them counts.
      if (clock.Now() - *tick < cfg.BaseInterval) {
        HandleTick(ctx, *tick);
      }
    }
  }
  handingOver.Stop();
  tasks::Timer limit(clock, [this] { work.Cancel(); });
  limit.Set(ShutdownGrace);
  work.Wait().Ignore();
  return {};
}

void Scheduler::HandleTick(const Context& ctx, const Time& tick) {
  const Instant start = clock.Monotonic();
  metrics.BehindSeconds.Set(Seconds(clock.Now() - tick));
  Time before = tick;
  {  // Before the rules are read, because a change that is announced meanwhile replaces what this tick finds.
    const std::lock_guard lock(mutex);
    std::swap(before, lastTick);
    deletedSinceTick.clear();
  }
  const Result<> updated = UpdateSchedulableAlertRules(ctx);
  metrics.UpdateSchedulableAlertRulesDuration.Observe(Seconds(clock.Since(start)));
  if (ctx.IsDone()) {
    return;
  }
  if (!updated) {
    logger.Error("scheduler failed to update alert rules", "err", updated.Err());
  }

  const int64_t baseInterval = WholeSeconds(cfg.BaseInterval);
  const int64_t tickNumber = tick.Unix() / baseInterval;
  std::vector<Evaluation> due;
  std::map<std::string, std::vector<std::string>> rulesWithoutFolder;
  std::vector<AlertRuleKey> gone;
  {
    const std::lock_guard lock(mutex);
    if (!updated && schedulable.Rules.empty()) {
      lastTick = before;  // What is due now is due as soon as the rules are known.
    }
    // More than one when ticks were left out. What was due at any of them is due now.
    const int64_t passed = std::max<int64_t>(tickNumber - before.Unix() / baseInterval, 1);
    for (const AlertRulePtr& rule : schedulable.Rules) {
      const AlertRuleKey key = rule->GetKey();
      if (rule->IntervalSeconds % baseInterval != 0) {
        logger.Debug(
            "alert rule with invalid interval will be ignored: interval should be divided exactly by scheduler "
            "interval",
            "key", key, "interval", std::chrono::seconds(rule->IntervalSeconds), "scheduler interval",
            cfg.BaseInterval);
        Stop(key);
        continue;
      }
      if (!std::exchange(routines[key].Registered, true)) {
        logger.Debug("alert rule routine started", "rule_uid", key.UID, "org_id", key.OrgID);
      }
      if (tickNumber % (rule->IntervalSeconds / baseInterval) >= passed) {
        continue;
      }
      Evaluation evaluation{tick, rule, ""};
      if (!cfg.ReservedLabels.IsReservedLabelDisabled(models::FolderTitleLabel)) {
        const auto title = schedulable.FolderTitles.find({rule->OrgID, rule->NamespaceUID});
        if (title != schedulable.FolderTitles.end()) {
          evaluation.FolderTitle = title->second;
        } else {
          rulesWithoutFolder[rule->NamespaceUID].push_back(rule->UID);
        }
      }
      due.push_back(std::move(evaluation));
    }
    for (const auto& [key, routine] : routines) {
      if (routine.Registered && Find(schedulable.Rules, key) == schedulable.Rules.end()) {
        gone.push_back(key);
      }
    }
    Plan(std::move(due));
  }
  if (!rulesWithoutFolder.empty()) {
    logger.Warn("unable to find obtain folder titles for some rules", "folder_to_rule_map", rulesWithoutFolder);
  }
  if (!gone.empty()) {
    DeleteAlertRule(gone);
  }
  metrics.SchedulePeriodicDuration.Observe(Seconds(clock.Since(start)));
}

Result<> Scheduler::UpdateSchedulableAlertRules(const Context& ctx) {
  const auto holdsRules = [this] {
    const std::lock_guard lock(mutex);
    return !schedulable.Rules.empty();
  };
  CancelScope limited = ctx.WithCancel();
  if (holdsRules()) {
    limited = ctx.WithTimeout(ReadTimeout);
    const auto keys = TRY(ruleStore.GetAlertRulesKeysForScheduling(limited));
    const std::lock_guard lock(mutex);
    if (std::ranges::equal(schedulable.Rules, keys, HasKeyAndVersion)) {
      logger.Debug("No changes detected. Skip updating");
      return {};
    }
  }
  if (holdsRules()) {
    limited = ctx.WithTimeout(6 * ReadTimeout);  // The database answers, and reading all may take longer.
  }
  const bool populateFolders = !cfg.ReservedLabels.IsReservedLabelDisabled(models::FolderTitleLabel);
  SchedulableRules read = TRY_OR(ruleStore.GetAlertRulesForScheduling(limited, populateFolders),
                                 errors::Format("failed to get alert rules: %w", error));
  logger.Debug("Alert rules fetched", "rulesCount", read.Rules.size(), "foldersCount", read.FolderTitles.size());
  const std::lock_guard lock(mutex);
  Hold(std::move(read));
  return {};
}

/// A version that is held already stays the same object, so that nobody has to prepare it again.
void Scheduler::Hold(SchedulableRules read) {
  const int64_t minInterval = WholeSeconds(cfg.MinInterval);
  std::erase_if(read.Rules, [this](const AlertRulePtr& rule) { return deletedSinceTick.contains(rule->ID); });
  for (AlertRulePtr& rule : read.Rules) {
    const auto held = Find(schedulable.Rules, rule->GetKey());
    if (held != schedulable.Rules.end() && (*held)->ID == rule->ID && (*held)->Version == rule->Version) {
      rule = *held;
    } else if (rule->IntervalSeconds < minInterval) {
      logger.Debug("interval adjusted", "rule_interval_seconds", rule->IntervalSeconds, "min_interval_seconds",
                   Seconds(cfg.MinInterval), "key", rule->GetKey());
      AlertRule adjusted = *rule;
      adjusted.IntervalSeconds = minInterval;
      rule = std::make_shared<const AlertRule>(std::move(adjusted));
    }
  }
  schedulable = std::move(read);
  ShowSchedulableRules();
}

void Scheduler::ShowSchedulableRules() const {
  metrics.SchedulableAlertRules.Set(static_cast<double>(schedulable.Rules.size()));
  metrics.SchedulableAlertRulesHash.Set(static_cast<double>(HashUIDs(schedulable.Rules)));
}

void Scheduler::Plan(std::vector<Evaluation> due) {
  if (due.empty() || cfg.MaxAttempts <= 0) {
    return;
  }
  const Duration step = cfg.BaseInterval / static_cast<int64_t>(due.size());
  Instant at = clock.Monotonic();
  for (Evaluation& evaluation : due) {
    Instant& plannedAt = routines.at(evaluation.Rule->GetKey()).PlannedAt;
    plannedAt = std::max(plannedAt, at);
    planned.emplace(plannedAt, std::move(evaluation));
    at += step;
  }
  handingOver.Wake();
}

void Scheduler::HandOverDue() {
  std::vector<Evaluation> replacing;
  {
    const std::lock_guard lock(mutex);
    const Instant now = clock.Monotonic();
    while (!planned.empty() && planned.begin()->first <= now) {
      Evaluation evaluation = std::move(planned.extract(planned.begin()).mapped());
      const auto found = routines.find(evaluation.Rule->GetKey());
      if (found == routines.end() || !found->second.Registered) {
        logger.Debug("scheduled evaluation was canceled because evaluation routine was stopped", "uid",
                     evaluation.Rule->UID, "org", evaluation.Rule->OrgID, "time", evaluation.ScheduledAt);
        continue;
      }
      Routine& routine = found->second;
      if (evaluation.FollowUpAfter > 0s && (routine.Busy || routine.FailedAt != evaluation.ScheduledAt)) {
        continue;  // Something newer has happened to the rule.
      }
      if (!routine.IsOutdated(evaluation)) {
        if (routine.Next && routine.Next->FollowUpAfter == 0s) {
          replacing.push_back(evaluation);
        }
        routine.Next = std::move(evaluation);
        Proceed(*found);
      }
    }
    if (!planned.empty()) {
      handingOver.WakeAt(std::max(planned.begin()->first, now + HandOverPace));
    }
    StartClearing();
    CallEvaluator();
  }
  for (const Evaluation& evaluation : replacing) {
    const AlertRule& rule = *evaluation.Rule;
    logger.Warn("Alert rule evaluation is too slow - dropped tick", "uid", rule.UID, "org", rule.OrgID, "time",
                evaluation.ScheduledAt);
    CountMissed(rule);
  }
}

void Scheduler::CountMissed(const AlertRule& rule) const {
  metrics.EvaluationMissed.With({std::to_string(rule.OrgID), rule.Title}).Inc();
}

/// Finds a task for the next thing that is to be done for a rule, unless one is at work. May destroy the entry.
void Scheduler::Proceed(Routines::value_type& entry) {
  Routine& routine = entry.second;
  if (routine.Busy) {
    return;
  }
  if (routine.Deleted || (routine.MustClear() && !running.IsDone())) {
    routine.Busy = true;
    toClear.push_back(&entry);
    StartClearing();
  } else if (routine.Next && !running.IsDone()) {
    routine.Busy = true;
    toEvaluate.push_back(&entry);
    CallEvaluator();
  } else if (!routine.Registered) {
    routines.erase(routines.find(entry.first));
  }
}

void Scheduler::CallEvaluator() {
  if (!evaluatorComes && !toEvaluate.empty()) {
    evaluatorComes = work.Start([this](const Context&) -> Result<> {
      EvaluateWaiting();
      return {};
    });
  }
}

void Scheduler::EvaluateWaiting() {
  std::unique_lock lock(mutex);
  evaluatorComes = false;
  while (!toEvaluate.empty()) {
    Routines::value_type& entry = *toEvaluate.front();
    toEvaluate.pop_front();
    CallEvaluator();
    EvaluateNext(entry, lock);
    entry.second.Busy = false;
    Proceed(entry);
  }
}

void Scheduler::EvaluateNext(Routines::value_type& entry, std::unique_lock<std::mutex>& lock) {
  auto& [key, routine] = entry;
  if (!routine.Next || routine.MustClear() || running.IsDone()) {
    return;  // There is nothing to evaluate any more, or the rule's states must be cleared first.
  }
  const Evaluation evaluation = *std::exchange(routine.Next, std::nullopt);
  const AlertRulePtr last = std::exchange(routine.Current, evaluation.Rule);
  routine.HasStates = true;
  routine.FailedAt = {};
  routine.Evaluating = running.WithCancel();
  const Context ctx = routine.Evaluating;
  lock.unlock();

  if (last && !evaluation.Rule->Continues(*last)) {
    logger.Debug("got a new version of alert rule. Clear up the state and refresh extra labels", "rule_uid", key.UID,
                 "org_id", key.OrgID, "version", last->Version, "new_version", evaluation.Rule->Version);
  }
  bool mayLearnMore = false;
  tasks::LogIfCaught("Alert rule evaluation failed hard",
                     errors::Guard([&] { mayLearnMore = runner.Evaluate(ctx, evaluation, routine.Prepared); }));

  lock.lock();
  routine.Evaluating = {};
  if (mayLearnMore) {
    PlanFollowUp(routine, evaluation);
  }
}

void Scheduler::PlanFollowUp(Routine& routine, Evaluation evaluation) {
  evaluation.FollowUpAfter = std::max(4 * evaluation.FollowUpAfter, FirstFollowUp);
  const Duration age = clock.Now() - evaluation.ScheduledAt;
  const bool othersMayBeBusy = age < cfg.BaseInterval + cfg.EvaluationTimeout;
  // A follow-up may take a few seconds, and must not hold up the next evaluation.
  const Duration latest = std::chrono::seconds(evaluation.Rule->IntervalSeconds) - cfg.BaseInterval;
  if (othersMayBeBusy && age + evaluation.FollowUpAfter <= latest) {
    routine.FailedAt = evaluation.ScheduledAt;
    planned.emplace(clock.Monotonic() + evaluation.FollowUpAfter, std::move(evaluation));
    handingOver.Wake();
  }
}

void Scheduler::StartClearing() {
  if (!toClear.empty() && clearers < MaxClearers && work.Start([this](const Context&) -> Result<> {
        ClearWaiting();
        return {};
      })) {
    ++clearers;
  }
}

void Scheduler::ClearWaiting() {
  std::unique_lock lock(mutex);
  while (!toClear.empty()) {
    Routines::value_type& entry = *toClear.front();
    toClear.pop_front();
    auto& [key, routine] = entry;
    const bool deleted = std::exchange(routine.Deleted, false);
    const int64_t newVersion = std::exchange(routine.NewVersion, 0);
    const int64_t version = routine.Current ? routine.Current->Version : 0;
    const bool isActual = !deleted && newVersion > 0 && newVersion <= version;
    const bool mustClear = routine.HasStates && !isActual && (deleted || !running.IsDone());
    if (mustClear) {
      routine.HasStates = false;
      routine.FailedAt = {};
    }
    if (deleted) {
      routine.Current.reset();
      routine.Prepared.reset();
    }
    lock.unlock();

    if (newVersion > 0) {
      logger.Info(isActual ? "skip updating rule because its current version is actual"
                           : "clearing the state of the rule because version has changed",
                  "rule_uid", key.UID, "org_id", key.OrgID, "version", version, "new_version", newVersion);
    }
    if (mustClear) {
      // The rule's own context has ended when the rule was deleted.
      const CancelScope ctx = work.GetContext().WithTimeout(ClearTimeout);
      tasks::LogIfCaught("Clearing the state of an alert rule failed hard",
                         errors::Guard([&] { runner.ClearState(ctx, key); }));
    }
    if (deleted) {
      logger.Debug("stopping alert rule routine", "rule_uid", key.UID, "org_id", key.OrgID);
    }

    lock.lock();
    routine.Busy = false;
    Proceed(entry);
  }
  --clearers;
}

void Scheduler::UpdateAlertRule(const AlertRuleKey& key, int64_t lastVersion) {
  const std::lock_guard lock(mutex);
  const auto found = routines.find(key);
  if (found != routines.end() && found->second.Registered) {
    Routine& routine = found->second;
    routine.NewVersion = std::max(routine.NewVersion, lastVersion);
    routine.AnnouncedVersion = std::max(routine.AnnouncedVersion, lastVersion);
    routine.AnnouncedAfter = lastTick;
    if (routine.Next && routine.IsOutdated(*routine.Next)) {
      routine.Next.reset();
    }
    Proceed(*found);
  }
}

bool Scheduler::Stop(const AlertRuleKey& key) {
  const auto found = routines.find(key);
  if (found == routines.end() || !std::exchange(found->second.Registered, false)) {
    return false;
  }
  Routine& routine = found->second;
  routine.Deleted = true;
  routine.NewVersion = routine.AnnouncedVersion = 0;
  routine.Next.reset();
  routine.Evaluating.Cancel(ErrRuleDeleted);
  Proceed(*found);
  return true;
}

void Scheduler::DeleteAlertRule(const std::vector<AlertRuleKey>& keys) {
  for (const AlertRuleKey& key : keys) {
    std::unique_lock lock(mutex);
    const auto held = Find(schedulable.Rules, key);
    const bool wasScheduled = held != schedulable.Rules.end();
    if (wasScheduled) {
      deletedSinceTick.insert((*held)->ID);
      schedulable.Rules.erase(held);
    }
    const bool wasRunning = Stop(key);
    lock.unlock();
    if (!wasScheduled) {
      logger.Info("alert rule cannot be removed from the scheduler as it is not scheduled", "uid", key.UID, "org_id",
                  key.OrgID);
    }
    if (!wasRunning) {
      logger.Info("alert rule cannot be stopped as it is not running", "uid", key.UID, "org_id", key.OrgID);
    }
  }
  const std::lock_guard lock(mutex);
  ShowSchedulableRules();
}

}  // namespace lumeris::ngalert::schedule
