/*
 * Checks how the store keeps alert states in a database: one row for a rule and its labels,
 * replaced by later saves, filtered when listed and dropped once no longer needed. The fixture
 * builds commands stamped with the console's clock and flattens listings to strings, so a test
 * saves states, moves or offsets time, then compares whole listings. Single and batched saves are
 * both used, since they must agree on refusals, late states and duplicates. The last tests run
 * many savers and readers at once and expect that none gets another's result.
 */
#include "base/tasks/group.h"
#include "pkg/services/ngalert/store/testkit/stores.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::ngalert::store {
namespace {

using models::AlertInstance;
using models::SaveAlertInstanceCommand;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

class InstanceStoreTest : public testkit::StoresTest {
 protected:
  // Gives a valid command for organisation 1, with evaluation and start both at the clock's
  // present time. CurrentStateEnd, StateReason and the late flags keep their defaults, so a test
  // sets just what it is about.
  SaveAlertInstanceCommand StateOf(std::string_view ruleUID, models::InstanceLabels labels,
                                   const models::InstanceStateType& state = models::InstanceStateNormal) const {
    return {.RuleOrgID = 1,
            .RuleUID = std::string(ruleUID),
            .Labels = std::move(labels),
            .State = state,
            .LastEvalTime = console.Clock.Now(),
            .CurrentStateSince = console.Clock.Now()};
  }

