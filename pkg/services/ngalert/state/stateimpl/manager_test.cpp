#include "pkg/services/ngalert/state/stateimpl/manager.h"

#include "base/prom/exposition.h"
#include "base/text/strings.h"
#include "pkg/expr/nodes.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/ngalert/image/image.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/store/testkit/stores.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::ngalert::state {
namespace {

using models::AlertInstance;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

/// A manager whose states lie in a real database.
class StateManagerTest : public store::testkit::StoresTest, public image::ImageService {
 protected:
  Result<models::Image> NewImage(const Context&, const models::AlertRule&) override {
    ++imagesWanted;
    return picture;
  }

  /// As after a restart.
  void Restart() {
    manager.reset();
    metrics = std::make_unique<prom::Registry>();
    alerting = std::make_unique<metrics::NGAlert>(*metrics);
    manager = std::make_unique<ManagerImpl>(
        ManagerImpl::Dependencies{.Metrics = *alerting,
                                  .ExternalURL = MUST(url::Parse("http://example.org/console/")),
                                  .RuleStore = store,
                                  .InstanceStore = store,
                                  .KVStore = *console.Services().KVStore,
                                  .DashboardService = *console.Services().Dashboards,
                                  .ImageService = *this,
                                  .Clock = console.Clock,
                                  .AnnotationsRepo = *console.Services().Annotations,
                                  .HasPeers = hasPeers});
    restored = manager->Warm(ctx);
  }

  StateManagerTest() : StoresTest("[rbac]\nenabled = false") { Restart(); }

  /// Stores the rule, which is checked every minute.
  PreparedRule Prepare(models::AlertRule rule) {
    rule.UID = "r";
    MUST(store.DeleteAlertRulesByUID(ctx, 1, {"r"}));
    MUST(store.InsertAlertRules(ctx, {rule}));
    return {MUST(store.GetAlertRuleByUID(ctx, {.UID = "r", .OrgID = 1})),
            {{"alertname", rule.Title}, {"__alert_rule_uid__", "r"}}};
  }

  /// The next evaluation, a minute after the last.
  std::vector<StatePtr> Process(const PreparedRule& rule, eval::Results results) {
    console.Clock.Advance(1min);
    const Time now = console.Clock.Now();
    for (eval::Result& result : results) {
      result.EvaluatedAt = now;
    }
    return Process(ctx, rule, results);
  }

  std::vector<StatePtr> Process(const Context& own, const PreparedRule& rule, const eval::Results& results) {
    std::vector<StatePtr> sent;
    manager->ProcessEvalResults(own, console.Clock.Now(), rule, results,
                                [&](const std::vector<StatePtr>& states) { sent = states; });
    return sent;
  }

  static std::string Outline(const State& state) {
    return text::Format("%s: %s", state.Labels.Get("host"), InstanceStateAndReason{state.State, state.StateReason});
  }

  std::vector<std::string> Present() const {
    std::vector<std::string> outlines;
    for (const StatePtr& state : manager->GetAll(1)) {
      outlines.push_back(Outline(*state));
    }
    return outlines;
  }

  std::vector<AlertInstance> Stored() { return MUST(store.ListAlertInstances(ctx, {.RuleOrgID = 1})); }

  void Exec(std::string_view statement) { MUST(console.Services().SQLStore->NewSession(ctx).Exec(statement)); }

  /// Returns all annotations, and deletes them.
  std::vector<annotations::ItemDTO> Annotations() {
    manager.reset();  // It writes them before it goes.
    annotations::Repository& repository = *console.Services().Annotations;
    std::vector<annotations::ItemDTO> found = MUST(repository.Find(ctx, {.OrgId = 1, .Limit = -1}));
    for (const annotations::ItemDTO& item : found) {
      MUST(repository.Delete(ctx, {.OrgId = 1, .Id = item.Id}));
    }
    return found;
  }

  Result<models::Image> picture = image::ErrRuleWithoutDashboard;
  int imagesWanted = 0;
  bool hasPeers = false;  ///< From the next restart on.
  std::unique_ptr<prom::Registry> metrics;
  std::unique_ptr<metrics::NGAlert> alerting;
  std::unique_ptr<ManagerImpl> manager;
  std::map<int64_t, std::vector<RestoredRule>> restored;  ///< By the last restart.
};
ON_ALL_DATABASES(StateManagerTest);

eval::Result ResultOf(std::string host, eval::State state) {
  return {.Instance = {{"host", std::move(host)}}, .State = state};
}

eval::Result Measured(std::string host, eval::State state, double value) {
  eval::Result result = ResultOf(std::move(host), state);
  result.Values = {{"A", {.Var = "A", .Value = value}}};
  result.EvaluationString = text::Format("[ var='A' value=%v ]", value);
  return result;
}

TEST_P(StateManagerTest, StatesOutliveARestart) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.For = 2min;
  model.Annotations = {
      {"summary",
       "{{ $labels.host }}: {{ printf `%.1f` $values.A.Value }}{{ if gt $values.A.Value 90.0 }}, much{{ end }}"}};
  const PreparedRule rule = Prepare(model);
  const eval::Results results{Measured("a", eval::State::Alerting, 97.25), Measured("b", eval::State::Normal, 7),
                              ResultOf("c", eval::State::NoData)};
  const Time start = console.Clock.Now() + 1min;
  EXPECT_THAT(Process(rule, results), SizeIs(3));
  Restart();
  EXPECT_THAT(Present(), UnorderedElementsAre("a: Pending", "b: Normal", "c: NoData"));
  const StatePtr pending = manager->GetAll(1).at(0);
  EXPECT_THAT(pending->Annotations, ElementsAre(testing::Pair("summary", "a: 97.2, much")));
  EXPECT_EQ(pending->LastEvaluationString, "[ var='A' value=97.25 ]");

