/*
 * Follows alerts from the measured value to the webhook, and checks single promises of unified
 * alerting on the way. A real Prometheus reads a page of oven temperatures, a rule in the
 * console's server queries it, and the notifications land in a queue from which the tests take
 * them one by one. The Prometheus is shared by a suite, while each test makes its own console,
 * whose clock the tests move by hand. A console made beside another one works on the same stored
 * data, which is how restarts and kills are played. The tests without a database parameter need
 * neither ovens nor webhook.
 */
#include "pkg/services/ngalert/ngalert.h"

#include "alertmanager/api/v2/models/models.h"
#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/server.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/cleanup/cleanup.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/prometheus/testkit/prometheus_server.h"

namespace lumeris::ngalert {
namespace {

using lumeris::testkit::Answered;
using lumeris::testkit::Console;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;
using Lines = std::vector<std::string>;

/// A page with the temperatures of two ovens, and a Prometheus that reads it.
class Ovens {
 public:
  // Both ovens begin below the rule's limit of 200. The page and Prometheus are members with
  // initialisers, so they already run when this body waits for them.
  Ovens() { Set(20, 20); }

  /// Returns when Prometheus knows them.
  void Set(int left, int right) {
    std::unique_lock lock(mutex);
    // If `readings` is 7 here, the wait lasts until it is 9: reading 8 is the first to get the new
    // text, and reading 9 shows that 8 was dealt with. The wait gives up the mutex, without which
    // `Serve` could not count.
    temperatures = text::Format("temperature{oven=\"left\"} %d\ntemperature{oven=\"right\"} %d\n", left, right);
    // When Prometheus reads the page again, it has stored what it read before.
    wasRead.wait(lock, [this, stored = readings + 2] { return readings >= stored; });
  }

  std::string URL() const { return prometheus.URL(); }

 private:
  // Counts and answers under one lock, so a reading that is counted after a change of the
  // temperatures also delivers the changed text.
  void Serve(http::ResponseWriter& writer, http::Request&) {
    const std::lock_guard lock(mutex);
    ++readings;
    wasRead.notify_all();
    writer.Write(temperatures).Ignore();
  }

  std::mutex mutex;
  std::condition_variable wasRead;
  std::string temperatures;
  int readings = 0;
  // The order of the members matters. Prometheus needs the address of the page, and the page uses
  // the mutex, the counter and the text. Destruction goes the other way round, so nobody reads the
  // page when its state goes.
  const http::testkit::TestServer page{std::bind_front(&Ovens::Serve, this)};
  const prometheus::testkit::PrometheusServer prometheus{{.Target = page.Address()}};
};

/// The whole way of an alert: a rule on a real Prometheus, and a webhook that is notified of it.
class AlertTest : public testing::TestWithParam<std::string_view> {
 public:
  // Starting Prometheus is slow, so the tests of a suite share it. The temperatures therefore
  // outlast a test, and each test calls `Heat` before it waits for a notification.
  static void SetUpTestSuite() { ovens = std::make_unique<Ovens>(); }
  static void TearDownTestSuite() { ovens.reset(); }

 protected:
  // Puts in place what the rule refers to before the rule itself: the data source "ovens", the
  // folder "bakery" and the contact point. All of it belongs to organisation 1, like the rule.
  AlertTest() : console(std::make_unique<Console>(Console::Options{.Driver = GetParam()})) {
    lumeris::testkit::Caller admin = console->As(console->Admin());
    EXPECT_THAT(admin.Post("/api/datasources", text::Format(R"({"name":"Ovens","uid":"ovens","type":"prometheus",)"
                                                            R"("access":"proxy","url":%q})",
                                                            ovens->URL())),
                Answered(200));
    EXPECT_THAT(admin.Post("/api/folders", R"({"title":"Bakery","uid":"bakery"})"), Answered(200));
    MUST(Alerting().MultiOrgAlertmanager->ApplyAlertmanagerConfiguration({}, 1, Configuration(), {}));
    MUST(Alerting().Store->InsertAlertRules({}, {Rule()}));
  }

  wiring::Alerting& Alerting() { return *console->Services().Alerting; }

