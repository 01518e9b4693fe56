/*
 * Checks the settings from outside: a console is started with plug-ins written to a temporary
 * folder, requests are made as an admin, a new user or a stranger, and the JSON that comes back is
 * compared. PluggedConsole turns short manifests into plug-in files and configuration. The data
 * source tests share a fixture with its own plug-ins, and cover access modes, organisations and
 * the public view. The last test skips the HTTP route and calls PluginSettings directly on the
 * console's services.
 */
#include "pkg/api/frontendsettings/frontend_settings.h"

#include "base/text/strings.h"
#include "pkg/api/index/index_page.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/plugin_settings.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testing::Not;
using testkit::Answered;
using testkit::Console;

/// A console with these plug-ins, each by its id and the rest of its manifest.
class PluggedConsole : private testkit::TempFolder, public Console {
 public:
  // TempFolder stands before Console among the bases, so the folder exists by the time the
  // configuration text is put together. The extra settings follow directly on the [plugins]
  // section: text that starts with a key, not with a section name, still belongs to [plugins].
  explicit PluggedConsole(const std::vector<std::pair<std::string, std::string>>& plugins,
                          std::string_view settings = "")
      : Console(text::Concat("[paths]\nplugins = ", WritePlugins(plugins),
                             "\n[plugins]\nallow_loading_unsigned_plugins = ", Join(plugins), "\n", settings)) {}

 private:
  // Writes one file per plug-in and returns the folder for use in the configuration. A manifest is
  // a list of JSON members without braces, because the id is put in front of it here.
  const std::string& WritePlugins(const std::vector<std::pair<std::string, std::string>>& plugins) const {
    for (const auto& [place, manifest] : plugins) {
      // The id is the last part of the place: "off/with-off" gives "with-off", in a folder inside
      // that of "off". The slash put in front lets a plain "app" be cut the same way.
      Write(place + "/plugin.json",
            text::Format(R"({"id": "%s", %s})", text::CutLast("/" + place, "/").After, manifest));
    }
    return Path();
  }

  // Lists the ids, not the places, each followed by a comma: "off" and "off/with-off" give
  // "off,with-off,".
  static std::string Join(const std::vector<std::pair<std::string, std::string>>& plugins) {
    std::string ids;
    for (const auto& [place, manifest] : plugins) {
      ids += std::string(text::CutLast("/" + place, "/").After) + ",";
    }
    return ids;
  }
};

// One manifest serves several plug-ins, as the id comes from the place where it is written.
constexpr const char* DataSourcePlugin = R"("type": "datasource", "name": "Some database", "preload": true)";

class DataSourceSettingsTest : public testing::Test {
 protected:
  // An organisation of 0 means that the test named none, and the main one is used. A failure to
  // add stops at MUST, so the id returned is that of a stored data source.
  int64_t Add(datasources::AddDataSourceCommand command) {
    command.OrgId = command.OrgId == 0 ? testkit::MainOrgID : command.OrgId;
    return MUST(console.Services().DataSources->AddDataSource({}, command)).Id;
  }

  testkit::Answer Settings() { return console.As(console.Admin()).Get("/api/frontend/settings"); }

  // "prometheus" isn't written here although the tests use it; it comes with the server. The
  // plug-in "zephrin" bears the name that the settings code looks for when it hands out the id -1.
  PluggedConsole console{{{"influxdb", DataSourcePlugin},
                          {"influxdb_08", DataSourcePlugin},
                          {"elasticsearch", DataSourcePlugin},
                          {"zephrin", R"("type": "datasource", "name": "-- Lumeris --", "builtIn": true)"}}};
  const datasources::DsAccess proxy{"proxy"};
  const datasources::DsAccess direct{"direct"};
};

