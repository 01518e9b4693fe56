/*
 * Checks how a server whose evaluations of a rule fail takes over what another server has stored.
 * A table first runs `PeerStates::ApplyTo` on a single alert and compares short texts. The other
 * cases run two whole managers, `seeing` and `blind`, on one database and one clock. They evaluate
 * on one server, then on the other, and advance the clock between rounds. The order within a
 * minute matters, because a server can follow only what was stored before it looks. Alerts that
 * are sent become lines with minutes counted from the beginning.
 */
#include "pkg/services/ngalert/state/stateimpl/peer_states.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/image/image.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/schedule/alerts.h"
#include "pkg/services/ngalert/state/stateimpl/manager.h"
#include "pkg/services/ngalert/store/testkit/stores.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::ngalert::state {
namespace {

using models::AlertInstance;
using models::AlertRule;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;
using Lines = std::vector<std::string>;

// `Parse` dereferences what it finds here, so a state that is named in a text has to be in this
// list.
constexpr eval::State AllStates[] = {eval::State::Normal, eval::State::Alerting, eval::State::Pending,
                                     eval::State::NoData, eval::State::Error};

const Time Now = Time::FromUnix(1'700'000'000);
// An hour back, so that stored ends, which are a minute or two old, lie after the start of the
// server's own alert. Only then does `PeerStates::End` use a stored end.
const Time Start = Now - 1h;

/// Reads a text such as "Alerting (Error)".
InstanceStateAndReason Parse(std::string_view text) {
  // "Alerting (Error)" is cut into "Alerting" and "Error)", and then the bracket is trimmed. A
  // text without a reason, such as "Normal", leaves the reason empty.
  const text::Halves parts = text::Cut(text, " (");
  return {*std::ranges::find(AllStates, parts.Before, eval::String), std::string(text::TrimSuffix(parts.After, ")"))};
}

State StateOf(std::string_view text, const data::Labels& labels) {
  const auto [state, reason] = Parse(text);
  return {.CacheID = models::InstanceLabels(labels).StringKey(),
          .State = state,
          .StateReason = reason,
          .Labels = labels,
          .StartsAt = Start,
          .LastEvaluationTime = Now - 1min};
}

// `storedAt` serves as beginning, end and last evaluation at once. It alone decides whether
// `PeerStates` takes the row for news.
AlertInstance InstanceOf(std::string_view text, const data::Labels& labels, const Time& storedAt) {
  const auto [state, reason] = Parse(text);
  return {.Labels = models::InstanceLabels(labels),
          .CurrentState = models::InstanceStateType(eval::String(state)),
          .CurrentReason = reason,
          .CurrentStateSince = storedAt,
          .CurrentStateEnd = storedAt,
          .LastEvalTime = storedAt};
}

// The closing bracket may be left out, since `Parse` trims it only if it is there: an empty reason
// gives "Alerting (". The evaluation string stays empty, but these rows have no numbers either, so
// `Join` still keeps an own state that is the same.
StatePtr Restore(const AlertInstance& instance) {
  return std::make_shared<const State>(
      StateOf(text::Concat(instance.CurrentState.String(), " (", instance.CurrentReason), instance.Labels));
}

// Example: own "Alerting" and stored "Pending" give "Normal! told". `Decide` doesn't let an alert
// that fires fall back to pending, so it is ended; `End` resolves it because it was alerting, and
// `ApplyTo` settles it. An own "Pending" with a stored "Normal" ends, too, but has nobody to tell
// and isn't settled, hence plain "Normal".
TEST(PeerStatesTest, DecideTheStatesWhileEvaluationsFail) {
  using Texts = std::vector<std::string_view>;
  const Texts all{"Normal", "Pending", "Alerting", "Alerting (Error)", "NoData", "Error"};
  const std::string_view kept = "kept";
  struct {
    // The row is run once for each of these. An empty text means that this server has no such
    // alert.
    Texts Own;
    // Empty if there is no row of the alert. The prefix "old " dates the row to the last success,
    // so that it is no news.
    std::string_view Stored;
    std::string_view Option;
    std::string_view Next;  ///< "!": the error doesn't change it. "told": the alert is resolved.
  } const rows[] = {
      // Alerts that fire on another server fire here.
      {{"", "Normal", "Pending", "NoData", "Error"}, "Alerting", "Error", "Alerting!"},
      {{"Alerting", "Alerting (Error)"}, "Alerting", "Error", "kept!"},
      {{"", "Normal", "Pending", "Alerting", "Error"}, "NoData", "Error", "NoData!"},
      {{"", "Normal", "NoData", "Error"}, "Pending", "Error", "Pending!"},
      {{"Pending", "Pending (Error)"}, "Pending", "Error", "kept!"},
      {{"Normal", "Normal (Error)"}, "Alerting", "OK", "Alerting!"},

      // Alerts that have ended on another server end here.
      {{"Alerting", "Alerting (Error)"}, "Normal", "Error", "Normal! told"},
      {{"Alerting"}, "Normal (NoData)", "Error", "Normal (NoData)! told"},
      {{"Alerting"}, "Pending", "Error", "Normal! told"},
      {{"Pending", "Pending (Error)", "NoData"}, "Normal", "Error", "Normal"},
      {{"Normal"}, "Normal", "Error", kept},
      {{""}, "Normal", "Error", "gone"},
      {{"Alerting"}, "Normal (MissingSeries)", "Error", "gone! told"},
      {{"Alerting"}, "old Normal (MissingSeries)", "Error", "gone! told"},
      {{"Alerting", "Alerting (Error)"}, "", "Error", "gone! told"},
      {{"Normal", "Pending", "NoData"}, "", "Error", "gone"},

      // States that the error has made don't end.
      {{"Error"}, "Normal", "Error", kept},
      {{"Error"}, "", "Error", kept},
      {{"Alerting (Error)", "Pending (Error)"}, "Normal", "Alerting", kept},
      {{"Alerting (Error)", "Pending (Error)"}, "", "Alerting", kept},

      // Stored states that are old or tell of an error change nothing.
      {all, "Error", "Error", kept},
      {all, "Alerting (Error)", "Alerting", kept},
      {all, "Normal (Error)", "OK", kept},
      {all, "old Normal", "Error", kept},
      {all, "old Alerting", "Error", kept},
  };
  const data::Labels labels{{"host", "a"}};
  // Has to be the key that `PeerStates` computes from the labels of the row. Otherwise the own
  // state and the stored one would count as two alerts.
  const std::string id = models::InstanceLabels(labels).StringKey();
  for (const auto& row : rows) {
    for (const std::string_view own : row.Own) {
      StatesByID states;
      if (!own.empty()) {
        states.emplace(id, std::make_shared<const State>(StateOf(own, labels)));
      }
      // News of another series, which makes `CanQuery` true. Without it, rows with an empty, old
      // or error text would leave `ApplyTo` early and never reach `Decide`. It adds no state
      // itself: a normal alert that isn't known here is dropped again.
      std::vector<AlertInstance> stored{InstanceOf("Normal", {}, Now - 1min)};
      if (!row.Stored.empty()) {
        const bool isOld = row.Stored.starts_with("old ");
        // The last success is passed below as `Now - 2min`, and news must be later than that: one
        // minute ago counts, two minutes ago doesn't.
        stored.push_back(InstanceOf(text::TrimPrefix(row.Stored, "old "), labels, Now - (isOld ? 2min : 1min)));
      }
      const auto rule = std::make_shared<const AlertRule>(
          AlertRule{.IntervalSeconds = 60, .ExecErrState = models::ExecutionErrorState(row.Option)});
      PeerStates peers(rule, Now, true, Now - 2min, stored);
      const std::vector<StatePtr> ends = peers.ApplyTo(states, Restore);

      const auto next = states.find(id);
      std::string outcome = "gone";
      if (next != states.end()) {
        outcome = InstanceStateAndReason{next->second->State, next->second->StateReason}.String();
        // Compares state and reason only. A copy that `Join` made with other times is "kept" as
        // well.
        outcome = outcome == own ? kept : outcome;
      }
      outcome += peers.HaveSettled(id) ? "!" : "";
      outcome += ends.empty() ? "" : " told";
      EXPECT_EQ(outcome, row.Next) << text::Format("own %q, stored %q, errors are %s", own, row.Stored, row.Option);
    }
  }
}

/// Two servers that evaluate the same rule every minute, and share a real database.
class ServersTest : public store::testkit::StoresTest, public image::ImageService {
 protected:
  // One server of the pair, with its own metrics and its own states in memory. Making a new one in
  // its place is how the cases restart a server: what it knew is lost, except for what is in the
  // database.
  struct Server {
    explicit Server(ServersTest& test)
        : Manager({.Metrics = Metrics,
                   .ExternalURL = {},
                   .RuleStore = test.store,
                   .InstanceStore = test.store,
                   .KVStore = *test.console.Services().KVStore,
                   .DashboardService = *test.console.Services().Dashboards,
                   .ImageService = test,
                   .Clock = test.console.Clock,
                   .AnnotationsRepo = *test.console.Services().Annotations,
                   .HasPeers = true}) {
      Manager.Warm({});
    }

    // The order of these three members matters: the metrics are built on the registry and the
    // manager on the metrics, and they are destroyed the other way round.
    prom::Registry Registry;
    metrics::NGAlert Metrics{Registry};
    ManagerImpl Manager;
  };

  ServersTest() : StoresTest("[rbac]\nenabled = false") { SetRule(models::ExecutionErrorStateError); }

  Result<models::Image> NewImage(const Context&, const AlertRule&) override { return image::ErrRuleWithoutDashboard; }

  // Replaces the rule under the same UID, so that a case can call it again after the constructor
  // has. The rule is read back, and so the managers work with what the database holds. `waits` is
  // how long an alert stays pending before it fires.
  void SetRule(const models::ExecutionErrorState& onError, Duration waits = 0s) {
    AlertRule model = store::testkit::NewRule("Load");
    model.UID = "r";
    model.ExecErrState = onError;
    model.For = waits;
    model.Annotations = {{"summary", "{{ $labels.host }} has {{ $values.A.Value }}"}};
    MUST(store.DeleteAlertRulesByUID(ctx, 1, {"r"}));
    MUST(store.InsertAlertRules(ctx, {model}));
    rule.emplace(MUST(store.GetAlertRuleByUID(ctx, {.UID = "r", .OrgID = 1})), data::Labels{{"alertname", "Load"}});
  }

  /// The alerts that the server sends after an evaluation: "Load a since 1", in minutes from the beginning, or "Load a
  /// until 1" if it is resolved.
  Lines Evaluate(const std::unique_ptr<Server>& server, eval::Results results) {
    // Kept for `Follow`, which has to name the evaluation that it continues. As both servers
    // evaluate at the same clock time, it doesn't matter which of them set it.
    evaluatedAt = console.Clock.Now();
    // `results` is a copy, so the shared constant `Failure` can be passed again and again and
    // still gets the current time.
    for (eval::Result& result : results) {
      result.EvaluatedAt = evaluatedAt;
    }
    Lines sent;
    othersMayKnowMore =
        server->Manager.ProcessEvalResults(ctx, evaluatedAt, *rule, results, SendingTo(sent, server->Manager));
    return sent;
  }

  /// The alerts that the server sends after it has looked at what others have found out since its last evaluation.
  Lines Follow(const std::unique_ptr<Server>& server) {
    Lines sent;
    othersMayKnowMore = server->Manager.FollowOthers(ctx, evaluatedAt, *rule, SendingTo(sent, server->Manager));
    return sent;
  }

  // The returned function keeps references to `sent` and `manager`, so it must not outlive the
  // call that it is passed to.
  Manager::SendStates SendingTo(Lines& sent, Manager& manager) {
    return [&](const std::vector<StatePtr>& states) {
      const Time now = console.Clock.Now();
      const definitions::PostableAlerts alerts =
          schedule::FromAlertStateToPostableAlerts(states, 3min, manager, nullptr, console.Clock);
      for (const alertmanager::models::PostableAlert& alert : alerts.PostableAlerts) {
        // A resolved alert has an end that isn't in the future. One that fires gets an end later
        // than now.
        const bool fires = alert.EndsAt > now;
        const std::string_view host = alert.Alert.Labels->Get("host");
        // The division drops fractions of a minute: an alert that began 70 seconds after the
        // beginning reads "since 1".
        const Duration time = (fires ? alert.StartsAt : alert.EndsAt) - start;
        sent.push_back(text::Concat(alert.Alert.Labels->Get("alertname"), host.empty() ? "" : " ", host,
                                    fires ? " since " : " until ", text::FormatInt(time / 1min)));
        // A line that is sent again overwrites its summary, so the map holds the latest text.
        summaries[sent.back()] = alert.Annotations.Get("summary");
      }
    };
  }

  /// The stored states, without their labels.
  Lines Stored() {
    Lines states;
    for (const AlertInstance& instance : MUST(store.ListAlertInstances(ctx, {.RuleOrgID = 1}))) {
      states.push_back(instance.CurrentState.String());
    }
    return states;
  }

  const Time start = console.Clock.Now();
  std::optional<PreparedRule> rule;
  // The servers use the database, the clock and the services of the base class, which is
  // constructed before them and destroyed after them.
  std::unique_ptr<Server> seeing = std::make_unique<Server>(*this);
  std::unique_ptr<Server> blind = std::make_unique<Server>(*this);
  std::map<std::string, std::string> summaries;  ///< By the lines that `Evaluate` returns.
  Time evaluatedAt;                              ///< Last, by whichever server.
  bool othersMayKnowMore = false;                ///< What the last call of a server's manager returned.
};
ON_ALL_DATABASES(ServersTest);

// Without a host the result has no labels of its own. The value 7 is what the summary of the rule
// shows.
eval::Result ResultOf(std::string_view host, eval::State state) {
  eval::Result result{.State = state, .EvaluationString = "A=7", .Values = {{"A", {.Var = "A", .Value = 7}}}};
  if (!host.empty()) {
    result.Instance = {{"host", std::string(host)}};
  }
  return result;
}

eval::Result Fires(std::string_view host = "") {
  return ResultOf(host, eval::State::Alerting);
}

eval::Result Rests(std::string_view host = "") {
  return ResultOf(host, eval::State::Normal);
}

// Has no labels, so its state takes the same place as that of `Fires()` or `Rests()` without a
// host.
const eval::Results Failure{{.State = eval::State::Error, .Error = errors::New("down")}};

TEST_P(ServersTest, AServerWhoseEvaluationsFailFollowsTheOthers) {
  // A braced list can't hold the pointers themselves, as they can't be copied; `std::ref` lets the
  // loop use the members.
  for (const std::unique_ptr<Server>& server : {std::ref(seeing), std::ref(blind)}) {
    EXPECT_THAT(Evaluate(server, {Fires("a"), Rests("b"), Fires("c")}),
                ElementsAre("Load a since 0", "Load c since 0"));
  }
  console.Clock.Advance(1min);
  // The only rows so far are from minute 0, which is also the last success here. They are no news,
  // and the alerts go on beside the error.
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("DatasourceError since 1", "Load a since 0", "Load c since 0"));
  EXPECT_THAT(Evaluate(seeing, {Rests("a"), Fires("b")}), ElementsAre("Load a until 1", "Load b since 1"));

  console.Clock.Advance(1min);
  // Series c was missing at minute 1, too, but is resolved only when it is missing for the second
  // time.
  EXPECT_THAT(Evaluate(seeing, {Rests("a"), Fires("b")}), ElementsAre("Load b since 1", "Load c until 2"));
  // The times are those of the other server: a ended at minute 1 and b began then, though this
  // server learns of it at minute 2.
  EXPECT_THAT(Evaluate(blind, Failure),
              ElementsAre("DatasourceError since 1", "Load a until 1", "Load c until 2", "Load b since 1"));
  EXPECT_EQ(summaries["Load b since 1"], "b has 7");

  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(blind, {Rests("a"), Rests("b")}), ElementsAre("Load b until 3"));

