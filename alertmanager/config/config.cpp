/*
 * Ties the configuration records to their keys, reads them from YAML and checks them. The
 * `ReadYAML` of a record first has `ReadOver` fill it from the node, then checks what can be
 * judged from that record alone. `Config::ReadYAML` does what takes the whole document: it fills
 * receivers from the global section, then checks that names are unique and that routes use only
 * defined ones. The first problem found ends the reading with its error. The order matters, since
 * later steps dereference or look up what earlier ones have set.
 */
#include "alertmanager/config/config.h"

#include <algorithm>

#include "alertmanager/textform/keys.h"
#include "alertmanager/textform/reading.h"
#include "base/text/format.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::config {

using textform::ReadOver;

// `smtp_require_tls` is omitted when false in JSON only. In YAML a missing key would be read back
// as the default, which is true.
DESCRIBE(GlobalConfig, KEY(ResolveTimeout, "resolve_timeout"), KEY_IF_SET(HTTPConfig, "http_config"),
         KEY_IF_SET(SMTPFrom, "smtp_from"), KEY_IF_SET(SMTPHello, "smtp_hello"),
         KEY_IF_SET(SMTPSmarthost, "smtp_smarthost"), KEY_IF_SET(SMTPAuthUsername, "smtp_auth_username"),
         KEY_IF_SET(SMTPAuthPassword, "smtp_auth_password"),
         KEY_IF_SET(SMTPAuthPasswordFile, "smtp_auth_password_file"), KEY_IF_SET(SMTPAuthSecret, "smtp_auth_secret"),
         KEY_IF_SET(SMTPAuthIdentity, "smtp_auth_identity"),
         FIELD(SMTPRequireTLS, .json = "smtp_require_tls,omitempty", .yaml = "smtp_require_tls"),
         KEY_IF_SET(SlackAPIURL, "slack_api_url"), KEY_IF_SET(SlackAPIURLFile, "slack_api_url_file"),
         KEY_IF_SET(PagerdutyURL, "pagerduty_url"), KEY_IF_SET(OpsGenieAPIURL, "opsgenie_api_url"),
         KEY_IF_SET(OpsGenieAPIKey, "opsgenie_api_key"), KEY_IF_SET(OpsGenieAPIKeyFile, "opsgenie_api_key_file"),
         KEY_IF_SET(WeChatAPIURL, "wechat_api_url"), KEY_IF_SET(WeChatAPISecret, "wechat_api_secret"),
         KEY_IF_SET(WeChatAPICorpID, "wechat_api_corp_id"), KEY_IF_SET(VictorOpsAPIURL, "victorops_api_url"),
         KEY_IF_SET(VictorOpsAPIKey, "victorops_api_key"), KEY_IF_SET(TelegramAPIUrl, "telegram_api_url"));

// `GroupBy` and `GroupByAll` have no key, since `Route::ReadYAML` derives them from `GroupByStr`.
// A route that was filled in another way has to set them itself.
DESCRIBE(Route, KEY_IF_SET(Receiver, "receiver"), KEY_IF_SET(GroupByStr, "group_by"),
         FIELD(GroupBy, .json = "-", .yaml = "-"), FIELD(GroupByAll, .json = "-", .yaml = "-"),
         KEY_IF_SET(Match, "match"), KEY_IF_SET(MatchRE, "match_re"), KEY_IF_SET(Matchers, "matchers"),
         KEY_IF_SET(MuteTimeIntervals, "mute_time_intervals"), KEY_IF_SET(ActiveTimeIntervals, "active_time_intervals"),
         FIELD(Continue, .json = "continue,omitempty", .yaml = "continue"), KEY_IF_SET(Routes, "routes"),
         KEY_IF_SET(GroupWait, "group_wait"), KEY_IF_SET(GroupInterval, "group_interval"),
         KEY_IF_SET(RepeatInterval, "repeat_interval"));

DESCRIBE(InhibitRule, KEY_IF_SET(SourceMatch, "source_match"), KEY_IF_SET(SourceMatchRE, "source_match_re"),
         KEY_IF_SET(SourceMatchers, "source_matchers"), KEY_IF_SET(TargetMatch, "target_match"),
         KEY_IF_SET(TargetMatchRE, "target_match_re"), KEY_IF_SET(TargetMatchers, "target_matchers"),
         KEY_IF_SET(Equal, "equal"));

