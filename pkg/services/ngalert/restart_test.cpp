#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/expr/nodes.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/ngalert.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/ngalert/schedule/scheduleimpl/rule_runner.h"
#include "pkg/services/ngalert/sender/senderimpl/alerts_router.h"
#include "pkg/services/ngalert/sender/testkit/alert_receiver.h"
#include "pkg/services/ngalert/state/prepared_rule.h"
#include "pkg/services/ngalert/store/testkit/stores.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert {
namespace {

using eval::State;
using lumeris::testkit::Console;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Lines = std::vector<std::string>;

/// What an evaluation finds of a series.
constexpr std::optional<State> Gone;
constexpr State Fires = State::Alerting;
constexpr State Fine = State::Normal;
constexpr State NoData = State::NoData;

/// Finds what the test says.
struct Answers final : eval::Evaluator {
  eval::Results ConditionEval(const Context&, const user::SignedInUser&, const eval::PreparedCondition&,
                              const Time& now) override {
    eval::Results results = Next;
    for (eval::Result& result : results) {
      result.EvaluatedAt = now;
    }
    return results;
  }
  lumeris::Result<backend::QueryDataResponse> QueriesAndExpressionsEval(const Context&, const user::SignedInUser&,
                                                                        const std::vector<models::AlertQuery>&,
                                                                        const Time&) override {
    errors::Fail("not asked for");
  }
  lumeris::Result<> Validate(const Context&, const user::SignedInUser&, const models::Condition&) override {
    errors::Fail("not asked for");
  }

  eval::Results Next;
};

/// One run of the server, from its start to its stop. Its rules are evaluated when the test says so.
class Server final : private schedule::ScheduleService {
 public:
  Server(Console& installation, eval::Evaluator& evaluator, std::string settings = "")
      : console({.Settings = std::move(settings), .Beside = &installation}),
        alerting(*console.Services().Alerting),
        runner({.Evaluator = evaluator,
                .StateManager = *alerting.StateManager,
                .AlertsSender = *alerting.AlertsRouter,
                .Metrics = alerting.Metrics->Scheduler,
                .Clock = console.Clock,
                .EvaluationTimeout = 30s}),
        service({.Cfg = console.Services().Cfg->UnifiedAlerting,
                 .Bus = *console.Services().Bus,
                 .RuleStore = *alerting.Store,
                 .StateManager = *alerting.StateManager,
                 .Schedule = *this,
                 .MultiOrgAlertmanager = *alerting.MultiOrgAlertmanager,
                 .AlertsRouter = *alerting.AlertsRouter,
                 .AlertsSender = *alerting.AlertsRouter,
                 .AppURL = {},
                 .Clock = console.Clock}) {
    running.Start([this](const Context& ctx) { return service.Run(ctx); });
    if (console.Services().Cfg->UnifiedAlerting.ExecuteAlerts) {
      MUST(hasBegun.Wait({}));
    }
  }
  ~Server() override {
    running.Cancel();
    EXPECT_OK(running.Wait());
  }

  void Evaluate(const std::string& ruleUID) {
    const models::AlertRulePtr rule = MUST(alerting.Store->GetAlertRuleByUID({}, {.UID = ruleUID, .OrgID = 1}));
    runner.Evaluate({}, {console.Clock.Now(), rule, "Folder"}, prepared[ruleUID]);
  }

  /// What the scheduler does when it finds that the rule is gone or has a new version.
  void Clear(const std::string& ruleUID) { runner.ClearState({}, {1, ruleUID}); }

  wiring::Alerting& Alerting() const { return alerting; }

 private:
  Result<> Run(const Context& ctx) override {
    hasBegun.Set();
    tasks::Signal().Wait(ctx).Ignore();
    return {};
  }
  void UpdateAlertRule(const models::AlertRuleKey&, int64_t) override {}
  void DeleteAlertRule(const std::vector<models::AlertRuleKey>&) override {}

