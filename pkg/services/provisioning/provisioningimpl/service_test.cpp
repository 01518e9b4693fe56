#include "pkg/services/provisioning/provisioningimpl/service.h"

#include <filesystem>
#include <thread>

#include "alertmanager/api/v2/models/models.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/server/wiring/provisioning.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/ngalert/provisioning/alert_rules.h"
#include "pkg/services/ngalert/provisioning/templates.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/provisioning/alerting/config.h"
#include "pkg/services/provisioning/dashboards/config.h"
#include "pkg/services/provisioning/datasources/config.h"
#include "pkg/services/provisioning/notifiers/config.h"
#include "pkg/services/provisioning/plugins/config.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::provisioning {
namespace {

using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using lumeris::testkit::Console;
using lumeris::testkit::LogCapture;
using lumeris::testkit::MainOrgID;
using lumeris::testkit::Says;
using lumeris::testkit::TempFolder;

class ProvisioningServiceTest : public ::testing::Test {
 protected:
  void Provide(const std::string& name, const std::string& provider) const {
    folder.Write("dashboards/" + name + ".yaml",
                 text::Format("apiVersion: 1\nproviders: [{name: %s, options: {path: %q}, %s}]", name,
                              folder / "files/" + name, provider));
  }

  void Write(const std::string& name, const std::string& title) const {
    folder.Write("files/" + name + ".json", text::Format(R"({"uid":%q,"title":%q})", path::Base(name), title));
  }

  /// Waits until the dashboard has the title, which it gets in the background.
  static void Await(Caller& caller, const std::string& uid, const std::string& title) {
    const std::string wanted = text::Format(R"({"dashboard":{"title":%q}})", title);
    EXPECT_SOON(caller.Get("/api/dashboards/uid/" + uid), Answered(200, wanted));
  }