DESCRIBE(Receiver, KEY(Name, "name"), KEY_IF_SET(EmailConfigs, "email_configs"),
         KEY_IF_SET(PagerdutyConfigs, "pagerduty_configs"), KEY_IF_SET(SlackConfigs, "slack_configs"),
         KEY_IF_SET(WebhookConfigs, "webhook_configs"), KEY_IF_SET(OpsGenieConfigs, "opsgenie_configs"),
         KEY_IF_SET(WechatConfigs, "wechat_configs"), KEY_IF_SET(PushoverConfigs, "pushover_configs"),
         KEY_IF_SET(VictorOpsConfigs, "victorops_configs"), KEY_IF_SET(SNSConfigs, "sns_configs"),
         KEY_IF_SET(TelegramConfigs, "telegram_configs"));

DESCRIBE(MuteTimeInterval, KEY(Name, "name"), KEY(TimeIntervals, "time_intervals"));
DESCRIBE(TimeInterval, KEY(Name, "name"), KEY(TimeIntervals, "time_intervals"));

DESCRIBE(Config, KEY_IF_SET(Global, "global"), KEY_IF_SET(Route, "route"), KEY_IF_SET(InhibitRules, "inhibit_rules"),
         KEY_IF_SET(Receivers, "receivers"), KEY(Templates, "templates"),
         KEY_IF_SET(MuteTimeIntervals, "mute_time_intervals"), KEY_IF_SET(TimeIntervals, "time_intervals"));

