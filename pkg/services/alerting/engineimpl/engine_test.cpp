/*
 * Tests the engine from stored alert to sent message, with two servers that share one database,
 * one manual clock and one source of data. Installation saves a dashboard with a single alert;
 * tests set the measured value, let five-second periods pass with Evaluate and then look at the
 * stored state, the annotations and the messages. Since both servers evaluate the same alert, any
 * step that should happen once is also tested for not happening twice. Smaller stores stand in
 * where a test needs a database that hangs or a deadline it can read.
 */
#include "pkg/services/alerting/engineimpl/engine.h"

#include "base/json/json.h"
#include "base/tasks/queue.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/dashboard.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/alerting/engineimpl/notification_service.h"
#include "pkg/services/alerting/engineimpl/rule_reader.h"
#include "pkg/services/alerting/testkit/server.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/legacydata/request_handler.h"

namespace lumeris::alerting {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

/// Answers every query with the same value.
struct Measured final : legacydata::RequestHandler {
  Result<legacydata::DataResponse> HandleRequest(const Context& ctx, const datasources::DataSource&,
                                                 const legacydata::DataQuery&) override {
    // Noted before the answer, so that a test can wait for a query that is still under way.
    Asked.Offer(true);
    if (!Value) {
      // Keeps the evaluation running until its context ends, by its time limit or by cancellation.
      return tasks::WaitForEnd(ctx);
    }
    // An error in Value is returned as the failure of the request.
    const double value = TRY(*Value);
    return legacydata::DataResponse{
        .Results = {
            {"A",
             {.Series = {{.Name = "mm", .Points = {{null::FloatFrom(value), {}}}, .Tags = {{"site", "north"}}}}}}}};
  }

  tasks::Queue<bool> Asked{1000};
  std::optional<Result<double>> Value = 1;  ///< Nothing: there is no answer.
};

/// As with a database that hangs: reading the alerts fails when the time of the request is over.
struct SilentAlerts final : AlertStore {
  Result<std::vector<models::Alert>> GetAllAlertQueryHandler(const Context& ctx) override {
    // The caller must have set a limit of its own, at most 30 seconds from now, since the context
    // of the test has none.
    EXPECT_LE(ctx.Deadline(), tasks::DeadlineAfter(30s));
    return ErrDeadlineExceeded;
  }

  Result<models::Alert> GetAlertById(const Context&, int64_t) override { return ErrAlertNotFound; }
  Result<std::vector<models::AlertListItemDTO>> HandleAlertsQuery(const Context&, const GetAlertsQuery&) override {
    return ErrAlertNotFound;
  }
  Result<std::vector<models::AlertStateInfoDTO>> GetAlertStatesForDashboard(
      const Context&, const GetAlertStatesForDashboardQuery&) override {
    return ErrAlertNotFound;
  }
  Result<models::Alert> SetAlertState(const Context&, const SetAlertStateCommand&) override { return ErrAlertNotFound; }
  Result<int64_t> PauseAlert(const Context&, const PauseAlertCommand&) override { return ErrAlertNotFound; }
  Result<int64_t> PauseAllAlerts(const Context&, bool) override { return ErrAlertNotFound; }
};

/// Has one channel, a "recorder", which has not been notified yet.
struct OneChannel final : AlertNotificationStore {
  Result<> SetAlertNotificationStateToComplete(const Context& ctx,
                                               const SetAlertNotificationStateToCompleteCommand&) override {
    // Keeps the deadline with which the engine stores that a message was sent.
    TimeToNote = ctx.Deadline();
    return {};
  }

  Result<std::set<int64_t>> GetAlertNotificationIDs(const Context&, int64_t) override { return std::set<int64_t>(); }
  Result<std::vector<models::AlertNotification>> GetAlertNotificationsToSend(const Context&, int64_t,
                                                                             const std::vector<std::string>&,
                                                                             const std::vector<int64_t>&) override {
    return std::vector{models::AlertNotification{
        .Type = "recorder", .Settings = simplejson::Json(json::Value::Object({{"url", "http://localhost"}}))}};
  }
  Result<AlertNotificationState> GetOrCreateAlertNotificationState(const Context&,
                                                                   const GetOrCreateNotificationStateQuery&) override {
    return AlertNotificationState();
  }
  Result<int64_t> SetAlertNotificationStateToPending(const Context&,
                                                     const SetAlertNotificationStateToPendingCommand&) override {
    return 1;
  }

