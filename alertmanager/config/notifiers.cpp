/*
 * Gives each kind of integration its keys, its defaults and its checks. A ReadYAML method hands
 * the defaults of its kind to ReadOver together with the node, then checks the merged outcome in
 * the object itself and in some kinds tidies it up. The checks must come after ReadOver, since
 * before it the fields do not hold what the document says. Settings that may still come from the
 * global section, such as the Slack URL, are not demanded here. A method that fails may leave its
 * object already filled in.
 */
#include "alertmanager/config/notifiers.h"

#include "alertmanager/textform/keys.h"
#include "alertmanager/textform/reading.h"
#include "base/http/header.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"

namespace lumeris::alertmanager::config {

using textform::ReadOver;

// Written even when false, because the default depends on the kind: a PagerDuty config that says
// false would otherwise be read back as true.
DESCRIBE(NotifierConfig, KEY(VSendResolved, "send_resolved"));

DESCRIBE(EmailConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(To, "to"), KEY_IF_SET(From, "from"),
         KEY_IF_SET(Hello, "hello"), KEY_IF_SET(Smarthost, "smarthost"), KEY_IF_SET(AuthUsername, "auth_username"),
         KEY_IF_SET(AuthPassword, "auth_password"), KEY_IF_SET(AuthPasswordFile, "auth_password_file"),
         KEY_IF_SET(AuthSecret, "auth_secret"), KEY_IF_SET(AuthIdentity, "auth_identity"),
         KEY_IF_SET(Headers, "headers"), KEY_IF_SET(HTML, "html"), KEY_IF_SET(Text, "text"),
         KEY_IF_SET(RequireTLS, "require_tls"), KEY_IF_SET(TLSConfig, "tls_config"));

DESCRIBE(PagerdutyImage, KEY_IF_SET(Src, "src"), KEY_IF_SET(Alt, "alt"), KEY_IF_SET(Href, "href"));

DESCRIBE(PagerdutyLink, KEY_IF_SET(Href, "href"), KEY_IF_SET(Text, "text"));

DESCRIBE(PagerdutyConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"),
         KEY_IF_SET(ServiceKey, "service_key"), KEY_IF_SET(RoutingKey, "routing_key"), KEY_IF_SET(URL, "url"),
         KEY_IF_SET(Client, "client"), KEY_IF_SET(ClientURL, "client_url"), KEY_IF_SET(Description, "description"),
         KEY_IF_SET(Details, "details"), KEY_IF_SET(Images, "images"), KEY_IF_SET(Links, "links"),
         KEY_IF_SET(Severity, "severity"), KEY_IF_SET(Class, "class"), KEY_IF_SET(Component, "component"),
         KEY_IF_SET(Group, "group"));

DESCRIBE(SlackField, KEY_IF_SET(Title, "title"), KEY_IF_SET(Value, "value"), KEY_IF_SET(Short, "short"));

DESCRIBE(SlackConfirmationField, KEY_IF_SET(Text, "text"), KEY_IF_SET(Title, "title"), KEY_IF_SET(OkText, "ok_text"),
         KEY_IF_SET(DismissText, "dismiss_text"));

DESCRIBE(SlackAction, KEY_IF_SET(Type, "type"), KEY_IF_SET(Text, "text"), KEY_IF_SET(URL, "url"),
         KEY_IF_SET(Style, "style"), KEY_IF_SET(Name, "name"), KEY_IF_SET(Value, "value"),
         KEY_IF_SET(ConfirmField, "confirm"));

// With FIELD the two formats can differ: short_fields and link_names are left out of JSON when
// false but still written in YAML.
DESCRIBE(SlackConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"), KEY_IF_SET(APIURL, "api_url"),
         KEY_IF_SET(APIURLFile, "api_url_file"), KEY_IF_SET(Channel, "channel"), KEY_IF_SET(Username, "username"),
         KEY_IF_SET(Color, "color"), KEY_IF_SET(Title, "title"), KEY_IF_SET(TitleLink, "title_link"),
         KEY_IF_SET(Pretext, "pretext"), KEY_IF_SET(Text, "text"), KEY_IF_SET(Fields, "fields"),
         FIELD(ShortFields, .json = "short_fields,omitempty", .yaml = "short_fields"), KEY_IF_SET(Footer, "footer"),
         KEY_IF_SET(Fallback, "fallback"), KEY_IF_SET(CallbackID, "callback_id"), KEY_IF_SET(IconEmoji, "icon_emoji"),
         KEY_IF_SET(IconURL, "icon_url"), KEY_IF_SET(ImageURL, "image_url"), KEY_IF_SET(ThumbURL, "thumb_url"),
         FIELD(LinkNames, .json = "link_names,omitempty", .yaml = "link_names"), KEY_IF_SET(MrkdwnIn, "mrkdwn_in"),
         KEY_IF_SET(Actions, "actions"));

// A max_alerts of 0 is written out too, as it has a meaning of its own: no limit.
DESCRIBE(WebhookConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"), KEY(URL, "url"),
         KEY(MaxAlerts, "max_alerts"));

DESCRIBE(OpsGenieConfigResponder, KEY_IF_SET(ID, "id"), KEY_IF_SET(Name, "name"), KEY_IF_SET(Username, "username"),
         KEY_IF_SET(Type, "type"));

DESCRIBE(OpsGenieConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"), KEY_IF_SET(APIKey, "api_key"),
         KEY_IF_SET(APIKeyFile, "api_key_file"), KEY_IF_SET(APIURL, "api_url"), KEY_IF_SET(Message, "message"),
         KEY_IF_SET(Description, "description"), KEY_IF_SET(Source, "source"), KEY_IF_SET(Details, "details"),
         KEY_IF_SET(Entity, "entity"), KEY_IF_SET(Responders, "responders"), KEY_IF_SET(Actions, "actions"),
         KEY_IF_SET(Tags, "tags"), KEY_IF_SET(Note, "note"), KEY_IF_SET(Priority, "priority"),
         KEY_IF_SET(UpdateAlerts, "update_alerts"));

DESCRIBE(WechatConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"),
         KEY_IF_SET(APISecret, "api_secret"), KEY_IF_SET(CorpID, "corp_id"), KEY_IF_SET(Message, "message"),
         KEY_IF_SET(APIURL, "api_url"), KEY_IF_SET(ToUser, "to_user"), KEY_IF_SET(ToParty, "to_party"),
         KEY_IF_SET(ToTag, "to_tag"), KEY_IF_SET(AgentID, "agent_id"), KEY_IF_SET(MessageType, "message_type"));

DESCRIBE(PushoverConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"),
         KEY_IF_SET(UserKey, "user_key"), KEY_IF_SET(Token, "token"), KEY_IF_SET(Title, "title"),
         KEY_IF_SET(Message, "message"), KEY_IF_SET(URL, "url"), KEY_IF_SET(URLTitle, "url_title"),
         KEY_IF_SET(Sound, "sound"), KEY_IF_SET(Priority, "priority"), KEY_IF_SET(Retry, "retry"),
         KEY_IF_SET(Expire, "expire"), FIELD(HTML, .json = "html,omitempty", .yaml = "html"));

// The keys given with KEY are written even when empty. A state_message emptied on purpose would
// otherwise get its default template back at the next reading.
DESCRIBE(VictorOpsConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"),
         KEY_IF_SET(APIKey, "api_key"), KEY_IF_SET(APIKeyFile, "api_key_file"), KEY(APIURL, "api_url"),
         KEY(RoutingKey, "routing_key"), KEY(MessageType, "message_type"), KEY(StateMessage, "state_message"),
         KEY(EntityDisplayName, "entity_display_name"), KEY(MonitoringTool, "monitoring_tool"),
         KEY_IF_SET(CustomFields, "custom_fields"));

DESCRIBE(SNSConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"), KEY_IF_SET(APIUrl, "api_url"),
         KEY(Sigv4, "sigv4"), KEY_IF_SET(TopicARN, "topic_arn"), KEY_IF_SET(PhoneNumber, "phone_number"),
         KEY_IF_SET(TargetARN, "target_arn"), KEY_IF_SET(Subject, "subject"), KEY_IF_SET(Message, "message"),
         KEY_IF_SET(Attributes, "attributes"));

// The token and the chat have shorter names in JSON than in YAML, so renaming a key for one format
// must not touch the other.
DESCRIBE(TelegramConfig, EMBEDDED(NotifierConfig), KEY_IF_SET(HTTPConfig, "http_config"),
         FIELD(APIUrl, .json = "api_url,omitempty", .yaml = "api_url"),
         FIELD(BotToken, .json = "token,omitempty", .yaml = "bot_token,omitempty"),
         FIELD(ChatID, .json = "chat,omitempty", .yaml = "chat_id,omitempty"), KEY_IF_SET(Message, "message"),
         KEY_IF_SET(DisableNotifications, "disable_notifications"), KEY_IF_SET(ParseMode, "parse_mode"));

namespace {

/// The text that renders one of the default templates.
std::string Rendered(std::string_view name) {
  // The %q puts the name in quotes, so slack.default.title gives {{ template "slack.default.title"
  // . }}.
  return text::Format("{{ template %q . }}", name);
}

// Starts the kinds that notify of resolved alerts unless told otherwise. Settings must derive from
// NotifierConfig, whose own default is false.
template <class Settings>
Settings SendingResolved() {
  Settings settings;
  settings.VSendResolved = true;
  return settings;
}

// Returns a reference to one static map. PagerdutyConfig::ReadYAML calls this twice to get begin
// and end, which would belong to different maps if the map were returned by value.
const std::map<std::string, std::string>& DefaultPagerdutyDetails() {
  static const std::map<std::string, std::string> details{
      {"firing", R"({{ template "pagerduty.default.instances" .Alerts.Firing }})"},
      {"resolved", R"({{ template "pagerduty.default.instances" .Alerts.Resolved }})"},
      {"num_firing", "{{ .Alerts.Firing | len }}"},
      {"num_resolved", "{{ .Alerts.Resolved | len }}"},
  };
  return details;
}

PagerdutyConfig DefaultPagerdutyConfig() {
  auto config = SendingResolved<PagerdutyConfig>();
  config.Client = Rendered("pagerduty.default.client");
  config.ClientURL = Rendered("pagerduty.default.clientURL");
  // Spelled out because there is no space before the closing braces, unlike in what Rendered
  // gives. Using Rendered here would change the text of written documents.
  config.Description = R"({{ template "pagerduty.default.description" .}})";
  return config;
}

// Does not go through SendingResolved, so Slack stays silent about resolved alerts unless
// send_resolved is set.
SlackConfig DefaultSlackConfig() {
  SlackConfig config;
  config.Username = Rendered("slack.default.username");
  // The color is itself a template and is chosen per notification: danger while the status is
  // firing, good otherwise.
  config.Color = R"({{ if eq .Status "firing" }}danger{{ else }}good{{ end }})";
  config.Title = Rendered("slack.default.title");
  config.TitleLink = Rendered("slack.default.titlelink");
  config.Pretext = Rendered("slack.default.pretext");
  config.Text = Rendered("slack.default.text");
  config.Footer = Rendered("slack.default.footer");
  config.Fallback = Rendered("slack.default.fallback");
  config.CallbackID = Rendered("slack.default.callbackid");
  config.IconEmoji = Rendered("slack.default.iconemoji");
  config.IconURL = Rendered("slack.default.iconurl");
  return config;
}

OpsGenieConfig DefaultOpsGenieConfig() {
  auto config = SendingResolved<OpsGenieConfig>();
  config.Message = Rendered("opsgenie.default.message");
  config.Description = Rendered("opsgenie.default.description");
  config.Source = Rendered("opsgenie.default.source");
  return config;
}

// Resolved alerts are off here as well. MessageType stays empty and gets its value in ReadYAML.
WechatConfig DefaultWechatConfig() {
  WechatConfig config;
  config.Message = Rendered("wechat.default.message");
  config.ToUser = Rendered("wechat.default.to_user");
  config.ToParty = Rendered("wechat.default.to_party");
  config.ToTag = Rendered("wechat.default.to_tag");
  config.AgentID = Rendered("wechat.default.agent_id");
  return config;
}

PushoverConfig DefaultPushoverConfig() {
  auto config = SendingResolved<PushoverConfig>();
  config.Title = Rendered("pushover.default.title");
  config.Message = Rendered("pushover.default.message");
  config.URL = Rendered("pushover.default.url");
  // Gives priority 2 while firing and 0 once resolved. Retry and Expire below are durations, one
  // minute and one hour.
  config.Priority = R"({{ if eq .Status "firing" }}2{{ else }}0{{ end }})";
  config.Retry = 1min;
  config.Expire = 1h;
  return config;
}

VictorOpsConfig DefaultVictorOpsConfig() {
  auto config = SendingResolved<VictorOpsConfig>();
  config.MessageType = "CRITICAL";
  config.StateMessage = Rendered("victorops.default.state_message");
  config.EntityDisplayName = Rendered("victorops.default.entity_display_name");
  config.MonitoringTool = Rendered("victorops.default.monitoring_tool");
  return config;
}

SNSConfig DefaultSNSConfig() {
  auto config = SendingResolved<SNSConfig>();
  config.Subject = Rendered("sns.default.subject");
  config.Message = Rendered("sns.default.message");
  return config;
}

TelegramConfig DefaultTelegramConfig() {
  auto config = SendingResolved<TelegramConfig>();
  config.Message = Rendered("telegram.default.message");
  // Holds when parse_mode is left out; to send without a mode, a document has to give an empty
  // string.
  config.ParseMode = "HTML";
  return config;
}

// Checks one entry of responders without changing it. It needs an id, a name or a username first,
// and then a type from the fixed list.
Result<> CheckResponder(const OpsGenieConfigResponder& responder) {
  static constexpr std::string_view Types = "^(team|teams|user|escalation|schedule)$";
  // Compiled once, at the first call. The anchors make the whole type match, so teamster is
  // refused although it begins with team.
  static const regex::Regex types = regex::Regex::MustCompile(Types);
  const auto print = [&](std::string_view type) {
    return text::Format("{%s %s %s %s}", responder.ID, responder.Name, responder.Username, type);
  };
  if (responder.ID.empty() && responder.Name.empty() && responder.Username.empty()) {
    return errors::Format("opsGenieConfig responder %v has to have at least one of id, username or name specified",
                          print(responder.Type));
  }
  // The comparison ignores case: Team is checked as team and passes, while the responder keeps its
  // own spelling. The message about a wrong type shows the lowered form.
  const std::string type = text::AsciiLower(responder.Type);
  if (!types.Matches(type)) {
    return errors::Format("opsGenieConfig responder %v type does not match valid options %s", print(type), Types);
  }
  return {};
}

}  // namespace

Result<> EmailConfig::ReadYAML(const yaml::Node& node) {
  // Built here without SendingResolved, so email does not report resolved alerts by default. The
  // HTML body has a default template, the plain text body has none.
  EmailConfig defaults;
  defaults.HTML = Rendered("email.default.html");
  TRY(ReadOver(std::move(defaults), node, *this));
  if (To.empty()) {
    return errors::New("missing to address in email config");
  }
  // Header names count as equal whatever their case, so they are collected again under their
  // canonical form. Given both Reply-To and reply-to, the second emplace finds the name taken and
  // the config is refused, rather than one value silently winning.
  std::map<std::string, std::string> canonical;
  for (const auto& [name, value] : Headers) {
    const auto [header, isNew] = canonical.emplace(http::CanonicalHeaderKey(name), value);
    if (!isNew) {
      return errors::Format("duplicate header %q in email config", header->first);
    }
  }
  // Replaced after the loop, as the loop still walks the old map.
  Headers = std::move(canonical);
  return {};
}

Result<> PagerdutyConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(DefaultPagerdutyConfig(), node, *this));
  // Either key will do, and both together are accepted; only a config with neither is refused.
  if (RoutingKey.IsZero() && ServiceKey.IsZero()) {
    return errors::New("missing service or routing key in PagerDuty config");
  }
  // An insert leaves existing entries alone. Given {firing: own}, that value stays and resolved,
  // num_firing and num_resolved are added, which makes four. A document can thus override a
  // default detail but not remove it by leaving it out.
  Details.insert(DefaultPagerdutyDetails().begin(), DefaultPagerdutyDetails().end());
  return {};
}

