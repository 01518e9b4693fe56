/*
 * Fills a `Cfg` from its parsed document by running one reader after another, small sections here
 * and larger ones through the functions declared in the header. The readers share the `Cfg`: a
 * later one may use a field that an earlier one stored, as the rendering directories use the data
 * path, so the order of calls matters. The first reader that returns an error ends the run and
 * leaves the `Cfg` partly filled. An unreadable value often costs no more than a log line and a
 * default. The path and comma helpers at the end serve readers in the other files too.
 */
#include "pkg/setting/readers.h"

#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/setting/feature_toggles.h"

namespace lumeris::setting {
namespace {

// The build fields come from the running process and not from the document, so the configuration
// can't change them.
void ReadGeneralSettings(Cfg& cfg) {
  const BuildInformation& build = Process().Build;
  cfg.BuildVersion = build.Version;
  cfg.BuildCommit = build.Commit;
  cfg.BuildBranch = build.Branch;
  cfg.BuildStamp = build.Stamp;
  cfg.Packaging = build.Packaging;
  cfg.ErrTemplateName = "error";

  const ini::Section section = cfg.Raw.Section(ini::DefaultSection);
  cfg.ForceMigration = section.Key("force_migration").MustBool(false);
  cfg.InstanceName = section.Key("instance_name").MustString("unknown_instance_name");
}

// Needs `HomePath`, at which relative paths start. An unset `data` therefore gives the home path
// itself. The directory of bundled plug-ins has no key and is fixed below the home path.
void ReadPaths(Cfg& cfg) {
  cfg.DataPath = ReadPath(cfg, "paths", "data");
  cfg.LogsPath = ReadPath(cfg, "paths", "logs");
  cfg.PluginsPath = ReadPath(cfg, "paths", "plugins");
  cfg.ProvisioningPath = ReadPath(cfg, "paths", "provisioning");
  cfg.BundledPluginsPath = path::Join(cfg.HomePath, "plugins-bundled");
  cfg.TempDataLifetime = cfg.Raw.Section("paths").Key("temp_data_lifetime").MustDuration(24h);
}

/// Stays a text: browsers get it as it is written.
std::string ReadRefreshInterval(const ini::Key& key) {
  constexpr std::string_view Usual = "5s";
  std::string interval = key.MustWord(Usual);
  // Parsing only checks the text; the duration is dropped. `5` has no unit, so it is reported and
  // "5s" is used instead.
  if (!ParseExtendedDuration(interval)) {
    key.ReportUnreadable(Usual);
    return std::string(Usual);
  }
  return interval;
}

// A number with a separator isn't readable: for `versions_to_keep=1,000` the log names the key and
// 20 stays in force.
void ReadDashboardSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("dashboards");
  cfg.DashboardVersionsToKeep = section.Key("versions_to_keep").MustInt(20);
  cfg.MinRefreshInterval = ReadRefreshInterval(section.Key("min_refresh_interval"));
  cfg.AutoRefreshEnabled = section.Key("enable_auto_refresh").MustBool(true);
  cfg.DefaultHomeDashboardPath = section.Key("default_home_dashboard_path").String();
}

// Covers `[metrics]` itself. The labels in `[metrics.environment_info]` are checked and stored by
// `ReadEnvironmentMetrics`.
void ReadMetricsSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("metrics");
  cfg.MetricsEndpointEnabled = section.Key("enabled").MustBool(true);
  cfg.MetricsEndpointBasicAuthUsername = section.Key("basic_auth_username").String();
  cfg.MetricsEndpointBasicAuthPassword = section.Key("basic_auth_password").String();
  cfg.MetricsEndpointDisableTotalStats = section.Key("disable_total_stats").MustBool(false);
}

void ReadAnalyticsSettings(Cfg& cfg) {
  // A longer name is cut and not refused: 150 letters become 100. The limit counts bytes, and a
  // shorter name is kept whole.
  constexpr size_t LongestDistributor = 100;
  const ini::Section section = cfg.Raw.Section("analytics");
  cfg.CheckForZephrinUpdates = section.Key("check_for_updates").MustBool(true);
  cfg.CheckForPluginUpdates = section.Key("check_for_plugin_updates").MustBool(true);
  cfg.GoogleAnalyticsId = section.Key("google_analytics_ua_id").String();
  cfg.GoogleAnalytics4Id = section.Key("google_analytics_4_id").String();
  cfg.GoogleTagManagerId = section.Key("google_tag_manager_id").String();
  cfg.RudderstackWriteKey = section.Key("rudderstack_write_key").String();
  cfg.RudderstackDataPlaneUrl = section.Key("rudderstack_data_plane_url").String();
  cfg.RudderstackSdkUrl = section.Key("rudderstack_sdk_url").String();
  cfg.RudderstackConfigUrl = section.Key("rudderstack_config_url").String();
  cfg.ReportingEnabled = section.Key("reporting_enabled").MustBool(true);
  cfg.ReportingDistributor =
      section.Key("reporting_distributor").MustString("zephrin-labs").substr(0, LongestDistributor);
  cfg.ApplicationInsightsConnectionString = section.Key("application_insights_connection_string").String();
  cfg.ApplicationInsightsEndpointUrl = section.Key("application_insights_endpoint_url").String();
  cfg.FeedbackLinksEnabled = section.Key("feedback_links_enabled").MustBool(true);
}