  Instant TimeToNote;
};

/// A dashboard whose panel 7 alerts when a value has been above 5 for 7 seconds.
class Installation {
 protected:
  // Prepares everything the alert needs before any server runs. The data source is the default
  // one, which the alert relies on because its model names none.
  explicit Installation(std::string_view driver)
      : console(
            {.Driver = driver,
             .Settings = "force_migration = true\n[unified_alerting]\nenabled = false\n[alerting]\nenabled = true"}) {
    testkit::Channels::Sent();  // Forgets what other tests have sent.
    MUST(graph.RoleRegistry->RegisterFixedRoles(ctx));
    MUST(graph.DataSources->AddDataSource(ctx, {.Name = "rain", .Type = "testdata", .IsDefault = true, .OrgId = 1}));
    MUST(servers[0].Channels.Service->CreateAlertNotificationCommand(
        ctx, {.Uid = "ops", .Name = "ops", .Type = "recorder", .Settings = Settings, .OrgId = 1}));
    const user::SignedInUser admin = console.Identity(console.Admin());
    dashboards::SaveDashboardDTO dto{
        .OrgId = 1, .User = &admin, .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(Model)))};
    dashboard = MUST(graph.Dashboards->SaveDashboard(ctx, dto, true));
    // Alerts are taken from the saved dashboard, as they are stored under the id that it got when
    // it was saved.
    std::vector<models::Alert> alerts = MUST(servers[0].Extractor.GetAlerts(ctx, {admin, dashboard, 1}));
    MUST(graph.DashboardStore->SaveAlerts(ctx, dashboard.Id, std::move(alerts)));
  }

  const simplejson::Json Settings{json::Value::Object({{"url", "http://localhost"}})};  ///< Of a recorder.

  // The alert is due every five seconds and has to hold for seven. A value of 9 is thus pending at
  // 0 and at 5 seconds and alerting at 10, the third evaluation. The title's ${site} is filled
  // from the tag of the measured series, "north".
  static constexpr std::string_view Model =
      R"({"title":"Weather","uid":"weather","panels":[{"id":7,"targets":[{"refId":"A"}],"alert":{)"
      R"("name":"Rain at ${site}","frequency":"5s","for":"7s","notifications":[{"uid":"ops"}],"conditions":[{)"
      R"("type":"query","query":{"params":["A","5m","now"]},"reducer":{"type":"last"},)"
      R"("evaluator":{"type":"gt","params":[5]}}]}}]})";

  void Start() {
    // Alerts are read whenever the second is a multiple of ten.
    Pass(19s - std::chrono::seconds(clock.Now().Unix() % 10));
    for (testkit::Server& server : servers) {
      server.Start();
    }
    // Time must not move on before both servers wait for it.
    clock.AwaitTimers(std::size(servers));
  }

  // All servers are told to stop before the first is waited for, so they wind up together. Each
  // check lets a second pass first, because the engine's grace of five seconds is measured on the
  // manual clock.
  void Stop() {
    for (testkit::Server& server : servers) {
      server.Stop();
    }
    for (testkit::Server& server : servers) {
      EXPECT_SOON((Pass(1s), server.HasEnded()), true);
    }
  }

  // Takes the queries out of the queue, so a later Poll finds only those that a test did not
  // expect.
  void AwaitQueries(int count) {
    for (int i = 0; i < count; ++i) {
      MUST(data.Asked.Receive(ctx));
    }
  }

  // The console and the servers have separate clocks that start at the same time; moving both
  // keeps them equal.
  void Pass(Duration span) {
    console.Clock.Advance(span);
    clock.Advance(span);
  }

  /// Lets five seconds pass, in which each server evaluates the alert once, in so many attempts.
  void Evaluate(int attempts = 1) {
    // Two seconds are enough for the evaluation to begin. The other three, which complete the
    // alert's period, pass only after the attempts have been waited for.
    Pass(2s);
    for (testkit::Server& server : servers) {
      server.AwaitAttempts(attempts);
    }
    Pass(3s);
  }

  /// How the recorder "ops" behaves.
  void SetPassword(const std::string& password) {
    MUST(servers[0].Channels.Service->UpdateAlertNotificationWithUid(ctx, {.Name = "ops",
                                                                           .Type = "recorder",
                                                                           .Settings = Settings,
                                                                           .SecureSettings = {{"password", password}},
                                                                           .Uid = "ops",
                                                                           .OrgId = 1}));
  }

  /// How far each channel has come with the alert.
  std::vector<std::string> NotificationStates() {
    std::vector<std::string> states;
    for (const models::AlertNotification& channel :
         MUST(servers[0].Channels.Service->GetAllAlertNotifications(ctx, 1))) {
      states.push_back(MUST(servers[0].Channels.Store.GetOrCreateAlertNotificationState(
                                ctx, {.OrgID = 1, .AlertID = Stored().Id, .NotifierID = channel.Id}))
                           .State);
    }
    return states;
  }

  // Runs plain SQL, which tests use to rename a table and so make reading it fail.
  void Execute(std::string_view statement) const { MUST(graph.SQLStore->NewSession(ctx).Exec(statement)); }

  // The first alert in the database; in this installation that is the one on panel 7.
  models::Alert Stored() { return MUST(servers[0].Alerts->GetAllAlertQueryHandler(ctx)).at(0); }

  /// The titles of what was sent since this was last called.
  static std::vector<std::string> Sent() {
    std::vector<std::string> titles;
    for (const testkit::SentMessage& message : testkit::Channels::Sent()) {
      titles.push_back(MUST(message.Evaluation.GetNotificationTitle()));
      EXPECT_EQ(message.Evaluation.ImageOnDiskPath, "panel.png");
      // A message that all is well carries the one match that has been resolved, and any other
      // message carries none.
      EXPECT_EQ(message.Evaluation.ResolvedMatches.size(), titles.back().starts_with("[OK]") ? 1 : 0);
    }
    return titles;
  }

  const Context ctx;
  lumeris::testkit::Console console;
  const wiring::Graph& graph = console.Services();
  lumeris::testkit::ManualClock clock{console.Clock.Now()};
  Measured data;
  // Both servers keep using the graph, the clock and the data, so they are declared after them and
  // destroyed before them.
  testkit::Server servers[2] = {{graph, clock, data}, {graph, clock, data}};
  models::Dashboard dashboard;
};