// Both title and value are required; with both absent the title is reported. Short stays unset
// unless given.
Result<> SlackField::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  if (Title.empty()) {
    return errors::New("missing title in Slack field configuration");
  }
  if (Value.empty()) {
    return errors::New("missing value in Slack field configuration");
  }
  return {};
}

Result<> SlackConfirmationField::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  if (Text.empty()) {
    return errors::New("missing text in Slack confirmation configuration");
  }
  return {};
}

Result<> SlackAction::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver({}, node, *this));
  if (Type.empty()) {
    return errors::New("missing type in Slack action configuration");
  }
  if (Text.empty()) {
    return errors::New("missing text in Slack action configuration");
  }
  // A URL makes the action a link, so the fields of a named button are dropped even if the
  // document gave them, and they are not written again. Without a URL the name is what identifies
  // the action and must be there.
  if (!URL.empty()) {
    Name.clear();
    Value.clear();
    ConfirmField.reset();
  } else if (Name.empty()) {
    return errors::New("missing name or url in Slack action configuration");
  }
  return {};
}

Result<> SlackConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(DefaultSlackConfig(), node, *this));
  // Giving neither passes here, since the global section can still supply the URL; two sources at
  // once would leave open which one counts.
  if (APIURL && !APIURLFile.empty()) {
    return errors::New("at most one of api_url & api_url_file must be configured");
  }
  return {};
}

