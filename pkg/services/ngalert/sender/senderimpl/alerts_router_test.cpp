#include "pkg/services/ngalert/sender/senderimpl/alerts_router.h"

#include "base/json/json.h"
#include "base/json/value.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/notifier/alertmanagers.h"
#include "pkg/services/ngalert/notifier/receiver_tests.h"
#include "pkg/services/ngalert/sender/testkit/alert_receiver.h"
#include "pkg/services/ngalert/store/admin_configurations.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::sender {
namespace {

using models::AdminConfiguration;
using models::AlertmanagersChoice;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

std::string NameOf(const definitions::PostableAlerts& alerts) {
  return alerts.PostableAlerts.front().Alert.Labels->at("name");
}

/// The organisations' own alert managers: a single one, which only notes the names of the alerts that it gets.
class OwnAlertmanager : public notifier::Alertmanagers, public notifier::Alertmanager {
 public:
  Result<std::shared_ptr<Alertmanager>> AlertmanagerFor(int64_t) override { errors::Fail("not asked for"); }
  Result<std::shared_ptr<Alertmanager>> IntakeFor(int64_t) override {
    if (Failure) {
      return *Failure;
    }
    return std::shared_ptr<Alertmanager>(std::shared_ptr<void>(), this);
  }
  Result<> PutAlerts(const definitions::PostableAlerts& alerts) override {
    Taken.push_back(NameOf(alerts));
    return errors::New("one alert is invalid");
  }
  Result<> UpdateAlerts(const definitions::PostableAlerts& alerts) override {
    Taken.push_back("update of " + NameOf(alerts));
    return {};
  }
  Result<> RestoreAlerts(const notifier::FormerAlerts& alerts) override {
    const auto isNotified = [](const auto& labels) { return labels.Get("name").starts_with("notified"); };
    for (const alertmanager::models::PostableAlert& alert : alerts(isNotified).PostableAlerts) {
      Taken.push_back("former " + alert.Alert.Labels->at("name"));
    }
    return {};
  }

  Result<std::vector<alertmanager::models::GettableAlert>> GetAlerts(const Context&,
                                                                     const notifier::AlertsQuery&) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<alertmanager::models::AlertGroup>> GetAlertGroups(const Context&,
                                                                       const notifier::AlertsQuery&) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<alertmanager::models::GettableSilence>> ListSilences(const Context&,
                                                                          const std::vector<std::string>&) override {
    errors::Fail("not asked for");
  }
  Result<alertmanager::models::GettableSilence> GetSilence(std::string_view) override { errors::Fail("not asked for"); }
  Result<std::string> CreateSilence(const Context&, const alertmanager::models::PostableSilence&) override {
    errors::Fail("not asked for");
  }
  Result<> DeleteSilence(std::string_view) override { errors::Fail("not asked for"); }
  definitions::GettableStatus GetStatus() override { errors::Fail("not asked for"); }
  std::vector<alertmanager::models::Receiver> GetReceivers() override { errors::Fail("not asked for"); }
  Result<notifier::TestReceiversResult> TestReceivers(const Context&,
                                                      const definitions::TestReceiversConfigBodyParams&) override {
    errors::Fail("not asked for");
  }
  Result<> SaveAndApplyDefaultConfig(const Context&) override { errors::Fail("not asked for"); }

  std::optional<Error> Failure;
  std::vector<std::string> Taken;
};

class Configurations : public store::AdminConfigurationStore {
 public:
  Result<AdminConfiguration> GetAdminConfiguration(const Context&, int64_t) override { errors::Fail("not asked for"); }
  Result<std::vector<AdminConfiguration>> GetAdminConfigurations(const Context&) override { return Stored; }
  Result<> UpdateAdminConfiguration(const Context&, const AdminConfiguration&) override {
    errors::Fail("not asked for");
  }
  Result<> DeleteAdminConfiguration(const Context&, int64_t) override { errors::Fail("not asked for"); }

  Result<std::vector<AdminConfiguration>> Stored;
};

class DataSources : public datasources::testkit::IdleDataSources {
 public:
  Result<std::vector<datasources::DataSource>> GetDataSourcesByType(
      const Context&, const datasources::GetDataSourcesByTypeQuery&) override {
    return Stored;
  }
  Result<std::string> DecryptedBasicAuthPassword(const Context&, const datasources::DataSource& source) override {
    return source.BasicAuthPassword;
  }

  Result<std::vector<datasources::DataSource>> Stored;
};

class AlertsRouterTest : public testing::Test {
 protected:
  void Configure(AlertmanagersChoice choice, std::vector<std::string> urls) {
    configurations.Stored =
        std::vector{AdminConfiguration{.OrgID = 1, .Alertmanagers = std::move(urls), .SendAlertsTo = choice}};
    ASSERT_OK(router.SyncAndApplyConfigFromDatabase(ctx));
  }

  void Send(const std::string& name) { router.Send(ctx, {1, "rule"}, {{{.Alert = {.Labels = {{{"name", name}}}}}}}); }

  static std::string NameIn(const testkit::AlertReceiver::Post& post) {
    return MUST(json::Unmarshal<json::Value>(post.Body)).At(0)["labels"]["name"].String();
  }

  std::vector<std::string> ExternalOnes() const {
    std::vector<std::string> urls;
    for (const url::URL& url : router.AlertmanagersFor(1)) {
      urls.push_back(url.String());
    }
    return urls;
  }