  // Grouping by folder and oven gives each oven a notification of its own, which is why the tests
  // expect one alert in each. The short waits keep down the number of steps that `Next` has to
  // take.
  definitions::PostableUserConfig Configuration() const {
    return MUST(json::Unmarshal<definitions::PostableUserConfig>(text::Format(
        R"({"alertmanager_config":{
              "route":{"receiver":"bakers","group_by":["zephrin_folder","oven"],"group_wait":"1s","group_interval":"5s"},
              "receivers":[{"name":"bakers","zephrin_managed_receiver_configs":[
                {"name":"bakers","type":"webhook","settings":{"url":%q}}]}]}})",
        receiver.URL())));
  }

  // A asks for each oven's temperature, B reduces it to its last value, and C, the condition,
  // compares that with 200. For 250 degrees B is 250 and C is 1, so the alert fires; for 20
  // degrees C is 0. `max by (oven)` drops the labels that Prometheus adds when it reads the page,
  // so `oven` is the only one left from the query.
  static models::AlertRule Rule() {
    const auto expression = [](std::string_view refID, std::string_view model) {
      return models::AlertQuery{
          .RefID = std::string(refID), .DatasourceUID = "__expr__", .Model = {std::string(model)}};
    };
    return {
        .OrgID = 1,
        .Title = "Too hot",
        .Condition = "C",
        // The test's time may run ahead of Prometheus's.
        .Data =
            {{.RefID = "A",
              .RelativeTimeRange = {.From = 10min},
              .DatasourceUID = "ovens",
              .Model =
                  {R"model({"refId":"A","expr":"max by (oven) (last_over_time(temperature[1d]))","instant":true})model"}},
             expression("B", R"({"refId":"B","type":"reduce","expression":"A","reducer":"last"})"),
             expression("C", R"({"refId":"C","type":"math","expression":"$B > 200"})")},
        .IntervalSeconds = 10,
        .UID = "hot",
        .NamespaceUID = "bakery",
        .RuleGroup = "Ovens",
        .NoDataState = models::NoDataStateNoData,
        .ExecErrState = models::ExecutionErrorStateError,
        .Annotations = {{"summary",
                         "The {{ $labels.oven }} oven in {{ $labels.zephrin_folder }} has {{ $values.B }} degrees"}},
        .Labels = {{"team", "bakers"}}};
  }

  /// Ends the server as a signal would, and starts it again.
  void Restart() {
    // The old server must have ended before a new one works on the same data.
    MUST(console->Services().Server->Shutdown(Context().WithTimeout(1min), "restart"));
    // The new console is complete before the assignment destroys the old one, so `Beside` points
    // to a living console while it is being built.
    console = std::make_unique<Console>(Console::Options{.Driver = GetParam(), .Beside = console.get()});
    console->Start();
  }

  /// Sets the ovens' temperatures, and the console's clock to Prometheus's if it is behind.
  void Heat(int left, int right) {
    ovens->Set(left, right);
    // Prometheus stamps its samples with the system's time, so a console that lags behind would
    // ask for a moment before the new sample. A console 8 seconds behind is advanced by 8 seconds;
    // one 30 seconds ahead gives a negative difference, which becomes zero, as the clock must not
    // go back.
    console->Clock.Advance(std::max<Duration>(tasks::Clock::System().Now() - console->Clock.Now(), {}));
  }

  /// Lets time pass until the webhook is notified, and returns the notification.
  json::Value Next() {
    // `passed` counts the console's time, not real time. The 20 minutes are 1200 steps, each of
    // which waits up to 20 ms for the webhook, so a missing notification fails the test after
    // roughly 24 seconds of waiting.
    for (Duration passed{}; passed < 20min; passed += 1s) {
      if (const Result<std::string> received = notifications.Receive(Context().WithTimeout(20ms))) {
        return MUST(json::Parse(*received));
      }
      console->Clock.Advance(1s);
    }
    errors::Fail("the webhook hears of nothing");
  }

  /// "firing: The left oven in Bakery has 250 degrees", for each of the alerts.
  static Lines AlertsOf(const json::Value& notification) {
    Lines alerts;
    for (const json::Value& alert : notification["alerts"].Items()) {
      alerts.push_back(text::Concat(*alert["status"].AsString(), ": ", *alert["annotations"]["summary"].AsString()));
    }
    return alerts;
  }

  // Declared before the receiver, and both before the console: the console is destroyed first, so
  // a late notification still finds the webhook and its queue.
  tasks::Queue<std::string> notifications{1000};
  const http::testkit::TestServer receiver{
      [this](http::ResponseWriter&, http::Request& request) { notifications.Offer(MUST(io::ReadAll(*request.Body))); }};
  static inline std::unique_ptr<Ovens> ovens;  // Prometheus takes five seconds to begin.
  std::unique_ptr<Console> console;
};
ON_ALL_DATABASES(AlertTest);

