#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testing::IsEmpty;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

const std::string Root = "/api/plugins";

struct InstalledPlugins {
  InstalledPlugins() {
    const std::pair<const char*, const char*> manifests[] = {
        {"shop", R"("id":"shop","type":"app","name":"Shop","info":{"version":"1.2"},"includes":[
            {"type":"dashboard","name":"Sales","path":"sales.json"},{"type":"page","name":"Start","defaultNav":true}])"},
        {"shop/map", R"("id":"shop-map","type":"panel","name":"Map")"},
        {"clock", R"("id":"clock","type":"panel","name":"a clock")"},
        {"early", R"("id":"early","type":"panel","name":"Early","state":"alpha")"},
        {"inner", R"("id":"inner","type":"panel","name":"Inner","builtIn":true)"},
        {"refused", R"("id":"refused","type":"panel")"},
    };
    for (const auto& [folder, manifest] : manifests) {
      files.Write(text::Concat("plugins/", folder, "/plugin.json"), text::Concat("{", manifest, "}"));
    }
    files.Write("plugins/shop/sales.json", R"({"title":"Sales"})");
    files.Write("plugins/clock/README.md", "# Clock");
    files.Write("plugins/clock/changelog.md", "1.0");
    files.Write("plugins/clock/img/face.svg", "<svg/>");
    files.Write("plugins/secret.md", "secret");
  }

  std::string Settings(std::string_view more = "") const {
    return text::Format(
        "[paths]\nplugins = %s/plugins\n[plugins]\n"
        "allow_loading_unsigned_plugins = shop,shop-map,clock,early,inner\n%s",
        files.Path(), more);
  }

  testkit::TempFolder files;
};

class PluginsAPITest : protected InstalledPlugins, public testkit::BothAccessesTest {
 protected:
  PluginsAPITest() : BothAccessesTest(Settings()) {}

  static std::vector<std::string> NamesOf(const Answer& list) {
    const json::Value json = list.Json();
    std::vector<std::string> names;
    for (const json::Value& item : json.Items()) {
      names.emplace_back(item["name"].AsString().value());
    }
    return names;
  }

  Caller admin = console.As(console.Admin());
};
INSTANTIATE_TEST_SUITE_P(, PluginsAPITest, ::testing::Combine(::testing::Values("sqlite3"), ::testing::Bool()),
                         ::lumeris::testkit::BothAccessesTest::NameOf);

TEST_P(PluginsAPITest, ListsWhatIsAskedForAndMayBeSeen) {
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"?core=0", {"Map", "Shop", "a clock"}},
      {"?core=0&embedded=0", {"Shop", "a clock"}},
      {"?core=0&enabled=1", {"a clock"}},
      {"?core=0&type=panel", {"Map", "a clock"}},
      {"?core=1&type=app", {}},
      {"?core=true&enabled=yes&type=app", {"Shop"}},
  };
  for (const auto& [query, names] : cases) {
    EXPECT_EQ(NamesOf(admin.Get(Root + query)), names) << query;
  }
  EXPECT_THAT(NamesOf(admin.Get(Root + "?core=1&type=panel")), testing::Contains("Time series"));

  Caller viewer = console.As(console.NewUser("vera"));
  EXPECT_THAT(NamesOf(viewer.Get(Root + "?core=0")), IsEmpty());
  EXPECT_EQ(NamesOf(viewer.Get(Root)), NamesOf(admin.Get(Root + "?core=1")));
  EXPECT_THAT(console.Stranger().Get(Root), Answered(401));

  if (hasAccessControl) {
    const testkit::Account keeper = console.NewUser("kim");
    accesscontrol::testkit::Grant(*graph.SQLStore, {.UserID = keeper.ID},
                                  {{.Action = "plugins:write", .Scope = "plugins:id:clock"}});
    EXPECT_THAT(console.As(keeper).Get(Root + "?core=0&accesscontrol=true"),
                Answered(200, R"([{"id":"clock","accessControl":{"plugins:write":true}}])"));
  }
}