  const TempFolder folder;
};

TEST_F(ProvisioningServiceTest, AnInstallationFollowsItsFiles) {
  folder.Write("datasources/a.yaml", "apiVersion: 1\ndatasources: [{name: Metrics, type: prometheus}]");
  folder.Write("plugins/.a.yaml", "apps: [{type: prometheus}]");
  folder.Write("alerting/a.yaml", R"(
templates: [{name: a, template: x}]
contactPoints: [{name: Night shift, receivers: [{uid: u, type: email, settings: {addresses: a@b}}]}]
)");
  // What a Mac and an editor keep beside a file is passed over.
  for (const std::string kind : {"datasources", "alerting"}) {
    folder.Write(kind + "/._a.yaml", "\5\26\7");
    std::filesystem::create_symlink("me@host.1", folder / (kind + "/.#a.yaml"));
  }
  Provide("closed", "");
  Provide("open", "allowUiUpdates: true");
  Write("closed/a", "A");
  Write("open/sub/b", "B");

  // The server must not listen before it has its data sources, and its alert managers their contact points.
  Console console("[paths]\nprovisioning = " + folder.Path());
  wiring::Graph& graph = console.Services();
  EXPECT_OK(graph.DataSources->GetDataSource({}, {.Name = "Metrics", .OrgId = MainOrgID}));
  EXPECT_OK(graph.PluginSettings->GetPluginSettingByPluginID({}, MainOrgID, "prometheus"));
  EXPECT_THAT(MUST(graph.Alerting->Templates->GetTemplates({}, MainOrgID)), testing::SizeIs(1));
  EXPECT_THAT(MUST(graph.Alerting->MultiOrgAlertmanager->AlertmanagerFor(MainOrgID))->GetReceivers(),
              testing::Contains(testing::Field(&alertmanager::models::Receiver::Name, "Night shift")));
  const DashboardReaders& readers = *graph.Provisioning->DashboardReaders;
  EXPECT_FALSE(readers.GetAllowUIUpdatesFromConfig("open"));
  EXPECT_EQ(readers.GetDashboardProvisionerResolvedPath("open"), "");

  Caller admin = console.As(console.Admin());
  Await(admin, "b", "B");
  EXPECT_THAT(admin.Get("/api/dashboards/uid/a"),
              Answered(200, R"({"meta":{"provisioned":true,"provisionedExternalId":"a.json"}})"));
  EXPECT_THAT(admin.Get("/api/dashboards/uid/b"),
              Answered(200, R"({"meta":{"provisioned":false,"provisionedExternalId":"sub/b.json"}})"));
  const auto save = [&](const std::string& uid) {
    return admin.Post("/api/dashboards/db",
                      text::Format(R"({"dashboard":{"uid":%q,"title":"By hand"},"overwrite":true})", uid));
  };
  EXPECT_THAT(save("a"), Says(400, "Cannot save provisioned dashboard"));
  EXPECT_THAT(save("b"), Answered(200));

  const auto pass = [&] {
    console.Clock.AwaitTimers(3);
    console.Clock.Advance(10s);
  };
  Write("closed/a", "New A");
  pass();
  Await(admin, "a", "New A");

  // A reload brings new providers. One that fails leaves everything as it was, and the polling goes on.
  const auto reload = [&](std::string_view kind) {
    return admin.Post(text::Format("/api/admin/provisioning/%s/reload", kind));
  };
  Provide("more", "");
  Write("more/c", "C");
  EXPECT_THAT(reload("dashboards"), Answered(200));
  EXPECT_THAT(admin.Get("/api/dashboards/uid/c"), Answered(200));
  Provide("bad", "type: database");
  EXPECT_THAT(reload("dashboards"), Answered(500));
  Write("bad/d", "D");
  Provide("bad", "folder: General");
  EXPECT_THAT(reload("dashboards"), Answered(500));
  EXPECT_TRUE(readers.GetAllowUIUpdatesFromConfig("open"));
  Write("more/c", "New C");
  pass();
  Await(admin, "c", "New C");

  folder.Write("datasources/b.yaml", "{");
  folder.Write("plugins/b.yaml", "apps: [{type: nobody-has-it}]");
  EXPECT_THAT(reload("alerting"), Answered(200));
  folder.Write("alerting/b.json", "[");
  EXPECT_THAT(reload("alerting"), Answered(500));
  EXPECT_THAT(reload("datasources"), Answered(500));
  EXPECT_THAT(reload("plugins"), Answered(500));
  EXPECT_FAILS(graph.Provisioning->Start->RunInitProvisioners({}),
               testing::StartsWith("Datasource provisioning error: " + folder.Path()));
}

TEST_F(ProvisioningServiceTest, NobodyStopsTheStartByDeletingWhatTheFilesName) {
  folder.Write("datasources/a.yaml", R"(
apiVersion: 1
datasources:
  - {name: Two, type: graphite, orgId: 2}
  - {name: Three, type: graphite, orgId: 3}
  - {name: One, type: graphite, correlations: [{targetUID: gone}]}
)");
  folder.Write("plugins/a.yaml", "apps: [{type: graphite, org_name: Two}]");
  folder.Write("notifiers/a.yaml",
               "notifiers: [{uid: a, name: a, type: email, settings: {addresses: a@b}, org_name: Two}]");
  folder.Write("alerting/a.yaml", "templates: [{orgId: 2, name: a, template: x}]");
  Provide("one", "");
  Provide("two", "orgId: 2");
  Write("one/a", "A");
  const LogCapture log;
  Console console("[paths]\nprovisioning = " + folder.Path());
  const wiring::Graph& graph = console.Services();
  Caller admin = console.As(console.Admin());
  Await(admin, "a", "A");
  const std::pair<std::string_view, int> failures[] = {{"Failed to provision data sources", 3},
                                                       {"Failed to provision plugins", 1},
                                                       {"Failed to provision alert notifications", 1},
                                                       {"Failed to provision alerting", 1},
                                                       {"Failed to provision dashboard", 1}};
  for (const auto& [message, lines] : failures) {
    EXPECT_THAT(log.Find(message), testing::SizeIs(lines)) << message;
  }

  // A reload also applies the rest, and fails.
  folder.Write("plugins/b.yaml", "apps: [{type: prometheus}]");
  Write("one/a", "New A");
  for (const std::string_view kind : {"datasources", "plugins", "notifications", "alerting", "dashboards"}) {
    EXPECT_THAT(admin.Post(text::Format("/api/admin/provisioning/%s/reload", kind)), Answered(500)) << kind;
  }
  EXPECT_OK(graph.PluginSettings->GetPluginSettingByPluginID({}, MainOrgID, "prometheus"));
  EXPECT_THAT(admin.Get("/api/dashboards/uid/a"), Answered(200, R"({"dashboard":{"title":"New A"}})"));
  const int64_t two = console.NewOrg("Two");
  EXPECT_THAT(admin.Post("/api/admin/provisioning/plugins/reload"), Answered(200));
  EXPECT_OK(graph.PluginSettings->GetPluginSettingByPluginID({}, two, "graphite"));

  // Nothing else passes for a missing organisation.
  const CancelScope canceled = Context().WithCancel();
  canceled.Cancel();
  EXPECT_FAILS(graph.Provisioning->Start->RunInitProvisioners(canceled), ErrCanceled);
  MUST(graph.SQLStore->NewSession({}).Exec("ALTER TABLE org RENAME TO elsewhere"));
  EXPECT_FAILS(graph.Provisioning->Start->RunInitProvisioners({}), testing::HasSubstr("no such table: org"));
  MUST(graph.SQLStore->NewSession({}).Exec("ALTER TABLE elsewhere RENAME TO org"));
}

TEST_F(ProvisioningServiceTest, NobodyStopsTheStartByRenamingAFolder) {
  const auto writeRules = [&](std::string_view titleOfB, std::string_view titleOfC) {
    const auto rule = [](std::string_view uid, std::string_view title) {
      return text::Format(
          "{uid: %s, title: %s, condition: X, for: 0, data: [{refId: X, datasourceUid: __expr__, model: {}}]}", uid,
          title);
    };
    folder.Write("alerting/a.yaml", text::Format("groups: [{folder: Ops, name: g, interval: 1m, rules: [%s]}, "
                                                 "{folder: Shop, name: g, interval: 1m, rules: [%s, %s]}]",
                                                 rule("a", "A"), rule("b", titleOfB), rule("c", titleOfC)));
  };
  writeRules("B", "C");
  Provide("infra", "folder: Infra, folderUid: infra");
  Provide("ops", "folder: Ops");
  Provide("shop", "folder: Shop");
  Write("infra/c", "C");
  Write("ops/d", "D");
  Write("shop/e", "E");
  Console console("[paths]\nprovisioning = " + folder.Path());
  const wiring::Graph& graph = console.Services();
  Caller admin = console.As(console.Admin());
  Await(admin, "c", "C");
  Await(admin, "d", "D");
  Await(admin, "e", "E");
  const auto stored = [&](std::string_view uid) {
    return MUST(graph.Alerting->AlertRules->GetAlertRule({}, MainOrgID, std::string(uid))).Rule;
  };
  const std::string renamed = stored("a").NamespaceUID;
  ASSERT_THAT(admin.Put("/api/folders/" + renamed, R"({"title":"Ops of old","overwrite":true})"), Answered(200));
  ASSERT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"ops","title":"Ops"}})"), Answered(200));
  ASSERT_THAT(admin.Put("/api/folders/infra", R"({"uid":"net","title":"Net","overwrite":true})"), Answered(200));
  ASSERT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"infra","title":"All"}})"), Answered(200));

  // Rules and dashboards stay in the folder, and the others follow their files.
  writeRules("C", "B");
  Write("shop/e", "New E");
  EXPECT_OK(graph.Provisioning->Start->RunInitProvisioners({}));
  EXPECT_EQ(stored("a").NamespaceUID, renamed);
  EXPECT_EQ(stored("b").Title + stored("c").Title, "CB");
  const auto reload = [&](std::string_view kind) {
    return admin.Post(text::Format("/api/admin/provisioning/%s/reload", kind));
  };
  EXPECT_THAT(reload("alerting"), Answered(500));
  EXPECT_THAT(reload("dashboards"), Answered(500));
  EXPECT_THAT(admin.Get("/api/dashboards/uid/d"), Answered(200, R"({"meta":{"folderTitle":"Ops of old"}})"));
  EXPECT_THAT(admin.Get("/api/dashboards/uid/e"), Answered(200, R"({"dashboard":{"title":"New E"}})"));

  ASSERT_THAT(admin.Do("DELETE", "/api/dashboards/uid/ops"), Answered(200));
  EXPECT_THAT(reload("alerting"), Answered(200));
  EXPECT_THAT(reload("dashboards"), Answered(500));
  ASSERT_THAT(admin.Do("DELETE", "/api/dashboards/uid/infra"), Answered(200));
  EXPECT_THAT(reload("dashboards"), Answered(200));
  EXPECT_NE(stored("a").NamespaceUID, renamed);
}