  Process(rule, results);
  Restart();
  const std::vector<StatePtr> states = Process(rule, results);
  EXPECT_EQ(Outline(*states.at(0)), "a: Alerting");
  EXPECT_EQ(states.at(0)->StartsAt, start + 2min);
  EXPECT_EQ(states.at(2)->StartsAt, start);
  EXPECT_THAT(Stored(), SizeIs(3));
}

TEST_P(StateManagerTest, UnchangedStatesAreSavedOnceAnHour) {
  PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  eval::Results results{ResultOf("fine", eval::State::Normal), Measured("fires", eval::State::Alerting, 1),
                        ResultOf("quiet", eval::State::NoData)};
  const auto savedAfter = [&](int minutes) {
    for (; minutes > 0; --minutes) {
      Process(rule, results);
    }
    std::vector<std::string> hosts;
    for (const AlertInstance& instance : Stored()) {
      if (instance.LastEvalTime == console.Clock.Now()) {
        hosts.emplace_back(instance.Labels.Get("host"));
      }
    }
    return hosts;
  };
  EXPECT_THAT(savedAfter(1), SizeIs(3));
  EXPECT_THAT(savedAfter(1), IsEmpty());
  EXPECT_THAT(savedAfter(58), IsEmpty());
  EXPECT_THAT(savedAfter(1), SizeIs(3));
  Restart();
  EXPECT_THAT(savedAfter(1), IsEmpty());
  results[0].State = eval::State::Alerting;
  EXPECT_THAT(savedAfter(1), ElementsAre("fine"));
  console.Clock.Adjust(-10min);
  EXPECT_THAT(savedAfter(1), SizeIs(3));
  EXPECT_THAT(savedAfter(1), IsEmpty());

  models::AlertRule moved = *rule.Rule;
  moved.RuleGroupIndex = 7;
  MUST(store.UpdateAlertRules(ctx, {{rule.Rule, moved}}));
  rule = {MUST(store.GetAlertRuleByUID(ctx, {.UID = "r", .OrgID = 1})), rule.ExtraLabels};
  EXPECT_THAT(savedAfter(1), SizeIs(3));  // A start uses no annotations from before a change of the rule.
  EXPECT_THAT(savedAfter(1), IsEmpty());
  hasPeers = true;  // They ask how old the rows are.
  Restart();
  EXPECT_THAT(savedAfter(1), SizeIs(3));
  EXPECT_THAT(savedAfter(1), SizeIs(3));
}

TEST_P(StateManagerTest, AStopSavesOnlyWhatNobodyHasChangedSince) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const eval::Results results{ResultOf("a", eval::State::Alerting), ResultOf("b", eval::State::Alerting),
                              ResultOf("c", eval::State::Alerting)};
  for (int i = 0; i < 10; ++i) {
    Process(rule, results);
  }
  const auto storedAfterStop = [&] {
    manager->SaveUnsaved(ctx);
    std::vector<std::string> rows;
    for (const AlertInstance& instance : Stored()) {
      const Duration age = console.Clock.Now() - instance.LastEvalTime;
      rows.push_back(text::Format("%s %s %d", instance.Labels.Get("host"), instance.CurrentState, age / 1min));
    }
    return rows;
  };
  for (const StatePtr& state : manager->GetAll(1)) {
    if (state->Labels.Get("host") != "c") {  // By a new server, which still reaches the data source.
      EXPECT_OK(store.SaveAlertInstance(ctx, {.RuleOrgID = 1,
                                              .RuleUID = "r",
                                              .Labels = models::InstanceLabels(state->Labels),
                                              .State = models::InstanceStateNormal,
                                              .LastEvalTime = console.Clock.Now()}));
    }
  }
  Process(rule, {ResultOf("a", eval::State::Error)});
  EXPECT_THAT(storedAfterStop(), UnorderedElementsAre("a Normal 1", "b Normal 1", "c Alerting 0"));
  Process(rule, results);
  MUST(store.DeleteAlertRulesByUID(ctx, 1, {"r"}));
  EXPECT_THAT(storedAfterStop(), UnorderedElementsAre("a Normal 0", "c Normal 1"));
}