namespace {

using Names = std::set<std::string, std::less<>>;

// For fixed addresses only: a bad one can't be reported to the caller. Each call makes a new
// object, which matters because `EndWithSlash` changes URLs in place.
std::shared_ptr<URL> Service(std::string_view address) {
  return std::make_shared<URL>(MUST(ParseURL(address)));
}

Result<> CheckLabelNames(const std::map<std::string, std::string>& values) {
  for (const auto& [name, value] : values) {
    if (!IsLabelName(name)) {
      return errors::Format("invalid label name %q", name);
    }
  }
  return {};
}

/// Takes the global value if there is none yet, and tells whether there is one now.
template <class T>
bool Inherit(std::shared_ptr<T>& value, const std::shared_ptr<T>& global) {
  value = value ? value : global;
  return value != nullptr;
}

// A zero secret counts as absent, so a receiver can't replace a global secret with an empty one.
bool Inherit(Secret& value, const Secret& global) {
  value = value.IsZero() ? global : value;
  return !value.IsZero();
}

// Empty means absent here too. Callers for which the value is optional ignore the result.
bool Inherit(std::string& value, const std::string& global) {
  value = value.empty() ? global : value;
  return !value.empty();
}

// Turns "/v2" into "/v2/" and an empty path into "/". `RawPath` gets the slash only if it holds
// something, or it would become "/" beside a longer `Path`.
void EndWithSlash(URL& url) {
  if (!url.Path.ends_with('/')) {
    url.Path += '/';
    url.RawPath += url.RawPath.empty() ? "" : "/";
  }
}

Result<> Complete(EmailConfig& email, const GlobalConfig& global) {
  if (email.Smarthost.IsZero()) {
    if (global.SMTPSmarthost.IsZero()) {
      return errors::New("no global SMTP smarthost set");
    }
    email.Smarthost = global.SMTPSmarthost;
  }
  if (!Inherit(email.From, global.SMTPFrom)) {
    return errors::New("no global SMTP from set");
  }
  Inherit(email.Hello, global.SMTPHello);
  Inherit(email.AuthUsername, global.SMTPAuthUsername);
  // Password and file go together. If each were inherited alone, a receiver with its own file
  // would also get the global password and end up with both.
  if (email.AuthPassword.IsZero() && email.AuthPasswordFile.empty()) {
    email.AuthPassword = global.SMTPAuthPassword;
    email.AuthPasswordFile = global.SMTPAuthPasswordFile;
  }
  Inherit(email.AuthSecret, global.SMTPAuthSecret);
  Inherit(email.AuthIdentity, global.SMTPAuthIdentity);
  // `RequireTLS` is optional, so a receiver's explicit false holds against a global true. Only an
  // absent value is replaced.
  email.RequireTLS = email.RequireTLS.value_or(global.SMTPRequireTLS);
  return {};
}

Result<> Complete(SlackConfig& slack, const GlobalConfig& global) {
  // Either source of its own keeps both global ones away, as with the email password.
  if (!slack.APIURL && slack.APIURLFile.empty()) {
    slack.APIURL = global.SlackAPIURL;
    slack.APIURLFile = global.SlackAPIURLFile;
    if (!slack.APIURL && slack.APIURLFile.empty()) {
      return errors::New("no global Slack API URL set either inline or in a file");
    }
  }
  return {};
}

Result<> Complete(PagerdutyConfig& pagerduty, const GlobalConfig& global) {
  if (!Inherit(pagerduty.URL, global.PagerdutyURL)) {
    return errors::New("no global PagerDuty URL set");
  }
  return {};
}

Result<> Complete(OpsGenieConfig& opsgenie, const GlobalConfig& global) {
  if (!Inherit(opsgenie.APIURL, global.OpsGenieAPIURL)) {
    return errors::New("no global OpsGenie URL set");
  }
  // Must follow `Inherit`, which ensures that the pointer isn't null. The URL may be the global
  // section's own object, so the slash shows there as well, and the next receiver that shares it
  // finds it in place.
  EndWithSlash(*opsgenie.APIURL);
  if (opsgenie.APIKey.IsZero() && opsgenie.APIKeyFile.empty()) {
    opsgenie.APIKey = global.OpsGenieAPIKey;
    opsgenie.APIKeyFile = global.OpsGenieAPIKeyFile;
    if (opsgenie.APIKey.IsZero() && opsgenie.APIKeyFile.empty()) {
      return errors::New("no global OpsGenie API Key set either inline or in a file");
    }
  }
  return {};
}

Result<> Complete(WechatConfig& wechat, const GlobalConfig& global) {
  if (!Inherit(wechat.APIURL, global.WeChatAPIURL)) {
    return errors::New("no global Wechat URL set");
  }
  if (!Inherit(wechat.APISecret, global.WeChatAPISecret)) {
    return errors::New("no global Wechat ApiSecret set");
  }
  if (!Inherit(wechat.CorpID, global.WeChatAPICorpID)) {
    return errors::New("no global Wechat CorpID set");
  }
  EndWithSlash(*wechat.APIURL);
  return {};
}

Result<> Complete(VictorOpsConfig& victorops, const GlobalConfig& global) {
  if (!Inherit(victorops.APIURL, global.VictorOpsAPIURL)) {
    return errors::New("no global VictorOps URL set");
  }
  EndWithSlash(*victorops.APIURL);
  if (!Inherit(victorops.APIKey, global.VictorOpsAPIKey)) {
    return errors::New("no global VictorOps API Key set");
  }
  return {};
}

// Alone among the kinds that inherit a URL here, this one reports no error if there is none.
Result<> Complete(TelegramConfig& telegram, const GlobalConfig& global) {
  Inherit(telegram.APIUrl, global.TelegramAPIUrl);
  return {};
}

/// The other kinds take nothing but HTTP settings.
template <class Integration>
Result<> Complete(Integration& /*integration*/, const GlobalConfig& /*global*/) {
  return {};
}

/// Gives the integrations of one kind what they lack.
template <class Integration>
Result<> CompleteAll(std::vector<Integration>& integrations, const GlobalConfig& global) {
  for (Integration& integration : integrations) {
    // Kinds without a field of this name skip the step at compile time. Renaming the field in one
    // of them would therefore end its inheritance without an error.
    if constexpr (requires { integration.HTTPConfig; }) {
      Inherit(integration.HTTPConfig, global.HTTPConfig);
    }
    // Picks among the overloads declared above this template. One for a new kind that is declared
    // further down would be passed over in silence for the general one, which does nothing.
    TRY(Complete(integration, global));
  }
  return {};
}

// A new kind of integration needs a line here, or it gets nothing from the global section. The
// order decides which error is reported if several kinds lack something.
Result<> Complete(Receiver& receiver, const GlobalConfig& global) {
  TRY(CompleteAll(receiver.EmailConfigs, global));
  TRY(CompleteAll(receiver.SlackConfigs, global));
  TRY(CompleteAll(receiver.PagerdutyConfigs, global));
  TRY(CompleteAll(receiver.OpsGenieConfigs, global));
  TRY(CompleteAll(receiver.WechatConfigs, global));
  TRY(CompleteAll(receiver.VictorOpsConfigs, global));
  TRY(CompleteAll(receiver.TelegramConfigs, global));
  TRY(CompleteAll(receiver.PushoverConfigs, global));
  TRY(CompleteAll(receiver.WebhookConfigs, global));
  return CompleteAll(receiver.SNSConfigs, global);
}

// `Complete` copies these pairs as a whole, so refusing a double setting here keeps receivers from
// inheriting both halves.
Result<> CheckGlobal(const GlobalConfig& global) {
  if (global.SlackAPIURL && !global.SlackAPIURLFile.empty()) {
    return errors::New("at most one of slack_api_url & slack_api_url_file must be configured");
  }
  if (!global.OpsGenieAPIKey.IsZero() && !global.OpsGenieAPIKeyFile.empty()) {
    return errors::New("at most one of opsgenie_api_key & opsgenie_api_key_file must be configured");
  }
  if (!global.SMTPAuthPassword.IsZero() && !global.SMTPAuthPasswordFile.empty()) {
    return errors::New("at most one of smtp_auth_password & smtp_auth_password_file must be configured");
  }
  return {};
}

// Alerts enter the tree at the root, so it has to accept them all at any time and name a receiver
// for those that no child takes.
Result<> CheckRoot(const Route& root) {
  if (root.Receiver.empty()) {
    return errors::New("root route must specify a default receiver");
  }
  if (!root.Match.empty() || !root.MatchRE.empty() || !root.Matchers.empty()) {
    return errors::New("root route must not have any matchers");
  }
  if (!root.MuteTimeIntervals.empty()) {
    return errors::New("root route must not have any mute time intervals");
  }
  if (!root.ActiveTimeIntervals.empty()) {
    return errors::New("root route must not have any active time intervals");
  }
  return {};
}

// An empty receiver is fine below the root, since the route has its parent's. Children are checked
// first, so an undefined name deep in the tree is reported before one above it.
Result<> CheckReceiver(const Route& route, const Names& receivers) {
  for (const Route& child : route.Routes) {
    TRY(CheckReceiver(child, receivers));
  }
  if (!route.Receiver.empty() && !receivers.contains(route.Receiver)) {
    return errors::Format("undefined receiver %q used in route", route.Receiver);
  }
  return {};
}

Result<> CheckTimeInterval(const Route& route, const Names& intervals) {
  for (const Route& child : route.Routes) {
    TRY(CheckTimeInterval(child, intervals));
  }
  // Both lists draw on the same set of names, so an interval from either section of the document
  // can serve to mute or to activate.
  for (const auto* names : {&route.ActiveTimeIntervals, &route.MuteTimeIntervals}) {
    for (const std::string& name : *names) {
      if (!intervals.contains(name)) {
        return errors::Format("undefined time interval %q used in route", name);
      }
    }
  }
  return {};
}

}  // namespace