  // Joins UID, labels and state without a separator before the labels: rule r with a=<1> gives
  // "ra=<1>, b=é Alerting", and a state without labels gives "r Normal". The order is the query's
  // own, so tests that expect several rows compare them unordered.
  std::vector<std::string> Listed(const models::ListAlertInstancesQuery& query) {
    std::vector<std::string> found;
    for (const AlertInstance& instance : MUST(store.ListAlertInstances(ctx, query))) {
      found.push_back(instance.RuleUID + instance.Labels.String() + " " + instance.CurrentState.String());
    }
    return found;
  }
};
ON_ALL_DATABASES(InstanceStoreTest);

TEST_P(InstanceStoreTest, KeepsAStateForEachRuleAndLabels) {
  const models::InstanceLabels labels{{"a", "<1>"}, {"b", "é"}};
  SaveAlertInstanceCommand command = StateOf("r", labels, models::InstanceStateFiring);
  command.StateReason = "NoData";
  // The half second must not come back: the stored start is expected to equal Now() itself.
  command.CurrentStateSince = console.Clock.Now() + 500ms;
  command.Annotations = R"({"summary":"97 % 🔥"})";
  EXPECT_OK(store.SaveAlertInstance(ctx, StateOf("r", labels)));
  // Same organisation, rule and labels as the save before it, so it replaces that row. The two
  // saves after it differ in labels or in rule and add rows, which makes three in the end.
  EXPECT_OK(store.SaveAlertInstance(ctx, command));
  EXPECT_OK(store.SaveAlertInstance(ctx, StateOf("r", {})));
  EXPECT_OK(store.SaveAlertInstance(ctx, StateOf("s", labels)));

  const AlertInstance stored = MUST(store.GetAlertInstance(ctx, {.RuleOrgID = 1, .RuleUID = "r", .Labels = labels}));
  EXPECT_EQ(stored.Labels, labels);
  EXPECT_EQ(std::tie(stored.LabelsHash, stored.CurrentState, stored.CurrentReason),
            std::tuple(labels.StringAndHash().Hash, models::InstanceStateFiring, "NoData"));
  // The end was never set and must be read back as the zero Time, not as some date that the
  // database puts in its place.
  EXPECT_EQ(std::tie(stored.CurrentStateSince, stored.CurrentStateEnd, stored.LastEvalTime),
            std::tuple(console.Clock.Now(), Time(), console.Clock.Now()));
  EXPECT_THAT(stored.Annotations, ElementsAre(testing::Pair("summary", "97 % 🔥")));
  // A save writes the whole state: empty annotations replace the stored ones instead of leaving
  // them.
  command.Annotations.clear();
  EXPECT_OK(store.SaveAlertInstance(ctx, command));
  EXPECT_THAT(MUST(store.GetAlertInstance(ctx, {.RuleOrgID = 1, .RuleUID = "r", .Labels = labels})).Annotations,
              IsEmpty());
  EXPECT_FAILS(store.GetAlertInstance(ctx, {.RuleOrgID = 1, .RuleUID = "r", .Labels = {{"a", "1"}}}),
               "instance not found for labels map[a:1] (hash: " +
                   models::InstanceLabels{{"a", "1"}}.StringAndHash().Hash + "), alert rule r (org 1)");

  EXPECT_THAT(Listed({.RuleOrgID = 1}), UnorderedElementsAre("ra=<1>, b=é Alerting", "r Normal", "sa=<1>, b=é Normal"));
  EXPECT_THAT(Listed({.RuleOrgID = 1, .RuleUID = "r", .State = models::InstanceStateNormal}), ElementsAre("r Normal"));
  EXPECT_THAT(Listed({.RuleOrgID = 1, .StateReason = "NoData"}), ElementsAre("ra=<1>, b=é Alerting"));
  EXPECT_THAT(Listed({.RuleOrgID = 2}), IsEmpty());
  EXPECT_THAT(MUST(store.FetchOrgIds(ctx)), ElementsAre(1));
  EXPECT_THAT(MUST(store.GetOrgs(ctx)), ElementsAre(1));

  // The hash "none" matches no row and is no error. The other hash also belongs to a row of rule
  // s, which must stay because the deletion is bound to the rule in the key.
  EXPECT_OK(store.DeleteAlertInstances(ctx, {1, "r"}, {"none", labels.StringAndHash().Hash}));
  EXPECT_THAT(Listed({.RuleOrgID = 1}), UnorderedElementsAre("r Normal", "sa=<1>, b=é Normal"));
}

TEST_P(InstanceStoreTest, KeepsWhatHasFiredLatelyWhenItsRuleEnds) {
  const Time now = console.Clock.Now();
  const auto save = [&](std::string_view rule, std::string name, const models::InstanceStateType& state,
                        const Time& end, const Time& evaluated) {
    SaveAlertInstanceCommand command = StateOf(rule, {{"n", std::move(name)}}, state);
    command.CurrentStateEnd = end;
    command.LastEvalTime = evaluated;
    EXPECT_OK(store.SaveAlertInstance(ctx, command));
  };
  // The evaluation is the same 30 hours back for all series, so what is kept can depend only on
  // when the alert ended.
  const Time last = now - 30h;  // As when the data source has failed since.
  for (const char* rule : {"r", "s", "other"}) {
    // The end lies three minutes ahead, as the alert still fires. Ending the rule must pull it
    // back to the present, hence the 0s expected below.
    save(rule, "fires", models::InstanceStateFiring, now + 3min, last);
    save(rule, "has fired", models::InstanceStateNormal, now - 23h, last);
    save(rule, "fired long ago", models::InstanceStateNormal, now - 31h, last);
    save(rule, "has never fired", models::InstanceStateNormal, {}, last);
  }
  // Maps each series that was ended by its rule to the time since its alert ended, measured from
  // the fixed now and not from the clock, which moves on in the loop.
  const auto ended = [&](std::string_view rule) {
    std::map<std::string, Duration> ends;
    for (const AlertInstance& instance :
         MUST(store.ListAlertInstances(ctx, {.RuleOrgID = 1, .RuleUID = std::string(rule)}))) {
      if (instance.CurrentState == models::InstanceStateNormal && instance.CurrentReason == "MissingSeries") {
        ends.emplace(instance.Labels.Get("n"), now - instance.CurrentStateEnd);
      }
    }
    return ends;
  };
  using Ends = std::map<std::string, Duration>;
  // The second round runs a minute later and must change nothing: if it set the end anew, "fires"
  // would show -1min instead of 0s.
  for (int i = 0; i < 2; ++i) {  // Each server does it.
    EXPECT_OK(store.EndAlertInstances(ctx, 1, {"r", "s"}, {}));
    EXPECT_EQ(ended("r"), (Ends{{"fires", 0s}, {"has fired", 23h}}));
    EXPECT_EQ(ended("s"), (Ends{{"fires", 0s}, {"has fired", 23h}}));
    EXPECT_THAT(ended("other"), IsEmpty());
    // Rules r and s keep two series each, those that ended 0 and 23 hours ago. The ones that ended
    // 31 hours ago or never fired are gone, and "other" keeps all four.
    EXPECT_THAT(Listed({.RuleOrgID = 1}), SizeIs(2 + 2 + 4));
    console.Clock.Advance(1min);
  }
  // Seen from two hours later, "has fired" ended 25 hours ago and goes, while "fires" ended two
  // hours ago and stays.
  EXPECT_OK(store.DeleteVanishedAlertInstances(ctx, now + 2h));
  EXPECT_EQ(ended("r"), (Ends{{"fires", 0s}}));
}

TEST_P(InstanceStoreTest, KeepsSeriesThatAreGoneTheLongerTheLongerTheirAlertLasted) {
  // Pairs of how long an alert lasted and how long its vanished series is kept. The expected
  // values are sixty times the duration, but at least 1h and at most 24h: 10s would give 10min and
  // gets 1h, 90s gives 90min, 30h is cut to 24h. Durations of zero or less get the full 24h.
  const std::pair<Duration, Duration> lifetimes[] = {
      {10s, 1h},    {1min, 1h}, {90s, 90min}, {5min, 5h},
      {24min, 24h}, {30h, 24h}, {0s, 24h},  // It had ended before its series was gone.
      {-1h, 24h},
  };
  const Time now = console.Clock.Now();
  std::vector<std::string> needed;
  const auto save = [&](std::string name, const Duration& lasted, const Duration& vanished, std::string reason) {
    // Spreads the series over two rules by age, so that one listing has to cover several rules
    // with differing lifetimes.
    SaveAlertInstanceCommand command = StateOf(vanished > 10h ? "r" : "s", {{"n", std::move(name)}});
    command.StateReason = std::move(reason);
    // Evaluation and end fall together at the moment the series vanished, and the start is
    // reckoned back from there, so the row yields exactly the duration in the table.
    command.CurrentStateEnd = command.LastEvalTime = now - vanished;
    command.CurrentStateSince = command.CurrentStateEnd - lasted;
    EXPECT_OK(store.SaveAlertInstance(ctx, command));
  };
  for (const auto& [lasted, lifetime] : lifetimes) {
    // The limit is inclusive: a series gone for exactly its lifetime is still needed, and one
    // second more makes it needless. The third row is as old as the needless one but lacks the
    // reason MissingSeries, so age does not count against it.
    save(text::Format("%s, needed", lasted), lasted, lifetime, "MissingSeries");
    save(text::Format("%s, needless", lasted), lasted, lifetime + 1s, "MissingSeries");
    save(text::Format("%s, there", lasted), lasted, lifetime + 1s, "");
  }
  save("old", 1s, 30h, "");
  // A NULL reason is neither equal nor unequal to a text in SQL, so a plain comparison with
  // MissingSeries would lose this row. It must count as a series that is still there.
  MUST(console.Services().SQLStore->NewSession(ctx).Exec(
      "UPDATE alert_instance SET current_reason = NULL WHERE labels LIKE '%old%'"));

  const std::vector<std::string> asOfNow = Listed({.RuleOrgID = 1, .NeededAt = now});
  // Eight lifetimes give eight needed and eight present series, and "old" makes 17. Without
  // NeededAt the needless ones are listed too, which makes 25.
  EXPECT_THAT(asOfNow, SizeIs(2 * std::size(lifetimes) + 1));
  EXPECT_THAT(asOfNow, testing::Each(testing::Not(testing::HasSubstr("needless"))));
  EXPECT_THAT(Listed({.RuleOrgID = 1}), SizeIs(3 * std::size(lifetimes) + 1));
  // Deleting as of a time must leave exactly what a listing with the same NeededAt shows, so the
  // two conditions have to change together.
  EXPECT_OK(store.DeleteVanishedAlertInstances(ctx, now));
  EXPECT_THAT(Listed({.RuleOrgID = 1}), testing::UnorderedElementsAreArray(asOfNow));
}

TEST_P(InstanceStoreTest, ALateStateReplacesNothingNewer) {
  SaveAlertInstanceCommand bad = StateOf("r", {});
  bad.State = models::InstanceStateType("bad");
  // The stored evaluation is a minute older than the late one, of the same time, or a minute
  // newer.
  for (const Duration stored : {-1min, 0min, 1min}) {
    SaveAlertInstanceCommand other = StateOf("r", {{"n", "1"}});
    other.LastEvalTime = other.LastEvalTime + stored;
    // This command is not marked late, so in the second round it replaces the firing row of the
    // same time that the first round left. A late command could not do that.
    EXPECT_OK(store.SaveAlertInstance(ctx, other));
    SaveAlertInstanceCommand late = StateOf("r", {{"n", "1"}}, models::InstanceStateFiring);
    late.IsLate = true;
    SaveAlertInstanceCommand first = late;
    // The label differs in each round, so this state finds no row. Being late must not keep it
    // from being inserted.
    first.Labels = {{"n", text::Format("%s", stored)}};
    // The late state goes through the batched save and then the single one. Both report success
    // even where the newer row wins and nothing is written.
    for (const Result<>& outcome : store.SaveAlertInstances({late, first})) {
      EXPECT_OK(outcome);
    }
    EXPECT_OK(store.SaveAlertInstance(ctx, late));
    const auto stateOf = [&](const models::InstanceLabels& labels) {
      return MUST(store.GetAlertInstance(ctx, {.RuleOrgID = 1, .RuleUID = "r", .Labels = labels})).CurrentState;
    };
    // Only a strictly older row gives way: at -1min the late state is stored, at 0min and 1min the
    // normal one stays.
    EXPECT_EQ(stateOf(late.Labels), stored < 0s ? models::InstanceStateFiring : models::InstanceStateNormal);
    EXPECT_EQ(stateOf(first.Labels), models::InstanceStateFiring);
  }
}

TEST_P(InstanceStoreTest, AnUnchangedStateBringsNoRowBack) {
  for (const std::string_view uid : {"there", "ended"}) {
    EXPECT_OK(store.SaveAlertInstance(ctx, StateOf(uid, {}, models::InstanceStateFiring)));
  }
  EXPECT_OK(store.SaveAlertInstance(ctx, StateOf("resolved", {}, models::InstanceStateNormal)));
  // The rule's end turns the firing row into a normal one with the reason MissingSeries, so a
  // later message that it is unchanged no longer fits the row.
  EXPECT_OK(store.EndAlertInstances(ctx, 1, {"ended"}, {}));
  std::vector<SaveAlertInstanceCommand> late;
  for (const std::string_view uid : {"there", "ended", "resolved", "gone"}) {
    late.push_back(StateOf(uid, {}, models::InstanceStateFiring));
    late.back().LastEvalTime = late.back().LastEvalTime + 1min;
    // An unchanged state may only renew the evaluation time of a row that still holds that state.
    // Here "there" is renewed, "ended" and "resolved" are stored as normal and stay as they are,
    // and "gone" has no row and must not get one.
    late.back().IsLate = late.back().IsUnchanged = true;
  }
  store.SaveAlertInstances(late);
  std::vector<std::string> rows;
  for (const AlertInstance& instance : MUST(store.ListAlertInstances(ctx, {.RuleOrgID = 1}))) {
    const bool isRenewed = instance.LastEvalTime == late[0].LastEvalTime;
    // An empty reason leaves two spaces in a row, as in "there  true".
    rows.push_back(text::Format("%s %s %v", instance.RuleUID, instance.CurrentReason, isRenewed));
  }
  EXPECT_THAT(rows, testing::UnorderedElementsAre("there  true", "ended MissingSeries false", "resolved  false"));
}

TEST_P(InstanceStoreTest, RefusesWhatIsNoState) {
  // Each case passes the checks before the one it fails: first no organisation, then no rule, then
  // a state whose name differs from the valid one just in case.
  const std::pair<SaveAlertInstanceCommand, std::string> refusals[] = {
      {{}, "alert instance is invalid due to missing alert rule organisation"},
      {{.RuleOrgID = 1}, "alert instance is invalid due to missing alert rule uid"},
      {StateOf("r", {}, models::InstanceStateType("normal")),
       "alert instance is invalid because the state 'normal' is invalid"},
  };
  for (const auto& [command, message] : refusals) {
    EXPECT_FAILS(store.SaveAlertInstance(ctx, command), message);
    // A refused command must not take its batch down, and the outcomes stand in the order of the
    // commands.
    const auto outcomes = store.SaveAlertInstances({command, StateOf("fine", {})});
    EXPECT_FAILS(outcomes[0], message);
    EXPECT_OK(outcomes[1]);
  }
  EXPECT_THAT(Listed({.RuleOrgID = 1}), ElementsAre("fine Normal"));
}

TEST_P(InstanceStoreTest, SavesManyEvaluationsTogether) {
  constexpr int Rules = 40;
  constexpr int Series = 20;
  tasks::Group evaluations;
  for (int rule = 0; rule < Rules; ++rule) {
    evaluations.Start([&, rule](const Context&) -> Result<> {
      std::vector<SaveAlertInstanceCommand> states;
      // Every task counts its series down from 20 to 1, so the states do not arrive in ascending
      // order.
      for (int series = Series; series > 0; --series) {
        states.push_back(StateOf(text::Format("%d", rule), {{"series", text::Format("%d", series)}}));
      }
      // Repeats the key of series 20 within one batch, now firing. The last one must win, and the
      // repetition must not break a statement that writes many rows at once.
      states.push_back(states.front());
      states.back().State = models::InstanceStateFiring;
      for (const Result<>& outcome : store.SaveAlertInstances(states)) {
        TRY(outcome);
      }
      return {};
    });
  }
  EXPECT_OK(evaluations.Wait());
  // 40 rules with 20 series make 800 rows. The repeated series adds none but leaves one firing row
  // for each rule.
  EXPECT_EQ(Listed({.RuleOrgID = 1}).size(), Rules * Series);
  EXPECT_EQ(Listed({.RuleOrgID = 1, .State = models::InstanceStateFiring}).size(), Rules);
}

TEST_P(InstanceStoreTest, ReadsManyRulesTogether) {
  constexpr int Rules = 40;
  for (int rule = 0; rule < Rules; ++rule) {
    SaveAlertInstanceCommand state = StateOf(text::Format("%d", rule), {{"of", text::Format("1/%d", rule)}});
    EXPECT_OK(store.SaveAlertInstance(ctx, state));
    // The same rule UIDs exist in both organisations, so readers that are served together must be
    // told apart by organisation as well as by UID.
    state.RuleOrgID = 2;
    state.Labels = {{"of", text::Format("2/%d", rule)}};
    EXPECT_OK(store.SaveAlertInstance(ctx, state));
    state.StateReason = "MissingSeries";
    for (const int hours : {1, 2, 3}) {
      // Even rules were last evaluated the given hours ago and ended 10 hours ago; odd rules have
      // it the other way round. The later of the two times must count, or a series would seem 10
      // hours gone and be missing below.
      state.Labels = {{"of", text::Format("2/%d", rule)}, {"gone", text::Format("%d h ago", hours)}};
      (rule % 2 == 0 ? state.LastEvalTime : state.CurrentStateEnd) = console.Clock.Now() - hours * 1h;
      (rule % 2 == 0 ? state.CurrentStateEnd : state.LastEvalTime) = console.Clock.Now() - 10h;
      EXPECT_OK(store.SaveAlertInstance(ctx, state));
    }
  }
  tasks::Group readers;
  for (int i = 0; i < 3 * Rules; ++i) {
    readers.Start([&, i](const Context&) -> Result<> {
      // Indexes 0 to 119 cover organisations 1 to 3 with 40 rules each: 47 is organisation 2, rule
      // "7". Organisation 3 has no rows and must yield an empty list, not an error.
      const models::AlertRuleKey key{i / Rules + 1, text::Format("%d", i % Rules)};
      // In organisation 2 a reader finds the present series and those gone for at most this many
      // hours: with 3 it finds four, with 0 just one.
      const int hours = i % 4;
      const auto found = TRY(store.ListAlertInstancesByRule(key, console.Clock.Now() - hours * 1h));
      EXPECT_EQ(found.size(), key.OrgID == 3 ? 0 : key.OrgID == 2 ? 1 + hours : 1);
      for (const AlertInstance& instance : found) {
        // The label names the organisation and rule it was saved for, so rows handed to the wrong
        // reader show up even when the count is right.
        EXPECT_EQ(instance.Labels.Get("of"), text::Format("%d/%s", key.OrgID, key.UID));
      }
      return {};
    });
  }
  EXPECT_OK(readers.Wait());
}

TEST_P(InstanceStoreTest, LetsNoStateFailForAnother) {
  db::DB& database = *console.Services().SQLStore;
  // Makes the database itself refuse a row that the store's own checks let through. SQLite cannot
  // add a constraint to an existing table, so it gets a trigger instead.
  MUST(database.NewSession(ctx).Exec(
      database.GetDialect().DriverName() == migrator::SQLite
          ? "CREATE TRIGGER refusal BEFORE INSERT ON alert_instance WHEN NEW.current_reason = 'bad' "
            "BEGIN SELECT RAISE(ABORT, 'refused'); END"
          : "ALTER TABLE alert_instance ADD CONSTRAINT refusal CHECK (current_reason <> 'bad')"));
  SaveAlertInstanceCommand bad = StateOf("a", {{"series", "bad"}});
  bad.StateReason = "bad";

  // These saves run beside the batch that holds the bad row and may be written together with it,
  // yet all must succeed.
  tasks::Group others;
  for (int rule = 0; rule < 10; ++rule) {
    others.Start([&, rule](const Context&) {
      return store.SaveAlertInstances({StateOf(text::Format("%d", rule), {})}).front();
    });
  }
  const auto outcomes = store.SaveAlertInstances({StateOf("a", {}), bad, StateOf("b", {})});
  EXPECT_OK(outcomes[0]);
  EXPECT_FAILS(outcomes[1], testing::_);
  EXPECT_OK(outcomes[2]);
  EXPECT_OK(others.Wait());
  // Ten rows from the tasks plus "a" and "b"; the refused one is absent.
  EXPECT_EQ(Listed({.RuleOrgID = 1}).size(), 12);
}

}  // namespace
}  // namespace lumeris::ngalert::store