/// As on a board whose clock stops with its power, and is set when the network is there.
TEST_P(StateManagerTest, AGapEndsNoAlertIfTheClockIsSetAfterAStart) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const eval::Result other = ResultOf("other", eval::State::Normal);
  for (const Duration change : {-10min, 10min}) {
    for (int i = 0; i < 30; ++i) {
      Process(rule, {ResultOf("a", eval::State::Alerting), other});
    }
    Restart();
    console.Clock.Adjust(change);
    Process(rule, {other});
    EXPECT_THAT(Present(), UnorderedElementsAre("a: Alerting", "other: Normal")) << change / 1min;
    Process(rule, {other});
    EXPECT_THAT(Present(), ElementsAre("other: Normal")) << change / 1min;
  }
}

TEST_P(StateManagerTest, AnnotationsAreExpandedAnewIfTheStoredOnesDontCount) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.Annotations = {{"load", "{{ humanizePercentage $values.A.Value }}"}, {"call", "Bob"}};
  const eval::Results results{Measured("a", eval::State::Alerting, 0.5)};
  const auto restoredAfter = [&](const std::function<void()>& change) {
    Process(Prepare(model), results);
    change();
    Restart();
    const models::LabelMap annotations = manager->GetAll(1).at(0)->Annotations;
    return text::Concat(annotations.at("load"), " ", annotations.at("call").substr(0, 5));
  };
  EXPECT_EQ(restoredAfter([] {}), "50% Bob");
  EXPECT_EQ(restoredAfter([&] { Exec("UPDATE alert_instance SET annotations = NULL"); }), "?% Bob");
  EXPECT_EQ(restoredAfter([&] {
              const models::AlertRulePtr existing = MUST(store.GetAlertRuleByUID(ctx, {.UID = "r", .OrgID = 1}));
              models::AlertRule changed = *existing;
              changed.Annotations["call"] = "Alice";
              MUST(store.UpdateAlertRules(ctx, {{existing, changed}}));
            }),
            "?% Alice");
  model.Annotations["call"] = text::Repeat("x", 16'000);
  EXPECT_EQ(restoredAfter([] {}), "50% xxxxx");
  model.Annotations["call"] = text::Repeat("x", 17'000);
  EXPECT_EQ(restoredAfter([] {}), "?% xxxxx");
}

TEST_P(StateManagerTest, AnnotationsAreStoredWhilePeopleMayBeNotifiedOfTheAlert) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.Annotations = {{"summary", "s"}};
  const PreparedRule rule = Prepare(model);
  const auto stored = [&](const eval::Results& results) {
    Process(rule, results);
    std::vector<std::string> hosts;
    for (const AlertInstance& instance : Stored()) {
      if (instance.Annotations.contains("summary")) {
        hosts.emplace_back(instance.Labels.Get("host"));
      }
    }
    return hosts;
  };
  const eval::Result fine = ResultOf("fine", eval::State::Normal);
  const eval::Result ended = ResultOf("a", eval::State::Normal);
  EXPECT_THAT(stored({fine, ResultOf("a", eval::State::Alerting)}), ElementsAre("a"));
  EXPECT_THAT(stored({fine, ended}), ElementsAre("a"));
  console.Clock.Advance(24h - 2min);
  EXPECT_THAT(stored({fine, ended}), ElementsAre("a"));
  console.Clock.Advance(1h);
  EXPECT_THAT(stored({fine, ended}), IsEmpty());
}

/// Binary columns have such labels, and those of databases in ISO-8859-1.
TEST_P(StateManagerTest, LabelsThatAreNotUtf8OutliveARestart) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const std::string host("M\xfc\0", 3);
  const std::string shown("M\uFFFD\0", 5);
  const StatePtr fired = Process(rule, {ResultOf(host, eval::State::Alerting)}).at(0);
  data::Labels labels = fired->Labels;
  EXPECT_EQ(labels.Get("host"), shown);
  Restart();
  const StatePtr state = Process(rule, {ResultOf(host, eval::State::Alerting)}).at(0);
  EXPECT_EQ(state->Labels, labels);
  EXPECT_EQ(state->StartsAt, fired->StartsAt);
  EXPECT_THAT(Stored(), SizeIs(1));

  labels["host"] = host;  // As older servers have stored them.
  EXPECT_OK(store.SaveAlertInstance(ctx, {.RuleOrgID = 1,
                                          .RuleUID = "r",
                                          .Labels = models::InstanceLabels(labels),
                                          .State = models::InstanceStateFiring,
                                          .LastEvalTime = console.Clock.Now()}));
  EXPECT_THAT(Stored(), SizeIs(2));
  Process(rule, {ResultOf(host, eval::State::Normal)});
  Restart();
  EXPECT_THAT(Present(), ElementsAre(shown + ": Normal"));
  EXPECT_THAT(restored[1].at(0).States, SizeIs(1));
  EXPECT_THAT(Annotations(), SizeIs(2));
}

TEST_P(StateManagerTest, AlertsAreSentBeforeTheirStatesAreStored) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const Time now = console.Clock.Now();
  const auto sendStates = [&](const std::vector<StatePtr>& states) {
    EXPECT_THAT(states, SizeIs(1));
    EXPECT_THAT(Stored(), IsEmpty());
  };
  manager->ProcessEvalResults(ctx, now, rule, {{.State = eval::State::Alerting, .EvaluatedAt = now}}, sendStates);
  EXPECT_THAT(Stored(), SizeIs(1));
}