  Console console;
  wiring::Alerting& alerting;
  const schedule::RuleRunner runner;
  std::map<std::string, state::PreparedRulePtr> prepared;
  tasks::Signal hasBegun;
  AlertNG service;
  tasks::Group running;
};

/// Rules that are evaluated every ten seconds, a webhook that is notified of their alerts, and a server that is stopped
/// and started again between.
class RestartTest : public store::testkit::StoresTest {
 protected:
  RestartTest() { Start(); }

  void Start(std::string settings = "") { server = std::make_unique<Server>(console, answers, std::move(settings)); }
  void Stop() { server.reset(); }

  std::string Configuration(std::string_view groupBy, std::string_view others = "") const {
    return text::Format(R"({"alertmanager_config":{
                              "route":{"receiver":"ops","group_by":[%s],"group_wait":"5s","group_interval":"1m"},%s
                              "receivers":[{"name":"ops","zephrin_managed_receiver_configs":[
                                {"name":"ops","type":"webhook","settings":{"url":%q}}]}]}})",
                        groupBy, others, webhook.URL());
  }

  void Configure(const std::string& configuration) const {
    MUST(server->Alerting().MultiOrgAlertmanager->ApplyAlertmanagerConfiguration(
        {}, 1, MUST(json::Unmarshal<definitions::PostableUserConfig>(configuration)), {}));
  }

  void AddRule(const std::string& name, int64_t interval = 10) {
    models::AlertRule rule = store::testkit::NewRule(name);
    rule.UID = name;
    rule.IntervalSeconds = interval;
    MUST(store.InsertAlertRules(ctx, {rule}));
  }

  void ChangeRule(const std::string& uid, const std::function<void(models::AlertRule&)>& change) {
    const models::AlertRulePtr existing = MUST(store.GetAlertRuleByUID(ctx, {.UID = uid, .OrgID = 1}));
    models::AlertRule changed = *existing;
    change(changed);
    MUST(store.UpdateAlertRules(ctx, {{existing, changed}}));
  }

  void Evaluate(const std::string& rule, eval::Results found) {
    answers.Next = std::move(found);
    server->Evaluate(rule);
  }

  /// Evaluates the rules every ten seconds, for `span`. Returns what the webhook receives meanwhile.
  Lines EvaluateFor(Duration span, const std::map<std::string, eval::Results>& found) {
    Lines received;
    for (Duration passed{}; passed < span; passed += 10s) {
      for (const auto& [rule, results] : found) {
        Evaluate(rule, results);
      }
      const bool isLast = passed + 10s >= span;
      std::ranges::move(ReceivedWithin(10s, isLast ? 1s : 10ms), std::back_inserter(received));
    }
    return received;
  }

  /// What the webhook receives while time passes. A message is a line: "a: firing Load, b: resolved Load", with the
  /// alerts' summaries behind them. In the end it is given some real time, for a busy machine may be late with the last
  /// message, or with the only one.
  Lines ReceivedWithin(Duration span, Duration timeout = 1s) {
    Lines received;
    const auto listen = [&](Duration longest) {
      while (const Result<std::string> call = calls.Receive(Context().WithTimeout(longest))) {
        received.push_back(*call);
        longest = std::min<Duration>(longest, 200ms);
      }
    };
    for (Duration passed{}; passed < span; passed += 1s) {
      console.Clock.Advance(1s);
      listen(10ms);
    }
    listen(received.empty() ? timeout : std::min<Duration>(timeout, 200ms));
    return received;
  }

  tasks::Queue<std::string> calls{1000};
  const http::testkit::TestServer webhook{[this](http::ResponseWriter&, http::Request& request) {
    const json::Value message = MUST(json::Parse(MUST(io::ReadAll(*request.Body))));
    Lines alerts;
    for (const json::Value& alert : message["alerts"].Items()) {
      const json::Value& labels = alert["labels"];
      const std::string_view summary = alert["annotations"]["summary"].AsString().value_or("");
      alerts.push_back(text::Concat(labels["host"].String(), ": ", alert["status"].String(), " ",
                                    labels["alertname"].String(), summary.empty() ? "" : " ", summary));
    }
    calls.Offer(text::Join(alerts, ", "));
  }};
  Answers answers;
  std::unique_ptr<Server> server;
};
ON_ALL_DATABASES(RestartTest);

