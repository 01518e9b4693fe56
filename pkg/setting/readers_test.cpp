/*
 * Loads settings from short texts and checks what they come to, what is refused and what is
 * logged. The first tests compare the shipped defaults file with the defaults built into the
 * readers. Most others are tables: each row gives a fragment of configuration, an expression on
 * the loaded `Cfg` and the expected text, and `ExpectReadings` loads a new `Cfg` for each row. The
 * last two tables look at errors and at log lines, which they match by a part of the text.
 */
#include "base/json/json.h"
#include "base/os/environment.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/setting/load.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::setting {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testkit::LoadCfg;

// Flattens a document to `section.key` names, so that two documents can be compared key by key.
std::map<std::string, std::string> ValuesOf(const ini::Document& document) {
  std::map<std::string, std::string> values;
  for (const ini::Section& section : document.Sections()) {
    for (const ini::Key& key : section.Keys()) {
      const Result<Duration> span = ParsePlainDuration(key.String());
      // Durations are rewritten in one form, so 60s and 1m count as equal. Anything that doesn't
      // parse as a duration stays as it is.
      values[section.Name() + "." + key.Name()] = span ? FormatDuration(*span) : key.String();
    }
  }
  return values;
}

// Readers leave each key that they look at, with its built-in default, in the document. Variables and arguments only
// reach keys that the shipped file holds.
TEST(ShippedDefaults, HoldEveryKeyThatIsReadWithItsBuiltInValue) {
  // These keys may differ in value between the file and the code. They must still exist in the
  // file.
  const std::set<std::string> shippedOtherwise = {"DEFAULT.app_mode", "DEFAULT.instance_name", "users.allow_sign_up",
                                                  "users.auto_assign_org_role"};
  const auto shipped = ValuesOf(MUST(ini::Document::Load("conf/defaults.ini")));
  // Some keys are read only after a certain choice: the certificates for h2, the path for a
  // socket. Each text here opens such a branch so that its keys are checked too.
  for (const std::string_view choices :
       {"", "[server]\nprotocol=h2\n[log.frontend]\nprovider=zephrin", "[server]\nprotocol=socket"}) {
    // Starts from a document without the shipped file, so `cfg.Raw` ends up with the choices and
    // what the readers added.
    const Cfg cfg = MUST(NewCfgFromDocument("/home", MUST(ini::Document::Parse(choices))));
    for (const auto& [name, builtIn] : ValuesOf(cfg.Raw)) {
      // An assertion, because the lookup with `at` below needs the name to be there.
      ASSERT_TRUE(shipped.contains(name)) << name;
      // Values are compared only for the empty text, since the other choices set values of their
      // own. A default that is empty on either side is not compared.
      if (choices.empty() && !builtIn.empty() && !shipped.at(name).empty() && !shippedOtherwise.contains(name)) {
        EXPECT_EQ(shipped.at(name), builtIn) << name;
      }
    }
  }
}

TEST(ShippedDefaults, LoadQuietlyAndAloneHoldTheSecrets) {
  // Must exist before the settings are loaded, or it would miss their lines.
  const testkit::LogCapture capture;
  const Cfg shipped = LoadCfg();
  // The one complaint allowed is about the built scripts. `Each` also accepts no lines at all.
  EXPECT_THAT(capture.Lines(), testing::Each(HasSubstr("generated javascript files")));
  EXPECT_EQ(shipped.Raw.Section(ini::DefaultSection).Key("app_mode").Value(), Prod);
  EXPECT_EQ(shipped.LegacyAlerting.Enabled, std::nullopt);
  EXPECT_THAT(shipped.MetricsZephrinEnvironmentInfo, IsEmpty());
  // Semicolons separate the parts of such a policy and can also start a comment in an INI file.
  // The last part being there shows that the text wasn't cut.
  EXPECT_THAT(shipped.CSPTemplate, testing::EndsWith("form-action 'self'"));
  // Fails as soon as one of the three is empty.
  EXPECT_FALSE(shipped.SecretKey.empty() || shipped.AdminPassword.empty() || shipped.RendererAuthToken.empty());

  // Without the shipped file the secrets must be empty: the code has no built-in ones. The joined
  // text is empty only if all three are.
  const Cfg bare = MUST(NewCfgFromDocument("/home", {}));
  EXPECT_EQ(bare.SecretKey + bare.AdminPassword + bare.RendererAuthToken, "");
  EXPECT_EQ(bare.DataPath, "/home");
}

