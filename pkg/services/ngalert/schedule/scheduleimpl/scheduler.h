#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <set>

#include "base/tasks/group.h"
#include "base/tasks/sleeper.h"
#include "pkg/services/ngalert/schedule/rules_store.h"
#include "pkg/services/ngalert/schedule/schedule.h"
#include "pkg/services/ngalert/schedule/scheduleimpl/rule_runner.h"

namespace lumeris::setting {
struct UnifiedAlertingSettings;
}

namespace lumeris::ngalert::schedule {

/// Reads at every tick which rules there are, and spreads the evaluations of those that are due over the time to the
/// next one. A rule costs a thread only while it is evaluated, so those that wait for their data hold up no other.
class Scheduler final : public ScheduleService {
 public:
  struct Dependencies {
    const setting::UnifiedAlertingSettings& Cfg;
    tasks::Clock& Clock;
    eval::Evaluator& Evaluator;
    RulesStore& RuleStore;
    state::Manager& StateManager;
    schedule::AlertsSender& AlertsSender;
    metrics::Scheduler& Metrics;
    std::optional<url::URL> AppURL;
  };

  explicit Scheduler(const Dependencies& dependencies);
  ~Scheduler() override;

  /// Called once.
  Result<> Run(const Context& ctx) override;
  void UpdateAlertRule(const models::AlertRuleKey& key, int64_t lastVersion) override;
  void DeleteAlertRule(const std::vector<models::AlertRuleKey>& keys) override;

 private:
  struct Routine;
  using Routines = std::map<models::AlertRuleKey, Routine>;

  void HandleTick(const Context& ctx, const Time& tick);
  Result<> UpdateSchedulableAlertRules(const Context& ctx);
  void HandOverDue();
  void EvaluateWaiting();
  void ClearWaiting();
  void CountMissed(const models::AlertRule& rule) const;

  // These are called with the mutex held.
  void Hold(SchedulableRules read);
  void ShowSchedulableRules() const;
  void Plan(std::vector<Evaluation> due);
  /// After a failed evaluation: plans to ask what other servers have found out, unless the next evaluation is near.
  void PlanFollowUp(Routine& routine, Evaluation evaluation);
  bool Stop(const models::AlertRuleKey& key);
  void Proceed(Routines::value_type& entry);
  /// For the rules that wait. Only one evaluator is on its way at a time, and it calls the next as soon as it runs: so
  /// rules that wait for their data hold up no other, and yet a machine that has fallen behind gets no flood of
  /// threads.
  void CallEvaluator();
  /// Lets go of the mutex while it evaluates.
  void EvaluateNext(Routines::value_type& entry, std::unique_lock<std::mutex>& lock);
  void StartClearing();

  const setting::UnifiedAlertingSettings& cfg;
  tasks::Clock& clock;
  RulesStore& ruleStore;
  metrics::Scheduler& metrics;
  const RuleRunner runner;
  const log::Logger logger = log::New("ngalert");

  std::mutex mutex;
  Context running;  ///< That of `Run`.
  Time lastTick;    ///< The last one that has begun to read the rules; at first the time of the start.
  SchedulableRules schedulable;
  std::set<int64_t> deletedSinceTick;  ///< Ids of rules that the tick may have read before they were deleted.
  Routines routines;
  std::multimap<Instant, Evaluation> planned;
  std::deque<Routines::value_type*> toEvaluate;
  bool evaluatorComes = false;
  std::deque<Routines::value_type*> toClear;
  int clearers = 0;

  tasks::Group work{{}, tasks::Group::OnFailure::KeepGoing};
  tasks::Sleeper handingOver;
};

}  // namespace lumeris::ngalert::schedule