TEST_P(PluginsAPITest, KeepsAnOrganisationsSettings) {
  EXPECT_THAT(admin.Get(Root + "/shop/settings"),
              Answered(200, R"({"name":"Shop","type":"app","id":"shop","enabled":false,"pinned":false,
                                "module":"plugins/shop/module","baseUrl":"public/plugins/shop","jsonData":null,
                                "secureJsonFields":{},"defaultNavUrl":"/plugins/shop/page/start","signature":"unsigned",
                                "info":{"version":"1.2"},"hasUpdate":false,"latestVersion":""})"));
  EXPECT_THAT(admin.Get(Root + "?type=app"), Answered(200, R"([{"defaultNavUrl":"/plugins/shop/","enabled":false}])"));

  EXPECT_THAT(admin.Post(Root + "/shop/settings", R"({"enabled":true,"pinned":true,"version":"1.2",
                             "jsonData":{"n":1},"secureJsonData":{"key":"k","none":""}})"),
              Says(200, "Plugin settings updated"));
  const Answer settings = admin.Get(Root + "/shop/settings");
  EXPECT_THAT(settings, Answered(200, R"({"enabled":true,"pinned":true,"jsonData":{"n":1}})"));
  EXPECT_EQ(json::Marshal(settings.Json()["secureJsonFields"]).Or(""), R"({"key":true})");
  EXPECT_THAT(admin.Get(Root + "?type=app"),
              Answered(200, R"([{"defaultNavUrl":"/plugins/shop/page/start","enabled":true,"pinned":true}])"));

  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_THAT(outsider.Get(Root + "/shop/settings"), Answered(200, R"({"enabled":false,"jsonData":null})"));
  EXPECT_THAT(console.As(console.NewUser("edna", "Editor")).Post(Root + "/shop/settings", "{}"), Answered(403));

  EXPECT_THAT(admin.Get(Root + "/none/settings"), Says(404, "Plugin not found, no installed plugin with that id"));
  EXPECT_THAT(admin.Post(Root + "/none/settings", "{}"), Says(404, "Plugin not installed"));
  for (const char* body : {"[", R"({"jsonData":[1]})"}) {
    EXPECT_THAT(admin.Post(Root + "/shop/settings", body), Says(400, "bad request data")) << body;
  }

  if (hasAccessControl) {
    const testkit::Account nobody = console.NewUser("nora");
    MUST(graph.SQLStore->FromSession(ctx, [](db::DBSession& session) {
      return session.Exec("UPDATE org_user SET role = 'Nobody' WHERE role = 'Viewer'");
    }));
    Caller powerless = console.As(nobody);
    EXPECT_THAT(powerless.Get(Root + "/shop/settings"), Says(403, "Access Denied"));
    EXPECT_THAT(powerless.Get(Root + "/clock/settings"), Answered(200));
  }
}

TEST_P(PluginsAPITest, AnAppIsNotCalledWithoutItsSecretsAndCanBeGivenNewOnes) {
  const std::string health = Root + "/shop/health";
  const auto save = [&] {
    EXPECT_THAT(admin.Post(Root + "/shop/settings", R"({"jsonData":{"n":1},"secureJsonData":{"key":"k"}})"),
                Answered(200));
  };
  save();
  MUST(graph.SQLStore->FromSession(ctx, [](db::DBSession& session) {
    return session.Exec(R"(UPDATE plugin_setting SET secure_json_data = '{"key":"I3g="}')");
  }));
  EXPECT_THAT(admin.Get(health), Says(500, "Failed to get plugin settings"));
  EXPECT_THAT(admin.Get(Root + "/shop/settings"), Answered(200, R"({"jsonData":{"n":1}})"));
  save();
  console.Clock.Advance(6s);
  EXPECT_THAT(admin.Get(health), testing::Not(Answered(500)));
}

TEST_P(PluginsAPITest, ServesThePluginsFilesAndNothingBesideThem) {
  const std::tuple<const char*, int, const char*> documents[] = {
      {"/clock/markdown/readme", 200, "# Clock"}, {"/clock/markdown/CHANGELOG", 200, "1.0"},
      {"/clock/markdown/other", 200, "# Clock"},  {"/clock/markdown/..%2Fsecret", 200, "# Clock"},
      {"/shop/markdown/readme", 200, ""},
  };
  for (const auto& [path, status, body] : documents) {
    const Answer answer = admin.Get(Root + path);
    EXPECT_EQ(answer.Status, status) << path;
    EXPECT_EQ(answer.Body, body) << path;
    EXPECT_EQ(answer.Header.Get("Content-Type"), "text/plain; charset=utf-8");
  }
  EXPECT_THAT(admin.Get(Root + "/none/markdown/readme"), Says(404, "plugin with ID 'none' not found"));

  Caller stranger = console.Stranger();
  const Answer face = stranger.Get("/public/plugins/clock/img/face.svg");
  EXPECT_EQ(face.Body, "<svg/>");
  EXPECT_EQ(face.Header.Get("Content-Type"), "image/svg+xml");
  EXPECT_EQ(face.Header.Get("Cache-Control"), "public, max-age=3600");
  EXPECT_EQ(stranger.Get("/public/plugins/clock/x/..%2F../README.md").Body, "# Clock");
  const std::pair<const char*, const char*> missing[] = {
      {"clock/..%2F..%2Fsecret.md", "Plugin file not found"},
      {"clock/img", "Plugin file not found"},
      {"none/README.md", "Plugin not found"},
  };
  for (const auto& [path, message] : missing) {
    EXPECT_THAT(stranger.Get(text::Concat("/public/plugins/", path)), Says(404, message)) << path;
  }
}

