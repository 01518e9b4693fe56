#include "pkg/plugins/config/config.h"

#include "base/testkit/expect.h"
#include "pkg/setting/provider.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::plugins::config {
namespace {

using Texts = std::vector<std::string>;

Cfg Load(std::string_view settings) {
  const setting::Cfg cfg = lumeris::testkit::LoadCfg(settings);
  return NewCfg(setting::OSSImpl(cfg), cfg);
}

TEST(PluginConfig, ReadsLists) {
  EXPECT_EQ(Load("").PluginsAllowUnsigned, Texts{""});
  EXPECT_EQ(Load("").AWSAllowedAuthProviders, (Texts{"default", "keys", "credentials"}));
  EXPECT_EQ(Load("[plugins]\nallow_loading_unsigned_plugins = a, b").PluginsAllowUnsigned, (Texts{"a", "b"}));
  EXPECT_EQ(Load("[aws]\nallowed_auth_providers = keys").AWSAllowedAuthProviders, Texts{"keys"});
}

TEST(PluginConfig, KnowsDevelopmentByItsNameOrFlag) {
  for (const auto& [mode, isDevelopment] :
       {std::pair("production", false), {"development", true}, {"true", true}, {"false", false}}) {
    const setting::Cfg cfg = lumeris::testkit::LoadCfg(std::string("app_mode = ") + mode);
    const setting::OSSImpl settings(cfg);
    EXPECT_EQ(NewCfg(settings, cfg).DevMode, isDevelopment) << mode;
    EXPECT_EQ(settings.Current()["DEFAULT"]["app_mode"], mode);
  }
  EXPECT_TRUE(Load("app_mode =").DevMode);
}

TEST(PluginConfig, CollectsThePluginsOwnSections) {
  const Cfg cfg = Load(
      "[plugin.my-app]\npath = /a\napi_token = s3cret\n[plugins]\nenable_alpha = true\n"
      "[azure]\ncloud = public\n[feature_toggles]\nenable = datasourceLogger");
  // In the clear, though the settings as shown hide it.
  EXPECT_EQ(cfg.PluginSettings.at("my-app").at("api_token"), "s3cret");
  EXPECT_EQ(cfg.PluginSettings.at("my-app").at("path"), "/a");
  EXPECT_FALSE(cfg.PluginSettings.contains("s"));
  EXPECT_EQ(cfg.Azure.Cloud, "public");
  EXPECT_TRUE(cfg.LogDatasourceRequests);
}

}  // namespace
}  // namespace lumeris::plugins::config