TEST_F(ProvisioningServiceTest, ReloadsThatMeetOrAreAbandonedTakeNoDashboardAway) {
  constexpr int Files = 20;
  Provide("files", "");
  for (int number = 0; number < Files; ++number) {
    Write(text::Format("files/d%d", number), text::Format("D %d", number));
  }
  Console console("[paths]\nprovisioning = " + folder.Path());
  Caller admin = console.As(console.Admin());
  const auto stored = [&] {
    std::string rows;
    for (int number = 0; number < Files; ++number) {
      const json::Value dashboard = admin.Get(text::Format("/api/dashboards/uid/d%d", number)).Json()["dashboard"];
      rows += text::Format("%s.%s ", dashboard["id"].NumberText(), dashboard["version"].NumberText());
    }
    return rows;
  };
  auto& reloading = dynamic_cast<Reloading&>(*console.Services().Provisioning->Start);
  ASSERT_OK(reloading.ProvisionDashboards({}));
  const std::string before = stored();

  tasks::Group reloads;
  for (int caller = 0; caller < 4; ++caller) {
    reloads.Start([&reloading, caller](const Context& ctx) -> Result<> {
      for (int timeout = 0; timeout < 10; ++timeout) {
        reloading.ProvisionDashboards(ctx.WithTimeout((caller + timeout) * 1ms)).Ignore();
      }
      return reloading.ProvisionDashboards(ctx);
    });
  }
  for (int period = 0; period < 10; ++period) {
    console.Clock.Advance(10s);
  }
  ASSERT_OK(reloads.Wait());
  EXPECT_EQ(stored(), before);
}