TEST_P(StateManagerTest, AnAlertIsResolvedWhenItsSeriesIsGone) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  Process(rule, {ResultOf("a", eval::State::Alerting), ResultOf("b", eval::State::Normal),
                 ResultOf("c", eval::State::Alerting)});
  EXPECT_THAT(Process(rule, {ResultOf("c", eval::State::Alerting)}), SizeIs(1));
  EXPECT_THAT(Present(), UnorderedElementsAre("a: Alerting", "b: Normal", "c: Alerting"));

  const std::vector<StatePtr> states = Process(rule, {ResultOf("c", eval::State::Alerting)});
  ASSERT_THAT(states, SizeIs(2));
  EXPECT_EQ(Outline(*states[1]), "a: Normal (MissingSeries)");
  EXPECT_TRUE(states[1]->Resolved);
  EXPECT_EQ(states[1]->EndsAt, console.Clock.Now());
  EXPECT_THAT(Present(), ElementsAre("c: Alerting"));
}

/// After a restart, people may still have to be notified that the alert is resolved.
TEST_P(StateManagerTest, WhatHasFiredStaysStoredForAWhileAfterItsSeriesIsGone) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const eval::Result other = ResultOf("other", eval::State::Normal);
  const eval::Result back = ResultOf("back", eval::State::Alerting);
  Process(rule, {other, back, ResultOf("fires", eval::State::Alerting), ResultOf("ended", eval::State::Alerting),
                 ResultOf("no data", eval::State::NoData), ResultOf("fine", eval::State::Normal)});
  Process(rule, {other, back, ResultOf("fires", eval::State::Alerting), ResultOf("ended", eval::State::Normal),
                 ResultOf("no data", eval::State::NoData), ResultOf("fine", eval::State::Normal)});
  const Time end = console.Clock.Now();
  Process(rule, {other});
  Process(rule, {other});
  const Time gone = console.Clock.Now();
  const auto vanished = [&] {
    std::vector<std::string> rows;
    for (const AlertInstance& instance : Stored()) {
      if (instance.CurrentReason == "MissingSeries") {
        const std::string_view host = instance.Labels.Get("host");
        rows.emplace_back(host);
        EXPECT_EQ(instance.CurrentState, models::InstanceStateNormal);
        EXPECT_EQ(instance.CurrentStateEnd, host == "ended" ? end : gone);
        EXPECT_EQ(instance.LastEvalTime, gone);
      }
    }
    return rows;
  };
  EXPECT_THAT(vanished(), UnorderedElementsAre("back", "fires", "ended", "no data"));
  Process(rule, {other, back});
  EXPECT_THAT(vanished(), UnorderedElementsAre("fires", "ended", "no data"));

  Restart();
  EXPECT_THAT(Present(), UnorderedElementsAre("other: Normal", "back: Alerting"));
  ASSERT_THAT(restored[1], SizeIs(1));
  EXPECT_EQ(restored[1][0].Rule->UID, "r");
  EXPECT_THAT(restored[1][0].States, SizeIs(5));
  const auto passUntil = [&](const Time& time, size_t left) {
    console.Clock.Advance(time - console.Clock.Now());
    EXPECT_SOON(vanished(), SizeIs(left));
  };
  passUntil(gone + 3h, 3);
  passUntil(gone + 3h + 15min, 1);  // An hour for each minute of the alert.
  EXPECT_THAT(vanished(), ElementsAre("ended"));
  passUntil(gone + 24h, 1);
  passUntil(gone + 25h, 0);
  EXPECT_THAT(Stored(), SizeIs(2));

  Process(rule, {other});
  Process(rule, {other});
  const auto restoredAfter = [&](const Duration& pause) {
    manager.reset();
    console.Clock.Advance(pause);
    Restart();
    return restored[1].at(0).States.size();
  };
  EXPECT_EQ(restoredAfter(48h), 2);  // Nobody could be notified meanwhile.
  Process(rule, {other});
  EXPECT_EQ(restoredAfter(1min), 2);
  EXPECT_EQ(restoredAfter(1min), 2);
  Exec("UPDATE alert_instance SET last_eval_time = last_eval_time + 3600 WHERE current_reason = ''");
  EXPECT_EQ(restoredAfter(1h), 1);
  EXPECT_THAT(Stored(), SizeIs(2));
}