TEST_P(AlertTest, NotifiesOnceWhenItFiresAndOnceWhenItIsResolved) {
  Heat(250, 20);
  const json::Value fired = Next();
  EXPECT_THAT(AlertsOf(fired), ElementsAre("firing: The left oven in Bakery has 250 degrees"));
  // The title has the state and number of alerts, then the values of the grouping labels, then in
  // brackets those of the other common labels, `alertname` and `team`.
  EXPECT_EQ(fired["title"].AsString(), "[FIRING:1] left Bakery (Too hot bakers)");
  const json::Value& alert = fired["alerts"].Items()[0];
  const std::string& home = console->Services().Cfg->AppURL;
  EXPECT_EQ(alert["generatorURL"].AsString(), home + "alerting/zephrin/hot/view");
  // The link fills in one matcher for each label of the alert, in the order of their names, with
  // "=" escaped as %3D and the space in "Too hot" as a plus.
  EXPECT_EQ(alert["silenceURL"].AsString(),
            home +
                "alerting/silence/new?alertmanager=zephrin&matcher=alertname%3DToo+hot&matcher=oven%3Dleft"
                "&matcher=team%3Dbakers&matcher=zephrin_folder%3DBakery");
  EXPECT_EQ(alert["valueString"].AsString(),
            "[ var='A' labels={oven=left} value=250 ], [ var='B' labels={oven=left} "
            "value=250 ], [ var='C' labels={oven=left} value=1 ]");

  // The left oven is still hot over the restart. If the server forgot that it had notified of it,
  // the next notification could be about the left oven again instead of the right one.
  Restart();
  Heat(250, 300);
  EXPECT_THAT(AlertsOf(Next()), ElementsAre("firing: The right oven in Bakery has 300 degrees"));

  Heat(20, 30);
  // The ovens are separate groups, so their notifications may come in either order.
  const Lines ends[] = {AlertsOf(Next()), AlertsOf(Next())};
  EXPECT_THAT(ends, UnorderedElementsAre(ElementsAre("resolved: The left oven in Bakery has 20 degrees"),
                                         ElementsAre("resolved: The right oven in Bakery has 30 degrees")));
}

TEST_P(AlertTest, StartsAfreshWhenItsFolderIsRenamed) {
  Heat(250, 20);
  EXPECT_THAT(AlertsOf(Next()), ElementsAre("firing: The left oven in Bakery has 250 degrees"));
  // The folder's title is a label of the alert, so the new title makes a different alert: the old
  // one has to be resolved and the new one has to fire, though the temperature stays the same.
  EXPECT_THAT(console->As(console->Admin()).Put("/api/folders/bakery", R"({"title":"Kitchen","overwrite":true})"),
              Answered(200));
  const Lines changes[] = {AlertsOf(Next()), AlertsOf(Next())};
  // The resolved alert keeps the old title and the 250 degrees, for the oven never cooled down.
  EXPECT_THAT(changes, UnorderedElementsAre(ElementsAre("resolved: The left oven in Bakery has 250 degrees"),
                                            ElementsAre("firing: The left oven in Kitchen has 250 degrees")));
}

TEST(UnifiedAlerting, BeginsWithTheDefaultConfiguration) {
  const Console console;
  // `AlertmanagerFor` fails while no configuration is in force, so this also shows that one was
  // applied without any request.
  const auto alertmanager = MUST(console.Services().Alerting->MultiOrgAlertmanager->AlertmanagerFor(1));
  EXPECT_EQ(alertmanager->GetReceivers().at(0).Name, "zephrin-default-email");
}

TEST(UnifiedAlerting, KeepsItsSilencesWhenTheServerIsKilled) {
  Console installation;
  auto killed = std::make_unique<Console>(Console::Options{.Beside = &installation});
  const auto own = [](const Console& server) {
    return MUST(server.Services().Alerting->MultiOrgAlertmanager->AlertmanagerFor(1));
  };
  alertmanager::models::PostableSilence silence;
  silence.Silence = {.Comment = "c",
                     .CreatedBy = "ann",
                     .EndsAt = Time(installation.Clock.Now() + 1h),
                     .Matchers = {{{.Name = "alertname", .Value = "a"}}},
                     .StartsAt = Time(installation.Clock.Now())};
  const std::string id = MUST(own(*killed)->CreateSilence({}, silence));
  installation.Clock.Advance(1s);
  // The silence is saved in the background, so the test polls the store through the other console.
  // Killing the server before the silence is there would leave nothing to find.
  EXPECT_SOON(MUST(installation.Services().KVStore->Get({}, 1, "alertmanager", "silences")), testing::Ne(std::nullopt));
  killed.reset();  // Its background services don't run, so nothing is saved at the end.
  const Console next({.Beside = &installation});
  EXPECT_OK(own(next)->GetSilence(id));
}