TEST_F(ProvisioningServiceTest, AlertingIsProvisionedAlsoWhileItIsOff) {
  folder.Write("alerting/a.yaml", R"(
groups:
  - name: g
    folder: F
    interval: 1m
    rules: [{uid: u, title: t, condition: X, for: 0, data: [{refId: X, datasourceUid: __expr__, model: {}}]}]
)");
  const Console console("force_migration = true\n[unified_alerting]\nenabled = false\n[paths]\nprovisioning = " +
                        folder.Path());
  const wiring::Graph& graph = console.Services();
  EXPECT_OK(graph.Alerting->AlertRules->GetAlertRule({}, MainOrgID, "u"));
  folder.Write("alerting/b.yaml",
               "contactPoints: [{name: c, receivers: [{uid: u, type: email, settings: {addresses: a@b}}]}]");
  EXPECT_FAILS(graph.Provisioning->Start->RunInitProvisioners({}),
               R"(contact points: b.yaml: "c": could not find an Alertmanager configuration)");
}

/// A shipped file with its examples, which are commented out: all lines but those that begin with "# " and a word.
std::string Examples(std::string_view kind, const TempFolder& secrets) {
  std::string examples;
  const std::string sample = MUST(os::ReadFile(text::Format("conf/provisioning/%s/sample.yaml", kind)));
  for (std::string_view line : text::SplitViews(sample, "\n")) {
    if (!line.starts_with("# ") || line.starts_with("#  ")) {
      text::ConsumePrefix(line, "#");
      examples += text::Concat(line, "\n");
    }
  }
  return text::ReplaceAll(examples, "/run/secrets", secrets.Path());
}