// For behaviour that is tested on one kind of database only.
class EngineTest : public ::testing::Test, protected Installation {
 protected:
  EngineTest() : Installation("sqlite3") {}
};

// For behaviour that depends on how two servers share a database; its tests run once for each
// kind.
class SharedDatabaseTest : public ::testing::TestWithParam<std::string_view>, protected Installation {
 protected:
  SharedDatabaseTest() : Installation(GetParam()) {}
};
ON_ALL_DATABASES(SharedDatabaseTest);

TEST_P(SharedDatabaseTest, TwoServersStoreAnnotateAndSendEachChangeOnce) {
  Start();
  // Each step is one period, with the value, the state after it and what was sent. Going above 5
  // gives pending twice and then alerting; a second alerting sends nothing, and the fall to 1
  // sends the message that all is well.
  const std::tuple<double, const char*, std::vector<std::string>> steps[] = {
      {1, "ok", {}},
      {1, "ok", {}},
      {9, "pending", {}},
      {9, "pending", {}},
      {9, "alerting", {"[Alerting] Rain at north"}},
      {9, "alerting", {}},
      {1, "ok", {"[OK] Rain at north"}},
  };
  std::vector<std::string> changes;
  for (const auto& [value, state, sent] : steps) {
    data.Value = value;
    // Read before the evaluation, since it is overwritten by it. The first one is "unknown".
    const std::string before = Stored().State.String();
    Evaluate();
    EXPECT_EQ(Stored().State.String(), state);
    EXPECT_EQ(Sent(), sent);
    if (before != state) {
      // Put in front because the annotations come back with the newest first.
      changes.insert(changes.begin(), text::Concat(before, " ", state));
    }
  }
  // Unknown to ok, to pending, to alerting and back to ok. Two servers that both stored their
  // changes would make it more.
  EXPECT_EQ(Stored().StateChanges, 4);
  const user::SignedInUser admin = console.Identity(console.Admin());
  std::vector<std::string> annotated;
  for (const annotations::ItemDTO& item :
       MUST(graph.Annotations->Find(ctx, {.OrgId = 1, .DashboardId = dashboard.Id, .SignedInUser = &admin}))) {
    annotated.push_back(text::Concat(item.PrevState, " ", item.NewState));
  }
  EXPECT_EQ(annotated, changes);
  // Either server may have been the one to send the message and make the picture, so both paths
  // are searched together.
  EXPECT_THAT(servers[0].Pictures.Path + servers[1].Pictures.Path,
              HasSubstr("d-solo/weather/weather?orgId=1&panelId=7"));
}

