#include "alertmanager/api/v2/models/models.h"
#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/ngalert/schedule/alerts.h"
#include "pkg/services/ngalert/schedule/scheduleimpl/rule_runner.h"
#include "pkg/services/ngalert/sender/senderimpl/alerts_router.h"
#include "pkg/services/ngalert/sender/testkit/alert_receiver.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert {
namespace {

using lumeris::testkit::Console;

/// The other threads of this process, each with how often it has fallen asleep so far, or with nothing if it is awake.
std::map<std::string, std::string> OtherThreads() {
  const std::string self = std::to_string(gettid());
  std::map<std::string, std::string> threads;
  for (const std::string& id : MUST(os::ReadNames("/proc/self/task"))) {
    if (id != self) {
      const std::string status = os::ReadFile(text::Concat("/proc/self/task/", id, "/status")).Or("");
      const bool sleeps = status.contains("State:\tS");
      threads[id] = sleeps ? status.substr(status.find("voluntary_ctxt_switches")) : "";
    }
  }
  return threads;
}

/// Three servers on one database that share the alerting, and a webhook. Their background services don't run, so
/// destroying one is like killing it.
class ClusterTest : public testing::Test {
 protected:
  explicit ClusterTest(std::string_view route = R"("group_by":["alertname"],"group_interval":"1m")") : route(route) {
    for (size_t server = 0; server < ports.size(); ++server) {
      consoles.push_back(NewServer(server));
      Clock().Advance(1s);  // The one that starts first is the first to notify.
    }
    MUST(Alertmanagers(0).ApplyAlertmanagerConfiguration({}, 1, Configuration(), {}));
    for (size_t i = 1; i < consoles.size(); ++i) {
      MUST(Alertmanagers(i).LoadAndSyncAlertmanagersForOrgs({}));
    }
  }

  std::unique_ptr<Console> NewServer(size_t server) {
    const std::string settings = text::Format(
        "[unified_alerting]\nha_listen_address = 127.0.0.1:%d\n"
        "ha_peers = 127.0.0.1:%d,127.0.0.1:%d,127.0.0.1:%d",
        ports[server], ports[0], ports[1], ports[2]);
    return std::make_unique<Console>(Console::Options{.Settings = settings, .Beside = &installation});
  }

  notifier::MultiOrgAlertmanager& Alertmanagers(size_t server) const {
    return *consoles[server]->Services().Alerting->MultiOrgAlertmanager;
  }
  notifier::Alertmanager& Own(size_t server) const { return *MUST(Alertmanagers(server).AlertmanagerFor(1)); }
  lumeris::testkit::ManualClock& Clock() const { return installation.Clock; }

  definitions::PostableUserConfig Configuration() const {
    return MUST(json::Unmarshal<definitions::PostableUserConfig>(text::Format(
        R"({"alertmanager_config":{
              "route":{"receiver":"ops","group_wait":"1s",%s},
              "receivers":[{"name":"nobody"},{"name":"ops","zephrin_managed_receiver_configs":[
                {"name":"ops","type":"webhook","settings":{"url":%q}}]}]}})",
        route, webhook.URL())));
  }

  /// Reports to these servers that an alert fires or is resolved, as if each had found that out itself.
  void Put(const std::string& name, bool fires, const std::vector<size_t>& servers = {0, 1, 2}) const {
    alertmanager::models::PostableAlert alert;
    alert.Alert.Labels = {{"alertname", name}};
    alert.StartsAt = Clock().Now() - 1min;
    alert.EndsAt = fires ? Clock().Now() + 1h : Clock().Now();
    for (const size_t server : servers) {
      if (consoles[server]) {
        MUST(Own(server).PutAlerts({{alert}}));
      }
    }
  }

  /// Waits until no other thread has anything to do before the clock moves. Then the servers have also heard all that
  /// they have to tell each other, however busy the machine is.
  void AwaitIdle() {
    std::map<std::string, std::string> before;
    for (int looks = 0;; ++looks) {
      std::map<std::string, std::string> now = OtherThreads();
      std::set<std::string> awake;  // Also those that were woken after they had been seen asleep.
      for (const auto& [id, sleeps] : now) {
        if ((sleeps.empty() || sleeps != before[id]) && !restless.contains(id)) {
          awake.insert(id);
        }
      }
      if (awake.empty()) {
        return;
      }
      if (looks >= 10'000) {
        restless.merge(awake);
      }
      before = std::move(now);
      std::this_thread::yield();
    }
  }

  /// Lets that much time pass, and returns the notifications that the webhook gets.
  std::vector<std::string> ReceivedWithin(Duration span) {
    std::vector<std::string> received;
    for (Duration passed{}; passed < span; passed += 200ms) {
      Clock().Advance(200ms);
      AwaitIdle();
      while (std::optional<std::string> call = calls.Poll()) {
        received.push_back(std::move(*call));
      }
    }
    return received;
  }

  std::set<std::string> restless;  ///< Threads that never sleep for long, such as a sanitizer's. Nobody waits for them.
  const std::string_view route;
  const std::vector<int> ports{lumeris::testkit::FreePort(), lumeris::testkit::FreePort(),
                               lumeris::testkit::FreePort()};
  tasks::Queue<std::string> calls{100};
  const http::testkit::TestServer webhook{[this](http::ResponseWriter&, http::Request& request) {
    const json::Value message = MUST(json::Parse(MUST(io::ReadAll(*request.Body))));
    std::vector<std::string> alerts;
    for (const json::Value& alert : message["alerts"].Items()) {
      alerts.push_back(text::Concat(*alert["status"].AsString(), " ", *alert["labels"]["alertname"].AsString()));
    }
    calls.Offer(text::Join(alerts, ", "));
  }};
  Console installation;  // Hears of no alert.
  std::vector<std::unique_ptr<Console>> consoles;
};