eval::Result ResultOf(std::string host, State state) {
  return {.Instance = {{"host", std::move(host)}}, .State = state};
}

TEST_P(RestartTest, NotifiesOnceOfEachFiringAndEachResolvedAlert) {
  struct Case {
    std::string Host;                ///< Has a group of its own.
    std::optional<State> Before[4];  ///< What evaluations find. Only the first leads to notifications before the stop.
    std::optional<State> After;
    Lines Notified;
  };
  const Case cases[] = {
      {"goes on", {Fires, Fires, Fires, Fires}, Fires, {}},
      {"ends meanwhile", {Fires, Fires, Fires, Fires}, Fine, {"resolved Load"}},
      {"vanishes meanwhile", {Fires, Fires, Fires, Fires}, Gone, {"resolved Load"}},
      {"has ended", {Fires, Fine, Fine, Fine}, Fine, {"resolved Load"}},
      {"has ended and returns", {Fires, Fine, Fine, Fine}, Fires, {"resolved Load", "firing Load"}},
      {"has vanished", {Fires, Gone, Gone, Gone}, Gone, {"resolved Load"}},
      {"has vanished and returns", {Fires, Gone, Gone, Gone}, Fires, {"resolved Load", "firing Load"}},
      {"has ended and vanished", {Fires, Fine, Gone, Gone}, Gone, {"resolved Load"}},
      {"has begun", {Fine, Fine, Fine, Fires}, Fires, {"firing Load"}},
      {"has begun and ends meanwhile", {Fine, Fine, Fine, Fires}, Fine, {}},
      {"begins meanwhile", {Fine, Fine, Fine, Fine}, Fires, {"firing Load"}},
      {"has no data", {NoData, NoData, NoData, NoData}, NoData, {}},
      {"gets data meanwhile", {NoData, NoData, NoData, NoData}, Fine, {"resolved DatasourceNoData"}},
      {"has got data", {NoData, Fine, Fine, Fine}, Fine, {"resolved DatasourceNoData"}},
      {"has got data that fire", {NoData, Fires, Fires, Fires}, Fires, {"resolved DatasourceNoData", "firing Load"}},
      {"lacks data for a moment", {Fires, Fires, Fires, NoData}, Fires, {}},
      {"has lost its data",
       {Fires, NoData, NoData, NoData},
       NoData,
       {"firing Load, has lost its data: firing DatasourceNoData",
        "resolved Load, has lost its data: firing DatasourceNoData"}},
  };
  AddRule("Load");
  Configure(Configuration(R"("host")"));
  const auto evaluate = [&](const auto& find) {
    eval::Results results{ResultOf("another", Fine)};
    for (const Case& one : cases) {
      if (const std::optional<State> found = find(one)) {
        results.push_back(ResultOf(one.Host, *found));
      }
    }
    Evaluate("Load", std::move(results));
  };
  for (int i = 0; i < 4; ++i) {
    evaluate([i](const Case& one) { return one.Before[i]; });
    const Lines received = ReceivedWithin(i < 3 ? 10s : 1s);
    const auto wasThere = [](const Case& one) { return one.Before[0] == Fires || one.Before[0] == NoData; };
    EXPECT_EQ(received.size(), i == 0 ? std::ranges::count_if(cases, wasThere) : 0) << i;
  }
  Stop();
  console.Clock.Advance(30s);
  Start();

  std::map<std::string, Lines> notified;
  for (int i = 0; i < 20; ++i) {
    for (const std::string& line : ReceivedWithin(10s, 100ms)) {
      const auto [host, change, found] = text::Cut(line, ": ");
      notified[std::string(host)].emplace_back(change);
    }
    evaluate([](const Case& one) { return one.After; });
  }
  for (const Case& one : cases) {
    EXPECT_EQ(notified[one.Host], one.Notified) << one.Host;
  }
}