TEST_P(SharedDatabaseTest, NotifiesTheChannelsSideBySide) {
  SetPassword("pair");
  // The alert names only "ops". The second channel is notified because it is a default one.
  MUST(servers[0].Channels.Service->CreateAlertNotificationCommand(ctx, {.Name = "night",
                                                                         .Type = "recorder",
                                                                         .IsDefault = true,
                                                                         .Settings = Settings,
                                                                         .SecureSettings = {{"password", "pair"}},
                                                                         .OrgId = 1}));
  data.Value = 9;
  Start();
  // The third evaluation is the first at which the alert has held for seven seconds.
  for (int evaluation = 0; evaluation < 3; ++evaluation) {
    Evaluate();
  }
  EXPECT_THAT(Sent(), ElementsAre("[Alerting] Rain at north", "[Alerting] Rain at north"));
  EXPECT_THAT(NotificationStates(), ElementsAre(AlertNotificationStateCompleted, AlertNotificationStateCompleted));
}

TEST_P(SharedDatabaseTest, WarnsOfChannelsThatAreGoneWheneverAnAlertChanges) {
  const int64_t kept =
      MUST(servers[0].Channels.Service->CreateAlertNotificationCommand(
               ctx, {.Uid = "a", .Name = "kept", .Type = "recorder", .Settings = Settings, .OrgId = 1}))
          .Id;
  models::Alert alert = Stored();
  // Names one channel that exists by uid, two that do not, and "kept" by its id.
  alert.Settings.Set(
      "notifications",
      MUST(json::Unmarshal<json::Value>(text::Format(R"([{"uid":"ops"},{"uid":"old"},{"id":99},{"id":%d}])", kept))));
  MUST(graph.DashboardStore->SaveAlerts(ctx, dashboard.Id, {alert}));
  const lumeris::testkit::LogCapture log;
  const auto warned = [&] {
    std::vector<std::string> channels;
    for (auto& record : log.Find("Alert names a notification channel that does not exist")) {
      EXPECT_EQ(record["alert"], "Rain at ${site}");
      channels.push_back(record["notifier"]);
    }
    return channels;
  };
  Start();
  // The first evaluation changes the state from unknown to ok, which is what brings the warnings.
  // Only one of the two servers gives them.
  Evaluate();
  EXPECT_THAT(warned(), ElementsAre("99", "old"));
  Evaluate();
  EXPECT_THAT(warned(), SizeIs(2)) << "nothing has changed";
  // Now "ops" is missing too, while "kept" gets another uid. The alert knows it by id, so there
  // must be no warning about it.
  ASSERT_OK(servers[0].Channels.Service->DeleteAlertNotificationWithUid(ctx, {.Uid = "ops", .OrgId = 1}));
  ASSERT_OK(servers[0].Channels.Service->UpdateAlertNotificationWithUid(
      ctx, {.NewUid = "b", .Name = "kept", .Type = "recorder", .Settings = Settings, .Uid = "a", .OrgId = 1}));
  data.Value = 9;
  Evaluate();
  // The log is searched from its start: two warnings from the first change and three from the
  // change to pending.
  EXPECT_THAT(warned(), ElementsAre("99", "old", "99", "ops", "old"));

  const NotificationService service({.Cfg = *graph.Cfg,
                                     .Clock = clock,
                                     .Metrics = *graph.Metrics,
                                     .Channels = servers[0].Channels.Store,
                                     .Notifiers = servers[0].Channels.Notifiers,
                                     .Renderer = servers[0].Pictures});
  // Built by hand as a change from ok to alerting, so that there is something to notify of.
  EvalContext evaluation({.OrgID = 1, .State = models::AlertStateAlerting, .Notifications = {"ops"}}, clock.Now(), "",
                         &*graph.Dashboards);
  evaluation.PrevAlertState = models::AlertStateOK;
  // With the table away the channels cannot be read. That must be an error, and not a warning for
  // every channel the alert names.
  Execute("ALTER TABLE alert_notification RENAME TO away");
  EXPECT_FALSE(service.SendIfNeeded(ctx, evaluation).Ok());
  EXPECT_THAT(warned(), SizeIs(5)) << "nobody can tell which there are";
}

TEST_F(EngineTest, NotesWhatWasSentAtTheLastMoment) {
  // The password selects how the recorder behaves in this test.
  SetPassword("late");
  data.Value = 9;
  Start();
  Evaluate();
  Evaluate();
  // Starts the third evaluation, the one that turns to alerting, without waiting for its attempts
  // as Evaluate would. The servers are stopped once the message is seen, and the channel must
  // still end up as completed.
  Pass(2s);
  EXPECT_SOON(Sent(), Not(IsEmpty()));
  Stop();
  EXPECT_THAT(NotificationStates(), ElementsAre(AlertNotificationStateCompleted));
}