TEST_F(ClusterTest, SharesSilencesAndNotifiesOnceAlsoWhenTheSenderDies) {
  alertmanager::models::PostableSilence silence;
  silence.Silence = {.Comment = "c",
                     .CreatedBy = "ann",
                     .EndsAt = Time(Clock().Now() + 1h),
                     .Matchers = {{{.Name = "alertname", .Value = "Silenced"}}},
                     .StartsAt = Time(Clock().Now())};
  const std::string id = MUST(Own(2).CreateSilence({}, silence));
  EXPECT_THAT(ReceivedWithin(1s), testing::IsEmpty());
  EXPECT_OK(Own(0).GetSilence(id));
  EXPECT_OK(Own(1).GetSilence(id));

  Put("Silenced", true);
  Put("Fire", true);
  EXPECT_THAT(ReceivedWithin(15s), testing::ElementsAre("firing Fire"));
  consoles[0].reset();
  EXPECT_THAT(ReceivedWithin(2min), testing::IsEmpty());
  Put("Fire", false);
  Put("Flood", true);
  EXPECT_THAT(ReceivedWithin(2min), testing::UnorderedElementsAre("resolved Fire", "firing Flood"));
}

TEST_F(ClusterTest, NotifiesOnceWhenAnAlertFiresAgainThatWasResolvedWhileSilenced) {
  Put("Fire", true);
  EXPECT_THAT(ReceivedWithin(50s), testing::ElementsAre("firing Fire"));
  alertmanager::models::PostableSilence silence;
  silence.Silence = {.Comment = "c",
                     .CreatedBy = "ann",
                     .EndsAt = Time(Clock().Now() + 1h),
                     .Matchers = {{{.Name = "alertname", .Value = "Fire"}}},
                     .StartsAt = Time(Clock().Now())};
  const std::string id = MUST(Own(0).CreateSilence({}, silence));
  EXPECT_THAT(ReceivedWithin(1s), testing::IsEmpty());
  Put("Fire", false);
  EXPECT_THAT(ReceivedWithin(100s), testing::IsEmpty());
  ASSERT_OK(Own(0).DeleteSilence(id));
  Put("Fire", true);
  EXPECT_THAT(ReceivedWithin(100s), testing::ElementsAre("firing Fire"));
}

TEST_F(ClusterTest, SendsNothingOutdatedAfterWaitingForOtherServers) {
  Put("Fire", true);
  EXPECT_THAT(ReceivedWithin(55s), testing::ElementsAre("firing Fire"));
  Put("Fire", false, {0});
  EXPECT_THAT(ReceivedWithin(10s), testing::ElementsAre("resolved Fire"));
  Put("Fire", false, {1, 2});  // Their flushes began to wait while the alert still fired.
  EXPECT_THAT(ReceivedWithin(80s), testing::IsEmpty());
}

/// As after a restart of the third server, whose group may begin 30 seconds before those of the others.
TEST_F(ClusterTest, NotifiesOnceWhenTwoServersAreDueAtTheSameMoment) {
  EXPECT_THAT(ReceivedWithin(20s), testing::IsEmpty());  // Until the servers have found each other.
  Put("Fire", true, {2});
  EXPECT_THAT(ReceivedWithin(30s), testing::IsEmpty());
  Put("Fire", true, {0, 1});
  EXPECT_THAT(ReceivedWithin(50s), testing::ElementsAre("firing Fire"));
}