/// What one setting comes to, as text.
struct Reading {
  std::string_view settings;
  // A plain function pointer, so the lambda given for it can't capture anything.
  std::string (*read)(const Cfg&);
  std::string_view expected;
};

// Takes any number of arguments because a comma inside braces, as in `std::vector<int>{a, b}`,
// would otherwise split the expression. The expression refers to the lambda's parameter as `cfg`.
#define READ(...) [](const Cfg& cfg) { return text::ToString(__VA_ARGS__); }

// Each row gets a freshly loaded `Cfg`, so rows don't affect each other through it. The settings
// are printed when a row fails.
void ExpectReadings(std::initializer_list<Reading> readings) {
  for (const Reading& reading : readings) {
    EXPECT_EQ(reading.read(LoadCfg(reading.settings)), reading.expected) << reading.settings;
  }
}

// Covers the added slashes, the sub-path and the keys that depend on the protocol. `cert_key`
// counts with h2 and is ignored with a socket, and `HTTPS` in capitals falls back to http. The
// content delivery address gets exactly one slash before the path, whether the setting ends in
// none or in two.
TEST(Settings, OfTheServer) {
  ExpectReadings({
      {"", READ(cfg.AppURL + "|" + cfg.AppSubURL + "|" + cfg.RendererCallbackUrl),
       "http://localhost:3000/||http://localhost:3000/"},
      {"[server]\nroot_url=https://h/console", READ(cfg.AppURL + "|" + cfg.AppSubURL), "https://h/console/|/console"},
      {"[server]\nprotocol=h2\ncert_key=k", READ(text::Concat(String(cfg.Protocol), cfg.KeyFile, cfg.SocketPath)),
       "h2k"},
      {"[server]\nprotocol=socket\ncert_key=k\nsocket=/s", READ(cfg.KeyFile + cfg.SocketPath), "/s"},
      {"[server]\nprotocol=HTTPS", READ(cfg.Protocol), "http"},
      {"", READ(cfg.GetContentDeliveryURL("P")), ""},
      {"[server]\ncdn_url=https://cdn/assets//", READ(cfg.GetContentDeliveryURL("P")), "https://cdn/assets/P/"},
      {"[server]\ncdn_url=https://cdn", READ(cfg.GetContentDeliveryURL("P")), "https://cdn/P/"},
      {"[dataproxy]\nrow_limit=-5", READ(cfg.DataProxyRowLimit), "1000000"},
      {"[rendering]\ncallback_url=http://h", READ(cfg.RendererCallbackUrl), "http://h/"},
      {"[paths]\ndata=/d", READ(cfg.ImagesDir + cfg.CSVsDir), "/d/png/d/csv"},
      {"[live]\nmax_connections=-1\nallowed_origins=https://*.a, ,b", READ(cfg.LiveAllowedOrigins), "[https://*.a b]"},
  });
}

// A value in backquotes keeps what is between them: so does a variable.
TEST(Settings, KeepBlanksAndQuotesOnlyInTexts) {
  ExpectReadings({
      {"[users]\nallow_sign_up=`\"false\"`", READ(cfg.AllowUserSignUp), "false"},
      {"[users]\nallow_sign_up=` false\r`", READ(cfg.AllowUserSignUp), "false"},
      {"[users]\nauto_assign_org_role=`\"Viewer\"`", READ(cfg.AutoAssignOrgRole), "Viewer"},
      {"[security]\ncookie_secure=`'true'`", READ(cfg.CookieSecure), "true"},
      {"[auth]\nlogin_maximum_lifetime_duration=`\"1d\"`", READ(cfg.LoginMaxLifetime), "24h0m0s"},
      {"[quota]\nglobal_user=`5 `", READ(cfg.Quota.Global.User), "5"},
      {"[feature_toggles]\nenable=`\"a b\"`\nc=`\"true\"`",
       READ(cfg.IsFeatureToggleEnabled("a") && cfg.IsFeatureToggleEnabled("b") && cfg.IsFeatureToggleEnabled("c")),
       "true"},
      {"[server]\nprotocol=`\"https\"`\nhttp_port=`\"1\"`\nroot_url=%(protocol)s://h:%(http_port)s", READ(cfg.AppURL),
       "https://h:1/"},
      {"[security]\nsecret_key=`\"key\" `", READ(cfg.SecretKey), "\"key\" "},
  });
}

