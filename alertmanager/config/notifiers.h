/*
 * Declares one struct per kind of integration, each derived from NotifierConfig so that the choice
 * about resolved alerts is read and asked for in the same way. Larger kinds are built from small
 * records, such as the fields and actions of a Slack message, some of which check themselves while
 * being read. Members are public and can be changed after reading, which is how global values get
 * in; the checks of ReadYAML do not run again then.
 */
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "alertmanager/config/http.h"

/// The settings of each kind of integration. Reading one from YAML starts from the defaults of its kind and checks the
/// outcome; JSON is read as it is. What is empty then, the document fills in from its global section.
namespace lumeris::alertmanager::config {

struct NotifierConfig {
  // False unless the defaults of a kind turn it on. The V keeps the name apart from the method
  // SendResolved.
  bool VSendResolved = false;

  /// Whether to notify of resolved alerts too.
  bool SendResolved() const { return VSendResolved; }
};
RECORD(NotifierConfig);

struct EmailConfig : NotifierConfig {
  std::string To;
  std::string From;
  std::string Hello;
  HostPort Smarthost;
  std::string AuthUsername;
  Secret AuthPassword;
  std::string AuthPasswordFile;
  Secret AuthSecret;
  std::string AuthIdentity;
  std::map<std::string, std::string> Headers;  ///< By canonical names, such as "Reply-To".
  std::string HTML;
  std::string Text;
  // Empty when the document does not say, which a plain bool could not tell from an explicit
  // false.
  std::optional<bool> RequireTLS;
  std::optional<config::TLSConfig> TLSConfig;

  // Fails without a recipient or when two header names differ only in case, and leaves Headers
  // under canonical names.
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(EmailConfig);

struct PagerdutyImage {
  std::string Src;
  std::string Alt;
  std::string Href;
};
RECORD(PagerdutyImage);

struct PagerdutyLink {
  std::string Href;
  std::string Text;
};
RECORD(PagerdutyLink);

struct PagerdutyConfig : NotifierConfig {
  // Null until set. Once completed, it may point to the very object of the global section, so a
  // change made through one config shows in the others that share it.
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  Secret ServiceKey;
  Secret RoutingKey;
  // The type carries its namespace because the member has the same name.
  std::shared_ptr<config::URL> URL;
  std::string Client;
  std::string ClientURL;
  std::string Description;
  // After reading from YAML this also holds the default entries whose names the document did not
  // use.
  std::map<std::string, std::string> Details;
  std::vector<PagerdutyImage> Images;
  std::vector<PagerdutyLink> Links;
  std::string Severity;
  std::string Class;
  std::string Component;
  std::string Group;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(PagerdutyConfig);

struct SlackField {
  std::string Title;
  std::string Value;
  // Unset is kept apart from false, so a field can leave the choice open; SlackConfig has a plain
  // ShortFields flag beside it.
  std::optional<bool> Short;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(SlackField);

struct SlackConfirmationField {
  std::string Text;
  std::string Title;
  std::string OkText;
  std::string DismissText;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(SlackConfirmationField);

/// A button: with a `URL` a link, otherwise known by its `Name`.
struct SlackAction {
  std::string Type;
  std::string Text;
  std::string URL;
  std::string Style;
  std::string Name;
  std::string Value;
  // Reset by ReadYAML when URL is set, as are Name and Value.
  std::optional<SlackConfirmationField> ConfirmField;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(SlackAction);

struct SlackConfig : NotifierConfig {
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  // Of another type than the URLs of most other kinds, since this address is itself a secret.
  // After ReadYAML it is not set together with APIURLFile.
  std::shared_ptr<SecretURL> APIURL;
  std::string APIURLFile;
  std::string Channel;
  std::string Username;
  std::string Color;
  std::string Title;
  std::string TitleLink;
  std::string Pretext;
  std::string Text;
  std::vector<SlackField> Fields;
  bool ShortFields = false;
  std::string Footer;
  std::string Fallback;
  std::string CallbackID;
  std::string IconEmoji;
  std::string IconURL;
  std::string ImageURL;
  std::string ThumbURL;
  bool LinkNames = false;
  std::vector<std::string> MrkdwnIn;
  std::vector<SlackAction> Actions;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(SlackConfig);

struct WebhookConfig : NotifierConfig {
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  // Never null after a successful ReadYAML, but null in a default-constructed config.
  std::shared_ptr<config::URL> URL;
  uint64_t MaxAlerts = 0;  ///< How many alerts one message may hold; 0 for any number.

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(WebhookConfig);

struct OpsGenieConfigResponder {
  std::string ID;
  std::string Name;
  std::string Username;
  // Compared without regard to case against team, teams, user, escalation and schedule.
  std::string Type;
};
RECORD(OpsGenieConfigResponder);

struct OpsGenieConfig : NotifierConfig {
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  Secret APIKey;
  std::string APIKeyFile;
  std::shared_ptr<config::URL> APIURL;
  std::string Message;
  std::string Description;
  std::string Source;
  std::map<std::string, std::string> Details;
  std::string Entity;
  // ReadYAML checks these one by one, as OpsGenieConfigResponder has no check of its own.
  std::vector<OpsGenieConfigResponder> Responders;
  std::string Actions;
  std::string Tags;
  std::string Note;
  std::string Priority;
  bool UpdateAlerts = false;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(OpsGenieConfig);

struct WechatConfig : NotifierConfig {
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  Secret APISecret;
  std::string CorpID;
  std::string Message;
  std::shared_ptr<config::URL> APIURL;
  std::string ToUser;
  std::string ToParty;
  std::string ToTag;
  std::string AgentID;
  // Either text or markdown after ReadYAML, which turns an empty value into text.
  std::string MessageType;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(WechatConfig);

struct PushoverConfig : NotifierConfig {
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  Secret UserKey;
  Secret Token;
  std::string Title;
  std::string Message;
  std::string URL;
  std::string URLTitle;
  std::string Sound;
  // A string rather than a number because it may hold a template, as its default does.
  std::string Priority;
  PlainDuration Retry;
  PlainDuration Expire;
  bool HTML = false;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(PushoverConfig);

struct VictorOpsConfig : NotifierConfig {
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  Secret APIKey;
  Secret APIKeyFile;
  std::shared_ptr<config::URL> APIURL;
  std::string RoutingKey;
  std::string MessageType;
  std::string StateMessage;
  std::string EntityDisplayName;
  std::string MonitoringTool;
  // Must not use the names of the fixed fields, such as routing_key or entity_id; ReadYAML refuses
  // them.
  std::map<std::string, std::string> CustomFields;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(VictorOpsConfig);

struct SNSConfig : NotifierConfig {
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  std::string APIUrl;
  // Held by value, so it is there even when the document has no sigv4 section; its fields are
  // empty then, which its own check accepts.
  SigV4Config Sigv4;
  // Exactly one of TopicARN, PhoneNumber and TargetARN is set after a successful ReadYAML.
  std::string TopicARN;
  std::string PhoneNumber;
  std::string TargetARN;
  std::string Subject;
  std::string Message;
  std::map<std::string, std::string> Attributes;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(SNSConfig);

struct TelegramConfig : NotifierConfig {
  std::shared_ptr<HTTPClientConfig> HTTPConfig;
  std::shared_ptr<URL> APIUrl;
  Secret BotToken;
  // Signed and 64 bits wide, as ids can be negative and beyond the range of 32 bits. Zero means
  // not given.
  int64_t ChatID = 0;
  std::string Message;
  bool DisableNotifications = false;
  std::string ParseMode;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(TelegramConfig);

}  // namespace lumeris::alertmanager::config