// All stored sources have the same address, logins and passwords, so the differences in the answer
// come from type and access mode alone.
TEST_F(DataSourceSettingsTest, SayHowTheBrowserReachesEach) {
  const std::map<std::string, std::string> passwords = {{"basicAuthPassword", "open"}, {"password", "sesame"}};
  const auto add = [&](std::string name, std::string type, const datasources::DsAccess& access) {
    return Add({.Name = std::move(name),
                .Type = std::move(type),
                .Access = access,
                .Url = "http://db:1",
                .Database = "metrics",
                .User = "ann",
                .BasicAuth = true,
                .BasicAuthUser = "bob",
                .WithCredentials = true,
                .SecureJsonData = passwords});
  };
  // Just this id is kept. Further down, the ids of "hidden influx" and "elastic" are taken to be 4
  // and 5 higher, so the order of these calls matters.
  const int64_t proxied = add("proxied", "prometheus", proxy);
  add("direct", "prometheus", direct);
  add("old influx", "influxdb_08", direct);
  add("influx", "influxdb", direct);
  add("hidden influx", "influxdb", proxy);
  add("elastic", "elasticsearch", proxy);
  // No plug-in has this type, so the source should be missing from an answer that otherwise
  // succeeds.
  add("unknown", "unheard-of", proxy);
  // Takes the name of the built-in source, to show that the built-in one prevails.
  add("-- Lumeris --", "prometheus", proxy);

  const testkit::Answer answer = Settings();
  EXPECT_THAT(answer, Answered(200, R"({"defaultDatasource": "-- Ardentix lumeris --"})"));
  const json::Value sources = answer.Json()["datasources"];
  // Removes the members that are of no interest and compares the rest exactly. A password or
  // address that shouldn't be there thus fails the test, as a missing member does. The deep copy
  // leaves the answer whole for the checks that follow.
  const auto expect = [&](const char* name, std::string_view members) {
    json::Value source = sources[name].DeepCopy();
    for (const char* common : {"id", "uid", "type", "name", "meta", "module", "isDefault", "preload", "readOnly"}) {
      source.Erase(common);
    }
    EXPECT_EQ(source, MUST(json::Parse(members))) << name;
  };
  // These three are pieces of JSON and not complete by themselves: the first stops inside a string
  // that still needs the id and a quote, the second inside the open "jsonData" object, and the
  // third begins by closing that object.
  const std::string relay = text::Format(R"("access": "proxy", "url": "/api/datasources/proxy/)");
  const std::string browser =
      R"("access": "direct", "withCredentials": true, "basicAuth": "Basic Ym9iOm9wZW4=", "jsonData": {)";
  const std::string login = R"(}, "username": "ann", "password": "sesame",)";
  // The relay path hides the address in "url", but "directUrl" still has it for a signed-in
  // caller.
  expect("proxied", text::Format(R"({%s%d", "jsonData": {"directUrl": "http://db:1"}})", relay, proxied));
  expect("direct", text::Concat("{", browser, R"("directUrl": "http://db:1"}, "url": "http://db:1"})"));
  // The database is part of the URL for the old type, while the newer type on the next line has it
  // as a member of its own.
  expect("old influx", text::Concat("{", browser, login, R"("url": "http://db:1/db/metrics"})"));
  expect("influx", text::Concat("{", browser, login, R"("url": "http://db:1", "database": "metrics"})"));
  expect("hidden influx", text::Format(R"({%s%d", "jsonData": {}, "database": "metrics"})", relay, proxied + 4));
  expect("elastic", text::Format(R"({%s%d", "jsonData": {}, "database": "metrics"})", relay, proxied + 5));
  // Had the stored Prometheus source won, "url", "access" and "directUrl" would be left over here.
  expect("-- Lumeris --", R"({"jsonData": {}})");
  EXPECT_EQ(sources["-- Lumeris --"]["uid"], json::Value("zephrin"));
  EXPECT_EQ(sources["-- Lumeris --"]["id"], json::Value(-1));
  EXPECT_EQ(sources["-- Lumeris --"]["type"], json::Value("datasource"));
  EXPECT_EQ(sources["proxied"]["meta"]["name"], json::Value("Prometheus"));
  EXPECT_TRUE(sources["unknown"].IsNull());
}

// Both sources are marked as default, so the test would also notice if the other organisation's
// default were picked.
TEST_F(DataSourceSettingsTest, BelongToOneOrganisation) {
  const int64_t other = console.NewOrg("Other");
  Add({.Name = "theirs", .Type = "prometheus", .Access = proxy, .IsDefault = true, .OrgId = other});
  Add({.Name = "ours", .Type = "influxdb", .Access = proxy, .IsDefault = true});
  EXPECT_THAT(Settings(), Answered(200, R"({"defaultDatasource": "ours"})"));
  EXPECT_THAT(Settings().Body, Not(HasSubstr("theirs")));
}

// Each source is stored with direct access and so would show its address, were it not for the
// public view. The first also has a "directUrl" of its own in its JSON data, which must go while
// "kept" stays.
TEST_F(DataSourceSettingsTest, TellAPublicViewNothingOfAddressesAndPasswords) {
  Add({.Name = "a",
       .Type = "influxdb",
       .Access = direct,
       .Url = "http://secret.host",
       .BasicAuth = true,
       .JsonData = simplejson::Json(json::Value::Object({{"directUrl", "http://secret.host"}, {"kept", true}})),
       .SecureJsonData = {{"basicAuthPassword", "open"}, {"password", "sesame"}}});
  Add({.Name = "b", .Type = "prometheus", .Access = direct, .Url = "http://secret.host"});
  // The handler sets up the public view itself and has no sign-in check, so a stranger can open
  // it. The organisation must be set: with 0 no stored source would be listed, and the checks
  // below would have nothing to look at.
  console.Services().RouteRegister->Get("/view", [&](models::ReqContext& c) {
    c.OrgID = testkit::MainOrgID;
    c.IsPublicDashboardView = true;
    console.Services().IndexPage->Index(c);
  });
  const testkit::Answer page = console.Stranger().Get("/view");
  const json::Value settings = page.BootData()["settings"];
  EXPECT_EQ(settings["isPublicDashboardView"], json::Value(true));
  EXPECT_EQ(settings["datasources"]["a"]["jsonData"], json::Value::Object({{"kept", true}}));
  EXPECT_EQ(settings["datasources"]["b"]["access"], json::Value("proxy"));
  // Searches the whole page and not just the data sources. The name "basicAuth" is looked for
  // because the password would appear in encoded form.
  for (const char* secret : {"secret.host", "sesame", "basicAuth"}) {
    EXPECT_THAT(page.Body, Not(HasSubstr(secret)));
  }
}

TEST(FrontendSettings, GoByTheServersSettingsAndTheCaller) {
  const std::string alpha = R"("type": "panel", "name": "New", "state": "alpha")";
  {
    // Anonymous access lets a stranger reach the settings, so the same console can show what
    // differs for someone who isn't signed in: no creation of organisations, and no version.
    PluggedConsole console(
        {{"new-panel", alpha}, {"app", R"("type": "app", "preload": true, "info": {"version": "2.1"})"}},
        "[auth.anonymous]\nenabled = true\nhide_version = true\n[users]\nallow_org_create = true\n");
    const json::Value shown = console.As(console.NewUser("vera")).Get("/api/frontend/settings/").Json();
    EXPECT_EQ(shown["allowOrgCreate"], json::Value(true));
    EXPECT_EQ(shown["liveEnabled"], json::Value(true));
    EXPECT_EQ(shown["buildInfo"]["version"], json::Value(console.Services().Cfg->BuildVersion));
    EXPECT_EQ(shown["pluginsToPreload"], MUST(json::Parse(R"([{"path": "plugins/app/module", "version": "2.1"}])")));
    EXPECT_EQ(shown["unifiedAlerting"]["minInterval"], json::Value("10s"));
    EXPECT_TRUE(shown["panels"]["new-panel"].IsNull());
    // The ranks are places in the fixed list of panels, counted from 1.
    EXPECT_EQ(shown["panels"]["timeseries"]["sort"], json::Value(1));
    EXPECT_EQ(shown["panels"]["text"]["sort"], json::Value(14));
    // A setting that isn't configured is absent from the JSON altogether, not null.
    EXPECT_EQ(shown.Find("geomapDefaultBaseLayerConfig"), nullptr);

    const json::Value hidden = console.Stranger().Get("/api/frontend/settings/").Json();
    EXPECT_EQ(hidden["allowOrgCreate"], json::Value(false));
    // The hidden fields are still there with empty values: a build stamp of 0 and an empty commit,
    // next to an environment that is shown.
    EXPECT_THAT(hidden["buildInfo"].String(), HasSubstr("buildstamp:0 commit: env:production"));
    EXPECT_EQ(hidden["buildInfo"]["version"], json::Value(""));
  }
  // The text begins with a key of the [plugins] section, which is still open at that point. The
  // alpha panel now appears, with 100 as its rank because its id isn't in the list, and 90 minutes
  // are written as "1h30m0s".
  PluggedConsole console({{"new-panel", alpha}},
                         "enable_alpha = true\n[geomap]\ndefault_baselayer_config = {\"type\": \"xyz\"}\n"
                         "enable_custom_baselayers = false\n[unified_alerting]\nmin_interval = 90m\n"
                         "[live]\nmax_connections = 0\n");
  EXPECT_THAT(console.As(console.Admin()).Get("/api/frontend/settings/"),
              Answered(200, R"({"panels": {"new-panel": {"sort": 100}}, "geomapDisableCustomBaseLayer": true,
                                "geomapDefaultBaseLayerConfig": {"type": "xyz"}, "pluginsToPreload": [],
                                "liveEnabled": false, "unifiedAlerting": {"minInterval": "1h30m0s"}})"));
  // Without anonymous access the sign-in check answers, and no settings are built.
  EXPECT_THAT(console.Stranger().Get("/api/frontend/settings/"), Answered(401));

  // Makes the lookup of data sources fail, to show that the error reaches the caller as a 400. It
  // has to come last, since the console can't list data sources afterwards.
  MUST(console.Services().SQLStore->NewSession({}).Exec("DROP TABLE data_source"));
  EXPECT_THAT(console.As(console.Admin()).Get("/api/frontend/settings/"),
              Answered(400, R"({"message": "Failed to get frontend settings"})"));
}

// The nested folders make each "with-" panel part of an app, and such a panel is expected to be
// enabled or not as its app is. The panel "alone" belongs to no app and is enabled.
TEST(PluginSettings, AreWhatIsStoredOrElseWhatThePluginAsksFor) {
  PluggedConsole console({{"off", R"("type": "app")"},
                          {"off/with-off", R"("type": "panel")"},
                          {"on", R"("type": "app", "autoEnabled": true, "info": {"version": "1.2"})"},
                          {"on/with-on", R"("type": "panel")"},
                          {"set", R"("type": "app", "info": {"version": "3"})"},
                          {"set/with-set", R"("type": "panel")"},
                          {"alone", R"("type": "panel")"}});
  pluginsettings::Service& stored = *console.Services().PluginSettings;
  // Three stored rows, each with its own point: "set" is enabled by its row, "gone" has a row but
  // no plug-in, and the row for "off" belongs to organisation 2 and must not count for
  // organisation 1.
  MUST(stored.UpdatePluginSetting({}, {.Enabled = true, .PluginVersion = "3", .PluginID = "set", .OrgID = 1}));
  MUST(stored.UpdatePluginSetting({}, {.Enabled = false, .Pinned = true, .PluginID = "gone", .OrgID = 1}));
  MUST(stored.UpdatePluginSetting({}, {.Enabled = true, .PluginID = "off", .OrgID = 2}));

  const PluginSettingsByID settings = MUST(PluginSettings({}, *console.Services().PluginStore, stored, 1));
  // "on" has no row, so it is enabled and pinned with the version from its manifest. "gone" is
  // expected in the result although no such plug-in is loaded.
  const struct {
    const char* id;
    bool enabled;
    bool pinned = false;
    const char* version = "";
  } cases[] = {{"off", false},  {"with-off", false},       {"on", true, true, "1.2"}, {"with-on", true},
               {"alone", true}, {"set", true, false, "3"}, {"with-set", true},        {"gone", false, true}};
  for (const auto& [id, enabled, pinned, version] : cases) {
    // An id missing from the result throws here, so each case also proves that there is an entry,
    // even for plug-ins that are off.
    const pluginsettings::InfoDTO& setting = settings.at(id);
    EXPECT_EQ(std::tuple(setting.PluginID, setting.OrgID, setting.Enabled, setting.Pinned, setting.PluginVersion),
              std::tuple(id, 1, enabled, pinned, version));
  }
}

}  // namespace
}  // namespace lumeris::api