// Gathers keys whose sections give little else to read, so each lookup names its own section.
void ReadSingleKeys(Cfg& cfg) {
  const auto key = [&cfg](std::string_view section, std::string_view name) {
    return cfg.Raw.Section(section).Key(name);
  };
  cfg.ExploreEnabled = key("explore", "enabled").MustBool(true);
  cfg.HelpEnabled = key("help", "enabled").MustBool(true);
  cfg.ProfileEnabled = key("profile", "enabled").MustBool(true);
  cfg.QueryHistoryEnabled = key("query_history", "enabled").MustBool(true);
  cfg.ExpressionsEnabled = key("expressions", "enabled").MustBool(true);
  cfg.DisableSanitizeHtml = key("panels", "disable_sanitize_html").MustBool(false);
  cfg.DataSourceLimit = key("datasources", "datasource_limit").MustInt(5000);
  cfg.ImageUploadProvider = key("external_image_storage", "provider").MustWord();
  cfg.Storage.AllowUnsanitizedSvgUpload = key("storage", "allow_unsanitized_svg_upload").MustBool(false);
}

// Nothing is assigned here until the toggles have been read without error, so a reader that asks
// for a toggle has to run after this one. A value such as `c=yes` is refused.
Result<> ReadFeatureToggles(Cfg& cfg) {
  ToggleValues toggles = TRY(ReadFeatureTogglesFromInitFile(cfg.Raw.Section("feature_toggles")));
  // The function owns the map that is moved into it, so it stays usable after this reader has
  // returned.
  cfg.IsFeatureToggleEnabled = [toggles = std::move(toggles)](std::string_view name) {
    const auto found = toggles.find(name);
    // Being found isn't enough, since a toggle can be held as false: `enable=a, b` followed by
    // `b=false` leaves b off. An unknown name counts as off.
    return found != toggles.end() && found->second;
  };
  return {};
}

}  // namespace

// Each `TRY` returns at the first error, and the readers after it don't run. Rendering has to
// follow the paths and the server, because it builds on `DataPath` and `AppURL`.
Result<> ReadAllSettings(Cfg& cfg) {
  ReadGeneralSettings(cfg);
  ReadPaths(cfg);
  TRY(ReadServerSettings(cfg));
  ReadDataProxySettings(cfg);
  ReadSecuritySettings(cfg);
  ReadSnapshotsSettings(cfg);
  ReadDashboardSettings(cfg);
  TRY(ReadUserSettings(cfg));
  TRY(ReadAuthSettings(cfg));
  ReadAccessControlSettings(cfg);
  ReadRenderingSettings(cfg);
  ReadMetricsSettings(cfg);
  ReadAnalyticsSettings(cfg);
  ReadSingleKeys(cfg);
  ReadPluginSettings(cfg);

  // Which alerting runs depends on the legacy switch and a toggle, and decides the quotas for rules.
  ReadAlertingSettings(cfg);
  ReadNotificationServicesSettings(cfg);
  TRY(ReadFeatureToggles(cfg));
  TRY(ReadUnifiedAlertingSettings(cfg));
  ReadQuotaSettings(cfg);

  ReadLDAPConfig(cfg);
  ReadAWSSettings(cfg);
  ReadAzureSettings(cfg);
  // The section is only detected, not read: whatever it holds, the result is this warning.
  if (cfg.Raw.HasSection("session")) {
    cfg.Logger.Warn("[Removed] Session setting was removed in v6.2, use remote_cache option instead");
  }
  ReadSmtpSettings(cfg);
  TRY(ReadAnnotationSettings(cfg));
  TRY(ReadEnvironmentMetrics(cfg));
  cfg.DashboardPreviews = ReadDashboardPreviewsSettings(cfg.Raw);
  cfg.Search = ReadSearchSettings(cfg.Raw);
  // Compares a user setting with a mail setting, so it has to come after both have been read.
  if (cfg.VerifyEmailEnabled && !cfg.Smtp.Enabled) {
    cfg.Logger.Warn("require_email_validation is enabled but smtp is disabled");
  }
  cfg.RemoteCacheOptions = ReadRemoteCacheOptions(cfg.Raw);
  ReadGeomapSettings(cfg);
  ReadDateFormats(cfg);
  ReadFrontendLogging(cfg);
  return ReadLiveSettings(cfg);
}

std::string ReadPath(const Cfg& cfg, std::string_view section, std::string_view key) {
  const std::string written = cfg.Raw.Section(section).Key(key).String();
  // An absolute path is returned as written. Nothing here checks that the path exists.
  return path::IsAbs(written) ? written : path::Join(cfg.HomePath, written);
}

// `a, ,b` gives "a", an empty part and "b". The parts are copied, so the result doesn't depend on
// the caller's text.
std::vector<std::string> SplitAtCommas(std::string_view text) {
  std::vector<std::string> parts;
  for (const std::string_view part : text::SplitViews(text, ",")) {
    parts.emplace_back(text::TrimSpace(part));
  }
  return parts;
}

std::vector<std::string> SplitAtCommasDroppingEmpty(std::string_view text) {
  std::vector<std::string> parts = SplitAtCommas(text);
  // The parts are trimmed by now, so one that held only blanks goes as well. An empty text ends as
  // an empty list.
  std::erase(parts, "");
  return parts;
}

}  // namespace lumeris::setting