  blind.reset();  // They write the history before they go.
  seeing.reset();
  std::vector<std::string> ends;
  for (const annotations::ItemDTO& change :
       MUST(console.Services().Annotations->Find(ctx, {.OrgId = 1, .Limit = -1}))) {
    if (change.PrevState == "Alerting") {
      ends.push_back(change.Text);
    }
  }
  // Series a ended on both servers but is listed once: a change that was merely followed isn't
  // written to the history again.
  EXPECT_THAT(ends,
              UnorderedElementsAre("Load {alertname=Load, host=a} - Normal", "Load {alertname=Load, host=b} - Normal",
                                   "Load {alertname=Load, host=c} - Normal (MissingSeries)"));
}

TEST_P(ServersTest, AServerFollowsTheOthersBetweenFailedEvaluations) {
  for (const std::unique_ptr<Server>& server : {std::ref(seeing), std::ref(blind)}) {
    Evaluate(server, {Fires("a"), Rests("b"), Fires("c")});
    EXPECT_FALSE(othersMayKnowMore);
  }
  console.Clock.Advance(1min);
  Evaluate(blind, Failure);
  EXPECT_TRUE(othersMayKnowMore);
  // The other server hasn't evaluated yet in this minute, so there is nothing to follow, and
  // asking again is still worthwhile.
  EXPECT_THAT(Follow(blind), IsEmpty());
  EXPECT_TRUE(othersMayKnowMore);
  Evaluate(seeing, {Rests("a"), Fires("b"), Fires("c")});
  EXPECT_THAT(Follow(blind), ElementsAre("Load a until 1", "Load b since 1"));
  // The other server has now stored a result of this minute, so `HaveFinished` holds.
  EXPECT_FALSE(othersMayKnowMore);
  EXPECT_THAT(Follow(blind), IsEmpty());
  EXPECT_THAT(Stored(), UnorderedElementsAre("Normal", "Alerting", "Alerting", "Error"));
  for (const StatePtr& state : blind->Manager.GetAll(1)) {
    EXPECT_LE(state->Results.size(), 1);  // It was no evaluation.
  }

  console.Clock.Advance(1min);
  Evaluate(seeing, {Rests("a"), Rests("b")});
  // Here the other server was first, so the failed evaluation itself already sees all there is.
  Evaluate(blind, Failure);
  EXPECT_FALSE(othersMayKnowMore);
}

