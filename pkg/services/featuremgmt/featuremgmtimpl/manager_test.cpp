#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"

#include "base/prom/registry.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/services/featuremgmt/strcase/strcase.h"
#include "pkg/setting/load.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::featuremgmt {
namespace {

using testing::ElementsAre;
using testing::Key;
using testing::Pair;

class Features : public testing::Test {
 protected:
  Result<> Start(std::string_view settings) {
    cfg = testkit::LoadCfg(settings);
    cfg.HomePath = home.Path();
    setting::PublishToProcess(cfg);
    manager = TRY(ProvideManagerService(cfg, registry));
    return {};
  }

  std::string JSONOf(std::string_view name) const {
    for (const FeatureFlag& flag : manager->GetFlags()) {
      if (flag.Name == name) {
        return MUST(json::Marshal(flag));
      }
    }
    return "unknown";
  }

  std::map<std::string, double> Gauges() const {
    std::map<std::string, double> values;
    for (const prom::Family& family : registry.Gather()) {
      EXPECT_EQ(family.Name, "zephrin_feature_toggles_info");
      for (const prom::Series& series : family.Series) {
        values[series.Labels.at("name")] = series.Value;
      }
    }
    return values;
  }

  testkit::TempFolder home;
  const testkit::ScopedProcessSettings process;
  setting::Cfg cfg;
  prom::Registry registry;
  std::unique_ptr<FeatureManager> manager;
};

TEST_F(Features, AreOffAtFirstButForTheReferenceOfTheAPI) {
  ASSERT_OK(Start("app_mode = development"));
  EXPECT_THAT(manager->GetEnabled(), ElementsAre(Key(FlagSwaggerUi)));
  std::map<std::string, double> gauges = Gauges();
  EXPECT_EQ(gauges.size(), 55);
  EXPECT_EQ(gauges.extract("swaggerUi").mapped(), 1);
  EXPECT_THAT(gauges, testing::Each(Pair(testing::_, 0)));
}

TEST_F(Features, FollowTheSettings) {
  ASSERT_OK(
      Start("[feature_toggles]\nenable = publicDashboards, live-config\npublicDashboards = false\nhomeMade = true"));
  EXPECT_THAT(manager->GetEnabled(), ElementsAre(Key("homeMade"), Key(FlagLiveConfig), Key(FlagSwaggerUi)));
  EXPECT_EQ(Gauges()["live-config"], 1);
  EXPECT_EQ(JSONOf("homeMade"), R"({"name":"homeMade","description":"","expression":"true"})");
  EXPECT_THAT(manager->GetUsageStats(),
              ElementsAre(Pair("stats.features.home_made.count", 1), Pair("stats.features.live_config.count", 1),
                          Pair("stats.features.swagger_ui.count", 1)));
}

TEST_F(Features, SomeNeedDevelopmentMode) {
  ASSERT_OK(Start("[feature_toggles]\nenable = showFeatureFlagsInUI"));
  EXPECT_FALSE(manager->IsEnabled(FlagShowFeatureFlagsInUI));
  EXPECT_FALSE(cfg.IsFeatureToggleEnabled(FlagShowFeatureFlagsInUI));
  EXPECT_FALSE(Gauges().contains("showFeatureFlagsInUI"));

  process->Env = setting::Dev;
  prom::Registry another;
  EXPECT_TRUE(MUST(ProvideManagerService(cfg, another))->IsEnabled(FlagShowFeatureFlagsInUI));
  EXPECT_TRUE(cfg.IsFeatureToggleEnabled(FlagShowFeatureFlagsInUI));
}

TEST_F(Features, AFileAmendsThem) {
  home.Write("conf/features.yaml", R"(
vars: {stack: 1}
flags:
  - {name: publicDashboards, expression: true, state: 3, requiresrestart: true, frontendonly: true, other: 1}
  - {name: scenes, expression: True}
  - {name: added, docsurl: "http://d", frontendonly: true}
  - {expression: true}
)");
  ASSERT_OK(Start("[feature_toggles]\nenable = scenes"));
  EXPECT_THAT(manager->GetEnabled(), ElementsAre(Key(FlagPublicDashboards), Key(FlagSwaggerUi)));
  EXPECT_EQ(JSONOf(FlagPublicDashboards),
            R"({"name":"publicDashboards","description":"enables public access to dashboards",)"
            R"("state":"stable","expression":"true","requiresRestart":true})");
  EXPECT_EQ(JSONOf("added"), R"({"name":"added","description":"","docsURL":"http://d","frontend":true})");
}

TEST_F(Features, AFileOfAnotherShapeIsRefused) {
  home.Write("conf/features.yaml", "flags: [{name: a, state: stable}]");
  EXPECT_FALSE(Start("").Ok());
}

TEST_F(Features, AreListedForAdministrators) {
  ASSERT_OK(Start("[feature_toggles]\nenable = topnav"));
  const web::Handler handler = routing::Wrap(manager.get(), &FeatureManager::HandleGetSettings);
  const auto answer = web::testkit::ServeThrough({web::testkit::WithReqContext(), handler}, "/");
  EXPECT_EQ(answer.Status, 200);
  const json::Value listing = MUST(json::Parse(answer.Body));
  EXPECT_EQ(MUST(json::Marshal(listing["enabled"])), R"({"swaggerUi":true,"topnav":true})");
  EXPECT_EQ(listing["info"].Size(), 55U);
}

TEST(FeatureFlagState, IsReadFromJSONAsAWord) {
  EXPECT_EQ(MUST(json::Unmarshal<FeatureFlagState>(R"("beta")")), FeatureFlagState::Beta);
  EXPECT_EQ(MUST(json::Unmarshal<FeatureFlagState>(R"("Beta")")), FeatureFlagState::Unknown);
  EXPECT_FALSE(json::Unmarshal<FeatureFlagState>("2").Ok());
}

TEST(Strcase, FindsTheWords) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"showFeatureFlagsInUI", "show_feature_flags_in_ui"},
      {"explore2Dashboard", "explore_2_dashboard"},
      {"prometheusStreamingJSONParser", "prometheus_streaming_json_parser"},
      {"database_metrics", "database_metrics"},
      {" a-b.c V2 ", "a_b_c_v_2"}};
  for (const auto& [name, expected] : cases) {
    EXPECT_EQ(strcase::ToScreamingDelimited(name, '_', "", false), expected);
  }
  EXPECT_EQ(strcase::ToScreamingDelimited("a.bC dE", '-', ".", true), "A.BC-D-E");
}

}  // namespace
}  // namespace lumeris::featuremgmt
