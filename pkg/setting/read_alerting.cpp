// The two alerting systems: which one runs, and with what limits.

#include <algorithm>

#include "base/text/numbers.h"
#include "base/time/duration_text.h"
#include "pkg/setting/readers.h"
#include "pkg/util/strings.h"

namespace lumeris::setting {
namespace {

using std::chrono::seconds;

// The step of rule evaluation: `ReadEvaluationLimits` accepts only whole multiples of it as the
// minimum interval.
constexpr Duration BaseInterval = 10s;
constexpr Duration UsualEvaluationTimeout = 30s;
// The fallback in both sections. `WithLegacyFallback` compares against it, so the two readers must
// share one value, or an untouched limit would look like a chosen one.
constexpr int64_t UsualMaxAttempts = 3;

// The route names its receiver, so `zephrin-default-email` must be the same in both places when
// one is changed.
constexpr std::string_view DefaultAlertmanagerConfiguration = R"({
	"alertmanager_config": {
		"route": {
			"receiver": "zephrin-default-email",
			"group_by": ["zephrin_folder", "alertname"]
		},
		"receivers": [{
			"name": "zephrin-default-email",
			"zephrin_managed_receiver_configs": [{
				"uid": "",
				"name": "email receiver",
				"type": "email",
				"isDefault": true,
				"settings": {
					"addresses": "<alerts@example.org>"
				}
			}]
		}]
	}
}
)";

// The fallback is written out as text and parsed back, so `ParseExtendedDuration` must understand
// whatever `FormatDuration` writes for it.
Result<Duration> ReadExtendedDuration(const ini::Key& key, Duration fallback) {
  return TRY_OR(ParseExtendedDuration(key.MustWord(FormatDuration(fallback))), key.WrapError(error));
}

/// Whether unified alerting runs. Also settles the legacy switch, so that never both are on.
Result<bool> DecideEnabled(Cfg& cfg, const ini::Key& key) {
  std::optional<bool>& legacy = cfg.LegacyAlerting.Enabled;
  if (key.MustWord().empty()) {
    const bool deprecatedToggle = cfg.IsFeatureToggleEnabled("ngalert");
    if (deprecatedToggle) {
      cfg.Logger.Warn("ngalert feature flag is deprecated: use unified alerting enabled setting instead");
    }
    // With no word from [unified_alerting], the new system wins even over `enabled = true` in
    // [alerting], which is turned off here. If neither the toggle nor the legacy switch was set,
    // the legacy switch stays empty.
    if (deprecatedToggle || legacy.has_value()) {
      legacy = false;
    }
    return true;
  }
  const std::optional<bool> unified = key.Bool();
  if (!unified) {
    return errors::Format("invalid value %s, should be either true or false", key.Value());
  }
  // An empty legacy switch does not equal true, so only an explicit true conflicts.
  if (*unified && legacy == true) {
    return errors::New(
        "legacy and unified alerting cannot both be enabled at the same time, please disable one of them and restart "
        "Lumeris");
  }
  // An explicit legacy choice stays, so both systems can be off. An empty one becomes the opposite
  // of the unified switch: unified false turns the legacy system on.
  legacy = legacy.value_or(!*unified);
  return *unified;
}

/// A pause between two rounds of the same work, which must not follow each other without end.
Result<Duration> ReadPollInterval(const ini::Key& key) {
  // A zero or negative pause becomes one second; text that cannot be parsed is an error instead.
  return std::max<Duration>(TRY(ReadExtendedDuration(key, 1min)), 1s);
}

Result<> ReadPollingAndCluster(UnifiedAlertingSettings& settings, const ini::Section& section) {
  settings.AdminConfigPollInterval = TRY(ReadPollInterval(section.Key("admin_config_poll_interval")));
  settings.AlertmanagerConfigPollInterval = TRY(ReadPollInterval(section.Key("alertmanager_config_poll_interval")));
  settings.HAPeerTimeout = TRY(ReadExtendedDuration(section.Key("ha_peer_timeout"), 15s));
  settings.HAGossipInterval = TRY(ReadExtendedDuration(section.Key("ha_gossip_interval"), 200ms));
  settings.HAPushPullInterval = TRY(ReadExtendedDuration(section.Key("ha_push_pull_interval"), 1min));
  settings.HAListenAddr = section.Key("ha_listen_address").MustString("0.0.0.0:9094");
  settings.HAAdvertiseAddr = section.Key("ha_advertise_address").String();
  // An unset key is not split at all, so the peers stay as they were.
  if (const std::string peers = section.Key("ha_peers").String(); !peers.empty()) {
    settings.HAPeers = SplitAtCommas(peers);
  }
  return {};
}