TEST_P(ServersTest, AServerFollowsTheOthersIfTheFirstEvaluationFails) {
  Evaluate(blind, Failure);
  Evaluate(seeing, {Fires("a")});
  EXPECT_THAT(Follow(blind), ElementsAre("Load a since 0"));
  EXPECT_EQ(summaries["Load a since 0"], "a has ?");  // The rule may have been saved after this evaluation.
  console.Clock.Advance(10s);
  Evaluate(seeing, {Fires("a")});
  Evaluate(blind, Failure);
  // The state is the same as before but had no numbers. `Join` therefore restores it anew once the
  // row has them, instead of keeping its own copy.
  EXPECT_EQ(summaries["Load a since 0"], "a has 7");
}

TEST_P(ServersTest, AServerFollowsTheOthersThoughLabelsAreNotUtf8) {
  Evaluate(seeing, {Fires("M\xfc")});
  Evaluate(blind, {Fires("M\xfc")});
  // A second row of the same alert, which still fires as of minute 0. `PeerStates` must go by the
  // later row, or the alert would not end.
  EXPECT_OK(store.SaveAlertInstance(ctx, {.RuleOrgID = 1,
                                          .RuleUID = "r",
                                          .Labels = {{"alertname", "Load"}, {"host", "M\xfc"}},
                                          .State = models::InstanceStateFiring,
                                          .LastEvalTime = start}));  // As older servers did.
  console.Clock.Advance(1min);
  Evaluate(seeing, {Rests("M\xfc")});
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("DatasourceError since 1", "Load M\uFFFD until 1"));
}

