/*
 * Checks what reading a configuration accepts, fills in and refuses, and that writing it gives the
 * same text back. Documents go through yaml::Unmarshal, and the outcome is compared as written
 * text, by single fields or by the message of the refusal. Whole documents lie in testdata under
 * relative paths, so the tests depend on the working directory; small ones stand inline.
 */
#include "alertmanager/config/config.h"

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::config {
namespace {

// Reads into a default-constructed value, so what the text leaves out shows the defaults. T may be
// a part such as Route, which then needs no receiver as the root route of a document does.
template <class T = Config>
T Read(std::string_view yaml) {
  T value;
  MUST(yaml::Unmarshal(yaml, value));
  return value;
}

struct Refusal {
  std::string Document;
  std::string Message;
};

// Gives each document a fresh Config, so nothing read before can sway the next refusal, and
// streams the document to tell which entry failed.
void ExpectRefused(const std::vector<Refusal>& refusals) {
  for (const auto& [document, message] : refusals) {
    Config value;
    EXPECT_FAILS(yaml::Unmarshal(document, value), message) << document;
  }
}

TEST(Config, WritesEveryKeyAsItWasRead) {
  const std::string everything = MUST(os::ReadFile("alertmanager/config/testdata/everything.yml"));
  const Config config = Read(everything);
  EXPECT_EQ(config.String(), everything);
  // JSON has key names of its own in places, so the text must also survive being written to JSON
  // and read back.
  EXPECT_EQ(MUST(json::Unmarshal<Config>(MUST(json::Marshal(config)))).String(), everything);

  // JSON says token and chat where YAML has bot_token and chat_id. The secret appears as <secret>
  // with its angle brackets escaped, and the negative chat must keep all its digits.
  const std::string telegram = MUST(json::Marshal(config.Receivers[0].TelegramConfigs[0]));
  EXPECT_THAT(telegram, testing::HasSubstr(R"("token":"\u003csecret\u003e","chat":-1001234567890,)"));
}

TEST(Config, FillsInDefaultsAndGlobalValues) {
  const Config config = Read(R"(
global:
  smtp_from: a@b
  smtp_smarthost: mail:25
  smtp_auth_username: me
  smtp_auth_password_file: /etc/smtp
  smtp_auth_secret: s
  smtp_auth_identity: you
  slack_api_url_file: /etc/slack
  opsgenie_api_url: http://genie/a%2Fb
  opsgenie_api_key_file: /etc/genie
  wechat_api_secret: s
  wechat_api_corp_id: corp
  victorops_api_key: s
route: {receiver: r}
receivers:
- name: r
  email_configs: [{to: x@y, headers: {reply-to: z}}]
  pagerduty_configs: [{routing_key: k, details: {firing: own}}]
  slack_configs: [{}]
  webhook_configs: [{url: http://hook}]
  opsgenie_configs: [{}]
  wechat_configs: [{}]
  pushover_configs: [{user_key: k, token: k}]
  victorops_configs: [{routing_key: k}]
  sns_configs: [{phone_number: 1}, {target_arn: arn}]
  telegram_configs: [{bot_token: t, chat_id: 1}]
)");
  // Among others this covers reply-to turning into Reply-To, and firing: own staying in place
  // while the other three PagerDuty details are added.
  EXPECT_EQ(config.String(), MUST(os::ReadFile("alertmanager/config/testdata/completed.yml")));
  // Shared pointers compare by address, so an equal copy of the global settings would not pass.
  EXPECT_EQ(config.Receivers[0].TelegramConfigs[0].HTTPConfig, config.Global->HTTPConfig);
  EXPECT_EQ(config.Receivers[0].EmailConfigs[0].AuthSecret.Value, "s");
}

TEST(Config, RefusesWhatDoesNotFitTogether) {
  // Frames the integrations with a valid route, so that a refusal can come from them alone.
  const auto withReceiver = [](std::string_view integrations) {
    return text::Format("{route: {receiver: r}, receivers: [{name: r, %s}]}", integrations);
  };
  // Puts the settings into the root route. The names r, m and t are defined, so a case with m
  // tests the rule for root routes, while x and y stand for unknown names.
  const auto withRoute = [](std::string_view route) {
    return text::Format(
        "{route: {receiver: r, %s}, receivers: [{name: r}], mute_time_intervals: [{name: m}], "
        "time_intervals: [{name: t}]}",
        route);
  };
  // Shows that the frame itself is accepted, and that mute_time_intervals of a route may name an
  // entry of time_intervals.
  EXPECT_OK(yaml::Unmarshal(withRoute("continue: true, group_by: [a], routes: [{mute_time_intervals: [t]}]"),
                            *std::make_unique<Config>()));
  // Some entries also fix which error comes first. Two receivers named r are reported although
  // there is no route either, and an email config with neither smarthost nor sender is refused for
  // the smarthost. In the nested routes with receivers x and y the message names y, so inner
  // routes are checked before the outer one.
  ExpectRefused({
      {"{global: {slack_api_url: http://a, slack_api_url_file: b}}",
       "at most one of slack_api_url & slack_api_url_file must be configured"},
      {"{global: {opsgenie_api_key: a, opsgenie_api_key_file: b}}",
       "at most one of opsgenie_api_key & opsgenie_api_key_file must be configured"},
      {"{global: {smtp_auth_password: a, smtp_auth_password_file: b}}",
       "at most one of smtp_auth_password & smtp_auth_password_file must be configured"},
      {"receivers: [{name: r}, {name: r}]", R"(notification config name "r" is not unique)"},
      {"receivers: [{slack_configs: [{}]}]", "missing name in receiver"},
      {"receivers:\n- name: r\n-", "yaml: line 1: receivers has an empty item"},
      {withRoute("routes: [~]"), "yaml: line 1: routes has an empty item"},
      {"mute_time_intervals: [{name: m, time_intervals: [~]}]", "yaml: line 1: time_intervals has an empty item"},
      {withReceiver("email_configs: [{to: a}]"), "no global SMTP smarthost set"},
      {withReceiver("email_configs: [{to: a, smarthost: 'b:1'}]"), "no global SMTP from set"},
      {withReceiver("slack_configs: [{}]"), "no global Slack API URL set either inline or in a file"},
      {withReceiver("opsgenie_configs: [{}]"), "no global OpsGenie API Key set either inline or in a file"},
      {withReceiver("wechat_configs: [{}]"), "no global Wechat ApiSecret set"},
      {withReceiver("wechat_configs: [{api_secret: a}]"), "no global Wechat CorpID set"},
      {withReceiver("victorops_configs: [{routing_key: a, api_key_file: b}]"), "no global VictorOps API Key set"},
      {"receivers: [{name: r}]", "no routes provided"},
      {"route: {}", "root route must specify a default receiver"},
      {withRoute("match: {a: b}"), "root route must not have any matchers"},
      {withRoute("match_re: {a: b}"), "root route must not have any matchers"},
      {withRoute("matchers: [a=b]"), "root route must not have any matchers"},
      {withRoute("mute_time_intervals: [m]"), "root route must not have any mute time intervals"},
      {withRoute("active_time_intervals: [m]"), "root route must not have any active time intervals"},
      {withRoute("routes: [{receiver: x, routes: [{receiver: y}]}]"), R"(undefined receiver "y" used in route)"},
      {withRoute("routes: [{active_time_intervals: [x]}]"), R"(undefined time interval "x" used in route)"},
      {withRoute("routes: [{mute_time_intervals: [m, x]}]"), R"(undefined time interval "x" used in route)"},
      {withRoute("routes: [{match: {a-b: c}}]"), R"(invalid label name "a-b")"},
      {withRoute("routes: [{match_re: {1a: c}}]"), R"(invalid label name "1a")"},
      {withRoute("routes: [{match_re: {a: }}]"), R"(invalid regexp value for "a")"},
      {withRoute("group_by: [a, 1abc]"), R"(invalid label name "1abc" in group_by list)"},
      {withRoute("group_by: [a, b, a]"), R"(duplicated label "a" in group_by)"},
      {withRoute("group_by: [a, '...']"),
       "cannot have wildcard group_by (`...`) and other other labels at the same time"},
      {withRoute("group_interval: 0s"), "group_interval cannot be zero"},
      {withRoute("repeat_interval: 0"), "repeat_interval cannot be zero"},
      {"{route: {receiver: r}, receivers: [{name: r}], mute_time_intervals: [{name: m}, {name: m}]}",
       R"(mute time interval "m" is not unique)"},
      {"{route: {receiver: r}, receivers: [{name: r}], mute_time_intervals: [{name: m}], time_intervals: [{name: m}]}",
       R"(time interval "m" is not unique)"},
      {"mute_time_intervals: [{time_intervals: []}]", "missing name in mute time interval"},
      {"time_intervals: [{name: ''}]", "missing name in time interval"},
      {"inhibit_rules: [{source_match: {a-b: c}}]", R"(invalid label name "a-b")"},
      {"inhibit_rules: [{target_match: {'': c}}]", R"(invalid label name "")"},
      {"inhibit_rules: [{equal: [a b]}]", R"("a b" is not a valid label name)"},
  });
}

TEST(Route, GroupsByLabelsOrByAll) {
  EXPECT_THAT(Read<Route>("group_by: [b, a]").GroupBy, testing::ElementsAre("b", "a"));
  // An empty list is not the same as grouping by all, which takes the '...' entry; that entry then
  // does not stay in GroupBy.
  EXPECT_FALSE(Read<Route>("group_by: []").GroupByAll);
  EXPECT_TRUE(Read<Route>("group_by: ['...']").GroupByAll);
  EXPECT_TRUE(Read<Route>("group_by: ['...']").GroupBy.empty());
}

}  // namespace
}  // namespace lumeris::alertmanager::config