/// A limit that has its usual value in [unified_alerting] is taken from [alerting], which older installations set.
template <class T>
T WithLegacyFallback(const Cfg& cfg, T value, T usual, T legacyValue, std::string_view legacyKey) {
  // With a usual value of 3, a unified 4 beats a legacy 5, but a unified 3 gives way to it. A 3
  // that was written on purpose cannot be told from an unset key. If the legacy value is the usual
  // one too, nothing is taken over and no warning appears.
  if (value != usual || legacyValue == usual) {
    return value;
  }
  cfg.Logger.Warn(
      text::Format("falling back to legacy setting of '%s'; please use the configuration option in the "
                   "`unified_alerting` section if Lumeris alerts are enabled.",
                   legacyKey));
  return legacyValue;
}

// Needs [alerting] to be read before, for the legacy limits, and `settings.Enabled` to be decided,
// for the warning about attempts.
Result<> ReadEvaluationLimits(Cfg& cfg, const ini::Section& section) {
  UnifiedAlertingSettings& settings = cfg.UnifiedAlerting;
  const LegacyAlertingSettings& legacy = cfg.LegacyAlerting;

  const bool execute = section.Key("execute_alerts").MustBool(true);
  settings.ExecuteAlerts = WithLegacyFallback(cfg, execute, true, legacy.ExecuteAlerts, "execute_alerts");

  const ini::Key timeoutKey = section.Key("evaluation_timeout");
  // Unreadable text becomes 0s, so it shares the path of a written zero or negative timeout: the
  // usual value stands in for it, and a legacy timeout may then replace that.
  const Duration timeout = ReadExtendedDuration(timeoutKey, UsualEvaluationTimeout).Or(0s);
  settings.EvaluationTimeout =
      WithLegacyFallback(cfg, timeout > 0s ? timeout : UsualEvaluationTimeout, UsualEvaluationTimeout,
                         legacy.EvaluationTimeout, "evaluation_timeout_seconds");
  // Reported after the fallback, so that the message names the timeout in force: with `abc` here
  // and 45 in [alerting] that is 45 seconds.
  if (timeout <= 0s) {
    timeoutKey.ReportUnreadable(FormatDuration(settings.EvaluationTimeout));
  }

  const int64_t attempts = section.Key("max_attempts").MustInt(UsualMaxAttempts);
  // The legacy engine makes one attempt even when it is told to make none.
  const int64_t legacyAttempts = std::max<int64_t>(legacy.MaxAttempts, 1);
  // A unified 0 differs from the usual 3 and is kept, with the warning below. A legacy 0 counts as
  // 1 and is taken over as that.
  settings.MaxAttempts = WithLegacyFallback(cfg, attempts, UsualMaxAttempts, legacyAttempts, "max_attempts");
  if (settings.MaxAttempts < 1 && settings.IsEnabled()) {
    cfg.Logger.Warn("No alert rule is evaluated, for max_attempts of [unified_alerting] is below 1", "max_attempts",
                    settings.MaxAttempts);
  }

  const ini::Key intervalKey = section.Key("min_interval");
  const Result<Duration> interval = ReadExtendedDuration(intervalKey, BaseInterval);
  // The legacy default of one second is raised to the base interval and so counts as usual, which
  // keeps it from being taken over. A legacy 60 gives one minute.
  const Duration legacyInterval = std::max<Duration>(seconds(legacy.MinIntervalSeconds), BaseInterval);
  settings.MinInterval =
      WithLegacyFallback(cfg, interval.Or(BaseInterval), BaseInterval, legacyInterval, "min_interval_seconds");
  if (!interval) {
    intervalKey.ReportUnreadable(FormatDuration(settings.MinInterval));
  }
  // 10s itself passes and 5s fails. Zero must be caught here, for it would pass the check for
  // multiples. A legacy interval goes through both checks as well.
  if (settings.MinInterval < BaseInterval) {
    return errors::Format("value of setting 'min_interval' should be greater than the base interval (%v)",
                          BaseInterval);
  }
  // 30s passes and 25s fails, since 25 leaves a remainder of 5.
  if (settings.MinInterval % BaseInterval != 0s) {
    return errors::Format("value of setting 'min_interval' should be times of base interval (%v)", BaseInterval);
  }
  settings.BaseInterval = BaseInterval;
  // At least a minute, yet never below the minimum: a minimum of 10s gives 1m, one of 2m gives 2m.
  settings.DefaultRuleEvaluationInterval = std::max<Duration>(1min, settings.MinInterval);
  return {};
}