// With the password "busy" the recorder still gets its alert out, and the message that the alert
// is resolved has to follow it to the same channel.
TEST_F(EngineTest, NotifiesOfAResolvedAlertWhomAMailHasReached) {
  SetPassword("busy");
  data.Value = 9;
  Start();
  for (int evaluation = 0; evaluation < 3; ++evaluation) {
    Evaluate();
  }
  EXPECT_THAT(Sent(), ElementsAre("[Alerting] Rain at north"));
  data.Value = 1;
  Evaluate();
  EXPECT_THAT(Sent(), ElementsAre("[OK] Rain at north"));
}

TEST_F(EngineTest, NotesWhatWasSentInAllTheTimeThatIsLeft) {
  OneChannel channels;
  const NotificationService service({.Cfg = *graph.Cfg,
                                     .Clock = clock,
                                     .Metrics = *graph.Metrics,
                                     .Channels = channels,
                                     .Notifiers = servers[0].Channels.Notifiers,
                                     .Renderer = servers[0].Pictures});
  EvalContext evaluation({.State = models::AlertStateAlerting}, clock.Now(), "", &*graph.Dashboards);
  evaluation.PrevAlertState = models::AlertStateOK;
  // An hour is far more than any limit the service might set itself, so equal deadlines show that
  // storing the state has the caller's whole time.
  const CancelScope limited = ctx.WithTimeout(1h);
  ASSERT_OK(service.SendIfNeeded(limited, evaluation));
  EXPECT_EQ(channels.TimeToNote, limited.Deadline());
}

TEST_F(EngineTest, TriesAgainAndThenHandlesTheFailure) {
  Start();
  data.Value = errors::New("out of reach");
  // Attempts 1 and 2 fail and are repeated; the third is handled, so its error is stored along
  // with the state.
  Evaluate(/*attempts=*/3);
  const models::Alert failed = Stored();
  EXPECT_EQ(failed.State, models::AlertStatePending);
  EXPECT_EQ(failed.ExecutionError, "request handler error: out of reach");
  EXPECT_EQ(MUST(failed.EvalData.Encode()), R"({"error":"request handler error: out of reach"})");
  Evaluate(3);
  // The second period fails as well, but only five seconds after the first. The alert is still
  // pending, so the one change from unknown is all there is.
  EXPECT_EQ(Stored().StateChanges, 1);
  data.Value = 1;
  Evaluate();
  // A successful evaluation clears the stored error.
  EXPECT_EQ(MUST(Stored().EvalData.Encode()), "{}");
}

// The evaluations hang until the servers, once stopped, cancel them. That failure would normally
// call for another attempt, but the server's context has ended, so the task stops there and
// nothing is stored.
TEST_F(EngineTest, GivesRunningEvaluationsSomeTimeAtItsEnd) {
  data.Value.reset();
  Start();
  Pass(2s);
  AwaitQueries(2);
  Stop();
  EXPECT_FALSE(data.Asked.Poll()) << "there is no other attempt";
  EXPECT_EQ(Stored().State, models::AlertStateUnknown);
}

TEST_F(EngineTest, EvaluatesNoAlertTwiceAtOnce) {
  // Keeps the attempts of both servers from completing, so that a finished evaluation and a
  // running one can overlap.
  std::unique_lock first = servers[0].HoldAttempts();
  std::unique_lock second = servers[1].HoldAttempts();
  Start();
  Evaluate();
  data.Value.reset();
  Pass(2s);
  // Two queries come from the first evaluations and two from the second.
  AwaitQueries(4);
  // The first evaluations come to their last steps only now, while the second ones wait for their data.
  first.unlock();
  second.unlock();
  // A hundred periods of the alert. If the late end of a first evaluation removed the mark of the
  // second, another query would appear here.
  for (int period = 0; period < 100; ++period) {
    Pass(5s);
  }
  Stop();
  EXPECT_FALSE(data.Asked.Poll());
}