// Several rows hold values that miss by letter case: `Strict` gives Lax and `viewer` gives Editor.
// Lists come out sorted, and a blank separates the whitelist but stays inside the hidden user "the
// admin". A month is a twelfth of 365.25 days, hence 730h30m. A proxy header is split at its first
// colon, so `Role:a:b` maps to "a:b"; the later `Name` wins and `bare` is dropped.
TEST(Settings, OfUsersAndSessions) {
  ExpectReadings({
      {"[security]\ncookie_samesite=disabled",
       READ(cfg.CookieSameSiteDisabled && cfg.CookieSameSiteMode == http::SameSite::Unset), "true"},
      {"[security]\ncookie_samesite=Strict", READ(cfg.CookieSameSiteMode == http::SameSite::Lax), "true"},
      {"[security]\ncookie_samesite=none", READ(cfg.CookieSameSiteMode == http::SameSite::None), "true"},
      {"[security]\nadmin_user=root", READ(cfg.AdminEmail), "root@localhost"},
      {"[security]\ndata_source_proxy_whitelist=b:1,,a  c", READ(cfg.DataProxyWhiteList), "[a b:1 c]"},
      {"[users]\nauto_assign_org_role=viewer", READ(cfg.AutoAssignOrgRole), "Editor"},
      {"[users]\nhidden_users=the admin , ,guest", READ(text::Join(cfg.HiddenUsers, "|")), "guest|the admin"},
      {"[users]\nuser_invite_max_lifetime_duration=15m", READ(cfg.UserInviteMaxLifetime), "15m0s"},
      {"[auth]\ntoken_rotation_interval_minutes=-3", READ(cfg.TokenRotationIntervalMinutes), "2"},
      {"[auth]\nlogin_maximum_lifetime_duration=1M", READ(cfg.LoginMaxLifetime), "730h30m0s"},
      {"[auth.proxy]\nheaders=Name:X-Old,Role:a:b bare Name:X-Name", READ(cfg.AuthProxyHeaders),
       "map[Name:X-Name Role:a:b]"},
  });
}