/// The servers evaluate two rules, "Fire" and "Flood". The data source may refuse one of the servers.
class OutageTest : public ClusterTest {
 protected:
  /// All alerts come in one notification, but for those about the outage, of which nobody is notified.
  OutageTest()
      : ClusterTest(R"("group_interval":"10s",
                       "routes":[{"receiver":"nobody","object_matchers":[["alertname","=","DatasourceError"]]}])") {
    MUST(installation.Services().DataSources->AddDataSource({}, {.Name = "Gauges",
                                                                 .Type = "prometheus",
                                                                 .Access = datasources::DsAccess("proxy"),
                                                                 .Url = source.URL(),
                                                                 .Uid = "gauges",
                                                                 .OrgId = 1}));
  }

  /// A rule that fires while the data source's number of the same name is above 0.
  static models::AlertRulePtr RuleFor(const std::string& name, int64_t interval) {
    return std::make_shared<const models::AlertRule>(
        models::AlertRule{.OrgID = 1,
                          .Title = name,
                          .Condition = "C",
                          .Data = {{.RefID = "A",
                                    .RelativeTimeRange = {.From = 10min},
                                    .DatasourceUID = "gauges",
                                    .Model = {text::Format(R"({"refId":"A","expr":%q,"instant":true})", name)}},
                                   {.RefID = "B",
                                    .DatasourceUID = "__expr__",
                                    .Model = {R"({"refId":"B","type":"reduce","expression":"A","reducer":"last"})"}},
                                   {.RefID = "C",
                                    .DatasourceUID = "__expr__",
                                    .Model = {R"({"refId":"C","type":"math","expression":"$B > 0"})"}}},
                          .IntervalSeconds = interval,
                          .UID = name,
                          .NoDataState = models::NoDataStateNoData,
                          .ExecErrState = models::ExecutionErrorStateError});
  }

  void Answer(http::ResponseWriter& writer, http::Request& request) {
    if (refuses) {
      writer.WriteHeader(503);
      return;
    }
    const std::string query = MUST(io::ReadAll(*request.Body));
    const int value = query.contains(firing) ? 1 : 0;
    writer
        .Write(text::Format(
            R"({"status":"success","data":{"resultType":"vector","result":[{"metric":{},"value":[%d,"%d"]}]}})",
            Clock().Now().Unix(), value))
        .Ignore();
  }

  /// Evaluates the rules for that long, and returns the notifications that the webhook gets. A server whose evaluation
  /// fails asks the others for their results soon afterwards, unless the next evaluation is near.
  std::vector<std::string> ReceivedDuring(Duration span) {
    const Duration interval = std::chrono::seconds(rules.front()->IntervalSeconds);
    std::vector<std::string> received;
    for (Duration passed{}; passed < span; passed += interval) {
      std::vector<std::pair<size_t, schedule::Evaluation>> failed;
      for (size_t server = 0; server < consoles.size(); ++server) {
        refuses = server == blind;
        for (const models::AlertRulePtr& rule : rules) {
          const schedule::Evaluation evaluation{Clock().Now(), rule, "Gauges"};
          if (Evaluate(server, evaluation) && interval > 10s) {
            failed.emplace_back(server, evaluation).second.FollowUpAfter = 2s;
          }
        }
      }
      std::ranges::move(ReceivedWithin(2s), std::back_inserter(received));
      for (const auto& [server, evaluation] : failed) {
        Evaluate(server, evaluation);
      }
      std::ranges::move(ReceivedWithin(interval - 2s), std::back_inserter(received));
    }
    return received;
  }

  bool Evaluate(size_t server, const schedule::Evaluation& evaluation) const {
    const wiring::Alerting& alerting = *consoles[server]->Services().Alerting;
    const schedule::RuleRunner runner({.Evaluator = *alerting.Evaluator,
                                       .StateManager = *alerting.StateManager,
                                       .AlertsSender = *alerting.AlertsRouter,
                                       .Metrics = alerting.Metrics->Scheduler,
                                       .Clock = Clock(),
                                       .EvaluationTimeout = 30s,
                                       .AppURL = {}});
    std::shared_ptr<const state::PreparedRule> prepared;
    return runner.Evaluate({}, evaluation, prepared);
  }

  /// Kills a server and starts it again, with the alerts that it had.
  void Restart(size_t server) {
    consoles[server].reset();
    consoles[server] = NewServer(server);
    const wiring::Alerting& alerting = *consoles[server]->Services().Alerting;
    for (const auto& [orgID, restored] : alerting.StateManager->Warm({})) {
      alerting.AlertsRouter->RestoreAlerts(orgID, [&, &states = restored](const auto& isNotifiedAsFiring) {
        return schedule::FromRestoredStates(states, isNotifiedAsFiring, installation.Services().Cfg->UnifiedAlerting,
                                            nullptr, Clock());
      });
    }
  }

  std::string firing = "none";  ///< The rule that has an alert.
  std::optional<size_t> blind;  ///< The server that the data source refuses.
  bool refuses = false;
  const http::testkit::TestServer source{std::bind_front(&OutageTest::Answer, this)};
  std::vector<models::AlertRulePtr> rules{RuleFor("Fire", 10), RuleFor("Flood", 10)};
};