/// The states lie in the console's own database, which may be away.
TEST_P(StateManagerTest, WhatCouldNotBeStoredIsTriedAgain) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const eval::Result failure{.State = eval::State::Error, .Error = errors::New("down")};
  const eval::Result fires = ResultOf("a", eval::State::Alerting);
  const eval::Result fine = ResultOf("a", eval::State::Normal);
  const auto storedAfter = [&](const std::vector<eval::Result>& outage, const std::function<void()>& then) {
    Exec("DELETE FROM alert_instance");
    Restart();
    Process(rule, {ResultOf("b", eval::State::Normal)});
    Exec("ALTER TABLE alert_instance RENAME TO away");
    for (const eval::Result& result : outage) {
      Process(rule, {result});
    }
    Exec("ALTER TABLE away RENAME TO alert_instance");
    then();
    std::vector<std::string> states;
    for (const AlertInstance& instance : Stored()) {
      if (instance.Labels.Get("host") != "b") {
        states.push_back(text::Format("%s %s", instance.CurrentState, instance.CurrentReason));
      }
    }
    return states;
  };
  const auto evaluate = [&](const eval::Result& result) { return [&] { Process(rule, {result}); }; };
  EXPECT_THAT(storedAfter({failure}, evaluate(fine)), UnorderedElementsAre("Error ", "Normal "));
  const auto restart = [&] {
    manager->SaveUnsaved(ctx);
    Restart();
  };
  EXPECT_THAT(storedAfter({failure}, restart), ElementsAre("Error "));
  EXPECT_THAT(Present(), UnorderedElementsAre(": Error", "b: Normal"));
  EXPECT_THAT(storedAfter({fires}, evaluate(fine)), ElementsAre("Normal "));
  // The alert goes on all the same.
  EXPECT_THAT(storedAfter({fires, failure, failure}, evaluate(failure)), UnorderedElementsAre("Alerting ", "Error "));
  EXPECT_THAT(storedAfter({fires, failure, failure}, restart), UnorderedElementsAre("Alerting ", "Error "));
  EXPECT_THAT(storedAfter({failure}, [&] { manager->ResetStateByRuleUID(ctx, {1, "r"}); }),
              ElementsAre("Normal MissingSeries"));
}

TEST_P(StateManagerTest, WhatCouldNotBeStoredReplacesARowOfALaterTime) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  console.Clock.Advance(1h);
  Process(rule, {ResultOf("a", eval::State::Normal)});
  console.Clock.Adjust(-10min);
  Exec("ALTER TABLE alert_instance RENAME TO away");
  Process(rule, {ResultOf("a", eval::State::Alerting)});
  Exec("ALTER TABLE away RENAME TO alert_instance");
  Process(rule, {ResultOf("a", eval::State::Alerting)});
  EXPECT_EQ(Stored().at(0).CurrentState, models::InstanceStateFiring);
}

TEST_P(StateManagerTest, AFailedEvaluationKeepsTheStatesOfMissingSeries) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.For = 3min;
  const PreparedRule rule = Prepare(model);
  const eval::Result a = ResultOf("a", eval::State::Alerting);
  const eval::Result b = ResultOf("b", eval::State::Alerting);
  for (int i = 0; i < 3; ++i) {
    Process(rule, {a, ResultOf("c", eval::State::Normal)});
  }
  Process(rule, {a, b, ResultOf("c", eval::State::Normal)});
  const auto savedAt = [&] {
    std::map<std::string, Time> times;
    for (const AlertInstance& instance : Stored()) {
      times.emplace(instance.Labels.Get("host"), instance.LastEvalTime);
    }
    return times;
  };
  const auto before = savedAt();

  for (int i = 0; i < 4; ++i) {
    std::vector<std::string> sent;
    for (const StatePtr& state : Process(rule, {{.State = eval::State::Error, .Error = errors::New("down")}})) {
      if (state->Fires()) {
        sent.push_back(Outline(*state));
        EXPECT_EQ(state->EndsAt, console.Clock.Now() + 3min);
      }
    }
    EXPECT_THAT(sent, ElementsAre(": Error", "a: Alerting"));
  }
  EXPECT_THAT(Present(), UnorderedElementsAre(": Error", "a: Alerting", "b: Pending", "c: Normal"));
  auto after = savedAt();
  after.erase("");
  EXPECT_EQ(after, before);

  EXPECT_EQ(Outline(*Process(rule, {b}).at(0)), "b: Alerting");
  EXPECT_THAT(Present(), UnorderedElementsAre(": Error", "a: Alerting", "b: Alerting", "c: Normal"));
  EXPECT_EQ(Outline(*Process(rule, {b}).at(1)), "a: Normal (MissingSeries)");
  EXPECT_THAT(Present(), ElementsAre("b: Alerting"));
}

TEST_P(StateManagerTest, StartsWithAClockThatStandsIn1970) {
  Exec("DELETE FROM kv_store");
  console.Clock.Adjust(Time::FromUnix(10) - console.Clock.Now());
  Restart();
  EXPECT_THAT(restored, IsEmpty());
}

TEST_P(StateManagerTest, StatesChangeInTimeAfterTheClockWasSetBack) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.For = 2min;
  const PreparedRule rule = Prepare(model);
  const eval::Result a = ResultOf("a", eval::State::Alerting);
  const eval::Result b = ResultOf("b", eval::State::Alerting);
  console.Clock.Adjust(1h);
  Process(rule, {a});
  Process(rule, {a});
  Process(rule, {a, b});
  console.Clock.Adjust(-1h);
  Process(rule, {b});
  EXPECT_THAT(Present(), ElementsAre("a: Alerting", "b: Pending"));
  Process(rule, {b});
  const std::vector<StatePtr> states = Process(rule, {b});
  ASSERT_THAT(states, SizeIs(2));
  EXPECT_EQ(Outline(*states[0]), "b: Alerting");
  EXPECT_EQ(Outline(*states[1]), "a: Normal (MissingSeries)");
}