TEST(ShippedProvisioningFiles, HaveWorkingExamples) {
  const TempFolder secrets;
  secrets.Write("metrics", "abc");
  secrets.Write("example-app", "def");
  secrets.Write("operations", "ghi");

  const datasources::Configs sources = MUST(datasources::ParseDatasourceConfig(Examples("datasources", secrets)));
  EXPECT_EQ(sources.DeleteDatasources.at(0).Name, "Old metrics");
  EXPECT_EQ(sources.DeleteDatasources.at(0).OrgID, 1);
  const datasources::UpsertDataSourceFromConfig& source = sources.Datasources.at(0);
  EXPECT_EQ(text::Join({source.Name, source.Type, source.UID, source.Access, source.URL, source.User, source.Database,
                        source.BasicAuthUser, source.SecureJSONData.at("basicAuthPassword")},
                       " "),
            "Metrics prometheus metrics proxy http://localhost:9090 reader metrics reader abc");
  EXPECT_TRUE(source.OrgID == 1 && source.BasicAuth && source.IsDefault);
  EXPECT_EQ(MUST(json::Marshal(source.JSONData)), R"({"httpMethod":"POST","timeInterval":"15s"})");
  EXPECT_EQ(MUST(json::Marshal(source.Correlations)),
            R"([{"description":"What the same server has logged","label":"Logs","targetUID":"logs"}])");

  const plugins::AppFromConfig app = MUST(plugins::ParsePluginConfig(Examples("plugins", secrets))).at(0);
  EXPECT_EQ(text::Join({app.PluginID, app.OrgName, app.SecureJSONData.at("apiKey")}, " "), "example-app Main Org. def");
  EXPECT_TRUE(app.OrgID == 1 && app.Enabled);
  EXPECT_EQ(MUST(json::Marshal(app.JSONData)), R"({"region":"north"})");

  const notifiers::NotificationsAsConfig notifications =
      MUST(notifiers::ParseNotificationConfig(Examples("notifiers", secrets)));
  const notifiers::DeleteNotificationConfig& deleted = notifications.DeleteNotifications.at(0);
  EXPECT_EQ(deleted.UID + " " + deleted.OrgName, "old-hook Main Org.");
  const notifiers::NotificationFromConfig& channel = notifications.Notifications.at(0);
  EXPECT_EQ(text::Join({channel.UID, channel.Name, channel.Type, channel.OrgName, channel.Frequency,
                        channel.SecureSettings.at("password")},
                       " "),
            "operations Operations webhook Main Org. 1h30m ghi");
  EXPECT_TRUE(channel.OrgID == 1 && channel.IsDefault && channel.SendReminder && !channel.DisableResolveMessage);
  EXPECT_EQ(MUST(json::Marshal(channel.Settings)), R"({"url":"http://localhost:8000/alerts","username":"console"})");

  const dashboards::Config provider = MUST(dashboards::ParseConfigs(Examples("dashboards", secrets))).Providers.at(0);
  EXPECT_EQ(text::Join({provider.Name, provider.Type, provider.Folder, provider.FolderUID}, " "),
            "Operations file Operations operations");
  EXPECT_TRUE(provider.OrgID == 1 && provider.UpdateIntervalSeconds == 10);
  EXPECT_EQ(MUST(json::Marshal(provider.Options)),
            R"({"foldersFromFilesStructure":false,"path":"/var/lib/dashboards"})");

  const alerting::AlertingFile file =
      *MUST(alerting::ParseAlertingFile("sample.yaml", Examples("alerting", secrets), {}));
  EXPECT_EQ(file.Groups.at(0).Rules.at(0).Annotations.at("summary"), "{{ $labels.instance }} has little space left");
  EXPECT_EQ(file.Groups[0].Rules[0].Data.at(1).Model.Text, R"({"expression":"$A \u003e 90","type":"math"})");
  EXPECT_EQ(file.ContactPoints.at(0).ContactPoints.at(0).UID, "operations-mail");
  EXPECT_EQ(file.Policies.at(0).Policy.Routes.at(0).MuteTimeIntervals.at(0), file.MuteTimes.at(0).MuteTime.Name);
  EXPECT_EQ(file.Templates.at(0).Data.Template, "{{ define \"short\" }}{{ len .Alerts }} alerts{{ end }}\n");
  EXPECT_EQ(file.ResetPolicies.at(0), 2);
  EXPECT_EQ(text::Join({file.DeleteRules.at(0).UID, file.DeleteContactPoints.at(0).UID, file.DeleteMuteTimes.at(0).Name,
                        file.DeleteTemplates.at(0).Name},
                       ", "),
            "old-rule, old-receiver, Old interval, old");
}

}  // namespace
}  // namespace lumeris::provisioning