/// Without any time each evaluation fails.
Duration ReadLegacyTimeout(const ini::Key& key) {
  // Dividing one duration by another gives a plain number, here 30.
  constexpr int64_t UsualSeconds = UsualEvaluationTimeout / 1s;
  const int64_t written = key.MustInt(UsualSeconds);
  if (written > 0) {
    return SpanOf(written, 1s);
  }
  // Reached for zero and negative numbers: both are reported and replaced by 30 seconds.
  key.ReportUnreadable(text::FormatInt(UsualSeconds));
  return UsualEvaluationTimeout;
}

UnifiedAlertingScreenshotSettings ReadScreenshots(const ini::Section& section) {
  return {.Capture = section.Key("capture").MustBool(false),
          .MaxConcurrentScreenshots = section.Key("max_concurrent_screenshots").MustInt(5),
          .UploadExternalImageStorage = section.Key("upload_external_image_storage").MustBool(false)};
}

}  // namespace

// Must run before `ReadUnifiedAlertingSettings`, which takes limits from here and may change
// `Enabled`.
void ReadAlertingSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("alerting");
  LegacyAlertingSettings& settings = cfg.LegacyAlerting;
  // Kept optional, for `DecideEnabled` treats an unset switch differently from an explicit false.
  settings.Enabled = section.Key("enabled").Bool();
  if (!settings.Enabled) {
    section.Key("enabled").ReportUnreadable("what [unified_alerting] decides");
  }
  settings.ExecuteAlerts = section.Key("execute_alerts").MustBool(true);
  settings.RenderLimit = section.Key("concurrent_render_limit").MustInt(5);
  settings.ErrorOrTimeout = section.Key("error_or_timeout").MustWord("alerting");
  settings.NoDataOrNullValues = section.Key("nodata_or_nullvalues").MustWord("no_data");
  settings.EvaluationTimeout = ReadLegacyTimeout(section.Key("evaluation_timeout_seconds"));
  settings.NotificationTimeout = SpanOf(section.Key("notification_timeout_seconds").MustInt(30), 1s);
  // Kept as written, even below 1; `ReadEvaluationLimits` raises its own copy.
  settings.MaxAttempts = section.Key("max_attempts").MustInt(UsualMaxAttempts);
  settings.MinIntervalSeconds = section.Key("min_interval_seconds").MustInt(1);
}

void ReadNotificationServicesSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("notification_services");
  // An unset key gives the public address of the service, so a setting is needed only to send
  // messages elsewhere, such as through a relay.
  cfg.NotificationServices = {
      .SlackURL = section.Key("slack_url").MustString("https://slack.com"),
      .TelegramURL = section.Key("telegram_url").MustString("https://api.telegram.org"),
      .LineURL = section.Key("line_url").MustString("https://notify-api.line.me"),
      .ThreemaURL = section.Key("threema_url").MustString("https://msgapi.threema.ch"),
      .PagerdutyURL = section.Key("pagerduty_url").MustString("https://events.pagerduty.com"),
      .OpsgenieURL = section.Key("opsgenie_url").MustString("https://api.opsgenie.com"),
      .PushoverURL = section.Key("pushover_url").MustString("https://api.pushover.net"),
      .WeComURL = section.Key("wecom_url").MustString("https://qyapi.weixin.qq.com"),
  };
}

// The order matters: the switch is decided first because the limits ask whether the system runs.
// Any error stops the reading and leaves the later settings unread.
Result<> ReadUnifiedAlertingSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("unified_alerting");
  UnifiedAlertingSettings& settings = cfg.UnifiedAlerting;
  settings.Enabled = TRY_OR(DecideEnabled(cfg, section.Key("enabled")),
                            errors::Format("failed to read unified alerting enabled setting: %w", error));
  for (const std::string& id : util::SplitString(section.Key("disabled_orgs").MustWord())) {
    // One id that is no number fails the whole start, so a mistyped entry cannot leave an org
    // enabled unnoticed.
    settings.DisabledOrgs.insert(TRY_OR(text::ParseInt(id), section.Key("disabled_orgs").WrapError(error)));
  }
  TRY(ReadPollingAndCluster(settings, section));
  TRY(ReadEvaluationLimits(cfg, section));
  settings.DefaultConfiguration = DefaultAlertmanagerConfiguration;
  settings.Screenshots = ReadScreenshots(cfg.Raw.Section("unified_alerting.screenshots"));

  const std::vector<std::string> labels =
      util::SplitString(cfg.Raw.Section("unified_alerting.reserved_labels").Key("disabled_labels").String());
  settings.ReservedLabels.DisabledLabels.insert(labels.begin(), labels.end());
  return {};
}

}  // namespace lumeris::setting
