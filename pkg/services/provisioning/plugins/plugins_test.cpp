#include "pkg/services/provisioning/plugins/plugins.h"

#include "pkg/server/testkit/console.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::provisioning::plugins {
namespace {

using lumeris::testkit::MainOrgID;
using pluginsettings::PluginSettingNotFoundError;

TEST(ProvisionedPluginSettings, MatchTheirFiles) {
  const lumeris::testkit::Console console;
  wiring::Graph& graph = console.Services();
  const int64_t otherOrg = console.NewOrg("Other");
  const lumeris::testkit::TempFolder folder;
  const auto apply = [&](const std::string& apps) {
    folder.Write("a.yaml", "apps: " + apps);
    return Provision(
        {}, folder.Path(),
        {.Store = *graph.SQLStore, .Plugins = *graph.PluginStore, .PluginSettings = *graph.PluginSettings});
  };
  const auto settings = [&](int64_t orgID, std::string_view id) {
    return graph.PluginSettings->GetPluginSettingByPluginID({}, orgID, id);
  };

  const std::pair<std::string, std::string> refusals[] = {
      {"[{type: prometheus}, {disabled: true}]",
       folder / "a.yaml: app item 2 in configuration doesn't contain required field type"},
      {"[{type: prometheus}, {type: nobody-has-it}]", folder / R"(a.yaml: plugin not installed: "nobody-has-it")"},
  };
  for (const auto& [apps, failure] : refusals) {
    EXPECT_FAILS(apply(apps), failure);
  }
  EXPECT_FAILS(settings(MainOrgID, "prometheus"), PluginSettingNotFoundError);

  ASSERT_OK(
      apply("[{type: prometheus, jsonData: {a: 1}, secureJsonData: {key: abc}}, "
            "{type: graphite, org_name: Other, disabled: true}]"));
  const pluginsettings::DTO stored = MUST(settings(MainOrgID, "prometheus"));
  EXPECT_TRUE(stored.Enabled && stored.Pinned);
  EXPECT_EQ(MUST(stored.JSONData.Encode()), R"({"a":1})");
  EXPECT_EQ(MUST(graph.PluginSettings->DecryptedValues(stored))["key"], "abc");
  EXPECT_FALSE(MUST(settings(otherOrg, "graphite")).Enabled);
  EXPECT_TRUE(MUST(settings(otherOrg, "graphite")).Pinned);

  MUST(graph.PluginSettings->UpdatePluginSettingPluginVersion({}, MainOrgID, "prometheus", "1.2"));
  // Whoever renames his organisation takes nothing from the others.
  EXPECT_FAILS(apply("[{type: graphite, org_name: Nobody}, {type: prometheus, disabled: true}]"),
               folder / R"(a.yaml: "graphite": organization not found)");
  EXPECT_FAILS(settings(MainOrgID, "graphite"), PluginSettingNotFoundError);
  EXPECT_FALSE(MUST(settings(MainOrgID, "prometheus")).Enabled);
  EXPECT_EQ(MUST(settings(MainOrgID, "prometheus")).PluginVersion, "1.2");
}

}  // namespace
}  // namespace lumeris::provisioning::plugins