TEST_P(ServersTest, ServersWhoseEvaluationsFailAreNotFollowed) {
  SetRule(models::ExecutionErrorStateOK);
  for (const std::unique_ptr<Server>& server : {std::ref(seeing), std::ref(blind)}) {
    Evaluate(server, {Fires("a")});
  }
  console.Clock.Advance(1min);
  Evaluate(seeing, Failure);
  Evaluate(blind, Failure);
  console.Clock.Advance(1min);
  // At minute 1 the last success, minute 0, is less than two intervals old, so `ApplyTo` settles
  // the alert and it goes on. At minute 2 that time is over, and the error resolves it.
  EXPECT_THAT(Evaluate(seeing, Failure), ElementsAre("Load a until 2"));
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("Load a until 2"));
  // What the other server stored was made by an error and is no news. Hence there is nothing to
  // follow, but something may still come.
  EXPECT_THAT(Follow(blind), IsEmpty());
  EXPECT_TRUE(othersMayKnowMore);
}

TEST_P(ServersTest, AServerWhoseEvaluationsOftenFailStillResolvesAlerts) {
  for (const std::unique_ptr<Server>& server : {std::ref(seeing), std::ref(blind)}) {
    Evaluate(server, {Fires("a"), Rests("b")});
  }
  console.Clock.Advance(1min);
  Evaluate(blind, Failure);
  Evaluate(seeing, {Rests("b")});
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(seeing, {Rests("b")}), ElementsAre("Load a until 2"));
  EXPECT_THAT(Evaluate(blind, {Rests("b")}), IsEmpty());  // Series a may only have been late.
  console.Clock.Advance(1min);
  Evaluate(seeing, {Rests("b")});
  // The row of the gone series dates from minute 2, no later than the last success here. `Decide`
  // ignores the age of such rows; otherwise this alert would go on. Its end is the stored one, not
  // minute 3.
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("DatasourceError since 1", "Load a until 2"));
}

