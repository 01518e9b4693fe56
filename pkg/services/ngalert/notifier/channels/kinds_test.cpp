/*
 * Runs the kinds of contact points against a recording peer and checks the requests that they
 * send, the settings they refuse and the failures they report. A test fills the alerts and images,
 * queues the peer's answers, notifies, and then takes the recorded calls one by one. Answers and
 * calls are queues, so whatever a case leaves in them would be met by the next case. Much of it is
 * in tables, where a row gives a kind, its settings and what is expected.
 */
#include "alertmanager/notify/context_values.h"
#include "base/json/json.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/tasks/group.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/url/values.h"
#include "pkg/services/ngalert/notifier/channels/testkit/contact_points.h"

namespace lumeris::ngalert::channels {
namespace {

using notifications::testkit::Exchange;
using notifications::testkit::ReadExchanges;
using testing::_;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testkit::PeerAnswer;

// Relative, so the tests have to run from the root of the source tree.
const std::string Data = "pkg/services/ngalert/notifier/channels/testdata/";

class KindsTest : public testkit::ContactPointTest {
 protected:
  // "public" has both a file and a URL, "file" only a file. So a kind that links to pictures can
  // show just the first, and one that uploads them can show both.
  KindsTest() {
    Images["public"] = {.Path = folder.Write("1.png", "PNG 1"), .URL = "http://images/1"};
    Images["file"] = {.Path = folder.Write("2.png", "PNG 2")};
  }

  // Two alerts that share their name but not their host or picture. An end one hour ahead makes
  // them firing, one that passed a second ago makes them resolved.
  void SetAlerts(bool haveResolved) {
    Alerts.clear();
    AddAlert({{"alertname", "Hot"}, {"host", "a"}}, {{"__alertImageToken__", "public"}}, haveResolved ? -1s : 1h);
    AddAlert({{"alertname", "Hot"}, {"host", "b"}}, {{"__alertImageToken__", "file"}}, haveResolved ? -1s : 1h);
  }

  /// As requests.txt shows them.
  std::string Sent() { return Shorten(RecordingPeer::Sent()); }

  /// A JSON object, or the fields of a form.
  static json::Value ReadDocument(std::string_view body) {
    // Anything that doesn't start with a brace is taken for a form, of which the first value of
    // each name is kept.
    if (body.starts_with('{')) {
      return MUST(json::Parse(body));
    }
    json::Value fields = json::Value::Object();
    for (const auto& [name, values] : MUST(url::ParseQuery(body))) {
      fields.Set(name, values.at(0));
    }
    return fields;
  }

  // Lives as long as the test, because the images refer to its files by path.
  const lumeris::testkit::TempFolder folder;

 private:
  /// Without what differs from run to run, or is everywhere the same.
  std::string Shorten(std::string_view requests) const {
    // The first alert speaks for all, since `SetAlerts` gives them the same state.
    const std::string state = Alerts[0]->ResolvedAt(Clock.Now()) ? "Resolved" : "Firing";
    // Has to match the rendered default message to the letter. If that template changes, this text
    // must change with it, or the requests keep the full message instead of the mark.
    const std::string message = text::Concat("**", state, "**\n", TextOf("a"), TextOf("b"));
    // The message is looked for in three forms: escaped for JSON without its quotes, escaped for a
    // form, and plain. The group's hash, the folder and the host name follow.
    const std::pair<std::string, std::string_view> replacements[] = {
        {std::string(text::Trim(MUST(json::Marshal(message)), "\"")), "{message}"},
        {url::QueryEscape(message), "{message}"},
        {message, "{message}"},
        {alertmanager::notify::Key("key").Hash(), "{group}"},
        {folder.Path(), "{folder}"},
        {text::Format(R"("source":"%s")", MUST(os::Hostname())), R"("source":"{host}")"}};
    std::string shortened(requests);
    for (const auto& [full, mark] : replacements) {
      shortened = text::ReplaceAll(shortened, full, mark);
    }
    // The hour and the zone depend on where the test runs, so the pattern accepts a zone by name,
    // like "UTC", or as an offset, like "+03".
    static const auto localTime = regex::Regex::MustCompile(R"(\d\d Jan 24 \d\d:\d\d [-+A-Z0-9]+)");
    return localTime.ReplaceAllLiteral(shortened, "{now}");
  }