TEST_P(StateManagerTest, AnErrorResolvesAlertsIfTheRuleTakesItForOK) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.ExecErrState = models::ExecutionErrorStateOK;
  const PreparedRule rule = Prepare(model);
  Process(rule, {ResultOf("a", eval::State::Alerting)});
  EXPECT_THAT(Process(rule, {{.State = eval::State::Error}}), SizeIs(1));
  EXPECT_EQ(Outline(*Process(rule, {{.State = eval::State::Error}}).at(1)), "a: Normal (MissingSeries)");
}

TEST_P(StateManagerTest, AnAlertThatGoesOnDespiteAFailureKeepsItsLabelsAndAnnotations) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.Annotations = {{"summary", "{{ $values.A.Labels.host }} has {{ $values.A }}"}};
  const PreparedRule rule = Prepare(model);
  eval::Result result{.State = eval::State::Alerting, .EvaluationString = "[ var='A' value=7 ]"};
  result.Values = {{"A", {.Var = "A", .Labels = {{"host", "a"}}, .Value = 7}}};
  const StatePtr fired = Process(rule, {result}).at(0);
  const eval::Result failure{.State = eval::State::Error,
                             .Error = errors::Of(expr::QueryError{"A", errors::New("down")})};
  const StatePtr failed = Process(rule, {failure}).at(0);
  EXPECT_EQ(Outline(*failed), ": Alerting (Error)");
  EXPECT_EQ(failed->Labels, fired->Labels);
  EXPECT_THAT(failed->Annotations, ElementsAre(testing::Pair("summary", "a has 7")));
  EXPECT_EQ(failed->LastEvaluationString, "[ var='A' value=7 ]");
}

TEST_P(StateManagerTest, ARestartDuringAFailureResolvesNoAlert) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const eval::Results failure{{.State = eval::State::Error, .Error = errors::New("down")}};
  const Time start = Process(rule, {{.State = eval::State::Alerting}}).at(0)->StartsAt;
  for (int i = 0; i < 3; ++i) {
    Process(rule, failure);
  }
  const AlertInstance stored = Stored().at(0);  // As it was: another server may know more.
  EXPECT_EQ(std::tie(stored.CurrentReason, stored.LastEvalTime), std::tuple("", start));

  Restart();
  const StatePtr state = Process(rule, failure).at(0);
  EXPECT_EQ(Outline(*state), ": Alerting (Error)");
  EXPECT_EQ(state->StartsAt, start);
  EXPECT_TRUE(Process(rule, {{.State = eval::State::Normal}}).at(0)->Resolved);
}

TEST_P(StateManagerTest, AFailedQueryLeavesNoSecondRow) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  eval::Result failure = ResultOf("a", eval::State::Error);
  failure.Error = errors::Of(expr::QueryError{"A", errors::New("down")});
  const std::vector<StatePtr> failed = Process(rule, {failure});
  EXPECT_EQ(failed.at(0)->Labels.Get("ref_id"), "A");
  EXPECT_EQ(failed.at(0)->Annotations.at("Error"), "failed to execute query A: down");
  EXPECT_THAT(Stored(), SizeIs(1));

  const std::vector<StatePtr> resolved = Process(rule, {ResultOf("a", eval::State::Normal)});
  EXPECT_THAT(resolved.at(0)->Annotations, IsEmpty());
  EXPECT_FALSE(resolved.at(0)->Labels.contains("ref_id"));
  Restart();
  EXPECT_THAT(Present(), ElementsAre("a: Normal"));
  console.Clock.Advance(25h);
  Process(rule, {ResultOf("b", eval::State::Normal)});
  EXPECT_THAT(Stored(), SizeIs(1));
}

TEST_P(StateManagerTest, TheErrorOfAnotherQueryIsAnotherAlert) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const auto wasSentAfter = [&](const lumeris::Error& error) {
    const StatePtr failed = Process(rule, {{.State = eval::State::Error, .Error = error}}).at(0);
    State sent = *failed;
    sent.LastSentAt = console.Clock.Now();
    manager->Put({std::make_shared<const State>(std::move(sent))});
    return !failed->LastSentAt.IsZero();
  };
  EXPECT_FALSE(wasSentAfter(errors::New("slow")));
  EXPECT_TRUE(wasSentAfter(errors::New("slow")));
  EXPECT_FALSE(wasSentAfter(errors::Of(expr::QueryError{"A", errors::New("down")})));
  EXPECT_TRUE(wasSentAfter(errors::Of(expr::QueryError{"A", errors::New("slow")})));
}

TEST_P(StateManagerTest, AnEvaluationOfAStoppedRuleChangesNothing) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.Labels = {{"on", "{{ $labels.host }}"}};
  const CancelScope ended = ctx.WithCancel();
  ended.Cancel();
  const eval::Results results{ResultOf("a", eval::State::Alerting)};
  EXPECT_THAT(Process(ended, Prepare(model), results), IsEmpty());
  EXPECT_THAT(Present(), IsEmpty());
}