/// A group is notified whole when one of its alerts has ended.
TEST_P(RestartTest, NotifiesWithTheNumbersFromBeforeTheRestart) {
  AddRule("Load");
  ChangeRule("Load", [](models::AlertRule& rule) { rule.Annotations = {{"summary", "{{ $values.A }}%"}}; });
  Configure(Configuration(R"("alertname")"));
  const auto found = [](State ofA) {
    eval::Results results{ResultOf("a", ofA), ResultOf("b", Fires), ResultOf("c", Fires)};
    double load = 90;
    for (eval::Result& result : results) {
      result.Values = {{"A", {.Var = "A", .Value = ++load}}};
    }
    return std::map<std::string, eval::Results>{{"Load", results}};
  };
  EXPECT_THAT(EvaluateFor(20s, found(Fires)),
              ElementsAre("a: firing Load 91%, b: firing Load 92%, c: firing Load 93%"));
  EXPECT_THAT(EvaluateFor(10s, found(Fine)), IsEmpty());
  Stop();
  Start();
  EXPECT_THAT(ReceivedWithin(1min), ElementsAre("a: resolved Load 91%, b: firing Load 92%, c: firing Load 93%"));
}

TEST_P(RestartTest, NotifiesOfAlertsWhoseTextsAreNotUtf8OrHaveNoName) {
  AddRule("Load");
  ChangeRule("Load", [](models::AlertRule& rule) {
    rule.Labels = {{"city", "{{ slice `Köln` 0 2 }}"}};
    rule.Annotations = {{"", "all"}, {"id", "{{ $labels.host }}"}};
  });
  Configure(Configuration(R"("host")"));
  const auto found = [](State state) {
    eval::Results results;
    for (const char* id : {"1", "2"}) {
      results.push_back({.Instance = {{"", id}, {"host", "M\xfc"}}, .State = state});
      results.back().EvaluationString = "[ var='A' labels={host=M\xfc} value=1 ]";
    }
    return std::map<std::string, eval::Results>{{"Load", results}};
  };
  EXPECT_THAT(EvaluateFor(20s, found(Fires)), ElementsAre("M\uFFFD: firing Load, M\uFFFD: firing Load"));
  Stop();
  Start();
  EXPECT_THAT(EvaluateFor(3min, found(Fires)), IsEmpty());
  EXPECT_THAT(EvaluateFor(70s, found(Fine)), ElementsAre("M\uFFFD: resolved Load, M\uFFFD: resolved Load"));
}