TEST_P(PluginsAPITest, TellsWhatFailedToLoadAndWhichDashboardsThereAre) {
  EXPECT_THAT(admin.Get(Root + "/errors"), Answered(200, R"([{"errorCode":"signatureMissing","pluginId":"refused"}])"));
  EXPECT_THAT(admin.Get(Root + "/shop/dashboards/"),
              Answered(200, R"([{"title":"Sales","pluginId":"shop","imported":false,"path":"sales.json"}])"));
  EXPECT_THAT(admin.Get(Root + "/none/dashboards/"), Says(404, "plugin with ID 'none' not found"));
  EXPECT_THAT(console.As(console.NewUser("edna", "Editor")).Get(Root + "/shop/dashboards/"), Answered(403));
}

TEST_P(PluginsAPITest, AsksBackEndsForTheirHealthAndMetrics) {
  const auto backEnd = std::make_shared<plugins::testkit::BackEnd>();
  MUST(graph.PluginRegistry->Add(plugins::testkit::NewPlugin("own", plugins::TypeDataSource, backEnd)));
  Caller viewer = console.As(console.NewUser("vera"));

  backEnd->Health = {backend::HealthStatus::Ok, "fine", R"({"n":1})"};
  EXPECT_EQ(viewer.Get(Root + "/own/health").Body, R"({"status":"OK","message":"fine","details":{"n":1}})");
  EXPECT_EQ(backEnd->CheckedHealth.PluginContext.User->Login, "vera");
  backEnd->Health = {backend::HealthStatus::Error, "down", ""};
  EXPECT_THAT(viewer.Get(Root + "/own/health"), Answered(503, R"({"status":"ERROR","message":"down"})"));
  EXPECT_THAT(viewer.Get(Root + "/none/health"), Says(404, "Plugin not found"));
  EXPECT_THAT(viewer.Get(Root + "/clock/health"), Says(503, "Plugin unavailable"));

  EXPECT_THAT(viewer.Get(Root + "/own/metrics"), Answered(403));
  for (const std::string& path : {Root + "/own/metrics", std::string("/metrics/plugins/a/own")}) {
    const Answer metrics = admin.Get(path);
    EXPECT_EQ(metrics.Body, "up 1");
    EXPECT_EQ(metrics.Header.Get("Content-Type"), "text/plain");
  }
  EXPECT_EQ(console.Stranger().Get("/metrics/plugins/none").Status, 404);
  backEnd->Failure = backendplugin::PluginUnavailableError;
  EXPECT_THAT(admin.Get(Root + "/own/metrics"), Says(503, "Plugin unavailable"));
  EXPECT_EQ(console.Stranger().Get("/metrics/plugins/own").Status, 500);
}

TEST(PluginMetrics, NeedTheCredentialsOfTheMetrics) {
  testkit::Console console("[metrics]\nbasic_auth_username = m\nbasic_auth_password = p");
  MUST(console.Services().PluginRegistry->Add(
      plugins::testkit::NewPlugin("own", plugins::TypeDataSource, std::make_shared<plugins::testkit::BackEnd>())));
  EXPECT_EQ(console.As(console.Admin()).Get("/metrics/plugins/own").Status, 401);
  EXPECT_EQ(console.Stranger().WithBasicAuth("m", "q").Get("/metrics/plugins/own").Status, 401);
  EXPECT_EQ(console.Stranger().WithBasicAuth("m", "p").Get("/metrics/plugins/own").Body, "up 1");
}

TEST(PluginsAPI, UnderASubPathAPluginWithoutAPageLeadsToItsOwn) {
  const InstalledPlugins installed;
  testkit::Console console(installed.Settings("[server]\nroot_url = http://localhost/console/\n"));
  EXPECT_THAT(console.As(console.Admin()).Get(Root + "?core=0&embedded=0&type=panel"),
              Answered(200, R"([{"defaultNavUrl":"/console/plugins/clock/","enabled":true}])"));
}

TEST(PluginsAPI, EveryKindOfPluginHasAPicture) {
  testkit::Console console;
  Caller admin = console.As(console.Admin());
  std::set<std::string> logos = {"public/img/icn-app.svg", "public/img/icn-renderer.svg",
                                 "public/img/icn-secretsmanager.svg"};
  const json::Value plugins = admin.Get(Root).Json();
  for (const json::Value& plugin : plugins.Items()) {
    logos.emplace(plugin["info"]["logos"]["small"].AsString().value());
  }
  EXPECT_GE(logos.size(), 5);
  for (const std::string& logo : logos) {
    EXPECT_EQ(admin.Get("/" + logo).Header.Get("Content-Type"), "image/svg+xml") << logo;
  }
}

TEST(PluginsAPI, ShowsEarlyPluginsOnlyWhereThatIsSwitchedOn) {
  const InstalledPlugins installed;
  testkit::Console console(installed.Settings("enable_alpha = true\napp_mode = development"));
  EXPECT_THAT(console.As(console.Admin()).Get(Root + "?core=0&embedded=0&type=panel"),
              Answered(200, R"([{"name":"Early"},{"name":"a clock"}])"));
}

}  // namespace
}  // namespace lumeris::api