TEST(UnifiedAlerting, IsThereForANewOrganisationAtOnce) {
  const lumeris::testkit::LogCapture log;
  Console console;
  console.Start();
  // Waits until the service runs, so that the organisation is created after the start and can't be
  // picked up by it.
  EXPECT_SOON(log.Find("starting MultiOrg Alertmanager"), testing::Not(testing::IsEmpty()));
  lumeris::testkit::Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/orgs", R"({"name":"New"})"), Answered(200, R"({"orgId":2})"));
  // The header chooses the new organisation. No clock is advanced in between, so its alert manager
  // must be there without a periodic pass.
  EXPECT_THAT(admin.With("X-Zephrin-Org-Id", "2")
                  .Post("/api/v1/provisioning/contact-points",
                        R"({"name":"ops","type":"webhook","settings":{"url":"http://localhost"}})"),
              Answered(202));
}

TEST(UnifiedAlerting, KeepsTheServerFromStartingWithoutItsData) {
  Console console;
  // The second console shares this database, so it finds the table missing while it is being
  // constructed, and its constructor throws. The cause after the last colon is left open.
  MUST(console.Services().SQLStore->FromSession(
      {}, [](db::DBSession& session) { return session.Exec("DROP TABLE ngalert_configuration"); }));
  EXPECT_THAT([&] { Console({.Beside = &console}); },
              testing::ThrowsMessage<errors::HardFailure>(
                  HasSubstr("failed to initialize alerting because alert notifications router failed to warm up: ")));
}

TEST(UnifiedAlerting, HasItsOldImagesCleanedUp) {
  const Console console;
  store::DBstore& store = *console.Services().Alerting->Store;
  MUST(store.SaveImage({}, {.Path = "panel.png"}));
  console.Clock.Advance(25h);
  console.Services().CleanUp->Clean({});
  // Counts what is deleted now: an expired image that `Clean` had left behind would make it 1.
  EXPECT_EQ(MUST(store.DeleteExpiredImages({})), 0);
}

TEST(UnifiedAlerting, GivesEachBasicRoleItsPermissions) {
  const Console console;
  // The roles have to be registered before the permissions of a user are looked up.
  MUST(console.Services().RoleRegistry->RegisterFixedRoles({}));
  const auto held = [&](std::string_view role) {
    Lines held = accesscontrol::testkit::Listed(
        console.Identity(console.NewUser(std::string(role), role)).Permissions[lumeris::testkit::MainOrgID]);
    std::erase_if(held, [](const std::string& permission) { return !permission.starts_with("alert."); });
    return held;
  };
  // The list grows from role to role, as each holds all that the one before it holds: 6
  // permissions for a viewer, 15 for an editor, 17 for an admin. An extra permission fails the
  // test just as a missing one does.
  Lines expected = {
      "alert.instances.external:read datasources:*",     "alert.instances:read folders:*",
      "alert.notifications.external:read datasources:*", "alert.notifications:read",
      "alert.rules.external:read datasources:*",         "alert.rules:read folders:*",
  };
  EXPECT_THAT(held("Viewer"), UnorderedElementsAreArray(expected));
  expected.insert(expected.end(), {
                                      "alert.instances.external:write datasources:*",
                                      "alert.instances:create",
                                      "alert.instances:write",
                                      "alert.notifications.external:write datasources:*",
                                      "alert.notifications:write",
                                      "alert.rules.external:write datasources:*",
                                      "alert.rules:create folders:*",
                                      "alert.rules:delete folders:*",
                                      "alert.rules:write folders:*",
                                  });
  EXPECT_THAT(held("Editor"), UnorderedElementsAreArray(expected));
  expected.insert(expected.end(), {"alert.provisioning:read", "alert.provisioning:write"});
  EXPECT_THAT(held("Admin"), UnorderedElementsAreArray(expected));
}

TEST(UnifiedAlerting, IsNotThereWhileItIsSwitchedOff) {
  const Console console("force_migration = true\n[unified_alerting]\nenabled = false");
  // The wiring itself is still there when alerting is off; only its service is null.
  EXPECT_FALSE(console.Services().Alerting->Service);
}

}  // namespace
}  // namespace lumeris::ngalert