TEST_P(ServersTest, AnAlertWithoutLabelsFiresInPlaceOfTheError) {
  Evaluate(seeing, {Rests()});
  Evaluate(blind, {Rests()});
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(seeing, {Fires()}), ElementsAre("Load since 1"));
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("Load since 1"));
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("Load since 1"));
  // The new server has nothing in memory and must find the alert, with its beginning, in the
  // database.
  blind = std::make_unique<Server>(*this);
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("Load since 1"));
  EXPECT_THAT(Evaluate(seeing, {Rests()}), ElementsAre("Load until 3"));
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("Load until 3"));
  Evaluate(seeing, {Rests()});
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("DatasourceError since 5"));
  // The error is sent but not stored: the row from minute 4 is less than two intervals old, so
  // `HaveStored` protects it.
  EXPECT_THAT(Stored(), ElementsAre("Normal"));
}

TEST_P(ServersTest, AlertsGoOnWhenEvaluationsFailOnAllServers) {
  for (const std::unique_ptr<Server>& server : {std::ref(seeing), std::ref(blind)}) {
    Evaluate(server, {Fires("a")});
  }
  for (int i = 0; i < 5; ++i) {
    console.Clock.Advance(1min);
    for (const std::unique_ptr<Server>& server : {std::ref(seeing), std::ref(blind)}) {
      EXPECT_THAT(Evaluate(server, Failure), ElementsAre("DatasourceError since 1", "Load a since 0"));
    }
  }
  seeing = std::make_unique<Server>(*this);
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(seeing, Failure), ElementsAre("DatasourceError since 1", "Load a since 0"));
}

