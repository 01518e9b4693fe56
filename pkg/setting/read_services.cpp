// The sections of single services.

#include <algorithm>

#include "base/os/environment.h"
#include "base/prom/family.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/time/duration_text.h"
#include "pkg/setting/readers.h"
#include "pkg/util/strings.h"

namespace lumeris::setting {
namespace {

// The section `plugin.my-app` is stored under "my-app". `plugins` and `plugins.x` don't match,
// because the prefix includes the dot.
PluginSettings ExtractPluginSettings(const ini::Document& document) {
  PluginSettings plugins;
  for (const ini::Section& section : document.Sections()) {
    if (std::string_view id = section.Name(); text::ConsumePrefix(id, "plugin.")) {
      // The entry is created before any key is read, so a plug-in whose section is empty still
      // appears in the result.
      auto& values = plugins[std::string(id)];
      for (const ini::Key& key : section.Keys()) {
        // `Value` leaves references unexpanded: `k=%(v)s` is stored as `%(v)s`, even if the
        // section also holds `v`.
        values[key.Name()] = key.Value();
      }
    }
  }
  return plugins;
}

// A failure is logged and not returned, so the settings still load when a variable can't be set.
void Export(const Cfg& cfg, std::string_view name, std::string_view value) {
  // Writing the environment is unsafe once other threads run, so loading the same settings again leaves it alone.
  if (os::GetEnv(name) == value) {
    return;
  }
  if (const Result<> set = os::SetEnv(name, value); !set) {
    cfg.Logger.Error(text::Format("could not set environment variable '%s'", name), "error", set.Err());
  }
}

// Only a length above 4096 is an error. 4096 passes with a note about performance, 500 passes
// silently, and 499 is logged and becomes 500.
Result<int64_t> ReadTagsLength(const Cfg& cfg, const ini::Key& key) {
  constexpr int64_t Shortest = 500;
  constexpr int64_t Longest = 4096;
  const int64_t length = key.MustInt(Shortest);
  if (length > Longest) {
    return errors::Format("[annotations.tags_length] configuration exceeds the maximum allowed (%d)", Longest);
  }
  if (length > Shortest) {
    cfg.Logger.Info(
        "[annotations.tags_length] has been increased from its default value; this may affect the performance",
        "tagLength", length);
  } else if (length < Shortest) {
    cfg.Logger.Warn("[annotations.tags_length] is too low; the minimum allowed (500) is enforced");
  }
  // This is what enforces the minimum; the warning above only reports it.
  return std::max(length, Shortest);
}

// The name of the age key is a parameter because `[alerting]` calls it `max_annotation_age` and
// the other sections call it `max_age`. Extended units are understood: `1w` gives 168 hours.
AnnotationCleanupSettings ReadCleanup(const ini::Section& section, std::string_view ageKey) {
  const ini::Key age = section.Key(ageKey);
  const Result<Duration> maxAge = ParseExtendedDuration(age.MustWord());
  if (!maxAge) {
    // The text reported here must agree with the fallback in the return below, since the log tells
    // the reader which value is in force. `soon` is logged and gives 0s.
    age.ReportUnreadable("0s");
  }
  return {.MaxAge = maxAge.Or(0s), .MaxCount = section.Key("max_annotations_to_keep").MustInt(0)};
}

/// Letter case counts only in the word that turns encryption off.
std::string ReadStartTLSPolicy(const ini::Key& key) {
  const std::string written = key.MustWord();
  for (const std::string_view policy : {"MandatoryStartTLS", "OpportunisticStartTLS"}) {
    // The policy's own spelling is returned, not the one in the file, so `mandatorystarttls` comes
    // out as `MandatoryStartTLS` and later code can compare exactly.
    if (text::AsciiEqualFold(written, policy)) {
      return std::string(policy);
    }
  }
  // Anything that isn't exactly `NoStartTLS` ends up with opportunistic encryption. `nostarttls`
  // is therefore logged as unreadable and does not turn encryption off.
  return key.In("OpportunisticStartTLS", {"NoStartTLS"});
}

}  // namespace

// Draws on three places: `[plugins]`, one switch in `[panels]`, and the `plugin.` sections, which
// are found by walking the whole document.
void ReadPluginSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("plugins");
  // Either switch is enough to enable alpha plug-ins. This one is read ahead of the `||` below, so
  // the key is looked at even when the other is already on.
  const bool alphaPanels = cfg.Raw.Section("panels").Key("enable_alpha").MustBool(false);
  cfg.PluginsEnableAlpha = section.Key("enable_alpha").MustBool(false) || alphaPanels;
  cfg.PluginsAppsSkipVerifyTLS = section.Key("app_tls_skip_verify_insecure").MustBool(false);
  // Empty parts are kept here: `a, ,b` gives three entries with an empty one in the middle, and an
  // empty setting gives one empty entry.
  cfg.PluginsAllowUnsigned = SplitAtCommas(section.Key("allow_loading_unsigned_plugins").String());
  // `ReadPath` turns an empty path into the home path, so without this check an unset key file
  // would point at the home directory.
  if (!section.Key("signing_key_file").String().empty()) {
    cfg.PluginSigningKeyFile = ReadPath(cfg, "plugins", "signing_key_file");
  }
  cfg.PluginRepositoryURL = section.Key("repository_url").MustString("https://localhost/api/plugins");
  cfg.PluginCatalogURL = section.Key("plugin_catalog_url").MustString("https://localhost/");
  cfg.PluginAdminEnabled = section.Key("plugin_admin_enabled").MustBool(true);
  cfg.PluginAdminExternalManageEnabled = section.Key("plugin_admin_external_manage_enabled").MustBool(false);
  cfg.PluginCatalogHiddenPlugins = SplitAtCommas(section.Key("plugin_catalog_hidden_plugins").String());
  cfg.PluginSettings = ExtractPluginSettings(cfg.Raw);
}

void ReadAWSSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("aws");
  const std::string providers = section.Key("allowed_auth_providers").MustString("default,keys,credentials");
  // The list drops empty entries, but the text is exported below as it was written. For `default,
  // ,keys` the list holds two providers and the variable holds `default, ,keys`.
  cfg.AWSAllowedAuthProviders = SplitAtCommasDroppingEmpty(providers);
  cfg.AWSAssumeRoleEnabled = section.Key("assume_role_enabled").MustBool(true);
  cfg.AWSListMetricsPageLimit = section.Key("list_metrics_page_limit").MustInt(500);

  // For the SDK's authentication, here and in the processes of plug-ins.
  Export(cfg, "AWS_AUTH_AssumeRoleEnabled", text::FormatBool(cfg.AWSAssumeRoleEnabled));
  Export(cfg, "AWS_AUTH_AllowedAuthProviders", providers);
}

void ReadAzureSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("azure");
  // Short names are brought to the full one, as `UsGov` to `AzureUSGovernment`. An unknown name
  // such as `MyCloud` passes through unchanged.
  cfg.Azure.Cloud = azsettings::NormalizeAzureCloud(section.Key("cloud").MustWord(azsettings::AzurePublic));
  cfg.Azure.ManagedIdentityEnabled = section.Key("managed_identity_enabled").MustBool(false);
  cfg.Azure.ManagedIdentityClientId = section.Key("managed_identity_client_id").Value();

  // Scopes are stored by cloud name, and a second load replaces them. A cloud other than the three
  // below gets no entry here.
  const auto setScope = [&](std::string_view cloud, std::string_view key, std::string_view usual) {
    cfg.AzurePrometheusScopes.insert_or_assign(std::string(cloud), section.Key(key).MustString(usual));
  };
  setScope(azsettings::AzurePublic, "prometheus_scope_public", "https://prometheus.monitor.azure.com/.default");
  setScope(azsettings::AzureChina, "prometheus_scope_china", "https://prometheus.monitor.azure.cn/.default");
  setScope(azsettings::AzureUSGovernment, "prometheus_scope_us_government",
           "https://prometheus.monitor.azure.us/.default");
}

// Fills one structure from two sections: the connection comes from `[smtp]`, the templates and the
// welcome mail from `[emails]`.
void ReadSmtpSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("smtp");
  cfg.Smtp.Enabled = section.Key("enabled").MustBool(false);
  // These texts are taken with `Value`, which does not expand references, so something like
  // `%(v)s` inside a password stays as it is written.
  cfg.Smtp.Host = section.Key("host").Value();
  cfg.Smtp.User = section.Key("user").Value();
  cfg.Smtp.Password = section.Key("password").Value();
  cfg.Smtp.CertFile = section.Key("cert_file").Value();
  cfg.Smtp.KeyFile = section.Key("key_file").Value();
  cfg.Smtp.FromAddress = section.Key("from_address").Value();
  cfg.Smtp.FromName = section.Key("from_name").Value();
  cfg.Smtp.EhloIdentity = section.Key("ehlo_identity").Value();
  cfg.Smtp.StartTLSPolicy = ReadStartTLSPolicy(section.Key("startTLS_policy"));
  cfg.Smtp.SkipVerify = section.Key("skip_verify").MustBool(false);

  const ini::Section emails = cfg.Raw.Section("emails");
  cfg.Smtp.SendWelcomeEmailOnSignUp = emails.Key("welcome_email_on_sign_up").MustBool(false);
  // `SplitString` separates at blanks as well as commas: `a,b  c` gives three patterns, and the
  // default gives two.
  cfg.Smtp.TemplatesPatterns =
      util::SplitString(emails.Key("templates_pattern").MustString("emails/*.html, emails/*.txt"));
  cfg.Smtp.ContentTypes = util::SplitString(emails.Key("content_types").MustString("text/html"));
}