/// They are resolved as if their series had vanished.
TEST_P(RestartTest, ResolvesTheAlertsOfDeletedAndChangedRules) {
  const auto remove = [this](const std::string& uid) { MUST(store.DeleteAlertRulesByUID(ctx, 1, {uid})); };
  const auto removeFolder = [this](const std::string& uid) {
    MUST(console.Services().SQLStore->NewSession(ctx).Exec("DELETE FROM alert_rule WHERE uid = ?", uid));
  };
  const auto fireAndRemove = [&](const std::string& uid) {
    Evaluate(uid, {ResultOf(uid, Fires)});
    remove(uid);
  };
  const auto makeAnew = [&](const std::string& uid) {
    remove(uid);
    AddRule(uid);
  };
  using Rule = models::AlertRule;
  const auto change = [this](void (*edit)(Rule&)) {
    return [this, edit](const std::string& uid) { ChangeRule(uid, edit); };
  };
  const auto rename = change([](Rule& rule) { rule.Title += " 2"; });
  const auto move = change([](Rule& rule) { rule.NamespaceUID = "other"; });
  const auto query = change([](Rule& rule) { rule.Data[0].RefID = rule.Condition = "B"; });
  struct Case {
    std::string Rule;  ///< Its alert has a group of its own.
    State First;
    std::function<void(const std::string&)> Change;
    bool IsNoticed;                    ///< By the scheduler, before the server ends.
    std::optional<State> Before = {};  ///< What an evaluation finds between the change and the stop.
    std::optional<State> After = {};   ///< And after the restart.
    Lines Notified = {};
  };
  const std::optional<State> none;
  const Case cases[] = {
      {"deleted", Fires, remove, true, none, none, {"resolved deleted"}},
      {"just deleted", Fires, remove, false, none, none, {"resolved just deleted"}},
      {"without its folder", Fires, removeFolder, false, none, none, {"resolved without its folder"}},
      {"deleted in need", State::Error, remove, true, none, none, {"resolved DatasourceError"}},
      {"repaired", State::Error, query, true, Fine, Fine, {"resolved DatasourceError"}},
      {"made anew", Fires, makeAnew, true, Fires, Fires, {}},
      {"just made anew", Fires, makeAnew, true, none, Fires, {}},
      {"moved", Fires, move, true, Fires, Fires, {}},
      {"just moved", Fires, move, true, none, Fine, {"resolved just moved"}},
      {"renamed", Fires, rename, true, Fires, Fires, {"resolved renamed", "firing renamed 2"}},
      {"just renamed", Fires, rename, true, none, Fine, {"resolved just renamed"}},
      {"never told", Fine, fireAndRemove, true, none, none, {}},
  };
  const auto evaluate = [&](const Case& one, const std::optional<State>& found) {
    if (found) {
      eval::Result result = ResultOf(one.Rule, *found);
      if (found == State::Error) {
        result.Error = errors::Of(expr::QueryError{"A", errors::New("down")});
      }
      Evaluate(one.Rule, {result});
    }
  };
  std::map<std::string, Lines> notified;
  const auto listen = [&](Duration span) {
    for (const std::string& line : ReceivedWithin(span, 100ms)) {
      const auto [host, change, found] = text::Cut(line, ": ");
      notified[std::string(host)].emplace_back(change);
    }
  };

  Configure(Configuration(R"("host")"));
  for (const Case& one : cases) {
    AddRule(one.Rule);
    evaluate(one, one.First);
  }
  listen(10s);
  EXPECT_THAT(notified, testing::SizeIs(std::size(cases) - 1));
  notified.clear();
  for (const Case& one : cases) {
    one.Change(one.Rule);
    if (one.IsNoticed) {
      server->Clear(one.Rule);
    }
  }
  console.Clock.Advance(1s);
  for (const Case& one : cases) {
    evaluate(one, one.Before);
  }
  Stop();
  Start();
  for (int i = 0; i < 20; ++i) {
    listen(10s);
    for (const Case& one : cases) {
      evaluate(one, one.After);
    }
  }
  for (const Case& one : cases) {
    EXPECT_EQ(notified[one.Rule], one.Notified) << one.Rule;
  }
  notified.clear();
  Stop();
  Start();
  listen(10s);
  EXPECT_THAT(notified, IsEmpty());
}

/// For what has nothing to do with the database.
class NotificationsAfterRestartTest : public RestartTest {};
INSTANTIATE_TEST_SUITE_P(, NotificationsAfterRestartTest, testing::Values("sqlite3"));

TEST_P(NotificationsAfterRestartTest, ResolvesAnErrorThatIsOver) {
  AddRule("Load");
  Configure(Configuration(R"("host")"));
  eval::Result failure = ResultOf("a", State::Error);
  failure.Error = errors::Of(expr::QueryError{"A", errors::New("down")});
  const eval::Results fails{failure};
  const eval::Results works{ResultOf("a", Fine)};
  const Lines began{"a: firing DatasourceError"};
  const Lines resolved{"a: resolved DatasourceError"};

  EXPECT_EQ(EvaluateFor(20s, {{"Load", fails}}), began);
  Stop();
  Start();
  EXPECT_THAT(EvaluateFor(3min, {{"Load", fails}}), IsEmpty());
  Stop();
  Start();
  EXPECT_THAT(EvaluateFor(110s, {{"Load", works}}), IsEmpty());  // As without a restart, the alert expires.
  EXPECT_EQ(EvaluateFor(20s, {{"Load", works}}), resolved);

  EXPECT_EQ(EvaluateFor(20s, {{"Load", fails}}), began);
  EXPECT_THAT(EvaluateFor(10s, {{"Load", works}}), IsEmpty());
  Stop();
  Start();
  EXPECT_EQ(ReceivedWithin(5s), resolved);
  EXPECT_EQ(EvaluateFor(20s, {{"Load", fails}}), began);
}

