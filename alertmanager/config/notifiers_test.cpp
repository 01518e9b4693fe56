#include "alertmanager/config/notifiers.h"

#include "base/testkit/expect.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::config {
namespace {

template <class T>
T Read(std::string_view yaml) {
  T value;
  MUST(yaml::Unmarshal(yaml, value));
  return value;
}

/// The error of reading a T; of several documents each must give it.
template <class T>
void ExpectRefused(std::initializer_list<std::string_view> documents, std::string_view message) {
  for (const std::string_view document : documents) {
    T value;
    EXPECT_FAILS(yaml::Unmarshal(document, value), std::string(message)) << document;
  }
}

TEST(Notifiers, RefuseWhatCannotBeSent) {
  ExpectRefused<EmailConfig>({"{}"}, "missing to address in email config");
  ExpectRefused<EmailConfig>({"{to: a, headers: {subject: b, Subject: c}}"},
                             R"(duplicate header "Subject" in email config)");
  ExpectRefused<PagerdutyConfig>({"{}"}, "missing service or routing key in PagerDuty config");
  ExpectRefused<SlackConfig>({"{api_url: http://a, api_url_file: b}"},
                             "at most one of api_url & api_url_file must be configured");
  ExpectRefused<SlackConfig>({"fields: [{value: a}]"}, "missing title in Slack field configuration");
  ExpectRefused<SlackConfig>({"fields: [{title: a}]"}, "missing value in Slack field configuration");
  ExpectRefused<SlackConfig>({"actions: [{text: a}]"}, "missing type in Slack action configuration");
  ExpectRefused<SlackConfig>({"actions: [{type: a}]"}, "missing text in Slack action configuration");
  ExpectRefused<SlackConfig>({"actions: [{type: a, text: b}]"}, "missing name or url in Slack action configuration");
  ExpectRefused<SlackConfig>({"actions: [{type: a, text: b, confirm: {title: c}}]"},
                             "missing text in Slack confirmation configuration");
  ExpectRefused<WebhookConfig>({"{}", "url: "}, "missing URL in webhook config");
  ExpectRefused<OpsGenieConfig>({"{api_key: a, api_key_file: b}"},
                                "at most one of api_key & api_key_file must be configured");
  ExpectRefused<OpsGenieConfig>(
      {"responders: [{type: team}]"},
      "opsGenieConfig responder {   team} has to have at least one of id, username or name specified");
  ExpectRefused<OpsGenieConfig>({"responders: [{id: a, name: b, username: c, type: Teamster}]"},
                                "opsGenieConfig responder {a b c teamster} type does not match valid options "
                                "^(team|teams|user|escalation|schedule)$");
  ExpectRefused<WechatConfig>({"message_type: html"},
                              R"(weChat message type "html" does not match valid options ^(text|markdown)$)");
  ExpectRefused<PushoverConfig>({"token: a"}, "missing user key in Pushover config");
  ExpectRefused<PushoverConfig>({"user_key: a"}, "missing token in Pushover config");
  ExpectRefused<VictorOpsConfig>({"{}"}, "missing Routing key in VictorOps config");
  ExpectRefused<VictorOpsConfig>({"{routing_key: a, custom_fields: {entity_id: b, entity_state: c, d: e}}"},
                                 "victorOps config contains custom field entity_id which cannot be used as it "
                                 "conflicts with the fixed/static fields");
  ExpectRefused<SNSConfig>({"{}", "{topic_arn: a, phone_number: 1}", "{topic_arn: a, target_arn: b, phone_number: 1}"},
                           "must provide either a Target ARN, Topic ARN, or Phone Number for SNS config");
  ExpectRefused<SNSConfig>({"{topic_arn: a, sigv4: {access_key: b}}", "{topic_arn: a, sigv4: {secret_key: b}}"},
                           "access_key and secret_key must be given together in sigv4");
  ExpectRefused<TelegramConfig>({"chat_id: 1"}, "missing bot_token on telegram_config");
  ExpectRefused<TelegramConfig>({"bot_token: a", "{bot_token: a, chat_id: 0}"}, "missing chat_id on telegram_config");
  ExpectRefused<TelegramConfig>(
      {"{bot_token: a, chat_id: 1, parse_mode: markdown}"},
      "unknown parse_mode on telegram_config, must be Markdown, MarkdownV2, HTML or empty string");
}

TEST(Notifiers, AnEmptyValueReplacesItsDefault) {
  const auto telegram = Read<TelegramConfig>("{bot_token: a, chat_id: 1, parse_mode: '', send_resolved: false}");
  EXPECT_EQ(telegram.ParseMode, "");
  EXPECT_FALSE(telegram.SendResolved());
  EXPECT_EQ(Read<SlackConfig>("title: ''").Title, "");
}

TEST(SlackAction, IsALinkWhenItHasOne) {
  const auto link = Read<SlackAction>("{type: a, text: b, url: c, name: d, value: e, confirm: {text: f}}");
  EXPECT_EQ(link.URL, "c");
  EXPECT_EQ(link.Name + link.Value, "");
  EXPECT_FALSE(link.ConfirmField);
}

}  // namespace
}  // namespace lumeris::alertmanager::config