// Shows where empty list entries stay and where they go: unsigned plug-ins keep the one in `a,
// ,b`, AWS providers drop it. The AWS row also reads the environment, which the load has just
// changed and which stays changed for the rest of the process. The two thread counts cover a
// number beyond 32 bits, limited to 20, and a negative one, which gives the default. With unified
// alerting off, the global quota for alert rules is 0.
TEST(Settings, OfServices) {
  ExpectReadings({
      {"[feature_toggles]\nenable=a, b\nb=false\nc=T",
       READ(std::vector<int>{cfg.IsFeatureToggleEnabled("a"), cfg.IsFeatureToggleEnabled("b"),
                             cfg.IsFeatureToggleEnabled("c"), cfg.IsFeatureToggleEnabled("d")}),
       "[1 0 1 0]"},
      {"[plugin.my-app]\nk=%(v)s\nv=1\n[plugins.x]\nk=v", READ(cfg.PluginSettings), "map[my-app:map[k:%(v)s v:1]]"},
      {"[plugins]\nallow_loading_unsigned_plugins=a, ,b", READ(text::Join(cfg.PluginsAllowUnsigned, "|")), "a||b"},
      {"[panels]\nenable_alpha=true", READ(cfg.PluginsEnableAlpha), "true"},
      {"[aws]\nallowed_auth_providers=default, ,keys",
       READ(text::Join(cfg.AWSAllowedAuthProviders, "|") + os::GetEnv("AWS_AUTH_AllowedAuthProviders")),
       "default|keysdefault, ,keys"},
      {"[azure]\ncloud=UsGov", READ(cfg.Azure.Cloud), "AzureUSGovernment"},
      {"[azure]\ncloud=MyCloud", READ(cfg.Azure.Cloud), "MyCloud"},
      {"[annotations]\ntags_length=4096", READ(cfg.AnnotationMaximumTagsLength), "4096"},
      {"[annotations]\ntags_length=100", READ(cfg.AnnotationMaximumTagsLength), "500"},
      {"[alerting]\nmax_annotation_age=1w", READ(cfg.AlertingAnnotationCleanupSetting.MaxAge), "168h0m0s"},
      {"[annotations.api]\nmax_age=soon", READ(cfg.APIAnnotationCleanupSettings.MaxAge), "0s"},
      {"[metrics.environment_info]\n_a1=é", READ(cfg.MetricsZephrinEnvironmentInfo), "map[_a1:é]"},
      {"[smtp]\nstartTLS_policy=mandatorystarttls", READ(cfg.Smtp.StartTLSPolicy), "MandatoryStartTLS"},
      {"[smtp]\nstartTLS_policy=nostarttls", READ(cfg.Smtp.StartTLSPolicy), "OpportunisticStartTLS"},
      {"[emails]\ntemplates_pattern=a,b  c", READ(text::Join(cfg.Smtp.TemplatesPatterns, "|")), "a|b|c"},
      {"[dashboard_previews.crawler]\nthread_count=4294967297", READ(cfg.DashboardPreviews.CrawlThreadCount), "20"},
      {"[dashboard_previews.crawler]\nthread_count=-1", READ(cfg.DashboardPreviews.CrawlThreadCount), "6"},
      {"[quota]\norg_alert_rule=50", READ(cfg.Quota.Org.ToMap()),
       "map[alert_rule:50 api_key:10 dashboard:10 data_source:10 org_user:10]"},
      {"[quota]\nuser_org=3", READ(cfg.Quota.User.ToMap()), "map[org_user:3]"},
      {"[unified_alerting]\nenabled=false", READ(cfg.Quota.Global.ToMap()),
       "map[alert_rule:0 api_key:-1 dashboard:-1 data_source:-1 file:-1 org:-1 user:-1]"},
  });
  EXPECT_EQ(LoadCfg("[analytics]\nreporting_distributor=" + std::string(150, 'x')).ReportingDistributor.size(), 100U);
}

// The JSON rows fix the names and the order of the fields that are written out. An unknown time
// zone gives "browser". In the row with `provider=other` the agent's endpoint is appended to the
// JSON and has to be empty.
TEST(Settings, ForTheBrowser) {
  ExpectReadings({
      {"[date_formats]\ndefault_timezone=Europe/Berlin", READ(MUST(json::Marshal(cfg.DateFormats))),
       R"({"fullDate":"YYYY-MM-DD HH:mm:ss","useBrowserLocale":false,"interval":{"millisecond":"HH:mm:ss.SSS",)"
       R"("second":"HH:mm:ss","minute":"HH:mm","hour":"MM-DD HH:mm","day":"YYYY-MM-DD","month":"YYYY-MM","year":"YYYY"},)"
       R"("defaultTimezone":"Europe/Berlin","defaultWeekStart":"browser"})"},
      {"[date_formats]\ndefault_timezone=`\"Europe/Berlin\"`", READ(cfg.DateFormats.DefaultTimezone), "Europe/Berlin"},
      {"[date_formats]\ndefault_timezone=Mars/Olympus", READ(cfg.DateFormats.DefaultTimezone), "browser"},
      {"[log.frontend]\nprovider=other\nsample_rate=0.5",
       READ(MUST(json::Marshal(cfg.Sentry)) + cfg.ZephrinJavascriptAgent.CustomEndpoint),
       R"({"enabled":true,"dsn":"","customEndpoint":"/log","sampleRate":0.5})"},
      {"[log.frontend]\nprovider=zephrin", READ(cfg.Sentry.CustomEndpoint + cfg.ZephrinJavascriptAgent.CustomEndpoint),
       "/log-zephrin-javascript-agent"},
      {"[geomap]\ndefault_baselayer_config={\"type\": \"xyz\"}", READ(cfg.GeomapDefaultBaseLayerConfig),
       "map[type:xyz]"},
  });
}