// Slack, the SMTP smarthost and the SMTP sender have no default, so a receiver that needs them
// fails unless the document gives them. The URLs are new objects on each call; a slash added while
// one document is read doesn't reach another.
GlobalConfig DefaultGlobalConfig() {
  GlobalConfig global;
  global.ResolveTimeout = 5min;
  global.HTTPConfig = std::make_shared<HTTPClientConfig>();
  global.SMTPHello = "localhost";
  global.SMTPRequireTLS = true;
  global.PagerdutyURL = Service("https://events.pagerduty.com/v2/enqueue");
  global.OpsGenieAPIURL = Service("https://api.opsgenie.com/");
  global.WeChatAPIURL = Service("https://qyapi.weixin.qq.com/cgi-bin/");
  global.VictorOpsAPIURL = Service("https://alert.victorops.com/integrations/generic/20131114/alert/");
  global.TelegramAPIUrl = Service("https://api.telegram.org");
  return global;
}

Result<> GlobalConfig::ReadYAML(const yaml::Node& node) {
  return ReadOver(DefaultGlobalConfig(), node, *this);
}

Result<> Route::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  TRY(CheckLabelNames(Match));
  // Sorts the written list: "a", "b" fills `GroupBy`, while "..." sets the flag and adds no label.
  for (const std::string& label : GroupByStr) {
    if (label == "...") {
      GroupByAll = true;
    } else if (!IsLabelName(label)) {
      return errors::Format("invalid label name %q in group_by list", label);
    } else {
      GroupBy.push_back(label);
    }
  }
  // Checked after the loop because "..." may stand before or after the other labels.
  if (GroupByAll && !GroupBy.empty()) {
    return errors::New("cannot have wildcard group_by (`...`) and other other labels at the same time");
  }
  Names seen;
  for (const std::string& label : GroupBy) {
    if (!seen.insert(label).second) {
      return errors::Format("duplicated label %q in group_by", label);
    }
  }
  // An absent interval is an empty optional, which doesn't equal zero. It passes and is taken from
  // the parent; only a written zero is refused.
  if (GroupInterval == Duration::zero()) {
    return errors::New("group_interval cannot be zero");
  }
  if (RepeatInterval == Duration::zero()) {
    return errors::New("repeat_interval cannot be zero");
  }
  return {};
}