TEST_F(EngineTest, KnowsWhatRunsWhenAlertsCouldNotBeRead) {
  // Each server has taken the last second before the next one passes. In fifteen it reads the alerts.
  const auto passSecondBySecond = [this] {
    for (int second = 0; second < 15; ++second) {
      clock.AwaitTimers(std::size(servers));
      Pass(1s);
    }
  };
  data.Value.reset();
  Start();
  Pass(2s);
  // One evaluation now hangs on each server, and goes on hanging while the table is away and after
  // it is back.
  AwaitQueries(2);
  Execute("ALTER TABLE alert RENAME TO away");
  // Covers a read that fails; the call after the table's return covers one that succeeds. Neither
  // may make the servers forget which jobs are running.
  passSecondBySecond();
  Execute("ALTER TABLE away RENAME TO alert");
  passSecondBySecond();
  Stop();
  EXPECT_FALSE(data.Asked.Poll()) << "the first evaluations still ran";
}

// The limit itself is checked in the stub; here the error must come back to the caller.
TEST_F(EngineTest, GivesASilentDatabaseUp) {
  SilentAlerts silent;
  EXPECT_TRUE(FetchRules(ctx, silent, testkit::Conditions).Is(ErrDeadlineExceeded));
}

TEST_F(EngineTest, TriesAnAlertOutWithoutTraces) {
  data.Value = 9;
  const user::SignedInUser admin = console.Identity(console.Admin());
  const EvalContext tested = MUST(servers[0].Engine.AlertTest(ctx, 1, dashboard.Data, 7, admin));
  // 9 is above 5, but the alert has to hold for seven seconds, so a single trial gets no further
  // than pending.
  EXPECT_EQ(tested.Rule.State, models::AlertStatePending);
  EXPECT_EQ(tested.ConditionEvals, "true = true");
  EXPECT_EQ(tested.Logs.size(), 3U);
  // A trial has no dashboard service, so the address is only that of the application.
  EXPECT_EQ(MUST(tested.GetRuleURL(ctx)), graph.Cfg->AppURL);
  // The saved alert is untouched by the trial.
  EXPECT_EQ(Stored().State, models::AlertStateUnknown);
  EXPECT_THAT(Sent(), IsEmpty());
  EXPECT_FAILS(servers[0].Engine.AlertTest(ctx, 1, dashboard.Data, 8, admin), "could not find alert with panel ID 8");
}

TEST_F(EngineTest, CountsTheConditionsOfEachTypeOfDataSource) {
  const auto figures = [&] { return MUST(json::Marshal(servers[0].UsageStats.GetUsageReport(ctx).Metrics)); };
  EXPECT_EQ(figures(), R"({"stats.alerting.ds.other.count":0,"stats.alerting.ds.testdata.count":1})");
  // Its conditions are a number and not a list. It adds nothing to the figures and must not
  // disturb them.
  models::Alert odd{.OrgId = 1, .PanelId = 8};
  odd.Settings = MUST(simplejson::NewJson(R"({"conditions":5})"));
  // Has a condition without a query and one that names a data source that does not exist. With it
  // the figures for each type are left out altogether, even the one for "testdata", and only the 0
  // for "other" remains.
  models::Alert lost{.OrgId = 1, .PanelId = 9};
  lost.Settings = MUST(simplejson::NewJson(R"({"conditions":[{},{"query":{"datasourceId":99}}]})"));
  MUST(graph.DashboardStore->SaveAlerts(ctx, dashboard.Id + 1, {odd}));
  EXPECT_EQ(figures(), R"({"stats.alerting.ds.other.count":0,"stats.alerting.ds.testdata.count":1})");
  MUST(graph.DashboardStore->SaveAlerts(ctx, dashboard.Id + 1, {lost}));
  EXPECT_EQ(figures(), R"({"stats.alerting.ds.other.count":0})");
}

TEST_F(EngineTest, RunsOnlyWhereLegacyAlertingDoes) {
  // The columns are legacy alerting, execution, unified alerting and whether the engine runs. An
  // unset value works against it on either side: for legacy alerting it means off, and for unified
  // alerting it does not count as off.
  const std::tuple<std::optional<bool>, bool, std::optional<bool>, bool> cases[] = {
      {true, true, false, true},          {true, false, false, false}, {false, true, false, false},
      {std::nullopt, true, false, false}, {true, true, true, false},   {true, true, std::nullopt, false},
  };
  for (const auto& [legacy, execute, unified, runs] : cases) {
    graph.Cfg->LegacyAlerting.Enabled = legacy;
    graph.Cfg->LegacyAlerting.ExecuteAlerts = execute;
    graph.Cfg->UnifiedAlerting.Enabled = unified;
    EXPECT_EQ(servers[0].Engine.IsDisabled(), !runs);
  }
}

}  // namespace
}  // namespace lumeris::alerting