/// As when the data source is the console's own database.
TEST_P(NotificationsAfterRestartTest, ResolvesAnErrorWhoseStateCouldNotBeStored) {
  AddRule("Load");
  Configure(Configuration(R"("host")"));
  const auto exec = [this](std::string_view statement) {
    MUST(console.Services().SQLStore->NewSession(ctx).Exec(statement));
  };
  exec("ALTER TABLE alert_instance RENAME TO away");
  EXPECT_THAT(EvaluateFor(20s, {{"Load", {ResultOf("a", State::Error)}}}), ElementsAre("a: firing DatasourceError"));
  exec("ALTER TABLE away RENAME TO alert_instance");
  Stop();
  Start();
  EXPECT_THAT(EvaluateFor(3min, {{"Load", {ResultOf("b", Fine)}}}), ElementsAre("a: resolved DatasourceError"));
}

/// As when the data source has just been started, too, and has nothing to show yet.
TEST_P(NotificationsAfterRestartTest, KeepsTheAlertOfASeriesThatIsMissingAtFirst) {
  AddRule("Load");
  Configure(Configuration(R"("host")"));
  const eval::Result other = ResultOf("b", Fine);
  const std::map<std::string, eval::Results> fires{{"Load", {other, ResultOf("a", Fires)}}};
  const std::map<std::string, eval::Results> gone{{"Load", {other}}};
  EXPECT_THAT(EvaluateFor(20s, fires), ElementsAre("a: firing Load"));
  Stop();
  console.Clock.Advance(10min);
  Start();
  EXPECT_THAT(EvaluateFor(10s, gone), IsEmpty());
  EXPECT_THAT(EvaluateFor(2min, fires), IsEmpty());
  EXPECT_THAT(EvaluateFor(2min, gone), ElementsAre("a: resolved Load"));
}

TEST_P(NotificationsAfterRestartTest, NotifiesOfNoInhibitedAlert) {
  AddRule("Cluster", 60);
  AddRule("Node");
  Configure(Configuration(
      R"("alertname")",
      R"("inhibit_rules":[{"source_matchers":["alertname=Cluster"],"target_matchers":["alertname=Node"]}],)"));
  const eval::Results node{ResultOf("a", Fires)};
  Evaluate("Cluster", {ResultOf("all", Fires)});
  EXPECT_THAT(EvaluateFor(1min, {{"Node", node}}), ElementsAre("all: firing Cluster"));
  Stop();
  Start();
  EXPECT_THAT(EvaluateFor(1min, {{"Node", node}}), IsEmpty());
  Evaluate("Cluster", {ResultOf("all", Fine)});
  EXPECT_THAT(EvaluateFor(2min, {{"Node", node}}), UnorderedElementsAre("all: resolved Cluster", "a: firing Node"));
}

/// Each rule is evaluated at its own time, and each message lists all alerts of the group.
TEST_P(NotificationsAfterRestartTest, NotifiesOfAChangeOnlyAfterItsRuleWasEvaluated) {
  for (const char* rule : {"Ends", "Slow", "New"}) {
    AddRule(rule);
  }
  Configure(Configuration(R"("none")"));
  const eval::Results fires{ResultOf("a", Fires)};
  const eval::Results fine{ResultOf("a", Fine)};
  Evaluate("Ends", fires);
  Evaluate("Slow", fires);
  EXPECT_THAT(ReceivedWithin(10s), ElementsAre("a: firing Ends, a: firing Slow"));
  Evaluate("New", fires);
  Stop();
  Start();
  EXPECT_THAT(ReceivedWithin(10s), IsEmpty());
  Evaluate("Ends", fine);
  EXPECT_THAT(ReceivedWithin(2s), ElementsAre("a: resolved Ends, a: firing Slow"));
  Evaluate("New", fires);
  EXPECT_THAT(ReceivedWithin(10s), ElementsAre("a: firing New, a: firing Slow"));
  Evaluate("Slow", fine);
  EXPECT_THAT(ReceivedWithin(10s), ElementsAre("a: firing New, a: resolved Slow"));
}

