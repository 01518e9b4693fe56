#include "alertmanager/api/v2/models/models.h"
#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/tasks/queue.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"

namespace lumeris::ngalert {
namespace {

using lumeris::testkit::Console;

/// Three servers on one database that share the alerting, and a webhook. Their background services don't run, so
/// destroying one is like killing it.
class ClusterTest : public testing::Test {
 protected:
  ClusterTest() {
    const std::vector<int> ports{lumeris::testkit::FreePort(), lumeris::testkit::FreePort(),
                                 lumeris::testkit::FreePort()};
    for (const int port : ports) {
      const std::string settings = text::Format(
          "[unified_alerting]\nha_listen_address = 127.0.0.1:%d\n"
          "ha_peers = 127.0.0.1:%d,127.0.0.1:%d,127.0.0.1:%d",
          port, ports[0], ports[1], ports[2]);
      consoles.push_back(std::make_unique<Console>(Console::Options{.Settings = settings, .Beside = &installation}));
      Clock().Advance(1s);  // The one that starts first is the first to notify.
    }
    MUST(Alertmanagers(0).ApplyAlertmanagerConfiguration({}, 1, Configuration(), {}));
    for (size_t i = 1; i < consoles.size(); ++i) {
      MUST(Alertmanagers(i).LoadAndSyncAlertmanagersForOrgs({}));
    }
  }

  notifier::MultiOrgAlertmanager& Alertmanagers(size_t server) const {
    return *consoles[server]->Services().Alerting->MultiOrgAlertmanager;
  }
  notifier::Alertmanager& Own(size_t server) const { return *MUST(Alertmanagers(server).AlertmanagerFor(1)); }
  lumeris::testkit::ManualClock& Clock() const { return installation.Clock; }

  definitions::PostableUserConfig Configuration() const {
    return MUST(json::Unmarshal<definitions::PostableUserConfig>(text::Format(
        R"({"alertmanager_config":{
              "route":{"receiver":"ops","group_by":["alertname"],"group_wait":"1s","group_interval":"1m"},
              "receivers":[{"name":"ops","zephrin_managed_receiver_configs":[
                {"name":"ops","type":"webhook","settings":{"url":%q}}]}]}})",
        webhook.URL())));
  }

  /// Every server finds out for itself that an alert fires or has ended.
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

  /// What the webhook hears while time passes.
  std::vector<std::string> HeardWithin(Duration span) {
    std::vector<std::string> heard;
    for (Duration passed{}; passed < span; passed += 200ms) {
      Clock().Advance(200ms);
      while (const Result<std::string> call = calls.Receive(Context().WithTimeout(10ms))) {
        heard.push_back(*call);
      }
    }
    return heard;
  }

  tasks::Queue<std::string> calls{100};
  const http::testkit::TestServer webhook{[this](http::ResponseWriter&, http::Request& request) {
    const json::Value message = MUST(json::Parse(MUST(io::ReadAll(*request.Body))));
    std::string call(*message["status"].AsString());
    for (const json::Value& alert : message["alerts"].Items()) {
      call += " " + std::string(*alert["labels"]["alertname"].AsString());
    }
    calls.Offer(call);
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
  EXPECT_THAT(HeardWithin(1s), testing::IsEmpty());
  EXPECT_OK(Own(0).GetSilence(id));
  EXPECT_OK(Own(1).GetSilence(id));

  Put("Silenced", true);
  Put("Fire", true);
  EXPECT_THAT(HeardWithin(15s), testing::ElementsAre("firing Fire"));
  consoles[0].reset();
  EXPECT_THAT(HeardWithin(2min), testing::IsEmpty());
  Put("Fire", false);
  Put("Flood", true);
  EXPECT_THAT(HeardWithin(2min), testing::UnorderedElementsAre("resolved Fire", "firing Flood"));
}

TEST_F(ClusterTest, TellsOnceOfAnAlertThatReturnsAfterItEndedSilenced) {
  Put("Fire", true);
  EXPECT_THAT(HeardWithin(50s), testing::ElementsAre("firing Fire"));
  alertmanager::models::PostableSilence silence;
  silence.Silence = {.Comment = "c",
                     .CreatedBy = "ann",
                     .EndsAt = Time(Clock().Now() + 1h),
                     .Matchers = {{{.Name = "alertname", .Value = "Fire"}}},
                     .StartsAt = Time(Clock().Now())};
  const std::string id = MUST(Own(0).CreateSilence({}, silence));
  EXPECT_THAT(HeardWithin(1s), testing::IsEmpty());
  Put("Fire", false);
  EXPECT_THAT(HeardWithin(100s), testing::IsEmpty());
  ASSERT_OK(Own(0).DeleteSilence(id));
  Put("Fire", true);
  EXPECT_THAT(HeardWithin(100s), testing::ElementsAre("firing Fire"));
}

TEST_F(ClusterTest, TellsNothingOldAfterWaitingForTheOthers) {
  Put("Fire", true);
  EXPECT_THAT(HeardWithin(55s), testing::ElementsAre("firing Fire"));
  Put("Fire", false, {0});
  EXPECT_THAT(HeardWithin(10s), testing::ElementsAre("resolved Fire"));
  Put("Fire", false, {1, 2});  // They have begun to wait with an alert that still fires.
  EXPECT_THAT(HeardWithin(80s), testing::IsEmpty());
}

}  // namespace
}  // namespace lumeris::ngalert