Result<> InhibitRule::CheckNames() const {
  for (const std::string& name : Equal) {
    if (!IsLabelName(name)) {
      return errors::Format("%q is not a valid label name", name);
    }
  }
  TRY(CheckLabelNames(SourceMatch));
  return CheckLabelNames(TargetMatch);
}

Result<> InhibitRule::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  return CheckNames();
}

Result<> Receiver::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  if (Name.empty()) {
    return errors::New("missing name in receiver");
  }
  return {};
}

// A zone that fails to load causes no error, its name is just collected. The set holds it once,
// however many intervals use it.
std::set<std::string> MuteTimeInterval::UnknownZones() const {
  std::set<std::string> unknown;
  for (const timeinterval::TimeInterval& interval : TimeIntervals) {
    if (!Zone::Load(interval.Location.Name)) {
      unknown.insert(interval.Location.Name);
    }
  }
  return unknown;
}

Result<> MuteTimeInterval::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  if (Name.empty()) {
    return errors::New("missing name in mute time interval");
  }
  return {};
}

Result<> TimeInterval::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  if (Name.empty()) {
    return errors::New("missing name in time interval");
  }
  return {};
}

Result<> Config::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  // From here on `Global` has a value, so the steps below may dereference it even if the document
  // has no global section.
  if (!Global) {
    Global = DefaultGlobalConfig();
  }
  TRY(CheckGlobal(*Global));

  Names receivers;
  for (Receiver& receiver : Receivers) {
    // The set serves twice: it finds duplicates now and is what the names in routes are checked
    // against later. It must be complete before `CheckReceiver` runs.
    if (!receivers.insert(receiver.Name).second) {
      return errors::Format("notification config name %q is not unique", receiver.Name);
    }
    TRY(Complete(receiver, *Global));
  }

  // Has to come before the checks below, which dereference the route.
  if (!Route) {
    return errors::New("no routes provided");
  }
  TRY(CheckRoot(*Route));
  TRY(CheckReceiver(*Route, receivers));

  // One set for both sections, so that a name used in a route means one thing. If "weekend" stands
  // in both, the second loop refuses it.
  Names intervals;
  for (const MuteTimeInterval& interval : MuteTimeIntervals) {
    if (!intervals.insert(interval.Name).second) {
      return errors::Format("mute time interval %q is not unique", interval.Name);
    }
  }
  for (const TimeInterval& interval : TimeIntervals) {
    if (!intervals.insert(interval.Name).second) {
      return errors::Format("time interval %q is not unique", interval.Name);
    }
  }
  return CheckTimeInterval(*Route, intervals);
}

// A failure to write the document becomes the returned text, so callers get a string either way.
std::string Config::String() const {
  return TRY_OR(yaml::Marshal(*this), text::Format("<error creating config string: %s>", error));
}

}  // namespace lumeris::alertmanager::config