TEST_P(StateManagerTest, LabelsOfTheSystemComeFirst) {
  const testkit::LogCapture log;
  models::AlertRule model = store::testkit::NewRule("Load");
  model.Labels = {{"alertname", "own"}, {"team", "{{ $labels.host }}s"}, {"__alert_rule_uid__", "r"}};
  model.Annotations = {{"broken", "{{ $labels.x"}, {"summary", "{{ $values.B }} at {{ $labels.host }}"}};
  const PreparedRule rule = Prepare(model);
  eval::Result result = ResultOf("a", eval::State::Alerting);
  result.Instance["team"] = "of the series";
  result.Values = {{"B", {.Var = "B", .Value = 12.5}}};
  const StatePtr state = Process(rule, {result}).at(0);
  EXPECT_EQ(state->Labels.String(), "__alert_rule_uid__=r, alertname=Load, host=a, team=as");
  EXPECT_THAT(state->Annotations,
              ElementsAre(testing::Pair("broken", "{{ $labels.x"), testing::Pair("summary", "12.5 at a")));
  EXPECT_EQ(
      log.Find("Rule declares one or many reserved labels. Those rules labels will be ignored").at(0).at("labels"),
      "alertname=own");
  EXPECT_THAT(log.Find("evaluation result contains either reserved labels or labels declared in the rules. Those "
                       "labels from the result will be ignored")
                  .at(0)
                  .at("labels"),
              "team=of the series");
  EXPECT_THAT(log.Find("error in expanding template"), SizeIs(1));
}

TEST_P(StateManagerTest, SeriesThatTheRulesLabelsMakeAlikeHideNoAlert) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.Labels = {{"host", "all"}};
  model.Annotations = {{"on", "{{ $labels.host }}"}};
  model.ExecErrState = models::ExecutionErrorStateAlerting;
  const eval::Result up = ResultOf("up", eval::State::Normal);
  const eval::Result down = ResultOf("down", eval::State::Alerting);
  const eval::Result worse = ResultOf("worse", eval::State::Alerting);
  const eval::Result silent = ResultOf("silent", eval::State::NoData);
  const eval::Result failure{.State = eval::State::Error, .Error = errors::New("down")};
  const std::pair<eval::Results, std::string_view> cases[] = {
      {{down, up}, "Alerting down"},
      {{up, down}, "Alerting down"},
      {{up, down, up, worse}, "Alerting worse"},
      {{down, silent}, "Alerting down"},
      {{silent, down}, "Alerting down"},
      {{down, failure}, "Alerting down"},
      {{silent, up}, "NoData silent"},
      {{failure, up}, "Alerting <no value>"},
      {{up, ResultOf("fine", eval::State::Normal)}, "Normal fine"},
  };
  for (const Duration pending : {0min, 2min}) {
    model.For = pending;
    const PreparedRule rule = Prepare(model);
    for (const auto& [results, expected] : cases) {
      Process(rule, results);
      Process(rule, results);
      const std::vector<StatePtr> states = Process(rule, results);
      ASSERT_THAT(states, SizeIs(1));
      EXPECT_EQ(text::Format("%s %s", states[0]->State, states[0]->Annotations.at("on")), expected) << pending / 1min;
      manager->ResetStateByRuleUID(ctx, {1, "r"});
    }
  }
}

TEST_P(StateManagerTest, ARendererThatHangsCostsItsTimeOnce) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  const eval::Results firing{ResultOf("a", eval::State::Alerting), ResultOf("b", eval::State::Alerting)};
  picture = errors::New("too late");
  EXPECT_EQ(Process(rule, firing).at(1)->Image, nullptr);
  EXPECT_EQ(imagesWanted, 1);

  picture = models::Image{.Token = "t"};
  EXPECT_EQ(Process(rule, firing).at(1)->Image->Token, "t");
  EXPECT_EQ(imagesWanted, 2);
  Process(rule, firing);
  EXPECT_EQ(imagesWanted, 2);

  picture = models::Image{.Token = "end"};
  EXPECT_EQ(Process(rule, {ResultOf("a", eval::State::Normal), firing[1]}).at(0)->Image->Token, "end");
}

TEST_P(StateManagerTest, ChangesAreAnnotated) {
  auto& database = dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore);
  sqlstore::testkit::InsertRow(database, "dashboard", {{"id", 5}, {"org_id", 1}, {"uid", "d"}});
  sqlstore::testkit::InsertRow(database, "dashboard", {{"id", 6}, {"org_id", 1}, {"uid", "f"}, {"is_folder", true}});
  const std::tuple<std::string, std::string, std::string, std::string_view> cases[] = {
      {"f", "", "", "0/0 Load {alertname=Load, host=a} - Alerting"},
      {"f", "d", "7", "5/7 Load {alertname=Load, host=a} - Alerting"},
      {"f", "d", "seven", ""},
      {"f", "gone", "7", "6/0 Load {alertname=Load, host=a} - Alerting"},
      {"gone", "gone", "7", ""},
  };
  for (const auto& [folder, dashboard, panel, text] : cases) {
    models::AlertRule model = store::testkit::NewRule("Load");
    model.NamespaceUID = folder;
    if (!dashboard.empty()) {
      model.Annotations = {{"__dashboardUid__", dashboard}, {"__panelId__", panel}};
    }
    const PreparedRule rule = Prepare(model);
    Restart();
    const Time start = console.Clock.Now() + 1min;
    Process(rule, {ResultOf("a", eval::State::Alerting)});
    Process(rule, {ResultOf("a", eval::State::Alerting)});
    std::vector<std::string> notes;
    for (const annotations::ItemDTO& note : Annotations()) {
      notes.push_back(text::Format("%d/%d %s", note.DashboardId, note.PanelId, note.Text));
      EXPECT_EQ(note.Time, start.UnixMilli());
      EXPECT_EQ(note.PrevState + " " + note.NewState, "Normal Alerting");
    }
    EXPECT_EQ(text::Join(notes, ";"), text);
  }
}