// Where `[unified_alerting]` gives no usable value, the older `[alerting]` one applies: with 60
// seconds there, `45s` wins, but `bad` and `-5s` give one minute. An old value of 0 isn't usable
// either and leads to 30s. For attempts the sections differ: 0 becomes 1 in the old one and stays
// 0 in the new one. A longer `min_interval` lifts the default evaluation interval from one minute
// to two, and poll intervals don't go below a second.
TEST(Settings, OfUnifiedAlerting) {
  ExpectReadings({
      {"",
       READ(std::vector{cfg.UnifiedAlerting.EvaluationTimeout, cfg.UnifiedAlerting.MinInterval,
                        cfg.UnifiedAlerting.DefaultRuleEvaluationInterval}),
       "[30s 10s 1m0s]"},
      {"[unified_alerting]\nmin_interval=2m", READ(cfg.UnifiedAlerting.DefaultRuleEvaluationInterval), "2m0s"},
      {"[alerting]\nmin_interval_seconds=30", READ(cfg.UnifiedAlerting.MinInterval), "30s"},
      {"[alerting]\nexecute_alerts=false", READ(cfg.UnifiedAlerting.ExecuteAlerts), "false"},
      {"[alerting]\nmax_attempts=5", READ(cfg.UnifiedAlerting.MaxAttempts), "5"},
      {"[alerting]\nevaluation_timeout_seconds=60\n[unified_alerting]\nevaluation_timeout=45s",
       READ(cfg.UnifiedAlerting.EvaluationTimeout), "45s"},
      {"[alerting]\nevaluation_timeout_seconds=60\n[unified_alerting]\nevaluation_timeout=bad",
       READ(cfg.UnifiedAlerting.EvaluationTimeout), "1m0s"},
      {"[alerting]\nevaluation_timeout_seconds=0",
       READ(std::vector{cfg.UnifiedAlerting.EvaluationTimeout, cfg.LegacyAlerting.EvaluationTimeout}), "[30s 30s]"},
      {"[alerting]\nevaluation_timeout_seconds=60\n[unified_alerting]\nevaluation_timeout=-5s",
       READ(cfg.UnifiedAlerting.EvaluationTimeout), "1m0s"},
      {"[alerting]\nmax_attempts=0", READ(cfg.UnifiedAlerting.MaxAttempts), "1"},
      {"[unified_alerting]\nmax_attempts=0", READ(cfg.UnifiedAlerting.MaxAttempts), "0"},
      {"[unified_alerting]\nadmin_config_poll_interval=0s\nalertmanager_config_poll_interval=-1m",
       READ(std::vector{cfg.UnifiedAlerting.AdminConfigPollInterval,
                        cfg.UnifiedAlerting.AlertmanagerConfigPollInterval}),
       "[1s 1s]"},
      {"[unified_alerting]\ndisabled_orgs=3, 1 2", READ(cfg.UnifiedAlerting.DisabledOrgs), "[1 2 3]"},
      {"[unified_alerting]\nha_peers=a:1, ,b:2", READ(text::Join(cfg.UnifiedAlerting.HAPeers, "|")), "a:1||b:2"},
      {"", READ(cfg.UnifiedAlerting.HAPeers.size()), "0"},
      {"[unified_alerting.reserved_labels]\ndisabled_labels=a b",
       READ(cfg.UnifiedAlerting.ReservedLabels.IsReservedLabelDisabled("b")), "true"},
      {"", READ(MUST(json::Parse(cfg.UnifiedAlerting.DefaultConfiguration))["alertmanager_config"]["route"]),
       "map[group_by:[zephrin_folder alertname] receiver:zephrin-default-email]"},
  });
}