TEST_P(NotificationsAfterRestartTest, KeepsAlertsWhileTheConfigurationIsInvalid) {
  AddRule("Load");
  const std::string configuration = Configuration(R"("host")");
  const auto save = [&](std::string text) {
    MUST(store.SaveAlertmanagerConfigurationWithCallback(
        ctx, {.AlertmanagerConfiguration = std::move(text), .ConfigurationVersion = "v1", .OrgID = 1}, {}));
  };
  Configure(configuration);
  EXPECT_THAT(EvaluateFor(20s, {{"Load", {ResultOf("a", Fires), ResultOf("b", Fires)}}}), testing::SizeIs(2));
  Stop();
  save(text::ReplaceAll(configuration, "webhook", "pigeon"));
  Start();
  EXPECT_THAT(ReceivedWithin(5s), IsEmpty());  // So alerts don't come at the moment at which configurations are read.
  const std::map<std::string, eval::Results> found{{"Load", {ResultOf("a", Fires), ResultOf("b", Fine)}}};
  EXPECT_THAT(EvaluateFor(5min, found), IsEmpty());
  save(configuration);
  EXPECT_THAT(EvaluateFor(2min, found), ElementsAre("b: resolved Load"));
}

/// The organisation's own alert manager then tells only the ends of what it has told.
TEST_P(NotificationsAfterRestartTest, AnotherAlertManagerTakesOver) {
  const sender::testkit::AlertReceiver other;
  const auto choose = [&](models::AlertmanagersChoice choice) {
    MUST(store.UpdateAdminConfiguration(ctx, {.OrgID = 1, .Alertmanagers = {other.URL()}, .SendAlertsTo = choice}));
  };
  const auto firing = [](std::string_view hosts) {
    eval::Results results;
    for (const std::string host : {"a", "b", "c", "d", "e"}) {
      results.push_back(ResultOf(host, hosts.contains(host) ? Fires : Fine));
    }
    return std::map<std::string, eval::Results>{{"Load", results}};
  };
  AddRule("Load");
  Configure(text::ReplaceAll(Configuration(R"("none")"), R"("group_wait")", R"("repeat_interval":"2m","group_wait")"));
  EXPECT_THAT(EvaluateFor(20s, firing("abc")), ElementsAre("a: firing Load, b: firing Load, c: firing Load"));

  choose(models::AlertmanagersChoice::External);
  EXPECT_THAT(EvaluateFor(1min, firing("abc")), IsEmpty());  // Within that time the choice is read.
  EXPECT_THAT(EvaluateFor(3min, firing("abcde")), IsEmpty());
  EXPECT_THAT(EvaluateFor(70s, firing("bcde")), ElementsAre("a: resolved Load, b: firing Load, c: firing Load"));
  Stop();
  Start();
  EXPECT_THAT(EvaluateFor(10s, firing("cde")), ElementsAre("b: resolved Load, c: firing Load"));
  EXPECT_THAT(EvaluateFor(40s, firing("ade")), IsEmpty());  // The group's interval holds.
  EXPECT_THAT(EvaluateFor(40s, firing("de")), ElementsAre("c: resolved Load"));

  choose(models::AlertmanagersChoice::Internal);
  EXPECT_THAT(EvaluateFor(2min, firing("de")), ElementsAre("d: firing Load, e: firing Load"));
}

TEST_P(NotificationsAfterRestartTest, AServerThatEvaluatesNoRulesResolvesNoAlert) {
  AddRule("Load");
  Configure(Configuration(R"("host")"));
  EXPECT_THAT(EvaluateFor(10s, {{"Load", {ResultOf("a", Fires)}}}), ElementsAre("a: firing Load"));
  Stop();
  Start("[unified_alerting]\nexecute_alerts = false");
  EXPECT_THAT(ReceivedWithin(5min), IsEmpty());
}

}  // namespace
}  // namespace lumeris::ngalert