  // The doubled percent signs come out as single ones, so host "a" ends in "matcher=host%3Da".
  static std::string TextOf(std::string_view host) {
    return text::Format(
        "\nValue: [no value]\nLabels:\n - alertname = Hot\n - host = %s\nAnnotations:\nSource: http://console/rule\n"
        "Silence: "
        "http://console/alerting/silence/new?alertmanager=zephrin&matcher=alertname%%3DHot&matcher=host%%3D%s\n",
        host, host);
  }
};

// The expected requests are in requests.txt, next to the settings, secrets and answers that belong
// to them. They are compared as a whole, so any change in what a kind sends has to be made in that
// file as well.
TEST_F(KindsTest, SendWhatTheirServicesExpect) {
  for (const Exchange& exchange : ReadExchanges(Data + "requests.txt", {"group"})) {
    SCOPED_TRACE(exchange.Text);
    // An exchange that is given "group" is sent with resolved alerts, the others with firing ones.
    SetAlerts(exchange.Given.contains("group"));
    // Queued before notifying, because the kind reads the answers while it sends.
    for (const PeerAnswer& answer : exchange.Answers) {
      Answers.Offer(answer);
    }
    EXPECT_OK(Notify(exchange.Kind, exchange.Settings, exchange.Secrets));
    EXPECT_EQ(text::TrimSuffix(Sent(), "\n"), exchange.Requests);
  }
}

TEST_F(KindsTest, RefuseSettingsThatTheyCannotSendWith) {
  // Where several settings are wrong, the reason shows which check comes first. For Slack it is
  // the recipient, then `mentionChannel`, then the token: with a recipient, "all" is reported
  // although the token is missing too. Invalid URLs are quoted without their path.
  const std::string_view cases[][3] = {
      {"prometheus-alertmanager", R"({"url":""})", "could not find url property in settings"},
      {"prometheus-alertmanager", R"({"url":"http://am/secret%zz"})",
       R"(invalid url property in settings: "http://am")"},
      {"slack", R"({"mentionChannel":"all"})", "recipient must be specified when using the Slack chat API"},
      {"slack", R"({"recipient":"r","mentionChannel":"all"})", R"(invalid value for mentionChannel: "all")"},
      {"slack", R"({"recipient":"r"})", "token must be specified when using the Slack chat API"},
      {"slack", R"({"url":"http://slack/%zz"})", R"(invalid URL "http://slack")"},
      {"teams", "{}", "could not find url property in settings"},
      {"googlechat", "{}", "could not find url property in settings"},
      {"dingding", "{}", "could not find url property in settings"},
      {"discord", "{}", "could not find webhook url property in settings"},
      {"kafka", "{}", "could not find kafka rest proxy endpoint property in settings"},
      {"kafka", R"({"kafkaRestProxy":"http://k"})", "could not find kafka topic property in settings"},
      {"LINE", "{}", "could not find token in settings"},
      {"opsgenie", "{}", "could not find api key property in settings"},
      {"opsgenie", R"({"apiKey":"k","sendTagsAs":"Tags"})", R"(invalid value for sendTagsAs: "Tags")"},
      {"pagerduty", "{}", "could not find integration key property in settings"},
      {"pushover", "{}", "user key not found"},
      {"pushover", R"({"userKey":"u"})", "API token not found"},
      {"pushover", R"({"userKey":"u","apiToken":"t","priority":"high"})",
       R"(failed to convert alerting priority to integer: parsing "high": invalid syntax)"},
      {"sensugo", "{}", "could not find URL property in settings"},
      {"sensugo", R"({"url":"http://s"})", "could not find the API key property in settings"},
      {"telegram", R"({"chatid":"1"})", "could not find Bot Token in settings"},
      {"telegram", R"({"bottoken":"t"})", "could not find Chat Id in settings"},
      {"threema", "{}", "could not find Threema Gateway ID in settings"},
      {"threema", R"({"gateway_id":"12345678"})", "invalid Threema Gateway ID: Must start with a *"},
      {"threema", R"({"gateway_id":"*123456"})", "invalid Threema Gateway ID: Must be 8 characters long"},
      {"threema", R"({"gateway_id":"*1234567"})", "could not find Threema Recipient ID in settings"},
      {"threema", R"({"gateway_id":"*1234567","recipient_id":"1"})",
       "invalid Threema Recipient ID: Must be 8 characters long"},
      {"threema", R"({"gateway_id":"*1234567","recipient_id":"12345678"})",
       "could not find Threema API secret in settings"},
      {"victorops", "{}", "could not find victorops url property in settings"},
      {"wecom", "{}", "either url or secret is required"},
      {"wecom", R"({"secret":"s"})", "could not find AgentID in settings"},
      {"wecom", R"({"secret":"s","agent_id":"1"})", "could not find CorpID in settings"},
  };
  // The beginning comes from `KindOf` and repeats the type as it was configured, so "LINE" keeps
  // its capitals.
  for (const auto& [kind, settings, reason] : cases) {
    EXPECT_FAILS(Build(kind, settings),
                 text::Format(R"(failed to validate receiver "ops" of type %q: %s)", kind, reason));
  }
  // A list where a string belongs fails in the parser, so only the start of its reason is
  // compared.
  EXPECT_FAILS(Build("slack", R"({"mentionUsers":["U1"]})"), HasSubstr(": failed to unmarshal settings: "));
}

// Covers refusals by status, refusals inside an answer with a good status, and requests that can't
// be made at all. The settings carry the word "secret" wherever a real one would be, in a URL's
// path, a token or a key, to show that errors and logs don't repeat it.
TEST_F(KindsTest, FailWhenTheServiceRefuses) {
  const struct {
    std::string_view Kind;
    std::string_view Settings;
    PeerAnswer Answer;
    std::string_view Failure;
  } cases[] = {
      {"slack",
       R"({"url":"{peer}/secret"})",
       {.Body = R"({"ok":false,"error":"channel_not_found"})"},
       "failed to make Slack API request: channel_not_found"},
      {"slack",
       R"({"url":"{peer}/secret"})",
       {.Status = 404, .Body = "no_service"},
       "request to Slack API failed with status code 404"},
      {"teams",
       R"({"url":"{peer}/secret"})",
       {.Body = "Summary or Text is required."},
       "send notification to Teams: webhook failed validation: Summary or Text is required."},
      {"dingding",
       R"({"url":"{peer}/secret"})",
       {.Body = R"({"errcode":310000,"errmsg":"keywords not in content"})"},
       "send notification to dingding: webhook failed validation: keywords not in content"},
      {"wecom",
       R"({"url":"{peer}/secret"})",
       {.Body = R"({"errcode":93000,"errmsg":"invalid webhook url"})"},
       "webhook failed validation: invalid webhook url"},
      {"wecom",
       R"({"endpointUrl":"{peer}","secret":"secret","agent_id":"1","corp_id":"1"})",
       {.Body = R"({"errcode":40001,"errmsg":"invalid credential"})"},
       "WeCom returned errmsg: invalid credential"},
      {"wecom",
       R"({"endpointUrl":"{peer}","secret":"secret","agent_id":"1","corp_id":"1"})",
       {.Status = 500},
       "WeCom returned statuscode invalid status code: 500 Internal Server Error"},
      {"kafka",
       R"({"kafkaRestProxy":"{peer}","kafkaTopic":"t"})",
       {.Body = R"({"offsets":[{"partition":null,"offset":null,"error_code":2,"error":"Kafka timed out"}]})"},
       "webhook failed validation: Kafka timed out"},
      {"kafka", R"({"kafkaRestProxy":"{peer}","kafkaTopic":".."})", {}, R"(".." can't be part of a URL)"},
      {"sensugo", R"({"url":"{peer}","apikey":"secret","namespace":"."})", {}, R"("." can't be part of a URL)"},
      {"telegram",
       R"({"bottoken":"secret","chatid":"1"})",
       {.Status = 403},
       "failed to send telegram message: webhook response status 403 Forbidden"},
      {"prometheus-alertmanager",
       R"({"url":"{peer}/secret"})",
       {.Status = 400},
       "failed to send alert to Alertmanager: failed to send HTTP request - status code 400"},
      {"prometheus-alertmanager", R"({"url":" , "})", {}, "failed to send alert to Alertmanager: no URL"},
      {"prometheus-alertmanager", R"({"url":"http://127.0.0.1:1/secret"})", {}, R"(POST "http://127.0.0.1:1": )"},
  };
  SetAlerts(false);
  for (const auto& [kind, settings, answer, failure] : cases) {
    Answers.Offer(answer);
    EXPECT_FAILS(Notify(kind, settings), AllOf(HasSubstr(failure), Not(HasSubstr("secret"))));
    // Cases like the topic ".." fail before a request is made. Their unused answer has to go, or
    // the next case would get it.
    Answers.Poll();
  }
  // Checked after the loop, so it covers the lines logged for all the cases.
  EXPECT_THAT(Log.Lines(), Each(Not(HasSubstr("secret"))));
}

// Each service has a limit for a single field, counted in bytes or in characters. The rows give
// one of the two and leave the other at zero, which selects the check at the end of the loop.
TEST_F(KindsTest, CutWhatWouldBeRefusedForItsLength) {
  using json::Value;
  // The same kind has two limits, chosen by the message type: 2048 bytes for "text" and 4096 for
  // "markdown".
  constexpr std::string_view Robot = R"({"url":"{peer}","msgtype":"%s"})";
  const struct {
    std::string_view Kind;
    std::string Settings;
    std::function<Value(const Value&)> GetText;
    size_t MaxBytes;
    size_t MaxCharacters;
  } cases[] = {
      {"slack", R"({"url":"{peer}","text":"{{ .CommonLabels.host }}{{ .CommonLabels.host }}"})",
       [](const Value& sent) { return sent["attachments"].At(0)["text"]; }, 0, 40'000},
      {"slack", R"({"url":"{peer}","title":"{{ .CommonLabels.host }}"})",
       [](const Value& sent) { return sent["attachments"].At(0)["title"]; }, 0, 1024},
      {"discord", R"({"url":"{peer}"})", [](const Value& sent) { return sent["content"]; }, 0, 2000},
      {"discord", R"({"url":"{peer}"})", [](const Value& sent) { return sent["embeds"].At(0)["title"]; }, 0, 256},
      {"line", R"({"token":"t"})", [](const Value& sent) { return sent["message"]; }, 0, 1000},
      {"threema", R"({"gateway_id":"*1234567","recipient_id":"12345678","api_secret":"s"})",
       [](const Value& sent) { return sent["text"]; }, 3500},
      {"wecom", text::Format(Robot, "text"), [](const Value& sent) { return sent["text"]["content"]; }, 2048},
      {"wecom", text::Format(Robot, "markdown"), [](const Value& sent) { return sent["markdown"]["content"]; }, 4096},
      {"opsgenie", R"({"apiKey":"k"})", [](const Value& sent) { return sent["message"]; }, 130},
      {"opsgenie", R"({"apiKey":"k"})", [](const Value& sent) { return sent["description"]; }, 0, 15'000},
      {"victorops", R"({"url":"{peer}"})", [](const Value& sent) { return sent["state_message"]; }, 0, 20'480},
      {"pagerduty", R"({"integrationKey":"k"})", [](const Value& sent) { return sent["payload"]["summary"]; }, 1024},
  };
  // 21,000 characters of two bytes each, 42,000 bytes. That exceeds every limit in the table but
  // Slack's 40,000 characters, for which the template repeats the host to get 42,000.
  AddAlert({{"alertname", "Hot"}, {"host", text::Repeat("é", 21'000)}});
  for (const auto& [kind, settings, getText, maxBytes, maxCharacters] : cases) {
    SCOPED_TRACE(kind);
    EXPECT_OK(Notify(kind, settings));
    const std::string text = getText(ReadDocument(Calls.Poll()->Body)).String();
    // A whole "é" before the dots shows that no character was cut in two.
    EXPECT_THAT(text, testing::EndsWith("é..."));
    EXPECT_TRUE(text::IsValidUtf8(text));
    if (maxCharacters > 0) {
      EXPECT_EQ(text::RuneCount(text), maxCharacters);
    } else {
      // A cut may fall one byte short. Of 130 bytes the dots leave 127, and after an even number
      // of ASCII bytes the two-byte characters can fill only 126, which makes 129 in all.
      EXPECT_THAT(text.size(), testing::AnyOf(maxBytes, maxBytes - 1));
    }
  }

  // Exactly as long as the limit, so it has to arrive whole and without dots.
  const std::string longest(130, 'a');
  EXPECT_OK(Notify("opsgenie", text::Format(R"({"apiKey":"k","message":"%s"})", longest)));
  EXPECT_EQ(ReadDocument(Calls.Poll()->Body)["message"], Value(longest));

  EXPECT_OK(Notify("telegram", R"({"bottoken":"t","chatid":"1","message":"{{ .CommonLabels.host }}"})"));
  // Telegram's cut ends in a single ellipsis character, so 4095 and one make 4096.
  EXPECT_THAT(Calls.Poll()->Body, HasSubstr("\r\n\r\n" + text::Repeat("é", 4095) + "…\r\n"));

  EXPECT_OK(Notify("pushover", R"({"userKey":"u","apiToken":"t","message":"{{ .CommonLabels.host }}"})"));
  // These are 16 characters, so 231 of "é" follow and, with three dots, the title has 250. The
  // message has 1021 and three, which is 1024.
  const std::string title = "[FIRING:1] Hot (";
  EXPECT_THAT(Calls.Poll()->Body,
              AllOf(HasSubstr(text::Concat("\r\n\r\n", title, text::Repeat("é", 247 - title.size()), "...\r\n")),
                    HasSubstr(text::Concat("\r\n\r\n", text::Repeat("é", 1021), "...\r\n"))));
}

// Here the limit is for the whole request, so the text has to give way to the other fields and the
// pictures. The body must fit, yet use most of the room, and the text must keep a fair share of
// it.
TEST_F(KindsTest, CutTheTextWhereTheWholeRequestWouldBeRefused) {
  using json::Value;
  const struct {
    std::string_view Kind;
    std::string_view Settings;
    size_t MaxSize;
    std::function<Value(const Value&)> GetText;
  } cases[] = {
      {"teams", R"({"url":"{peer}"})", 28'000,
       [](const Value& sent) { return sent["attachments"].At(0)["content"]["body"].At(1)["text"]; }},
      {"googlechat", R"({"url":"{peer}"})", 32'000,
       [](const Value& sent) {
         return sent["cards"].At(0)["sections"].At(0)["widgets"].At(0)["textParagraph"]["text"];
       }},
      {"dingding", R"({"url":"{peer}"})", 20'000, [](const Value& sent) { return sent["link"]["text"]; }},
      {"pagerduty", R"({"integrationKey":"k"})", 512'000,
       [](const Value& sent) {
         // Only the alert of host 0 is resolved. Its text has to be whole down to its last line
         // while the long text of the firing ones is cut.
         const Value& details = sent["payload"]["custom_details"];
         EXPECT_THAT(details["resolved"].String(), testing::EndsWith("&matcher=host%3D0\n"));
         EXPECT_EQ(details["num_resolved"], Value("1"));
         return details["firing"];
       }},
      {"sensugo", R"({"url":"{peer}","apikey":"k"})", 512'000,
       [](const Value& sent) { return sent["check"]["output"]; }},
      {"kafka", R"({"kafkaRestProxy":"{peer}","kafkaTopic":"t"})", 1'000'000,
       [](const Value& sent) { return sent["records"].At(0)["value"]["details"]; }},
  };
  // The summaries alone have 150 × 300 × 13 = 585,000 bytes before JSON escapes their line breaks.
  // The links add over 17,000, more than the half of Google Chat's 32,000 that pictures may take,
  // so its limit for them is tried as well.
  for (int count = 0; count < 150; ++count) {
    const std::string host = std::to_string(count);
    Images[host].URL = text::Concat("http://images/", text::Repeat("1", 100), host);
    AddAlert({{"alertname", "Hot"}, {"host", host}},
             {{"__alertImageToken__", host}, {"summary", text::Repeat("<hot & höt>\n", 300)}}, count == 0 ? -1s : 1h);
  }
  for (const auto& [kind, settings, maxSize, getText] : cases) {
    SCOPED_TRACE(kind);
    // Teams takes "1" for a success, and the other kinds in the table accept it too.
    Answers.Offer({.Body = "1"});
    EXPECT_OK(Notify(kind, settings));
    const std::string body = Calls.Poll()->Body;
    EXPECT_LE(body.size(), maxSize);
    // Cutting far more than needed would fail here: for 28,000 bytes the body has to exceed
    // 25,200.
    EXPECT_GT(body.size(), maxSize / 10 * 9);
    const std::string text = getText(MUST(json::Parse(body))).String();
    EXPECT_THAT(text, testing::EndsWith("..."));
    // Measured after parsing, where escaped characters are shorter than in the body. Hence the low
    // bound, for Google Chat 5,333 of 32,000 bytes, which still fails if pictures crowd out the
    // text.
    EXPECT_GT(text.size(), maxSize / 6);
  }
}

// A broken template, an empty option or a deleted picture must not keep the alert from being sent.
TEST_F(KindsTest, SendWhatCouldBeRendered) {
  SetAlerts(false);
  // No template "a" is defined, so both the URL and the message fail to render, each in its own
  // way.
  EXPECT_OK(Notify("googlechat", R"({"url":"{peer}/{{ template \"a\" }}","message":"Hot{{ template \"a\" }}"})"));
  const testkit::Call call = *Calls.Poll();
  // The URL goes out as it was written, only escaped, while the message below keeps what came
  // before the failure.
  EXPECT_EQ(call.Target, "/%7B%7B%20template%20%22a%22%20%7D%7D");
  EXPECT_THAT(call.Body, HasSubstr(R"({"text":"Hot"})"));
  EXPECT_THAT(call.Body, HasSubstr(R"("title":"[FIRING:2] Hot ")"));
  EXPECT_EQ(Log.Find("failed to template Google Chat message").size(), 1);
  EXPECT_EQ(Log.Find("failed to template GoogleChat URL").size(), 1);

  // An empty `apiUrl` counts as none, so the request goes to the usual path.
  EXPECT_OK(Notify("opsgenie", R"({"apiKey":"k","apiUrl":""})"));
  EXPECT_EQ(Calls.Poll()->Target, "/v2/alerts");

  // The store still names this file, so the kinds that upload pictures find out only when they
  // read it.
  MUST(os::Remove(folder.Path() + "/1.png"));
  EXPECT_OK(Notify("telegram", R"({"bottoken":"t","chatid":"1"})"));
  EXPECT_OK(Notify("pushover", R"({"userKey":"u","apiToken":"t"})"));
  EXPECT_EQ(Calls.Poll()->Target, "/bott/sendMessage");
  EXPECT_THAT(Calls.Poll()->Body, Not(HasSubstr("attachment")));
}

// A text that breaks off could hide how many alerts there are. So dots and the default title,
// which has the count, are put behind the part that was rendered, unless the title of the message
// already shows it.
TEST_F(KindsTest, CountTheAlertsBehindATemplateThatFails) {
  SetAlerts(false);
  constexpr std::string_view Broken = "Hot{{ template `deleted` . }}";
  constexpr std::string_view Default = "{{ template `default.title` . }}";
  // With a broken title, the title itself gets the count. With the title "Disk", which has none,
  // the broken text gets it. With the default title, the text stays at "a".
  const std::tuple<std::string_view, std::string_view, PeerAnswer, std::string_view> cases[] = {
      {"slack", Broken, {.Body = "ok"}, R"("title":"Hot... [FIRING:2] Hot ")"},
      {"teams", Broken, {.Body = "1"}, R"("text":"Hot... [FIRING:2] Hot ")"},
      {"teams", Broken, {.Status = 202}, R"("text":"Hot... [FIRING:2] Hot ")"},  // A workflow of Teams.
      {"slack", "Disk", {}, R"("text":"a... [FIRING:2] Hot ")"},
      {"teams", "Disk", {.Body = "1"}, R"("text":"a... [FIRING:2] Hot ")"},
      {"wecom", "Disk", {}, R"("# Disk\na... [FIRING:2] Hot \n")"},
      {"sensugo", "unused", {}, R"("output":"a... [FIRING:2] Hot ")"},
      {"slack", Default, {}, R"("text":"a")"},
      {"teams", Default, {.Body = "1"}, R"("text":"a")"},
      {"wecom", Default, {}, R"("# [FIRING:2] Hot \na\n")"},
      // A long title is cut behind the count.
      {"slack", "{{ template `default.title` . }}{{ printf `%1024d` 1 }}", {}, R"("text":"a")"},
  };
  for (const auto& [kind, title, answer, sent] : cases) {
    Answers.Offer(answer);
    // Breaks off after "a", so whatever follows that letter in the request was added by the kind.
    constexpr std::string_view Text = "a{{ template `deleted` . }}";
    // The text is given under two names because the kinds call it differently; the key is there
    // for Sensu Go.
    EXPECT_OK(Notify(kind, text::Format(R"({"url":"{peer}","apikey":"k","title":"%s","text":"%s","message":"%s"})",
                                        title, Text, Text)));
    EXPECT_THAT(Calls.Poll()->Body, HasSubstr(sent)) << kind;
  }
  // Apart from the table because for OpsGenie the title is `message` and the text is
  // `description`.
  EXPECT_OK(Notify("opsgenie", R"({"apiKey":"k","message":"Disk","description":"a{{ template `deleted` . }}"})"));
  EXPECT_THAT(Calls.Poll()->Body, HasSubstr(R"("description":"a... [FIRING:2] Hot ")"));
}

// The label is trimmed and lowercased before it is compared, and a word that PagerDuty doesn't
// know, like "high", becomes "critical".
TEST_F(KindsTest, PagerDutySeveritiesAreThoseThatItTakes) {
  const std::pair<std::string, std::string_view> cases[] = {
      {"Critical", "critical"}, {" WARNING\n", "warning"}, {"info", "info"}, {"high", "critical"}};
  for (const auto& [label, severity] : cases) {
    // The template reads the labels that all alerts share, so an alert left from the last case
    // would hide the new severity.
    Alerts.clear();
    AddAlert({{"alertname", "Hot"}, {"severity", label}});
    EXPECT_OK(Notify("pagerduty", R"({"integrationKey":"k","severity":"{{ .CommonLabels.severity }}"})"));
    EXPECT_EQ(ReadDocument(Calls.Poll()->Body)["payload"]["severity"], json::Value(severity)) << label;
  }
}

// A template can succeed and still give nothing, and some services refuse an empty text. The
// default title takes its place then.
TEST_F(KindsTest, SendNoEmptyTextWhereTheServiceRequiresOne) {
  SetAlerts(true);
  // The two hosts differ, so there is no common one and the severity renders to nothing usable.
  // PagerDuty then gets "critical".
  const std::string_view cases[][3] = {
      {"telegram", R"({"bottoken":"t","chatid":"1","message":"%s"})", "name=\"text\"\r\n\r\n[RESOLVED] Hot "},
      {"pushover", R"({"userKey":"u","apiToken":"t","message":"%s"})", "name=\"message\"\r\n\r\n[RESOLVED] Hot "},
      {"dingding", R"({"url":"{peer}","message":"%s"})", R"("text":"[RESOLVED] Hot ")"},
      {"pagerduty", R"({"integrationKey":"k","summary":"%s","severity":"{{ .CommonLabels.host }}"})",
       R"("summary":"[RESOLVED] Hot ","source":)"},
      {"pagerduty", R"({"integrationKey":"k","summary":"%s","severity":"{{ .CommonLabels.host }}"})",
       R"("severity":"critical")"},
  };
  // Three ways to an empty text: a loop over firing alerts when all are resolved, a template that
  // doesn't exist, and one that can't be parsed.
  for (const std::string_view message :
       {"{{ range .Alerts.Firing }}{{ .Labels.host }}{{ end }}", "{{ template `renamed` . }}", "{{ .Status"}) {
    for (const auto& [kind, settings, text] : cases) {
      EXPECT_OK(Notify(kind, text::Format(settings, message)));
      EXPECT_THAT(Calls.Poll()->Body, HasSubstr(text)) << kind << message;
      // One notification may make several requests; the rest are dropped so that the next case
      // reads its own.
      while (Calls.Poll()) {
      }
    }
  }
}

// The label counts only if the settings allow it and it is written exactly like a known priority.
// Otherwise the field is absent, which reads as null: "p3" fails for its case and "P6" for its
// number.
TEST_F(KindsTest, OpsgeniePrioritiesComeFromALabel) {
  const std::tuple<std::string_view, std::string_view, json::Value> cases[] = {
      {"P3", "true", "P3"}, {"P3", "false", {}}, {"p3", "true", {}}, {"P6", "true", {}}};
  for (const auto& [label, isAllowed, priority] : cases) {
    Alerts.clear();
    AddAlert({{"alertname", "Hot"}, {"og_priority", std::string(label)}});
    EXPECT_OK(Notify("opsgenie", text::Format(R"({"apiKey":"k","overridePriority":%s})", isAllowed)));
    EXPECT_EQ(ReadDocument(Calls.Poll()->Body)["priority"], priority);
  }
}

// The token is fetched on first use, shared by notifications that run at once, and fetched again
// when it gets old or is refused.
TEST_F(KindsTest, WeComFetchesATokenOnlyWhenItNeedsOne) {
  SetAlerts(false);
  // One notifier serves the whole test, because the token is kept in it.
  const auto notifier = MUST(Build("wecom", R"({"endpointUrl":"{peer}","secret":"s","agent_id":"1","corp_id":"1"})"));
  const auto targets = [&] {
    std::vector<std::string> found;
    while (const std::optional<testkit::Call> call = Calls.Poll()) {
      // Cuts the fetch before its query with the credentials. A send has no "?corpid", so its
      // target stays whole and shows which token was used.
      found.push_back(call->Target.substr(0, call->Target.find("?corpid")));
    }
    return found;
  };
  const std::string fetch = "/cgi-bin/gettoken";
  const std::string send = "/cgi-bin/message/send?access_token=";

  // Only one token is offered to three notifications at once, so a second fetch would show up
  // among the targets.
  Answers.Offer({.Body = R"({"access_token":"a","expires_in":7200})"});
  tasks::Group group;
  for (int count = 0; count < 3; ++count) {
    group.Start([&](const Context& ctx) { return notifier->Notify(ctx, Alerts); });
  }
  EXPECT_OK(group.Wait());
  EXPECT_THAT(targets(), ElementsAre(fetch, send + "a", send + "a", send + "a"));

  // A token for 7200 seconds is used for 6900, so at 6899 it still serves and one second later it
  // doesn't.
  Clock.Advance(6899s);
  EXPECT_OK(notifier->Notify({}, Alerts));
  EXPECT_THAT(targets(), ElementsAre(send + "a"));
  Clock.Advance(1s);
  Answers.Offer({.Body = R"({"access_token":"b","expire_in":7200})"});
  // The refusal is returned as a failure: the targets below show one fetch and one send, with no
  // second try in the same notification.
  Answers.Offer({.Body = R"({"errcode":40014,"errmsg":"invalid access_token"})"});
  EXPECT_FAILS(notifier->Notify({}, Alerts), HasSubstr("invalid access_token"));
  EXPECT_THAT(targets(), ElementsAre(fetch, send + "b"));

  // The clock hasn't moved since "b" was fetched, yet the next notification gets a new token.
  Answers.Offer({.Body = R"({"access_token":"c","expires_in":7200})"});
  EXPECT_OK(notifier->Notify({}, Alerts));
  EXPECT_THAT(targets(), ElementsAre(fetch, send + "c"));
}

TEST_F(KindsTest, ShowAPictureOnceThoughManyAlertsShareIt) {
  // The two pictures alternate, so comparing each alert only with the one before it wouldn't find
  // the repeats.
  for (const char* token : {"public", "file", "public", "file", "public"}) {
    AddAlert({{"alertname", "Hot"}}, {{"__alertImageToken__", token}});
  }
  EXPECT_OK(Notify("telegram", R"({"bottoken":"t","chatid":"1"})"));
  const std::string sent = RecordingPeer::Sent();
  // Two pictures make three parts, the first being whatever was sent ahead of them.
  EXPECT_THAT(text::SplitViews(sent, "photo: "), ElementsAre(_, HasSubstr("PNG 1"), HasSubstr("PNG 2")));

  const std::pair<std::string_view, std::string_view> cases[] = {
      {"teams", R"({"url":"{peer}"})"},
      {"googlechat", R"({"url":"{peer}"})"},
      {"discord", R"({"url":"{peer}"})"},
      {"pagerduty", R"({"integrationKey":"k"})"},
  };
  for (const auto& [kind, settings] : cases) {
    Answers.Offer({.Body = "1"});
    EXPECT_OK(Notify(kind, settings));
    // Two parts mean that the URL occurs once. The other picture has no URL and can't be linked.
    EXPECT_EQ(text::SplitViews(Calls.Poll()->Body, "http://images/1").size(), 2) << kind;
  }

  // Google Chat's captions name the alert and say whether it fires. A picture is repeated for each caption.
  AddAlert({{"alertname", "Hot"}}, {{"__alertImageToken__", "public"}}, -1s);
  // The same picture now stands under three captions, and each of them has to appear.
  AddAlert({{"alertname", "Dark"}}, {{"__alertImageToken__", "public"}});
  EXPECT_OK(Notify("googlechat", R"({"url":"{peer}"})"));
  EXPECT_THAT(Calls.Poll()->Body,
              AllOf(HasSubstr("firing: Hot"), HasSubstr("resolved: Hot"), HasSubstr("firing: Dark")));
}

// Has the card checked by a script, since a card can be valid JSON and still break the rules for
// cards.
TEST_F(KindsTest, TeamsGetsAValidCard) {
  for (const char* token : {"a", "b", "c"}) {
    Images[token].URL = text::Concat("http://images/", token);
    // The last alert is resolved, so the card has to show both states, each with a picture of its
    // own.
    AddAlert({{"alertname", "Hot"}}, {{"__alertImageToken__", token}}, *token == 'c' ? -1s : 1h);
  }
  Answers.Offer({.Body = "1"});
  EXPECT_OK(Notify("teams", R"({"url":"{peer}"})"));
  const std::string message = Calls.Poll()->Body;
  EXPECT_THAT(message, HasSubstr(R"(,"imageSize":"medium"})"));
  EXPECT_THAT(message, HasSubstr("Source: [http://console/rule](http://console/rule)"));
  // Needs `node` on the machine. The script reads the message from its input, and both its output
  // and its status have to show no fault.
  const auto faults = lumeris::testkit::Run({.Arguments = {"node", Data + "check_card.js"}, .Input = message});
  EXPECT_EQ(faults.Output, "");
  EXPECT_EQ(faults.Status, 0);
}

}  // namespace
}  // namespace lumeris::ngalert::channels
