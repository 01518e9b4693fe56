#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "alertmanager/config/notifiers.h"
#include "alertmanager/config/values.h"
#include "alertmanager/timeinterval/timeinterval.h"

/// The configuration document of an alert manager. Each record checks itself when it is read from YAML; JSON is read as
/// it is. A document that has been read never changes, and its records share values such as the global URLs.
namespace lumeris::alertmanager::config {

/// The settings of receivers that have none of their own.
struct GlobalConfig {
  MetricsDuration ResolveTimeout;
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  std::string SMTPFrom;
  std::string SMTPHello;
  HostPort SMTPSmarthost;
  std::string SMTPAuthUsername;
  Secret SMTPAuthPassword;
  std::string SMTPAuthPasswordFile;
  Secret SMTPAuthSecret;
  std::string SMTPAuthIdentity;
  bool SMTPRequireTLS = false;
  std::shared_ptr<SecretURL> SlackAPIURL;
  std::string SlackAPIURLFile;
  std::shared_ptr<URL> PagerdutyURL;
  std::shared_ptr<URL> OpsGenieAPIURL;
  Secret OpsGenieAPIKey;
  std::string OpsGenieAPIKeyFile;
  std::shared_ptr<URL> WeChatAPIURL;
  Secret WeChatAPISecret;
  std::string WeChatAPICorpID;
  std::shared_ptr<URL> VictorOpsAPIURL;
  Secret VictorOpsAPIKey;
  std::shared_ptr<URL> TelegramAPIUrl;

  /// Starts from `DefaultGlobalConfig`.
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(GlobalConfig);

GlobalConfig DefaultGlobalConfig();

/// A node of the routing tree. What is empty or absent, it has from its parent.
struct Route {
  std::string Receiver;
  std::vector<std::string> GroupByStr;  ///< As written; "..." stands for all labels.
  std::vector<std::string> GroupBy;     ///< Without "...".
  bool GroupByAll = false;
  std::map<std::string, std::string> Match;
  MatchRegexps MatchRE;
  config::Matchers Matchers;
  std::vector<std::string> MuteTimeIntervals;    ///< Their names; not inherited.
  std::vector<std::string> ActiveTimeIntervals;  ///< Their names; not inherited.
  bool Continue = false;
  std::vector<Route> Routes;
  std::optional<MetricsDuration> GroupWait;
  std::optional<MetricsDuration> GroupInterval;
  std::optional<MetricsDuration> RepeatInterval;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(Route);

/// While a source alert fires, targets whose `Equal` labels have the same values are muted.
struct InhibitRule {
  std::map<std::string, std::string> SourceMatch;
  MatchRegexps SourceMatchRE;
  Matchers SourceMatchers;
  std::map<std::string, std::string> TargetMatch;
  MatchRegexps TargetMatchRE;
  Matchers TargetMatchers;
  std::vector<std::string> Equal;

  /// Whether all names are names of labels. Rules that are read from YAML have passed it.
  Result<> CheckNames() const;
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(InhibitRule);

struct Receiver {
  std::string Name;
  std::vector<EmailConfig> EmailConfigs;
  std::vector<PagerdutyConfig> PagerdutyConfigs;
  std::vector<SlackConfig> SlackConfigs;
  std::vector<WebhookConfig> WebhookConfigs;
  std::vector<OpsGenieConfig> OpsGenieConfigs;
  std::vector<WechatConfig> WechatConfigs;
  std::vector<PushoverConfig> PushoverConfigs;
  std::vector<VictorOpsConfig> VictorOpsConfigs;
  std::vector<SNSConfig> SNSConfigs;
  std::vector<TelegramConfig> TelegramConfigs;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(Receiver);

/// Time intervals under one name, as the key "mute_time_intervals" has them.
struct MuteTimeInterval {
  std::string Name;
  std::vector<timeinterval::TimeInterval> TimeIntervals;

  /// The time zones that this machine doesn't know. Intervals in them mute nothing.
  std::set<std::string> UnknownZones() const;
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(MuteTimeInterval);

/// Time intervals under one name, as the key "time_intervals" has them.
struct TimeInterval {
  std::string Name;
  std::vector<timeinterval::TimeInterval> TimeIntervals;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(TimeInterval);

struct Config {
  std::optional<GlobalConfig> Global;  ///< Present in a document that was read from YAML, and so is the route.
  std::optional<config::Route> Route;
  std::vector<InhibitRule> InhibitRules;
  std::vector<Receiver> Receivers;
  std::vector<std::string> Templates;  ///< The names of files.
  std::vector<MuteTimeInterval> MuteTimeIntervals;
  std::vector<TimeInterval> TimeIntervals;

  /// Reads and checks a whole document, and gives its receivers what they take from the global section.
  Result<> ReadYAML(const yaml::Node& node);

  /// The document as YAML, without its secrets.
  std::string String() const;
};
RECORD(Config);

}  // namespace lumeris::alertmanager::config