// Each row combines the two switches and a toggle. An empty `legacyRuns` means that the legacy
// setting was left undecided, which is different from off.
TEST(Settings, DecideWhichAlertingRuns) {
  struct Case {
    std::string_view legacy, unified, toggles;
    std::optional<bool> legacyRuns;
    bool unifiedRuns;
  };
  // Unified alerting runs unless it is switched off, even when the legacy switch alone is on. Once
  // it is off, legacy alerting runs unless it is off too, and an unreadable `maybe` counts as not
  // off. Both switched on is an error, so that pair is in the table of refused settings.
  const Case cases[] = {
      {"", "", "", std::nullopt, true}, {"", "", "ngalert", false, true}, {"true", "", "", false, true},
      {"false", "", "", false, true},   {"", "on", "", false, true},      {"maybe", "off", "", true, false},
      {"on", "off", "", true, false},   {"off", "on", "", false, true},   {"off", "off", "", false, false},
  };
  for (const Case& test : cases) {
    const std::string settings =
        text::Format("[alerting]\nenabled=%s\n[unified_alerting]\nenabled=%s\n[feature_toggles]\nenable=%s",
                     test.legacy, test.unified, test.toggles);
    const Cfg cfg = LoadCfg(settings);
    EXPECT_EQ(cfg.LegacyAlerting.Enabled, test.legacyRuns) << settings;
    EXPECT_EQ(cfg.UnifiedAlerting.IsEnabled(), test.unifiedRuns) << settings;
  }
}

// The first number is above 2147483647, the largest for 32 signed bits, and must arrive unchanged.
// The second still fits 64 bits, whose limit is about 9.22e18, and comes back limited to a hundred
// years.
TEST(Settings, HaveSixtyFourBits) {
  const Cfg cfg = LoadCfg(
      "[security]\nstrict_transport_security_max_age_seconds = 3153600000\n[alerting]\nevaluation_timeout_seconds = "
      "9000000000000000000");
  EXPECT_EQ(cfg.StrictTransportSecurityMaxAge, 3153600000);
  EXPECT_EQ(cfg.LegacyAlerting.EvaluationTimeout, std::chrono::years(100));
}

// Many rows sit just past a limit: 14m where 15m is the least, 4097 where 4096 is the most, -2
// where -1 still passes. A `min_interval` of 5s is below the base of 10s, and 15s is above it but
// no multiple of it.
TEST(Settings, ThatAreRefused) {
  const std::pair<std::string_view, std::string> cases[] = {
      {"[server]\ncdn_url=http://h:port", "[server] cdn_url: parse"},
      {"[server]\ncdn_url=http://u:secret@[::1", "[server] cdn_url: invalid URL"},
      {"[users]\nuser_invite_max_lifetime_duration=14m", "configuration is 15m (15 minutes)"},
      {"[auth]\nlogin_maximum_lifetime_duration=30 days", R"([auth] login_maximum_lifetime_duration: time: )"},
      {"[feature_toggles]\nc=yes", R"([feature_toggles] c: parsing "yes")"},
      {"[annotations]\ntags_length=4097", "exceeds the maximum allowed (4096)"},
      {"[metrics.environment_info]\n1a=x",
       R"(invalid label name in [metrics.environment_info] configuration. name "1a")"},
      {"[metrics.environment_info]\na=\xff", R"(name "a" value "\xff")"},
      {"[live]\nmax_connections=-2", "unexpected value -2 for [live] max_connections"},
      {"[live]\nha_engine=Redis", "unsupported live HA engine type: Redis"},
      {"[live]\nha_engine=redis\nha_engine_address=redis://:secret@h:1",
       "[live] ha_engine_address: expected a host and a port, found a URL"},
      {"[live]\nallowed_origins=a,[b", "[live] allowed_origins: error parsing origin pattern: "},
      {"[alerting]\nenabled=true\n[unified_alerting]\nenabled=true", "cannot both be enabled at the same time"},
      {"[unified_alerting]\nenabled=maybe",
       "failed to read unified alerting enabled setting: invalid value maybe, should be either true or false"},
      {"[unified_alerting]\ndisabled_orgs=1,x", R"([unified_alerting] disabled_orgs: parsing "x")"},
      {"[unified_alerting]\nha_peer_timeout=5", "[unified_alerting] ha_peer_timeout: time: missing unit"},
      {"[unified_alerting]\nmin_interval=5s", "should be greater than the base interval (10s)"},
      {"[unified_alerting]\nmin_interval=15s", "should be times of base interval (10s)"},
  };
  for (const auto& [settings, error] : cases) {
    // `TryLoadCfg` hands back the failure, so the message can be compared.
    EXPECT_FAILS(testkit::TryLoadCfg(settings), HasSubstr(error));
  }
}

