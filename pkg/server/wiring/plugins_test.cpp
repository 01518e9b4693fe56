#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/error_resolver.h"
#include "pkg/plugins/store.h"
#include "pkg/server/testkit/console.h"
#include "plugin-sdk/backend/log/log.h"

namespace lumeris::wiring {
namespace {

using testing::Contains;
using testing::ElementsAre;

std::vector<std::string> IDs(const std::vector<plugins::PluginPtr>& plugins) {
  std::vector<std::string> ids;
  for (const auto& plugin : plugins) {
    ids.push_back(plugin->ID);
  }
  return ids;
}

TEST(PluginWiring, TheSDKWritesToTheServersLog) {
  const testkit::Console console;
  const testkit::LogCapture capture;
  backend::Logger().Warn("Skipped", "rows", 2);
  EXPECT_THAT(capture.Lines(), Contains("logger=plugin.coreplugin level=warn msg=Skipped rows=2"));
}

TEST(PluginWiring, LoadsTheShippedAndTheInstalledPlugins) {
  const Context ctx;
  const testkit::TempFolder folder;
  for (const auto& [place, id] : {std::pair("installed/a", "allowed"),
                                  {"installed/b", "refused"},
                                  {"installed/c", "text"},
                                  {"own", "elsewhere"}}) {
    folder.Write(std::string(place) + "/plugin.json", text::Format(R"({"id": "%s", "type": "app"})", id));
  }
  const testkit::Console console(
      text::Format("[paths]\nplugins = %s/installed\n[plugin.elsewhere]\npath = %s/own\n"
                   "[plugins]\nallow_loading_unsigned_plugins = allowed,elsewhere,text",
                   folder.Path(), folder.Path()));
  const Graph& graph = console.Services();
  EXPECT_THAT(IDs(graph.PluginStore->Plugins(ctx, {plugins::TypePanel})),
              ElementsAre("alertlist", "barchart", "bargauge", "dashlist", "gauge", "graph", "heatmap", "histogram",
                          "piechart", "stat", "state-timeline", "status-history", "table", "text", "timeseries"));
  EXPECT_THAT(IDs(graph.PluginStore->Plugins(ctx, {plugins::TypeApp})), ElementsAre("allowed", "elsewhere"));
  EXPECT_EQ(graph.PluginStore->Plugin(ctx, "text")->Signature, plugins::SignatureInternal);
  EXPECT_EQ(graph.PluginRoutes->Routes().at(1).Directory, folder / "own");
  EXPECT_EQ(graph.PluginErrors->PluginErrors().at(0).PluginID, "refused");
}

TEST(PluginWiring, RolesSayWhoAdministersPlugins) {
  constexpr std::string_view Actions[] = {"plugins.app:access", "plugins:write", "plugins:install"};
  const auto allowed = [&](testkit::Caller caller) {
    const json::Value permissions = caller.Get("/api/access-control/user/permissions").Json();
    std::vector<std::string_view> held;
    std::ranges::copy_if(Actions, std::back_inserter(held),
                         [&](std::string_view action) { return permissions[action].AsBool().value_or(false); });
    return held;
  };
  {
    testkit::Console console;
    EXPECT_THAT(allowed(console.As(console.Admin())),
                ElementsAre("plugins.app:access", "plugins:write", "plugins:install"));
    EXPECT_THAT(allowed(console.As(console.NewUser("ada", "Admin"))),
                ElementsAre("plugins.app:access", "plugins:write"));
    EXPECT_THAT(allowed(console.As(console.NewUser("vera"))), ElementsAre("plugins.app:access"));
  }
  for (const std::string_view setting :
       {"plugin_admin_enabled = false", "plugin_admin_external_manage_enabled = true"}) {
    testkit::Console console(text::Concat("[plugins]\n", setting));
    EXPECT_THAT(allowed(console.As(console.Admin())), ElementsAre("plugins.app:access", "plugins:write")) << setting;
  }
}

TEST(PluginWiring, TheUsageReportIsForServerAdministrators) {
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", R"({"name":"m","type":"mixed","access":"proxy"})"),
              testkit::Answered(200));
  EXPECT_THAT(admin.Get("/api/admin/usage-report-preview"),
              testkit::Answered(200, R"({"metrics": {"stats.serviceaccounts.count": 0, "stats.ds.mixed.count": 1}})"));
  EXPECT_THAT(console.As(console.NewUser("ada", "Admin")).Get("/api/admin/usage-report-preview"),
              testkit::Answered(403));
}

}  // namespace
}  // namespace lumeris::wiring