Result<> WebhookConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(SendingResolved<WebhookConfig>(), node, *this));
  // The pointer is null when the document has no url, and no global value stands in for it.
  if (!URL) {
    return errors::New("missing URL in webhook config");
  }
  return {};
}

Result<> OpsGenieConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(DefaultOpsGenieConfig(), node, *this));
  // As with Slack, a config with neither key passes at this stage and is completed from the global
  // section.
  if (!APIKey.IsZero() && !APIKeyFile.empty()) {
    return errors::New("at most one of api_key & api_key_file must be configured");
  }
  // Stops at the first responder that fails, so one message is reported even if several are wrong.
  for (const OpsGenieConfigResponder& responder : Responders) {
    TRY(CheckResponder(responder));
  }
  return {};
}

Result<> WechatConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(DefaultWechatConfig(), node, *this));
  // Filled in after reading rather than among the defaults, so an explicitly empty message_type
  // becomes text as well.
  if (MessageType.empty()) {
    MessageType = "text";
  }
  if (MessageType != "text" && MessageType != "markdown") {
    return errors::Format("weChat message type %q does not match valid options %s", MessageType, "^(text|markdown)$");
  }
  return {};
}

Result<> PushoverConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(DefaultPushoverConfig(), node, *this));
  // Both secrets belong to the single config and have no global fallback. The user key is checked
  // first, so it is the one reported when both are absent.
  if (UserKey.IsZero()) {
    return errors::New("missing user key in Pushover config");
  }
  if (Token.IsZero()) {
    return errors::New("missing token in Pushover config");
  }
  return {};
}