TEST_P(StateManagerTest, ManyChangesAtOnceAreAllAnnotated) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  eval::Results results;
  for (int i = 0; i < 200; ++i) {
    results.push_back(ResultOf(std::to_string(i), eval::State::Alerting));
  }
  Process(rule, results);
  EXPECT_THAT(Annotations(), SizeIs(200));
}

TEST_P(StateManagerTest, ForgetsTheStatesOfARule) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  Process(rule, {ResultOf("a", eval::State::Alerting), ResultOf("b", eval::State::Normal)});
  EXPECT_THAT(manager->ResetStateByRuleUID(ctx, {1, "r"}), SizeIs(2));
  EXPECT_THAT(manager->ResetStateByRuleUID(ctx, {1, "r"}), IsEmpty());
  EXPECT_THAT(Present(), IsEmpty());
  Restart();
  EXPECT_THAT(Present(), IsEmpty());
  ASSERT_THAT(restored[1], SizeIs(1));
  ASSERT_THAT(restored[1][0].States, SizeIs(1));
  EXPECT_EQ(Outline(*restored[1][0].States[0]), "a: Normal (MissingSeries)");
}

TEST_P(StateManagerTest, LeavesWhatOthersHaveStoredOfANewVersion) {
  hasPeers = true;
  Restart();
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  Process(rule, {ResultOf("a", eval::State::Alerting)});
  console.Clock.Advance(1min);
  EXPECT_OK(store.SaveAlertInstance(ctx, {.RuleOrgID = 1,
                                          .RuleUID = "r",
                                          .Labels = {{"host", "b"}},
                                          .State = models::InstanceStateFiring,
                                          .LastEvalTime = console.Clock.Now()}));
  EXPECT_THAT(manager->ResetStateByRuleUID(ctx, {1, "r"}), SizeIs(1));
  Restart();
  EXPECT_THAT(Present(), ElementsAre("b: Alerting"));
}

TEST_P(StateManagerTest, WhatIsLeftOfADeletedRuleHasEnded) {
  models::AlertRule model = store::testkit::NewRule("Load");
  model.Annotations = {{"summary", "{{ $values.A }}%"}};
  Process(Prepare(model), {Measured("a", eval::State::Alerting, 97)});
  Exec("DELETE FROM alert_rule");  // As when its folder is deleted.
  Restart();
  EXPECT_THAT(Present(), IsEmpty());
  ASSERT_THAT(restored[1], SizeIs(1));
  EXPECT_EQ(restored[1][0].Rule->UID, "r");
  EXPECT_EQ(Outline(*restored[1][0].States.at(0)), "a: Normal (MissingSeries)");
  EXPECT_EQ(restored[1][0].States[0]->Annotations.at("summary"), "97%");
  EXPECT_THAT(Stored(), SizeIs(1));
  console.Clock.Advance(25h);
  EXPECT_SOON(Stored(), IsEmpty());
}

TEST_P(StateManagerTest, NothingIsStoredOfADeletedOrganisation) {
  const PreparedRule rule = Prepare(store::testkit::NewRule("Load"));
  Process(rule, {{.State = eval::State::Error, .Error = errors::Of(expr::QueryError{"A", errors::New("down")})}});
  Exec("DELETE FROM alert_instance");
  EXPECT_THAT(manager->ResetStateByRuleUID(ctx, {1, "r"}), SizeIs(1));
  EXPECT_THAT(Stored(), IsEmpty());
}

TEST_P(StateManagerTest, CountsStates) {
  const auto exposed = [&] {
    console.Clock.Advance(15s);
    return prom::Expose(metrics->Gather());
  };
  EXPECT_SOON(exposed(), testing::HasSubstr(R"(zephrin_alerting_alerts{state="nodata"} 0)"));
  Process(Prepare(store::testkit::NewRule("Load")),
          {ResultOf("a", eval::State::Alerting), ResultOf("b", eval::State::Alerting)});
  EXPECT_SOON(exposed(), testing::HasSubstr(R"(zephrin_alerting_alerts{state="alerting"} 2)"));
  EXPECT_SOON(exposed(), testing::HasSubstr(R"(zephrin_alerting_rule_group_rules{org="1"} 1)"));
}

}  // namespace
}  // namespace lumeris::ngalert::state