TEST_P(ServersTest, AnAlertGoesOnWhenTheOnlyServerThatSawItIsGone) {
  Evaluate(blind, {Rests("a")});
  console.Clock.Advance(1min);
  Evaluate(seeing, {Fires("a")});
  // The row from minute 1 is news only while it is young enough. Later `ApplyTo` keeps all states
  // as they are, so the alert must survive that change, too.
  for (int i = 0; i < 9; ++i) {
    console.Clock.Advance(1min);
    EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("DatasourceError since 2", "Load a since 1"));
  }
}

TEST_P(ServersTest, AfterAFailureTheTimePendingOnOtherServersCounts) {
  SetRule(models::ExecutionErrorStateError, 2min);
  Evaluate(blind, {Rests("a"), Rests()});
  console.Clock.Advance(1min);
  Evaluate(blind, Failure);
  Evaluate(seeing, {Fires("a"), Fires()});
  console.Clock.Advance(1min);
  // The alert has been pending since minute 1 on the other server, and this one takes over that
  // beginning. So the two minutes are over at minute 3; counted from its own first sight, they
  // would last until minute 4.
  EXPECT_THAT(Evaluate(blind, {Fires("a"), Fires()}), IsEmpty());
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(blind, {Fires("a"), Fires()}), ElementsAre("Load a since 3", "Load since 3"));
}

