/*
 * Runs the scheduler on a clock that moves only when a test moves it. One object plays the
 * evaluator, the rule store, the state manager and the alerts sender, and it queues a line for
 * calls such as evaluations, clearings and sendings. A test stores rules, starts the scheduler in
 * a task group, advances the clock tick by tick and compares the lines that come out. Lines left
 * unread turn up in a later comparison, so an unexpected call fails a test too. The helpers wait
 * for the scheduler's timers before they advance, as the clock could otherwise pass a time that
 * nobody waits for yet.
 */
#include "pkg/services/ngalert/schedule/scheduleimpl/scheduler.h"

#include <functional>

#include "base/crypto/fnv.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/alerting.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::ngalert::schedule {
namespace {

using models::AlertRule;
using models::AlertRuleKey;
using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

// With a base interval of ten seconds the first tick comes at 1'700'000'040, which the lines show
// as @5s. That is a multiple of 20, 30 and 60 as well, so rules with these intervals are due at
// the first tick.
const Time Start = Time::FromUnix(1'700'000'035).UTC();

/// All services that the scheduler calls. `Next` returns the calls in their order. Evaluations of rules whose uids
/// begin with "slow" wait for an answer, and those that end in "firing" fire. Of those that end in "blind", other
/// servers may know more.
class Surroundings : public eval::Evaluator, public RulesStore, public state::Manager, public AlertsSender {
 public:
  explicit Surroundings(const tasks::Clock& clock) : clock(clock) {}

  std::vector<std::string> Next(size_t count) {
    std::vector<std::string> lines;
    while (lines.size() < count) {
      // The timeout turns a call that does not come into a failed test instead of one that hangs.
      lines.push_back(MUST(happened.Receive(Context().WithTimeout(60s))));
    }
    return lines;
  }
  std::string Next() { return Next(1).front(); }

  void Store(const std::string& uid, int64_t interval = 10, int64_t version = 1, int64_t orgID = 1,
             int64_t regroupings = 0) {
    const std::lock_guard lock(mutex);
    models::AlertRulePtr& rule = rules[{orgID, uid}];
    // A rule that is stored again keeps its ID, as an edited rule does. After `Remove` the entry
    // is empty and a new ID is drawn, so the same uid then stands for another rule.
    rule = std::make_shared<const AlertRule>(AlertRule{.ID = rule ? rule->ID : ++lastID,
                                                       .OrgID = orgID,
                                                       .Title = "Title of " + uid,
                                                       .Condition = uid,
                                                       .IntervalSeconds = interval,
                                                       .Version = version,
                                                       .Regroupings = regroupings,
                                                       .UID = uid,
                                                       .NamespaceUID = "folder"});
  }

  void Remove(const std::string& uid) {
    const std::lock_guard lock(mutex);
    // Reaches rules of organisation 1 alone, which is also the default of `Store`.
    rules.erase({1, uid});
  }

  eval::Results ConditionEval(const Context& ctx, const user::SignedInUser& user,
                              const eval::PreparedCondition& condition, const Time& now) override {
    {
      // Held just for the assignment: a slow evaluation that kept the mutex while it waits below
      // would block the store and the other evaluations.
      const std::lock_guard lock(mutex);
      LastUser = user;
    }
    // `now` is the tick that the evaluation is for, and the second figure is how long after it the
    // call came. A rule handed over five seconds after the first tick gives "@5s +5s".
    Happened(text::Format("evaluate %s @%v +%v", condition.RefID, now - Start, clock.Now() - now));
    if (condition.RefID.starts_with("slow")) {
      // Returns on an answer or when the context ends, and either will do. One answer frees one
      // waiting call.
      Answers.Receive(ctx).Ignore();
    }
    return {{.State = condition.RefID.ends_with("firing") ? eval::State::Alerting : eval::State::Normal}};
  }
  Result<backend::QueryDataResponse> QueriesAndExpressionsEval(const Context&, const user::SignedInUser&,
                                                               const std::vector<models::AlertQuery>&,
                                                               const Time&) override {
    errors::Fail("not asked for");
  }
  Result<> Validate(const Context&, const user::SignedInUser&, const models::Condition&) override {
    errors::Fail("not asked for");
  }

  Result<std::vector<models::AlertRuleKeyWithVersion>> GetAlertRulesKeysForScheduling(const Context& ctx) override {
    std::unique_lock lock(mutex);
    if (StoreFails) {
      return errors::New("disk full");
    }
    if (StoreHangs) {
      // The manual clock does not move during the read, so the hang is not played out. Instead
      // this checks that the scheduler has set a deadline at most five seconds ahead.
      EXPECT_LE(ctx.Deadline(), tasks::DeadlineAfter(5s));  // A store that hangs returns only then.
      return ErrDeadlineExceeded;
    }
    std::vector<models::AlertRuleKeyWithVersion> keys;
    for (const auto& [key, rule] : rules) {
      keys.push_back({key, rule->Version, rule->ID});
    }
    // The change may call `Store` or `Remove`, which lock the same mutex, so it has to be free by
    // now.
    lock.unlock();
    // Emptied before the call, so a change runs once, and it may install another one for the next
    // read.
    if (const auto change = std::exchange(ChangeAfterReading, nullptr)) {
      change();
    }
    return keys;
  }
  Result<SchedulableRules> GetAlertRulesForScheduling(const Context&, bool populateFolders) override {
    std::unique_lock lock(mutex);
    ++FullReads;
    if (StoreFails) {
      // A failed full read leaves a line, so that a test can wait for it; a failed read of the
      // keys leaves none.
      Happened("no rules");
      return errors::New("disk full");
    }
    SchedulableRules read;
    for (const auto& [key, rule] : rules) {
      // Hands out copies, so the scheduler cannot tell an unchanged rule by its pointer and has to
      // compare what is in it.
      read.Rules.push_back(std::make_shared<const AlertRule>(*rule));
    }
    if (populateFolders) {
      // Both organisations have a folder with the same uid but another title, which shows whether
      // titles are looked up by organisation too.
      read.FolderTitles = {{{1, "folder"}, "First"}, {{2, "folder"}, "Second"}};
    }
    lock.unlock();
    if (const auto change = std::exchange(ChangeAfterReading, nullptr)) {
      change();
    }
    return read;
  }

  std::map<int64_t, std::vector<state::RestoredRule>> Warm(const Context&) override { return {}; }
  bool ProcessEvalResults(const Context&, const Time& evaluatedAt, const state::PreparedRule& rule,
                          const eval::Results& results, const SendStates& sendStates) override {
    // One state for each evaluation, firing or normal as the uid says. It is kept under the rule's
    // key until the rule is cleared.
    const std::vector next{std::make_shared<const state::State>(state::State{.OrgID = rule.Rule->OrgID,
                                                                             .AlertRuleUID = rule.Rule->UID,
                                                                             .State = results.front().State,
                                                                             .LastEvaluationTime = evaluatedAt})};
    {
      const std::lock_guard lock(mutex);
      Prepared[rule.Rule->OrgID] = std::make_shared<const state::PreparedRule>(rule);
      states[rule.Rule->GetKey()] = next;
    }
    sendStates(next);
    // True asks the scheduler to come back through `FollowOthers`, whose own result then decides
    // whether it asks again.
    return rule.Rule->UID.ends_with("blind");
  }
  bool FollowOthers(const Context&, const Time& evaluatedAt, const state::PreparedRule& rule,
                    const SendStates&) override {
    Happened(text::Format("ask about %s @%v +%v", rule.Rule->UID, evaluatedAt - Start, clock.Now() - evaluatedAt));
    return OthersMayKnowMore;
  }
  std::vector<state::StatePtr> ResetStateByRuleUID(const Context& ctx, const AlertRuleKey& key) override {
    std::unique_lock lock(mutex);
    // Counts the clearings that are under way and remembers the peak, which shows how many tasks
    // clear at the same time.
    MaxClearedAtOnce = std::max(MaxClearedAtOnce, ++clearing);
    lock.unlock();
    // The suffix reveals a clearing that was begun with a context that had already ended, so a
    // plain "clear" line also proves that the context was still good.
    Happened(text::Format("clear %s%s", key.UID, ctx.IsDone() ? " too late" : ""));
    if (key.UID.starts_with("jam")) {
      Answers.Receive(ctx).Ignore();
    }
    lock.lock();
    --clearing;
    // Gives back the states and leaves none behind, so a second clearing of the same rule would
    // have nothing to resolve. A rule that was not evaluated yet gives an empty list, and then no
    // "ends" line follows.
    return std::exchange(states[key], {});
  }
  void SaveUnsaved(const Context&) override {}
  void Put(const std::vector<state::StatePtr>&) override {}
  std::vector<state::StatePtr> GetAll(int64_t) const override { return {}; }
  std::vector<state::StatePtr> GetStatesForRuleUID(int64_t, std::string_view) const override { return {}; }

  void RestoreAlerts(int64_t, const notifier::FormerAlerts&) override {}
  void Send(const Context&, const AlertRuleKey& key, const definitions::PostableAlerts& alerts) override {
    // The distance from now to the end tells the two kinds of message apart: a resolved alert ends
    // now, a firing one in two minutes. Another distance is printed as it is and so fails the
    // comparison.
    const Duration lasts = alerts.PostableAlerts.front().EndsAt - clock.Now();
    Happened(text::Format("%s %s", key.UID,
                          lasts == 0s     ? "ends"
                          : lasts == 2min ? "fires"
                                          : text::Format("%v", lasts)));
  }

  tasks::Queue<bool> Answers{1000};

  std::mutex mutex;
  std::atomic<bool> StoreFails = false;
  std::atomic<bool> StoreHangs = false;
  std::atomic<int> FullReads = 0;
  std::atomic<bool> OthersMayKnowMore = true;
  std::function<void()> ChangeAfterReading;  ///< Comes too late for the scheduler, which has the keys or rules by then.
  int MaxClearedAtOnce = 0;
  user::SignedInUser LastUser;
  std::map<int64_t, state::PreparedRulePtr> Prepared;  ///< The last rule of each organisation.

 private:
  void Happened(std::string line) { MUST(happened.Send({}, std::move(line))); }

  const tasks::Clock& clock;
  tasks::Queue<std::string> happened{10'000};
  int64_t lastID = 0;
  std::map<AlertRuleKey, models::AlertRulePtr> rules;
  std::map<AlertRuleKey, std::vector<state::StatePtr>> states;
  int clearing = 0;
};

class SchedulerTest : public testing::Test {
 protected:
  // The scheduler keeps a reference to `cfg`, so a test changes the settings before it calls this.
  void Run() {
    scheduler.emplace(Scheduler::Dependencies{.Cfg = cfg,
                                              .Clock = clock,
                                              .Evaluator = others,
                                              .RuleStore = others,
                                              .StateManager = others,
                                              .AlertsSender = others,
                                              .Metrics = metrics.Scheduler});
    running.Start([this](const Context& ctx) { return scheduler->Run(ctx); });
  }

  /// Advances to the next tick, and through the times at which its rules are handed over. `lines` says for each of
  /// these times how many calls come at once. Returns the calls.
  std::vector<std::string> Tick(const std::vector<size_t>& lines) {
    // The scheduler must be asleep until its next tick before the clock moves, or the advance
    // would be lost on it.
    clock.AwaitTimers(1);
    // Goes exactly to the next multiple of the base interval, wherever the clock stands. At the
    // start 5 s of the current interval are over, so it advances by 5 s; after a tick with two
    // rules it stands 5 s past that tick and again advances by 5 s.
    clock.Advance(cfg.BaseInterval - Duration(clock.Now().UnixNano() % cfg.BaseInterval.count()));
    std::vector<std::string> happened;
    for (size_t i = 0; i < lines.size(); ++i) {
      if (i > 0) {
        // One timer is for the next rules to be handed over, the other for the next tick.
        clock.AwaitTimers(2);
        // The same division as in the scheduler: two due rules lie 5 s apart, three lie
        // 3.333333333 s apart. The size of `lines` must therefore be the number of rules that
        // share the interval, with a 0 for one that makes no call.
        clock.Advance(cfg.BaseInterval / lines.size());
      }
      std::ranges::move(others.Next(lines[i]), std::back_inserter(happened));
    }
    return happened;
  }

  /// The call that comes when `span` has passed. The scheduler has timers for it and for the next tick.
  std::string After(Duration span) {
    clock.AwaitTimers(2);
    clock.Advance(span);
    return others.Next();
  }

  // The minimum interval equals the base interval, so a rule stored with 5 seconds is evaluated at
  // every tick.
  setting::UnifiedAlertingSettings cfg{
      .MaxAttempts = 3, .MinInterval = 10s, .EvaluationTimeout = 30s, .BaseInterval = 10s};
  prom::Registry registry;
  metrics::NGAlert metrics{registry};
  testkit::ManualClock clock{Start};
  Surroundings others{clock};
  std::optional<Scheduler> scheduler;
  // Declared last and so destroyed first, before the scheduler that its task runs and the services
  // which that scheduler refers to.
  tasks::Group running;
};

TEST_F(SchedulerTest, EvaluatesRulesOnMultiplesOfTheirIntervals) {
  others.Store("a", 5);
  others.Store("b", 60);
  others.Store("c", 90);
  // Fifteen is no multiple of the base interval, so this rule is not evaluated although
  // 1'700'000'040 can be divided by 15. It still counts among the four schedulable rules and in
  // their hash.
  others.Store("d", 15);
  Run();
  EXPECT_THAT(Tick({1, 1}), ElementsAre("evaluate a @5s +0s", "evaluate b @5s +5s"));
  for (const int at : {15, 25, 35, 45, 55}) {
    EXPECT_THAT(Tick({1}), ElementsAre(text::Format("evaluate a @%ds +0s", at)));
  }
  // This tick is at 1'700'000'100, the first multiple of 90 after the start, so the third rule
  // joins in and the interval is split in three.
  EXPECT_THAT(Tick({1, 1, 1}),
              ElementsAre("evaluate a @1m5s +0s", "evaluate b @1m5s +3.333333333s", "evaluate c @1m5s +6.666666666s"));
  // Later ticks found the same keys and versions, so reading the keys was enough for them.
  EXPECT_EQ(others.FullReads, 1);
  EXPECT_EQ(metrics.Scheduler.SchedulableAlertRules.Value(), 4);
  EXPECT_EQ(metrics.Scheduler.SchedulableAlertRulesHash.Value(), static_cast<double>(crypto::Fnv1Hash64("abcd")));
  EXPECT_EQ(metrics.Scheduler.Ticker.LastTickTime.Value(), 1'700'000'100);
  EXPECT_EQ(metrics.Scheduler.Ticker.NextTickTime.Value(), 1'700'000'110);
}

TEST_F(SchedulerTest, GoesOnFromAClockThatIsSetFarForward) {
  others.Store("a");
  others.Store("hourly", 3600);
  Run();
  Tick({1});
  clock.AwaitTimers(1);
  // Moves the time of day by a year while the timer for the next tick goes on as before. When that
  // timer fires no evaluation follows, else its line would come first in the comparison below.
  clock.Adjust(24h * 365);
  clock.Advance(cfg.BaseInterval);
  // The time of this tick is no multiple of 3600. The hourly rule is due all the same, because a
  // multiple has passed since its last chance.
  EXPECT_THAT(Tick({1, 1}), ElementsAre("evaluate a @8760h0m25s +0s", "evaluate hourly @8760h0m25s +5s"));
}

TEST_F(SchedulerTest, OfManyOverdueTicksTheLastCounts) {
  others.Store("a");
  others.Store("b");
  Run();
  Tick({1, 1});
  clock.AwaitTimers(1);
  // The clock now shows 40 s, and 5 s later the timer for the tick at 15 s fires at 45 s, when
  // those at 25, 35 and 45 s are due as well.
  clock.Adjust(30s);
  clock.Advance(5s);
  // How many of the overdue ticks lead to evaluations is left open, so their lines are skipped
  // until the last tick shows up.
  while (!others.Next().starts_with("evaluate a @45s")) {
  }
  clock.AwaitTimers(2);
  clock.Advance(5s);
  EXPECT_EQ(others.Next(), "evaluate b @45s +5s");
}

TEST_F(SchedulerTest, ALaterTickOvertakesNoEarlierOne) {
  others.Store("a", 20);
  others.Store("b");
  Run();
  Tick({1, 1});
  Tick({1});
  clock.AwaitTimers(1);
  // The timer for the tick at 25 s now fires when the clock shows 32 s, which is why the first
  // rule comes 7 s late and the second is planned for 37 s.
  clock.Adjust(7s);
  clock.Advance(10s);
  EXPECT_EQ(others.Next(), "evaluate a @25s +7s");  // And b is to follow in five seconds.
  others.Remove("a");
  clock.AwaitTimers(2);
  clock.Advance(3s);  // To the next tick, which is for b alone.
  EXPECT_EQ(others.Next(), "clear a");
  clock.Advance(2s);
  // At 35 s the rule still had its place from the tick before, at 37 s. It keeps that place but is
  // evaluated once, for the newer tick, hence 2 s late.
  EXPECT_EQ(others.Next(), "evaluate b @35s +2s");
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate b @45s +0s"));
}

TEST_F(SchedulerTest, EvaluatesRulesWithinTheirFolderAndOrganisation) {
  others.Store("firing", 5, 3, 1);
  others.Store("firing", 10, 1, 2);
  Run();
  Tick({2, 2});
  // The results below are read without the mutex, so the scheduler has to be finished first.
  running.Cancel();
  EXPECT_OK(running.Wait());
  // Stored with 5 seconds and raised to the minimum interval.
  EXPECT_EQ(others.Prepared[1]->Rule->IntervalSeconds, 10);
  EXPECT_THAT(others.Prepared[1]->ExtraLabels,
              ElementsAre(Pair("__alert_rule_namespace_uid__", "folder"), Pair("__alert_rule_uid__", "firing"),
                          Pair("alertname", "Title of firing"), Pair("zephrin_folder", "First")));
  EXPECT_EQ(others.Prepared[2]->ExtraLabels.Get("zephrin_folder"), "Second");
  // The rule of organisation 2 comes second in the order of keys, so its user is the last one
  // seen.
  EXPECT_EQ(others.LastUser.OrgID, 2);
  EXPECT_THAT(others.LastUser.PermissionsIn(2)->Find("datasources:query")->All(), ElementsAre("datasources:*"));
}

TEST_F(SchedulerTest, ASlowRuleMissesTicksAndHoldsUpNoOther) {
  others.Store("slow");
  others.Store("z");
  Run();
  EXPECT_THAT(Tick({1, 1}), ElementsAre("evaluate slow @5s +0s", "evaluate z @5s +5s"));
  // The slow rule is still busy but keeps its share of the interval, so the other one comes after
  // 5 s as before.
  EXPECT_THAT(Tick({0, 1}), ElementsAre("evaluate z @15s +5s"));
  EXPECT_THAT(Tick({0, 1}), ElementsAre("evaluate z @25s +5s"));
  // The evaluation for 15 s was waiting behind the running one when that for 25 s took its place.
  // This is the one that was missed; the one for 25 s still runs once the answer has come.
  EXPECT_EQ(metrics.Scheduler.EvaluationMissed.With({"1", "Title of slow"}).Value(), 1);
  MUST(others.Answers.Send({}, true));
  EXPECT_EQ(others.Next(), "evaluate slow @25s +5s");
}

TEST_F(SchedulerTest, FollowsOtherServersAfterAFailedEvaluation) {
  others.Store("blind", 60);
  Run();
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate blind @5s +0s"));
  // The scheduler asks again after 2, 8 and 32 s, four times as long each time. The next pause
  // would be 128 s, which goes beyond the next evaluation at 1m5s.
  EXPECT_EQ(After(2s), "ask about blind @5s +2s");
  EXPECT_EQ(After(8s), "ask about blind @5s +10s");
  EXPECT_EQ(After(32s), "ask about blind @5s +42s");
  Tick({});
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate blind @1m5s +0s"));

  others.OthersMayKnowMore = false;
  EXPECT_EQ(After(2s), "ask about blind @1m5s +2s");
  // No further question may come in this minute, since the last answer was that the others know
  // nothing more. A question would show up as the first line of the next comparison.
  for (int i = 0; i < 5; ++i) {
    Tick({});
  }
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate blind @2m5s +0s"));

  // The follow-up of the evaluation at 2m5s is planned by now, so the update has something to
  // drop.
  clock.AwaitTimers(2);
  scheduler->UpdateAlertRule({1, "blind"}, 2);
  EXPECT_EQ(others.Next(), "clear blind");
  others.Store("blind", 60, 2);
  // With 10 seconds between evaluations the next one is too near for a follow-up, so nothing is
  // asked. The other rule, in its new version, is not due before 3m5s.
  others.Store("often blind", 10);
  for (const int at : {135, 145, 155}) {
    EXPECT_THAT(Tick({1}), ElementsAre(text::Format("evaluate often blind @%v +0s", at * Duration(1s))));
  }
}

TEST_F(SchedulerTest, StopsFollowingOtherServersWhenTheRuleIsRecreated) {
  others.Store("jam blind", 60);
  Run();
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate jam blind @5s +0s"));
  EXPECT_EQ(After(2s), "ask about jam blind @5s +2s");
  EXPECT_EQ(After(8s), "ask about jam blind @5s +10s");
  clock.AwaitTimers(2);
  // A question is still planned for 47 s, 42 s after the evaluation. The clearing hangs until it
  // gets an answer, so the rule is recreated while its predecessor is still being cleared.
  scheduler->DeleteAlertRule({{1, "jam blind"}});
  EXPECT_EQ(others.Next(), "clear jam blind");
  others.Remove("jam blind");
  others.Store("jam blind", 60);
  Tick({});
  clock.AwaitTimers(2);
  MUST(others.Answers.Send({}, true));
  // These ticks go to 55 s and so past 47 s, when the old rule's question would have come.
  for (int i = 0; i < 3; ++i) {
    Tick({});
  }
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate jam blind @1m5s +0s"));
}

TEST_F(SchedulerTest, ANewVersionResolvesTheAlertsOfTheOldOne) {
  const AlertRuleKey key{1, "firing"};
  others.Store(key.UID);
  Run();
  EXPECT_THAT(Tick({2}), ElementsAre("evaluate firing @5s +0s", "firing fires"));
  // The version that the scheduler already has changes nothing; the next one clears the states and
  // resolves the alert.
  scheduler->UpdateAlertRule(key, 1);
  scheduler->UpdateAlertRule(key, 2);
  EXPECT_THAT(others.Next(2), ElementsAre("clear firing", "firing ends"));
  others.Store(key.UID, 10, 2);
  EXPECT_THAT(Tick({2}), ElementsAre("evaluate firing @15s +0s", "firing fires"));

  others.Store(key.UID, 10, 3);  // By another server, which tells nobody.
  // The tick itself notices the new version, and the old alert is resolved before the new version
  // is evaluated.
  EXPECT_THAT(Tick({4}), ElementsAre("clear firing", "firing ends", "evaluate firing @25s +0s", "firing fires"));
}

TEST_F(SchedulerTest, ARuleThatIsOnlyRegroupedKeepsItsAlerts) {
  others.Store("firing", 10, 2);
  Run();
  EXPECT_THAT(Tick({2}), ElementsAre("evaluate firing @5s +0s", "firing fires"));
  // Version and regroupings have both grown by 2, so regrouping explains the whole change and the
  // alert stays.
  others.Store("firing", 10, 4, 1, 2);
  EXPECT_THAT(Tick({2}), ElementsAre("evaluate firing @15s +0s", "firing fires"));
  EXPECT_EQ(others.Prepared[1]->Rule->Version, 4);

  // The version grows by 2 but the regroupings by 1, so one change was of another kind and the
  // alert is resolved.
  others.Store("firing", 10, 6, 1, 3);  // Of two new versions one has changed something else.
  EXPECT_THAT(Tick({4}), ElementsAre("clear firing", "firing ends", "evaluate firing @25s +0s", "firing fires"));
  others.Remove("firing");
  // Version and regroupings are as before; the new ID alone gives the other rule away.
  others.Store("firing", 10, 6, 1, 3);  // Another rule with the same uid.
  EXPECT_THAT(Tick({4}), ElementsAre("clear firing", "firing ends", "evaluate firing @35s +0s", "firing fires"));
}

TEST_F(SchedulerTest, AReplacedVersionIsEvaluatedNoMore) {
  others.Store("a");
  others.Store("firing");
  Run();
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate a @5s +0s"));
  // The old version has its place 5 s after the tick, and the clock stands before that. The next
  // advance passes this time, and no evaluation may come of it.
  scheduler->UpdateAlertRule({1, "firing"}, 2);
  EXPECT_EQ(others.Next(), "clear firing");
  others.Store("firing", 10, 2);
  EXPECT_THAT(Tick({1, 2}), ElementsAre("evaluate a @15s +0s", "evaluate firing @15s +5s", "firing fires"));
}

TEST_F(SchedulerTest, AVersionThatIsReplacedWhileItIsReadIsEvaluatedNoMore) {
  const AlertRuleKey key{1, "firing"};
  others.Store(key.UID);
  others.Store("z");
  Run();
  Tick({2, 1});
  // Runs once the keys with version 1 are read, so the tick goes on with a version that is already
  // replaced.
  others.ChangeAfterReading = [&] {
    others.Store(key.UID, 10, 2);
    scheduler->UpdateAlertRule(key, 2);
  };
  // The replaced version still takes up its share of the interval, so the other rule comes 5 s
  // after the tick.
  EXPECT_THAT(Tick({2, 1}), ElementsAre("clear firing", "firing ends", "evaluate z @15s +5s"));
  EXPECT_THAT(Tick({2, 1}), ElementsAre("evaluate firing @25s +0s", "firing fires", "evaluate z @25s +5s"));
}

TEST_F(SchedulerTest, ABusyRuleTakesTheNewestVersionAfterwards) {
  const AlertRuleKey key{1, "slow firing"};
  others.Store(key.UID, 10, 4);
  Run();
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate slow firing @5s +0s"));
  // The same, a newer and then an older version, while the rule is busy. One clearing follows, and
  // the late 5 does not undo the 7.
  for (const int64_t version : {4, 7, 5}) {
    scheduler->UpdateAlertRule(key, version);
  }
  MUST(others.Answers.Send({}, true));
  // The running evaluation is finished and sent first, and its alert is resolved afterwards. In
  // the other order the alert of the old version would stay.
  EXPECT_THAT(others.Next(3), ElementsAre("slow firing fires", "clear slow firing", "slow firing ends"));
  others.Store(key.UID, 10, 7);
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate slow firing @15s +0s"));
}

TEST_F(SchedulerTest, DeletingARuleResolvesItsAlertsAndStopsItsEvaluation) {
  others.Store("firing");
  others.Store("slow");
  Run();
  EXPECT_THAT(Tick({2, 1}), ElementsAre("evaluate firing @5s +0s", "firing fires", "evaluate slow @5s +5s"));
  scheduler->DeleteAlertRule({{1, "slow"}, {1, "unknown"}});
  // Nobody has answered the slow evaluation, so it can have ended only because its context was
  // cancelled. The unknown key leaves no line.
  EXPECT_EQ(others.Next(), "clear slow");
  EXPECT_EQ(metrics.Scheduler.SchedulableAlertRules.Value(), 1);

  others.Remove("slow");
  others.Remove("firing");
  others.Store("other");
  // Clearing one rule and evaluating another run side by side, so their order is not fixed. The
  // rule that was deleted before is not cleared again.
  EXPECT_THAT(Tick({3}), UnorderedElementsAre("clear firing", "firing ends", "evaluate other @15s +0s"));

  others.Store("firing");
  EXPECT_THAT(Tick({2, 1}), ElementsAre("evaluate firing @25s +0s", "firing fires", "evaluate other @25s +5s"));
}

TEST_F(SchedulerTest, ARuleThatIsDeletedWhileItIsReadIsEvaluatedNoMore) {
  others.Store("firing");
  others.Store("z");
  Run();
  Tick({2, 1});
  const auto replaceWhileRulesAreRead = [&] {
    // The outer change runs after the keys are read and installs the inner one, which then runs
    // after the full read. So the deletion hits a tick that already holds the old rule.
    others.ChangeAfterReading = [&] {
      others.Remove("firing");
      scheduler->DeleteAlertRule({{1, "firing"}});
      others.Store("firing");
    };
  };
  others.Store("other");  // For a new rule, the scheduler reads more than the keys.
  others.ChangeAfterReading = replaceWhileRulesAreRead;
  // The deleted rule is left out before the interval is split: two rules remain, 5 s apart. Its
  // successor has another ID and joins at the next tick.
  EXPECT_THAT(Tick({3, 1}),
              UnorderedElementsAre("clear firing", "firing ends", "evaluate other @15s +0s", "evaluate z @15s +5s"));
  EXPECT_THAT(Tick({2, 1, 1}), ElementsAre("evaluate firing @25s +0s", "firing fires",
                                           "evaluate other @25s +3.333333333s", "evaluate z @25s +6.666666666s"));
}

TEST_F(SchedulerTest, RulesThatCannotBeReadAtTheStartAreDueAfterwards) {
  others.Store("twice a minute", 30);
  others.StoreFails = true;
  const testkit::LogCapture log;
  Run();
  clock.AwaitTimers(1);
  clock.Advance(5s);
  EXPECT_EQ(others.Next(), "no rules");
  others.StoreFails = false;
  // At 15 s the time is no multiple of 30, but the rule was due at 5 s, when the store failed, and
  // that is made up for.
  EXPECT_THAT(Tick({1}), ElementsAre("evaluate twice a minute @15s +0s"));
  EXPECT_EQ(log.Find("scheduler failed to update alert rules").size(), 1);
}

TEST_F(SchedulerTest, SlowRulesDelayNeitherOthersNorStopping) {
  constexpr size_t SlowRules = 300;
  for (size_t i = 0; i < SlowRules; ++i) {
    others.Store(text::Format("slow%d firing", i));
  }
  others.Store("z");
  Run();
  // 301 rules share the interval, and 300 of them hang. The last one still gets its turn before
  // the next tick.
  EXPECT_THAT(Tick(std::vector<size_t>(SlowRules + 1, 1)).back(), testing::StartsWith("evaluate z @5s"));
  running.Cancel();
  EXPECT_OK(running.Wait());
  scheduler->DeleteAlertRule({{1, "z"}});
  // Deleting works after `Run` has returned, and with a context that is still good, as the suffix
  // is missing.
  EXPECT_EQ(others.Next(), "clear z");  // So the others were not cleared, and nothing was sent.
}

TEST_F(SchedulerTest, AFolderFullOfNewVersionsIsClearedByFewTasks) {
  constexpr size_t Rules = 100;
  for (size_t i = 0; i < Rules; ++i) {
    others.Store(text::Format("jam%d", i));
  }
  Run();
  Tick(std::vector<size_t>(Rules, 1));
  for (size_t i = 0; i < Rules; ++i) {
    // Evaluations of these rules return at once, but each clearing waits for an answer, so the
    // clearings pile up as far as the scheduler lets them.
    scheduler->UpdateAlertRule({1, text::Format("jam%d", i)}, 2);
  }
  for (size_t i = 0; i < Rules; ++i) {
    others.Next();
    MUST(others.Answers.Send({}, true));
  }
  running.Cancel();
  EXPECT_OK(running.Wait());
  EXPECT_LE(others.MaxClearedAtOnce, 8);
}

TEST_F(SchedulerTest, GoesOnWithTheRulesThatItHasWhenTheStoreFails) {
  // Must come before `Run`. It takes one of the usual four labels away, which leaves the three
  // checked at the end.
  cfg.ReservedLabels.DisabledLabels = {"zephrin_folder"};
  const testkit::LogCapture log;
  others.Store("firing");
  Run();
  Tick({2});
  others.StoreFails = true;
  // A failed read costs no evaluation: the rules of the last good read are used.
  EXPECT_THAT(Tick({2}), ElementsAre("evaluate firing @15s +0s", "firing fires"));
  EXPECT_EQ(log.Find("scheduler failed to update alert rules").at(0).at("err"), "disk full");
  others.StoreFails = false;
  others.StoreHangs = true;
  EXPECT_THAT(Tick({2}), ElementsAre("evaluate firing @25s +0s", "firing fires"));
  running.Cancel();
  EXPECT_OK(running.Wait());
  EXPECT_EQ(others.Prepared[1]->ExtraLabels.size(), 3);
}

}  // namespace
}  // namespace lumeris::ngalert::schedule