// These settings load, but leave a line in the log. Where a value was unreadable the line names
// the value in force, so a row checks the fallback as well. 501 and 499 lie on either side of the
// default tags length, and the row with `me:secret@h` expects the password to be masked.
TEST(Settings, ThatDeserveAWord) {
  const std::pair<std::string_view, std::string> cases[] = {
      {"[session]\nprovider=file", R"(level=warn msg="[Removed] Session setting was removed)"},
      {"[users]\nverify_email_enabled=true", "require_email_validation is enabled but smtp is disabled"},
      {"[annotations]\ntags_length=501", "may affect the performance\" tagLength=501"},
      {"[annotations]\ntags_length=499", "is too low"},
      {"[date_formats]\ndefault_timezone=Mars", R"(default_timezone" err="unknown time zone Mars")"},
      {"[geomap]\ndefault_baselayer_config=[1]",
       R"(level=error msg="Error reading json from default_baselayer_config")"},
      {"[feature_toggles]\nngalert=true", "ngalert feature flag is deprecated"},
      {"[alerting]\nmax_attempts=5", "falling back to legacy setting of 'max_attempts'; please use"},
      {"[users]\nallow_sign_up=flase",
       R"(level=error msg="A setting can't be read" setting="[users] allow_sign_up" value=flase inForce=true)"},
      {"[dashboards]\nversions_to_keep=1,000", R"(setting="[dashboards] versions_to_keep" value=1,000 inForce=20)"},
      {"[auth.proxy]\nsync_ttl=1h", R"(setting="[auth.proxy] sync_ttl" value=1h inForce=0)"},
      {"[users]\nauto_assign_org_role=viewer", "value=viewer inForce=Editor"},
      {"[server]\nprotocol=me:secret@h", "value=me:xxxxx@h inForce=http"},
      {"[smtp]\nstartTLS_policy=nostarttls", "value=nostarttls inForce=OpportunisticStartTLS"},
      {"[alerting]\nenabled=maybe", "value=maybe"},
      {"[alerting]\nevaluation_timeout_seconds=0", "value=0 inForce=30"},
      {"[unified_alerting]\nevaluation_timeout=0s", "value=0s inForce=30s"},
      {"[unified_alerting]\nmin_interval=often", "value=often inForce=10s"},
      {"[annotations.api]\nmax_age=soon", "value=soon inForce=0s"},
      {"[dashboards]\nmin_refresh_interval=5", "value=5 inForce=5s"},
      {"[unified_alerting]\nmax_attempts=0", "level=warn msg=\"No alert rule is evaluated"},
      {"[server]\nstatic_root_path=/nowhere", "Failed to detect generated javascript files in public/build"},
  };
  for (const auto& [settings, record] : cases) {
    // A new capture for each row, made before the load, so a line from an earlier row can't
    // satisfy a later one.
    const testkit::LogCapture capture;
    LoadCfg(settings);
    // Other lines may appear too; one that contains the text is enough.
    EXPECT_THAT(capture.Lines(), testing::Contains(HasSubstr(record)));
  }
}

}  // namespace
}  // namespace lumeris::setting