Result<> VictorOpsConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(DefaultVictorOpsConfig(), node, *this));
  if (RoutingKey.empty()) {
    return errors::New("missing Routing key in VictorOps config");
  }
  // Custom fields may not take the name of a fixed field. The last two names have no key in this
  // config but are reserved as well. If several clash, the first in this list is reported.
  for (const char* name : {"routing_key", "message_type", "state_message", "entity_display_name", "monitoring_tool",
                           "entity_id", "entity_state"}) {
    if (CustomFields.contains(name)) {
      return errors::Format(
          "victorOps config contains custom field %s which cannot be used as it conflicts with the fixed/static fields",
          name);
    }
  }
  return {};
}

Result<> SNSConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(DefaultSNSConfig(), node, *this));
  // Each negated test counts as 0 or 1, so the sum is the number of targets given. A phone number
  // alone gives 1 and passes; none gives 0, and a topic with a target gives 2, and both are
  // refused.
  if (!TargetARN.empty() + !TopicARN.empty() + !PhoneNumber.empty() != 1) {
    return errors::New("must provide either a Target ARN, Topic ARN, or Phone Number for SNS config");
  }
  return {};
}

Result<> TelegramConfig::ReadYAML(const yaml::Node& node) {
  TRY(ReadOver(DefaultTelegramConfig(), node, *this));
  if (BotToken.IsZero()) {
    return errors::New("missing bot_token on telegram_config");
  }
  // Zero stands for a chat that was not given, so it cannot be used as an id. Negative ids are
  // valid, as in -1001234567890.
  if (ChatID == 0) {
    return errors::New("missing chat_id on telegram_config");
  }
  // The spelling must match exactly, so html is refused. An empty mode is allowed.
  if (!ParseMode.empty() && ParseMode != "Markdown" && ParseMode != "MarkdownV2" && ParseMode != "HTML") {
    return errors::New("unknown parse_mode on telegram_config, must be Markdown, MarkdownV2, HTML or empty string");
  }
  return {};
}

}  // namespace lumeris::alertmanager::config