// A refused `tags_length` returns before the cleanup settings are read, so those three fields then
// keep their earlier values.
Result<> ReadAnnotationSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("annotations");
  cfg.AnnotationCleanupJobBatchSize = section.Key("cleanupjob_batchsize").MustInt(100);
  cfg.AnnotationMaximumTagsLength = TRY(ReadTagsLength(cfg, section.Key("tags_length")));
  cfg.AlertingAnnotationCleanupSetting = ReadCleanup(cfg.Raw.Section("alerting"), "max_annotation_age");
  cfg.DashboardAnnotationCleanupSettings = ReadCleanup(cfg.Raw.Section("annotations.dashboard"), "max_age");
  cfg.APIAnnotationCleanupSettings = ReadCleanup(cfg.Raw.Section("annotations.api"), "max_age");
  return {};
}

// The keys of this section are free names that become metric labels, so each is checked before it
// is stored. The first bad one ends the loop, and the pairs before it stay in the map.
Result<> ReadEnvironmentMetrics(Cfg& cfg) {
  for (const ini::Key& key : cfg.Raw.Section("metrics.environment_info").Keys()) {
    const std::string value = key.Value();
    // A label can't begin with a digit: `1a` is refused and `_a1` passes.
    if (!prom::IsLabelName(key.Name())) {
      return errors::Format("invalid label name in [metrics.environment_info] configuration. name %q", key.Name());
    }
    // Letters outside ASCII are accepted in a value as long as the bytes are valid UTF-8: `é`
    // passes, a lone `\xff` byte does not. `%q` escapes such bytes in the message.
    if (!text::IsValidUtf8(value)) {
      return errors::Format("invalid label value in [metrics.environment_info] configuration. name %q value %q",
                            key.Name(), value);
    }
    cfg.MetricsZephrinEnvironmentInfo[key.Name()] = value;
  }
  return {};
}

// External snapshots and the removal of expired ones are on unless the file turns them off; public
// mode is off unless it is turned on.
void ReadSnapshotsSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("snapshots");
  cfg.ExternalSnapshotUrl = section.Key("external_snapshot_url").String();
  cfg.ExternalSnapshotName = section.Key("external_snapshot_name").String();
  cfg.ExternalSnapshotsEnabled = section.Key("external_enabled").MustBool(true);
  cfg.SnapshotRemoveExpired = section.Key("snapshot_remove_expired").MustBool(true);
  cfg.SnapshotPublicMode = section.Key("public_mode").MustBool(false);
}

// Depends on the document alone and returns its result, so its place among the other readers
// doesn't matter.
DashboardPreviewsSettings ReadDashboardPreviewsSettings(const ini::Document& document) {
  constexpr uint64_t MaxThreads = 20;
  const ini::Section section = document.Section("dashboard_previews.crawler");
  // The thread count is limited while it still has 64 bits. Narrowed first, 4294967297 would wrap
  // to 1; this way it becomes 20. -1 can't be read as an unsigned number and gives the default of
  // 6.
  return {.SchedulerInterval = section.Key("scheduler_interval").MustDuration(12h),
          .MaxCrawlDuration = section.Key("max_crawl_duration").MustDuration(1h),
          .RenderingTimeout = section.Key("rendering_timeout").MustDuration(20s),
          .CrawlThreadCount = static_cast<uint32_t>(std::min(section.Key("thread_count").MustUint64(6), MaxThreads))};
}

// Like the previews, this needs nothing that another reader has stored. Both intervals are
// durations and the batch size is a plain count.
SearchSettings ReadSearchSettings(const ini::Document& document) {
  const ini::Section section = document.Section("search");
  return {.FullReindexInterval = section.Key("full_reindex_interval").MustDuration(5min),
          .IndexUpdateInterval = section.Key("index_update_interval").MustDuration(10s),
          .DashboardLoadingBatchSize = section.Key("dashboard_loading_batch_size").MustInt(200)};
}

// The type is read as a word, so blanks and quotes around it are dropped. The connection string
// and the prefix are read as texts.
RemoteCacheOptions ReadRemoteCacheOptions(const ini::Document& document) {
  const ini::Section section = document.Section("remote_cache");
  return {.Name = section.Key("type").MustWord("database"),
          .ConnStr = section.Key("connstr").String(),
          .Prefix = section.Key("prefix").String(),
          .Encryption = section.Key("encryption").MustBool(false)};
}

}  // namespace lumeris::setting