TEST_F(OutageTest, AServerWithoutDataSendsNoResolvedAlertAsFiring) {
  firing = "Fire";
  EXPECT_THAT(ReceivedDuring(20s), testing::ElementsAre("firing Fire"));
  blind = 0;  // This server is the first to notify.
  EXPECT_THAT(ReceivedDuring(30s), testing::IsEmpty());
  firing = "none";
  EXPECT_THAT(ReceivedDuring(1min), testing::ElementsAre("resolved Fire"));
  blind.reset();
  EXPECT_THAT(ReceivedDuring(1min), testing::IsEmpty());
}

TEST_F(OutageTest, TheServersDontCorrectEachOther) {
  firing = "Fire";
  EXPECT_THAT(ReceivedDuring(20s), testing::ElementsAre("firing Fire"));
  blind = 0;
  EXPECT_THAT(ReceivedDuring(20s), testing::IsEmpty());
  firing = "Flood";
  EXPECT_THAT(ReceivedDuring(70s), testing::ElementsAre("resolved Fire, firing Flood"));
  blind.reset();
  firing = "none";
  EXPECT_THAT(ReceivedDuring(1min), testing::ElementsAre("resolved Flood"));
}

/// The alerts' group is flushed six times between two evaluations.
TEST_F(OutageTest, AServerWithoutDataContradictsNobodyUntilTheNextEvaluation) {
  rules = {RuleFor("Fire", 60), RuleFor("Flood", 60)};
  firing = "Fire";
  EXPECT_THAT(ReceivedDuring(1min), testing::ElementsAre("firing Fire"));
  blind = 0;
  EXPECT_THAT(ReceivedDuring(1min), testing::IsEmpty());
  firing = "Flood";
  EXPECT_THAT(ReceivedDuring(2min), testing::ElementsAre("resolved Fire, firing Flood"));
  firing = "none";
  EXPECT_THAT(ReceivedDuring(2min), testing::ElementsAre("resolved Flood"));
}

TEST_F(OutageTest, ServersThatWereRestartedTellTheEndThoughAnotherAlertManagerNotifiesMeanwhile) {
  const wiring::Alerting& alerting = *installation.Services().Alerting;
  MUST(alerting.Store->InsertAlertRules({}, {*rules.front()}));
  firing = "Fire";
  EXPECT_THAT(ReceivedDuring(20s), testing::ElementsAre("firing Fire"));

  const sender::testkit::AlertReceiver external;
  MUST(alerting.Store->UpdateAdminConfiguration(
      {}, {.OrgID = 1, .Alertmanagers = {external.URL()}, .SendAlertsTo = models::AlertmanagersChoice::External}));
  for (size_t server = 0; server < consoles.size(); ++server) {
    Restart(server);
    EXPECT_THAT(ReceivedDuring(1min), testing::IsEmpty());
  }
  EXPECT_THAT(ReceivedDuring(3min), testing::IsEmpty());
  firing = "none";
  EXPECT_THAT(ReceivedDuring(1min), testing::ElementsAre("resolved Fire"));
}

TEST_F(OutageTest, TheHistoryHasEachChangeOnce) {
  firing = "Fire";
  ReceivedDuring(20s);
  firing = "none";
  ReceivedDuring(20s);
  for (std::unique_ptr<Console>& server : consoles) {
    server.reset();
  }
  const auto history = MUST(installation.Services()
                                .SQLStore->NewSession({})
                                .SQL("SELECT text FROM annotation ORDER BY id")
                                .Find<std::string>());
  EXPECT_THAT(history, testing::ElementsAre("Fire {alertname=Fire, zephrin_folder=Gauges} - Alerting",
                                            "Fire {alertname=Fire, zephrin_folder=Gauges} - Normal"));
}

}  // namespace
}  // namespace lumeris::ngalert