TEST_P(ServersTest, AnErrorResolvesNoAlertThatFiresOnAnotherServer) {
  SetRule(models::ExecutionErrorStateOK);
  const eval::Results firing{Fires(), Fires("a")};
  Evaluate(seeing, firing);
  Evaluate(blind, firing);
  for (int i = 0; i < 4; ++i) {
    console.Clock.Advance(1min);
    // At minute 1 the other server has stored nothing since the last success, and the alerts are
    // kept by waiting. From minute 2 on, its rows are news and keep them.
    for (const std::string& sent : Evaluate(blind, Failure)) {
      EXPECT_THAT(sent, testing::EndsWith(" since 0"));
    }
    EXPECT_THAT(Evaluate(seeing, firing), ElementsAre("Load since 0", "Load a since 0"));
  }
  console.Clock.Advance(5min);  // The other server is gone.
  EXPECT_THAT(Evaluate(blind, Failure), UnorderedElementsAre("Load until 9", "Load a until 9"));
}

TEST_P(ServersTest, AChangedRuleTakesOverNoAlertsOfItsOldVersion) {
  Evaluate(seeing, {Fires("a")});
  Evaluate(blind, {Fires("a")});
  console.Clock.Advance(1min);
  blind->Manager.ResetStateByRuleUID(ctx, {1, "r"});
  Evaluate(seeing, {Fires("a")});  // Of the earlier version.
  // With its states reset, this server takes minute 1 for its last success. The row that was
  // stored in that same minute isn't later, so a is not taken over.
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("DatasourceError since 1"));
  seeing->Manager.ResetStateByRuleUID(ctx, {1, "r"});
  console.Clock.Advance(1min);
  Evaluate(seeing, {Fires("b")});
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("DatasourceError since 1", "Load b since 2"));
}

TEST_P(ServersTest, AlertsGoOnWhenTheStoredStatesCannotBeRead) {
  Evaluate(blind, {Fires("a")});
  // Under another name the table can't be read or written, so this server has only its own states
  // to go by.
  MUST(console.Services().SQLStore->NewSession(ctx).Exec("ALTER TABLE alert_instance RENAME TO gone"));
  console.Clock.Advance(1min);
  EXPECT_THAT(Evaluate(blind, Failure), ElementsAre("DatasourceError since 1", "Load a since 0"));
}

TEST_P(ServersTest, ADatabaseThatIsAwayDoesNotFillTheLog) {
  const testkit::LogCapture log;
  MUST(console.Services().SQLStore->NewSession(ctx).Exec("ALTER TABLE alert_instance RENAME TO gone"));
  // Six evaluations at the same clock time may add only one line of each kind; ten seconds later
  // the next line is due.
  for (const size_t lines : {1, 2}) {
    for (int i = 0; i < 3; ++i) {
      Evaluate(blind, {Fires("a"), Fires("b"), Fires("c")});
      Evaluate(blind, Failure);
    }
    const auto unsaved = log.Find("failed to save alert state");
    ASSERT_THAT(unsaved, SizeIs(lines));
    EXPECT_EQ(unsaved[0].at("labels"), "alertname=Load, host=a");
    // The three alerts that one evaluation failed to save share a line, which names the first of
    // them.
    EXPECT_EQ(unsaved[0].at("count"), "3");
    EXPECT_THAT(log.Find("unable to fetch what other servers know of the rule"), SizeIs(lines));
    console.Clock.Advance(10s);
  }
}

}  // namespace
}  // namespace lumeris::ngalert::state
