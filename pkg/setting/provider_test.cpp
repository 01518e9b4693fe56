/*
 * Pins down what a reader of the settings gets to see, from the redaction of one value up to a
 * whole provider. The first test feeds `RedactedValue` directly, the second checks that the full
 * listing applies it, and the third covers single lookups and the refused update. The last one
 * leaves the provider out and looks at environment variables for keys that no file holds.
 */
#include "pkg/setting/provider.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/setting/redaction.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::setting {
namespace {

TEST(Redaction, HidesSecretsAndNothingElse) {
  struct Case {
    std::string_view key, value, shown;
  };
  // Some names hide the whole value; otherwise only the password inside an address goes. Where a
  // password makes the text ambiguous, more is hidden rather than less: in `me:pw@a,you:12/34@b`
  // all from the first password to the last `@` is replaced, which takes host `a` along. After
  // `password=` the rest of a connection string is dropped.
  const Case cases[] = {
      {"security.admin_password", "x", "*********"},
      {"ZQ_RENDERING_RENDERER_TOKEN", "x", "*********"},
      {"ZQ_AUTH_TOKEN_ROTATION_INTERVAL_MINUTES", "10", "10"},
      {"plugin.rain.token", "x", "*********"},
      {"ZQ_PLUGIN_RAIN_API_KEY", "x", "*********"},
      {"ZQ_PLUGIN_RAIN_CITY", "Porto", "Porto"},
      {"ZQ_QUOTA_ORG_API_KEY", "10", "10"},
      {"sentry_dsn", "https://a:b@h/1", "https://a:b@h/1"},
      {"url", "mysql://me:pw@db:3306/x?a=1", "mysql://me:xxxxx@db:3306/x?a=1"},
      {"peers", "me:pw@a:1, b:2,you:pw@c", "me:xxxxx@a:1,b:2,you:xxxxx@c"},
      {"url", "postgres://me:p%w^ d@db/x", "postgres://me:xxxxx@db/x"},
      {"url", "postgres://me:12/34@db/x", "postgres://me:xxxxx@db/x"},
      {"url", "postgres://me:#1@2@db/x", "postgres://me:xxxxx@db/x"},
      {"url", "postgres://me:p@ss/word@db/x", "postgres://me:xxxxx@db/x"},
      {"peers", "me:pw@a,you:12/34@b", "me:xxxxx@b"},
      {"connection_string", "host=db password = pw user=me", "host=db password=*********"},
      {"connection_string", "me:p/w@tcp(db:3306)/x", "me:xxxxx@tcp(db:3306)/x"},
      {"connstr", "addr=r:6379,Password=a,b,db=0", "addr=r:6379,password=*********"},
      {"url", "mysql://me:pw@db/x?password=pw", "mysql://me:xxxxx@db/x?password=*********"},
      {"url", "https://me@host:8080/", "https://me@host:8080/"},
      {"from_address", "admin@localhost", "admin@localhost"},
      {"root_url", "%(protocol)s://%(domain)s:%(http_port)s/", "%(protocol)s://%(domain)s:%(http_port)s/"},
      {"templates_pattern", "emails/*.html, emails/*.txt", "emails/*.html, emails/*.txt"},
      {"name", "", ""},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(RedactedValue(test.key, test.value), test.shown);
  }
}

TEST(Provider, ShowsTheSettingsWithoutSecrets) {
  const Cfg cfg = testkit::LoadCfg("[database]\nurl = mysql://me:pw@db/x\n[secrets]\nuse_plugin = true");
  SettingsBag current = OSSImpl(cfg).Current();
  EXPECT_EQ(current["security"]["admin_password"], "*********");
  EXPECT_EQ(current["secrets"]["use_plugin"], "*********");
  EXPECT_EQ(current["database"]["url"], "mysql://me:xxxxx@db/x");
  EXPECT_EQ(current["DEFAULT"]["app_mode"], "production");
}

TEST(Provider, ReadsKeysButTakesNoUpdates) {
  const Cfg cfg = testkit::LoadCfg("[feature_toggles]\nenable = a");
  OSSImpl provider(cfg);
  EXPECT_EQ(provider.KeyValue("server", "root_url").MustString(""), "http://localhost:3000/");
  // Must come before the next check: the lookup stores its fallback in the new key, which then
  // reads as `1m0s`.
  EXPECT_EQ(provider.Section("new").KeyValue("span").MustDuration(1min), 1min);
  EXPECT_EQ(provider.KeyValue("new", "span").Value(), "1m0s");
  EXPECT_TRUE(provider.IsFeatureToggleEnabled("a"));
  EXPECT_FAILS(provider.Update({}, {}), "oss settings provider do not have support for settings updates");
}

TEST(DynamicSection, AppliesVariablesToKeysThatNoFileHolds) {
  const Cfg cfg;
  const testkit::LogCapture capture;
  EXPECT_FALSE(cfg.SectionWithEnvOverrides("auth.x").Key("y").MustBool(false));

  // Set after the first lookup, so the second one shows that variables are looked up at each call.
  // The log holds exactly one line, so the first lookup must have logged nothing.
  const testkit::ScopedEnv variable("ZQ_AUTH_X_Y", "true");
  EXPECT_TRUE(cfg.SectionWithEnvOverrides("auth.x").Key("y").MustBool(false));
  EXPECT_THAT(
      capture.Lines(),
      testing::ElementsAre(
          R"(logger=settings level=info msg="Config overridden from Environment variable" var="ZQ_AUTH_X_Y=true")"));
}

}  // namespace
}  // namespace lumeris::setting