  const Context ctx;
  const lumeris::testkit::LogCapture log;
  lumeris::testkit::ManualClock clock;
  setting::UnifiedAlertingSettings cfg{.AdminConfigPollInterval = 1min, .DisabledOrgs = {2}};
  OwnAlertmanager own;
  Configurations configurations;
  DataSources dataSources;
  testkit::AlertReceiver external;
  AlertsRouter router{{.Cfg = cfg,
                       .MultiOrgNotifier = own,
                       .AdminConfigStore = configurations,
                       .DataSourceService = dataSources,
                       .Clock = clock}};
};

TEST_F(AlertsRouterTest, SendsWhereTheOrganisationWants) {
  Send("unconfigured");
  Configure(AlertmanagersChoice::All, {external.URL()});
  Send("all");
  EXPECT_EQ(NameIn(external.Next()), "all");
  Configure(AlertmanagersChoice::External, {external.URL()});
  Send("external");
  EXPECT_EQ(NameIn(external.Next()), "external");
  Configure(AlertmanagersChoice::Internal, {external.URL()});
  Send("internal");
  Configure(AlertmanagersChoice::External, {"ftp://nowhere"});
  Send("external without any");
  Configure(AlertmanagersChoice::External, {});
  Send("no external");
  EXPECT_THAT(own.Taken, ElementsAre("unconfigured", "all", "update of external", "internal", "external without any",
                                     "no external"));

  own.Failure = notifier::ErrOrgAlertmanagerMissing;
  Configure(AlertmanagersChoice::All, {external.URL()});
  Send("external again");
  EXPECT_EQ(NameIn(external.Next()), "external again");
  Configure(AlertmanagersChoice::All, {});
  Send("nowhere");
  EXPECT_EQ(log.Find("no external or internal notifier - [1] alerts not delivered").size(), 1);
}

TEST_F(AlertsRouterTest, GivesAlertsBackOnlyToTheOrganisationsOwnAlertmanager) {
  const auto restoreAlerts = [&](const std::string& name) {
    router.RestoreAlerts(1, [&](const auto&) {
      return definitions::PostableAlerts{
          {{.Alert = {.Labels = {{{"name", name}}}}}, {.Alert = {.Labels = {{{"name", "notified " + name}}}}}}};
    });
  };
  restoreAlerts("unconfigured");
  Configure(AlertmanagersChoice::All, {external.URL()});
  restoreAlerts("all");
  Configure(AlertmanagersChoice::External, {external.URL()});
  restoreAlerts("external");
  EXPECT_THAT(own.Taken, ElementsAre("former unconfigured", "former notified unconfigured", "former all",
                                     "former notified all", "former notified external"));
  Send("sent");
  EXPECT_EQ(NameIn(external.Next()), "sent");
}

TEST_F(AlertsRouterTest, SendsToDataSourcesThatAreMarked) {
  const auto marked = [](const char* settings) { return MUST(simplejson::NewJson(settings)); };
  const simplejson::Json yes = marked(R"({"handleZephrinManagedAlerts": true})");
  dataSources.Stored = std::vector<datasources::DataSource>{
      {.Type = "alertmanager",
       .Url = external.Address() + "/am",
       .BasicAuth = true,
       .BasicAuthUser = "an/n",
       .BasicAuthPassword = "12/x",
       .JsonData = yes},
      {.Type = "alertmanager", .Url = "http://text", .JsonData = marked(R"({"handleZephrinManagedAlerts": "true"})")},
      {.Type = "alertmanager", .Url = "http://no-password", .BasicAuth = true, .JsonData = yes},
      {.Type = "alertmanager", .Url = "http://ann:pw/d@faulty", .JsonData = yes}};
  Configure(AlertmanagersChoice::All, {"http://ann:12%2Fx@127.0.0.1:1"});
  EXPECT_THAT(ExternalOnes(), ElementsAre("http://127.0.0.1:1/api/v2/alerts", external.URL() + "/am/api/v2/alerts"));
  Send("a");
  EXPECT_EQ(external.Next().Request.BasicAuth(), (http::Credentials{"an/n", "12/x"}));

  dataSources.Stored = errors::New("disk full");
  Configure(AlertmanagersChoice::All, {});
  EXPECT_THAT(ExternalOnes(), testing::SizeIs(2));
  Configure(AlertmanagersChoice::All, {"http://ann:pw/d@am"});
  EXPECT_THAT(log.Lines(), Each(Not(testing::ContainsRegex("12(/|%2F)x|pw"))));
}

TEST_F(AlertsRouterTest, FollowsTheConfigurationsWhileItRuns) {
  const auto withOrg = [this](int64_t orgID) {
    return std::vector{AdminConfiguration{.OrgID = orgID, .Alertmanagers = {external.URL()}}};
  };
  configurations.Stored = withOrg(1);
  tasks::Group running;
  running.Start([this](const Context& ctx) { return router.Run(ctx); });
  const auto pass = [this] {
    clock.AwaitTimers(1);
    clock.Advance(1min);
    clock.AwaitTimers(1);
  };
  pass();
  EXPECT_THAT(ExternalOnes(), testing::SizeIs(1));
  configurations.Stored = errors::New("disk full");
  pass();
  EXPECT_THAT(ExternalOnes(), testing::SizeIs(1));
  EXPECT_EQ(log.Find("unable to sync admin configuration").at(0).at("err"), "disk full");
  configurations.Stored = withOrg(2);  // Which is disabled.
  pass();
  EXPECT_THAT(ExternalOnes(), IsEmpty());
  EXPECT_THAT(router.AlertmanagersFor(2), IsEmpty());
  configurations.Stored = withOrg(1);
  pass();
  EXPECT_THAT(ExternalOnes(), testing::SizeIs(1));
  running.Cancel();
  EXPECT_OK(running.Wait());
  EXPECT_THAT(ExternalOnes(), IsEmpty());
}

}  // namespace
}  // namespace lumeris::ngalert::sender
