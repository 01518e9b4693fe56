/*
 * Runs the notifier kinds through a real registry while the fixture itself plays the notification
 * service. A test queues replies in Answers, builds a notifier with Build, feeds it an evaluation
 * from Evaluation, and then looks at what was recorded in Calls, Mails or Sent(). Several tests
 * walk through the same recorded exchanges, once for the exact requests, once for leaked secrets
 * and once for rules without an address. The others cover refused settings, the choice of when to
 * notify, metrics, text cutting and real mail delivery.
 */
#include "pkg/services/alerting/notifiers/kinds.h"

#include <set>

#include "base/json/json.h"
#include "base/mail/testkit/server.h"
#include "base/os/environment.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/url/escape.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/alert_notification.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/graph.h"
#include "pkg/services/alerting/channel_store.h"
#include "pkg/services/alerting/eval_context.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/dashboards/testkit/idle.h"
#include "pkg/services/encryption/provider/provider.h"
#include "pkg/services/encryption/service/service.h"
#include "pkg/services/notifications/testkit/peer.h"
#include "pkg/setting/provider.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::alerting::notifiers {
namespace {

using notifications::testkit::Exchange;
using notifications::testkit::PeerAnswer;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

using Secrets = std::map<std::string, std::string>;

// Knows dashboard 3 alone, the one that Evaluation gives its rule. Another ID makes the rule's
// address fail, which OnlySomeSendWithoutTheRulesAddress relies on.
class OneDashboard final : public dashboards::testkit::IdleDashboards {
 public:
  Result<dashboards::DashboardRef> GetDashboardUIDById(const Context&, int64_t id) override {
    if (id != 3) {
      return errors::New("no dashboard");
    }
    return dashboards::DashboardRef{.Uid = "abc", .Slug = "servers"};
  }
};

// The names listed are those that Evaluation looks up, so a new one has to be added in both
// places.
std::vector<Exchange> Exchanges() {
  return notifications::testkit::ReadExchanges("pkg/services/alerting/notifiers/testdata/requests.txt",
                                               {"state", "message", "tags", "matches", "error", "image"});
}

// It derives from RecordingPeer so that it can be handed to the registry as the service that
// notifiers send through.
class NotifierKinds : public testing::Test, protected notifications::testkit::RecordingPeer {
 protected:
  NotifierKinds() {
    // Registry already exists when this body runs, as members are built first. Kinds therefore
    // gets Hosts directly and not by way of cfg.
    cfg.NotificationServices = Hosts;
    cfg.BuildVersion = "1.2.3";
    cfg.HomePath = folder.Path();
    folder.Write("public/img/mixed_styles.png", "NO PICTURE");
  }

  // Builds a notifier from a channel as it would be stored, with its secrets encrypted. Empty
  // `settings` mean none at all, which some kinds refuse differently from "{}": telegram says "No
  // Settings Supplied" to the one and misses its Bot Token in the other.
  Result<std::unique_ptr<Notifier>> Build(const std::string& kind, std::string_view settings,
                                          const Secrets& secrets = {}) const {
    Secrets complete;
    for (const auto& [key, value] : secrets) {
      // Placeholders have to be filled in before the encryption, since they can't be found in the
      // encrypted text.
      complete.emplace(key, Complete(value));
    }
    return Registry.InitNotifier(
        {}, {.Name = "ops",
             .Type = kind,
             .Settings = settings.empty() ? simplejson::Json() : MUST(simplejson::NewJson(Complete(settings))),
             .SecureSettings = MUST(encryption.EncryptJsonData({}, complete, cfg.SecretKey))});
  }

  /// `given` as in requests.txt.
  EvalContext Evaluation(const std::map<std::string, std::string>& given = {}) {
    // Tells a name that is absent, which gets the fallback, from one given with an empty value.
    const auto read = [&](const std::string& name, std::string_view fallback) {
      const auto found = given.find(name);
      return found != given.end() ? found->second : std::string(fallback);
    };
    Rule rule{.ID = 42, .OrgID = 1, .DashboardID = 3, .PanelID = 4, .Name = "CPU high"};
    rule.State = models::AlertStateType(read("state", "alerting"));
    rule.Message = read("message", "Act & see");
    // "none" stands for no message, as leaving the name out gives the default text.
    if (rule.Message == "none") {
      rule.Message.clear();
    }
    // "a=1,b=2" gives two tags, each divided at its first "=".
    for (const std::string& tag : text::FieldsBy(read("tags", ""), ",")) {
      const auto [key, value, _] = text::Cut(tag, "=");
      rule.AlertRuleTags.push_back({.Key = std::string(key), .Value = std::string(value)});
    }
    EvalContext evaluation(rule, Clock.Now(), "http://console/", &dashboards);
    // One second after the start, so the two times can be told apart in a request.
    evaluation.EndTime = Clock.Now() + 1s;
    // By default there is one match with a value and a tag and one without either, so that both
    // forms are covered.
    if (!given.contains("matches")) {
      evaluation.EvalMatches = {{null::FloatFrom(1.5), "load", {{"host.name", "a"}}}, {{}, "idle", {}}};
    }
    // "3" adds m1 to m3 with the values 1 to 3. Since naming "matches" also drops the two
    // defaults, "0" leaves the evaluation with none.
    for (int64_t number = 1; number <= MUST(text::ParseInt(read("matches", "0"))); ++number) {
      evaluation.EvalMatches.push_back({null::FloatFrom(double(number)), text::Format("m%d", number), {}});
    }
    // Tests for the name, not the text, so an error with an empty text can be given too.
    if (given.contains("error")) {
      evaluation.Error = errors::New(read("error", ""));
    }
    const std::string image = read("image", "");
    // "public" sets the address and also writes the file, which lets tests see that the address
    // wins. "gone" gives a path where no file is, no image leaves both empty, and any other word
    // gives the file alone.
    evaluation.ImagePublicURL = image == "public" ? "http://images/1" : "";
    evaluation.ImageOnDiskPath = image == "gone" ? folder.Path() + "/gone.png"
                                 : image.empty() ? ""
                                                 : folder.Write("1.png", "PNG");
    return evaluation;
  }

  /// Without what differs from run to run, or is everywhere the same.
  std::string Shorten(std::string_view requests) const {
    // The address made from dashboard 3, its slug, panel 4 and organisation 1; it has to change
    // together with the rule in Evaluation.
    const std::string rule = "http://console/d/abc/servers?tab=alert&viewPanel=4&orgId=1";
    // Applied in order, each to the result of the one before. The rule's address comes in three
    // spellings: plain, with "&" escaped as in JSON, and escaped for a query. Time and host name
    // are replaced only in the exact forms listed, so a request with another format fails the
    // comparison.
    const std::pair<std::string, std::string_view> replacements[] = {
        {rule, "{rule}"},
        {text::ReplaceAll(rule, "&", "\\u0026"), "{rule}"},
        {url::QueryEscape(rule), "{rule}"},
        {"\n\n", "\n{empty}\n"},
        {folder.Path(), "{folder}"},
        {text::Format(R"("timestamp":"%s")", Clock.Now().Local().Format(layouts::RFC3339Nano)),
         R"("timestamp":"{now}")"},
        {Clock.Now().Local().Format("%d %b %y %H:%M %Z"), "{now}"},
        {text::Format(R"("source":"%s")", MUST(os::Hostname())), R"("source":"{host}")"}};
    std::string shortened(requests);
    for (const auto& [full, mark] : replacements) {
      shortened = text::ReplaceAll(shortened, full, mark);
    }
    return shortened;
  }

  const testkit::LogCapture Log;
  // Stands still unless a test moves it, so the times in requests and the ages of messages can be
  // computed exactly.
  testkit::ManualClock Clock;

 private:
  const testkit::TempFolder folder;
  setting::Cfg cfg = testkit::LoadCfg();
  const setting::OSSImpl settings{cfg};
  const encryption::service::Service encryption{encryption::provider::Provider(), settings};
  OneDashboard dashboards;

 protected:
  // Declared last because it is built from cfg, encryption and Clock, which have to exist by then.
  // Passing *this routes what the notifiers send into the recording peer.
  const NotifierRegistry Registry{Kinds(Hosts), {cfg, encryption, *this, Clock}};
};

// The replies are queued before Notify, because a notifier reads them while it sends.
TEST_F(NotifierKinds, SendWhatTheirServicesExpect) {
  for (const Exchange& exchange : Exchanges()) {
    SCOPED_TRACE(exchange.Text);
    const std::unique_ptr<Notifier> notifier = MUST(Build(exchange.Kind, exchange.Settings, exchange.Secrets));
    const EvalContext evaluation = Evaluation(exchange.Given);
    for (const PeerAnswer& answer : exchange.Answers) {
      Answers.Offer(answer);
    }
    EXPECT_OK(notifier->Notify({}, evaluation));
    // Compared as text after shortening, so a changed header, key order or spelling shows up as a
    // difference.
    EXPECT_EQ(text::TrimSuffix(Shorten(Sent()), "\n"), exchange.Requests);
  }
}

// Lets each exchange fail and looks for its secrets in the error and the log. The search is for
// the word "secret", so a secret value in requests.txt has to contain it to be covered.
TEST_F(NotifierKinds, ShowNoSecretWhenTheyFail) {
  for (const Exchange& exchange : Exchanges()) {
    SCOPED_TRACE(exchange.Text);
    // Two replies, as a notifier may send more than one request before it gives up.
    for (int count = 0; count < 2; ++count) {
      Answers.Offer({.Status = 500, .Body = "try later"});
    }
    const Result<> sent =
        MUST(Build(exchange.Kind, exchange.Settings, exchange.Secrets))->Notify({}, Evaluation(exchange.Given));
    // An exchange without requests sends nothing and so has nothing to fail at; any other has to
    // report the error.
    EXPECT_EQ(sent.Ok(), exchange.Requests.empty());
    EXPECT_THAT(testkit::ErrorText(sent), Not(HasSubstr("secret")));
    // Drops the replies that weren't used, or the next exchange would find them in its queue.
    while (Answers.Poll()) {
    }
  }
  // The capture spans the whole loop, so one look at the end covers every exchange.
  EXPECT_THAT(Log.Lines(), Each(Not(HasSubstr("secret"))));
}

// Each row gives a kind, its settings and the expected reason. Rows of one kind add a setting at a
// time, which also pins the order of the checks: kafka misses its endpoint first and, once that is
// given, its topic. A number where text is due, such as 7, counts as missing. The threema rows
// turn on length: "*ABCDEFGH" has 9 characters and is refused, "*abcdefg" has 8 and passes on to
// the next check.
TEST_F(NotifierKinds, RefuseSettingsThatTheyCannotSendWith) {
  const std::string_view cases[][3] = {
      {"webhook", R"({"url":7})", "Could not find url property in settings"},
      {"prometheus-alertmanager", "", "Could not find url property in settings"},
      {"kafka", "{}", "Could not find kafka rest proxy endpoint property in settings"},
      {"kafka", R"({"kafkaRestProxy":"http://k"})", "Could not find kafka topic property in settings"},
      {"email", R"({"addresses":7})", "Could not find addresses in settings"},
      {"slack", R"({"mentionChannel":"all"})", "recipient must be specified when using the Slack chat API"},
      {"slack", R"({"recipient":"r"})", "token must be specified when using the Slack chat API"},
      {"slack", R"({"url":"http://s","mentionChannel":"Here"})", R"(Invalid value for mentionChannel: "Here")"},
      {"discord", "{}", "Could not find webhook url property in settings"},
      {"googlechat", "{}", "Could not find url property in settings"},
      {"teams", "{}", "Could not find url property in settings"},
      {"telegram", "", "No Settings Supplied"},
      {"telegram", "{}", "Could not find Bot Token in settings"},
      {"telegram", R"({"bottoken":"t"})", "Could not find Chat Id in settings"},
      {"hipchat", R"({"url":"/"})", "Could not find url property in settings"},
      {"dingding", "{}", "Could not find url property in settings"},
      {"LINE", "{}", "Could not find token in settings"},
      {"threema", "", "No Settings Supplied"},
      {"threema", "{}", "Could not find Threema Gateway ID in settings"},
      {"threema", R"({"gateway_id":"ABCDEFGH"})", "Invalid Threema Gateway ID: Must start with a *"},
      {"threema", R"({"gateway_id":"*ABCDEFGH"})", "Invalid Threema Gateway ID: Must be 8 characters long"},
      {"threema", R"({"gateway_id":"*abcdefg"})", "Could not find Threema Recipient ID in settings"},
      {"threema", R"({"gateway_id":"*abcdefg","recipient_id":"7"})",
       "Invalid Threema Recipient ID: Must be 8 characters long"},
      {"threema", R"({"gateway_id":"*abcdefg","recipient_id":"YOUR3MID"})",
       "Could not find Threema API secret in settings"},
      {"pagerduty", "{}", "Could not find integration key property in settings"},
      {"opsgenie", R"({"sendTagsAs":"Tags"})", "Could not find api key property in settings"},
      {"opsgenie", R"({"apiKey":"k","sendTagsAs":"Tags"})", R"(Invalid value for sendTagsAs: "Tags")"},
      {"victorops", "{}", "Could not find victorops url property in settings"},
      {"pushover", "{}", "User key not given"},
      {"pushover", R"({"userKey":"u"})", "API token not given"},
      {"sensu", "{}", "Could not find url property in settings"},
      {"sensugo", "{}", "Could not find URL property in settings"},
      {"sensugo", R"({"url":"http://s"})", "Could not find the API Key property in settings"},
  };
  for (const auto& [kind, settings, reason] : cases) {
    const auto built = Build(std::string(kind), settings);
    // Ends the test on a build that succeeded, since there would be no error to read below.
    ASSERT_FALSE(built.Ok()) << kind << settings;
    // The type matters as well as the text: these refusals have to be told apart from other
    // failures.
    const auto* refusal = built.Err().As<ValidationError>();
    ASSERT_NE(refusal, nullptr) << kind << built.Err().Text();
    EXPECT_EQ(refusal->Reason, reason);
  }
  // These three are checked by text alone, not for being a ValidationError.
  EXPECT_FAILS(Build("pushover", R"({"priority":"high"})"),
               R"(failed to convert alerting priority to integer: parsing "high": invalid syntax)");
  // "%zz" is no valid escape, so the address can't be parsed. The error names the host but not the
  // path, which holds the secret.
  EXPECT_FAILS(Build("slack", R"({"url":"http://slack/secret%zz"})"), R"(invalid URL "http://slack")");
  // Types are matched with their case; the registered one is "LINE".
  EXPECT_FAILS(Build("line", R"({"token":"t"})"), R"(unsupported notification type "line")");
}

// Pins which kinds still make a call when the rule's address can't be found.
TEST_F(NotifierKinds, OnlySomeSendWithoutTheRulesAddress) {
  std::set<std::string> sending;
  for (const Exchange& exchange : Exchanges()) {
    EvalContext evaluation = Evaluation();
    // OneDashboard doesn't know this ID, so looking up the rule's address fails.
    evaluation.Rule.DashboardID = 9;
    // The result doesn't matter here, only whether a call was recorded.
    MUST(Build(exchange.Kind, exchange.Settings, exchange.Secrets))->Notify({}, evaluation).Ignore();
    while (Calls.Poll()) {
      sending.insert(exchange.Kind);
    }
  }
  // A set is sorted and free of duplicates, so the names are expected in alphabetical order
  // however many exchanges a kind has.
  EXPECT_THAT(sending, ElementsAre("dingding", "googlechat", "sensu", "sensugo", "telegram", "threema", "webhook"));
}

// Covers a failed status, a well-formed refusal and a reply of the wrong shape, where "ok" is text
// and not a boolean.
TEST_F(NotifierKinds, SlackSaysWhyItRefuses) {
  const std::pair<PeerAnswer, std::string_view> cases[] = {
      {{500, ""}, "request to Slack API failed with status code 500"},
      {{200, R"({"ok":false,"error":"no_channel"})"}, "failed to make Slack API request: no_channel"},
      {{200, R"({"ok":"yes"})"}, "failed to unmarshal Slack API response with status code 200: "},
  };
  const auto notifier = MUST(Build("slack", R"({"recipient":"r","token":"t"})"));
  for (const auto& [answer, error] : cases) {
    Answers.Offer(answer);
    // Only the start is compared, as the last error goes on with the JSON parser's own words.
    EXPECT_FAILS(notifier->Notify({}, Evaluation()), testing::StartsWith(std::string(error)));
  }
}

// Each row is a change of state together with what is known of the last message; unless it says
// otherwise, that one was completed 5 minutes ago. As Frequency is 5 minutes too, a reminder is
// just due at the default age and too early at 299 s. A message still marked as pending holds back
// another for less than 60 s: 59 s blocks, 60 s doesn't. A time 60 s in the future still blocks,
// one an hour ahead is disregarded.
TEST_F(NotifierKinds, NotifyOfWhatIsWorthAMessage) {
  const struct {
    std::string_view Before;
    std::string_view Now;
    bool Expected;
    bool SendReminder = false;
    bool DisableResolveMessage = false;
    std::string_view State = AlertNotificationStateCompleted;
    Duration Age = 5min;  ///< Of the last message; 0 for none.
  } cases[] = {
      {"ok", "alerting", true},
      {"alerting", "alerting", false},
      {"alerting", "ok", true},
      {"alerting", "ok", false, false, true},
      {"alerting", "no_data", true},
      {"pending", "alerting", true},
      {"unknown", "alerting", true},
      {"unknown", "ok", false},
      {"unknown", "pending", false},
      {"no_data", "pending", false},
      {"no_data", "ok", true},
      {"pending", "ok", false},
      {"ok", "pending", false},
      {"alerting", "alerting", true, true},
      {"alerting", "alerting", false, true, false, AlertNotificationStateCompleted, 299s},
      {"alerting", "alerting", true, true, false, AlertNotificationStateUnknown, 0s},
      {"ok", "ok", false, true},
      {"pending", "pending", false, true},
      {"ok", "alerting", false, false, false, AlertNotificationStatePending, 59s},
      {"ok", "alerting", true, false, false, AlertNotificationStatePending, 60s},
      {"ok", "alerting", false, false, false, AlertNotificationStatePending, -60s},  // By another server's clock.
      {"ok", "alerting", true, false, false, AlertNotificationStatePending, -1h},    // The clock was put right.
      {"alerting", "alerting", true, true, false, AlertNotificationStateCompleted, -1h},
  };
  for (const auto& given : cases) {
    const auto notifier = MUST(Registry.InitNotifier({}, {.Type = "webhook",
                                                          .SendReminder = given.SendReminder,
                                                          .DisableResolveMessage = given.DisableResolveMessage,
                                                          .Frequency = 5min,
                                                          .Settings = MUST(simplejson::NewJson(R"({"url":"u"})"))}));
    EvalContext evaluation = Evaluation({{"state", std::string(given.Now)}});
    evaluation.PrevAlertState = models::AlertStateType(given.Before);
    // A negative age puts UpdatedAt into the future. An age of 0 is written as 0 itself, not as
    // the current time, to mean that there was no message.
    const AlertNotificationState state{.State = std::string(given.State),
                                       .UpdatedAt = given.Age == 0s ? 0 : (Clock.Now() - given.Age).Unix()};
    // The difference of the pointers is the row's index, which names the failing case.
    EXPECT_EQ(notifier->ShouldNotify(evaluation, state), given.Expected) << &given - cases;
  }
}

// The first send has no reply queued and succeeds, the second meets a 500. Both count as sent, so
// that counter reads 2 while the one for failures reads 1.
TEST_F(NotifierKinds, AreCountedAsTheySend) {
  prom::Registry registry;
  const metrics::Catalogue metrics{registry};
  const auto notifier = MUST(Build("webhook", R"({"url":"{peer}"})"));
  EXPECT_OK(SendNotification({}, *notifier, Evaluation(), metrics));
  Answers.Offer({.Status = 500});
  EXPECT_FAILS(SendNotification({}, *notifier, Evaluation(), metrics), HasSubstr("500"));
  EXPECT_EQ(metrics.AlertingNotificationSent.With({"webhook"}).Value(), 2);
  EXPECT_EQ(metrics.AlertingNotificationFailed.With({"webhook"}).Value(), 1);
}

TEST_F(NotifierKinds, WantAnImageUnlessToldOtherwise) {
  EXPECT_TRUE(MUST(Build("webhook", R"({"url":"u"})"))->UploadImage);
  EXPECT_FALSE(MUST(Build("webhook", R"({"url":"u","uploadImage":false})"))->UploadImage);
  // The text "true" isn't a boolean and reads as false; the default of true applies only when the
  // setting is absent.
  EXPECT_FALSE(MUST(Build("webhook", R"({"url":"u","uploadImage":"true"})"))->UploadImage);
}

// An unchanged alerting state is sent again without reminders being set, which the webhook in
// NotifyOfWhatIsWorthAMessage doesn't do.
TEST_F(NotifierKinds, NotifiesAnAlertmanagerOfEveryEvaluation) {
  const auto notifier = MUST(Build("prometheus-alertmanager", R"({"url":"{peer},{peer}"})"));
  // Marked as being sent right now, which would hold back a webhook's message; the first three
  // rows show that it has no effect here.
  const AlertNotificationState beingSent{.State = std::string(AlertNotificationStatePending),
                                         .UpdatedAt = Clock.Now().Unix()};
  // Alerting goes out whatever came before, and ok only after alerting, as there is nothing to end
  // otherwise. No data is not sent.
  const std::tuple<std::string_view, std::string_view, bool> cases[] = {
      {"alerting", "alerting", true}, {"ok", "alerting", true}, {"alerting", "ok", true},
      {"pending", "ok", false},       {"no_data", "ok", false}, {"alerting", "no_data", false},
  };
  for (const auto& [before, now, expected] : cases) {
    EvalContext evaluation = Evaluation();
    evaluation.PrevAlertState = models::AlertStateType(before);
    evaluation.Rule.State = models::AlertStateType(now);
    EXPECT_EQ(notifier->ShouldNotify(evaluation, beingSent), expected) << before << " -> " << now;
  }

  // One failure for each of the two addresses in the setting. A single one wouldn't do, since
  // reaching one of them is enough for Notify to succeed.
  Answers.Offer({.Status = 500});
  Answers.Offer({.Status = 500});
  EXPECT_FAILS(notifier->Notify({}, Evaluation()), "failed to send alert to alertmanager");
}

// An alert manager tells alerts apart by their labels and VictorOps by entity_id, so the message
// that ends an alert has to repeat those of the one that began it. The rule's filled-in name
// changes from "Disk a, b" to "Disk a, b, c" in between and so must not find its way into them.
TEST_F(NotifierKinds, EndWhatTheyHaveBegun) {
  EvalContext begun = Evaluation();
  // The name before its variables are filled in, which stays the same over time.
  begun.RuleName = "Disk ${host}";
  begun.Rule.Name = "Disk a, b";
  begun.EvalMatches = {{{}, "used", {{"host", "a"}}}, {{}, "used", {{"host", "b"}}}};
  EvalContext resolved = begun;
  resolved.Rule.State = models::AlertStateOK;
  resolved.Rule.Name = "Disk a, b, c";
  // Moves the matches over and leaves EvalMatches empty, as for an alert where nothing fires any
  // more.
  resolved.ResolvedMatches = std::exchange(resolved.EvalMatches, {});

  const auto alertmanager = MUST(Build("prometheus-alertmanager", R"({"url":"{peer}"})"));
  const auto victorops = MUST(Build("victorops", R"({"url":"{peer}"})"));
  for (const EvalContext& evaluation : {begun, resolved}) {
    EXPECT_OK(alertmanager->Notify({}, evaluation));
    // Poll also takes the call off the queue, so the next Poll below gets the one made by
    // victorops.
    const json::Value alerts = MUST(json::Parse(Calls.Poll()->Body));
    ASSERT_EQ(alerts.Size(), 2);
    // The name is filled in for each match on its own: "Disk a" for host a, not the joined "Disk
    // a, b".
    EXPECT_EQ(MUST(json::Marshal(alerts.At(0)["labels"])), R"({"alertname":"Disk a","host":"a"})");
    EXPECT_EQ(MUST(json::Marshal(alerts.At(1)["labels"])), R"({"alertname":"Disk b","host":"b"})");

    EXPECT_OK(victorops->Notify({}, evaluation));
    EXPECT_EQ(MUST(json::Parse(Calls.Poll()->Body))["entity_id"].String(), "Disk ${host}");
  }
}

/// One alert manager never answers, and who talks to it gives up once another one has been reached.
class SilentAlertmanager : public NotifierKinds {
 protected:
  // Takes the place of the recording, so these calls need no queued replies.
  Result<> SendWebhookSync(const Context& ctx, const models::SendWebhookSync& command) override {
    if (command.Url.starts_with("http://silent/")) {
      // Returns only once the context is cancelled or times out.
      return tasks::WaitForEnd(ctx);
    }
    // Has to come before the cancelling: if the silent one had been waited for first, the context
    // would have run out by now, and this check turns that into a failure.
    TRY(ctx.Check());
    // Releases the call that still waits on the silent address.
    waiting.Cancel();
    return {};
  }

  // The timeout bounds the test, should the two addresses be tried one after the other.
  const CancelScope waiting = Context().WithTimeout(30s);
};

TEST_F(SilentAlertmanager, HoldsUpNoOther) {
  // The silent one is listed first, so trying them in turn would get stuck before the other is
  // reached.
  const auto notifier = MUST(Build("prometheus-alertmanager", R"({"url":"http://silent,http://other"})"));
  EXPECT_OK(notifier->Notify(waiting, Evaluation()));
}

// Texts limited in bytes must not end in the middle of a character. The 3-byte character is chosen
// so that the limits don't fall on its boundaries.
TEST_F(NotifierKinds, CutBetweenCharacters) {
  const std::string wide = text::Repeat("\u20AC", 1000);  // 3 bytes each
  EvalContext evaluation = Evaluation({{"image", "file"}, {"message", wide}, {"tags", "dedup_key=x" + wide}});
  evaluation.EvalMatches[0].Metric = wide;

  EXPECT_OK(MUST(Build("pagerduty", R"({"integrationKey":"k"})"))->Notify({}, evaluation));
  const json::Value event = MUST(json::Parse(Calls.Poll()->Body));
  // 1 + 84 * 3 = 253 bytes; one more character would make 256.
  EXPECT_EQ(event["dedup_key"].String(), "x" + text::Repeat("\u20AC", 84));
  EXPECT_EQ(event["payload"]["custom_details"]["dedup_key"], event["dedup_key"]);
  // "CPU high - " takes 11 bytes and 337 characters take 1011, which is 1022 in all; the next
  // would make 1025.
  EXPECT_EQ(event["payload"]["summary"].String(), "CPU high - " + text::Repeat("\u20AC", 337));

  EXPECT_OK(MUST(Build("hipchat", R"({"url":"{peer}"})"))->Notify({}, evaluation));
  // 16 * 3 = 48 bytes, within the 50 of MaxLabelSize; a 17th would make 51.
  EXPECT_EQ(MUST(json::Parse(Calls.Poll()->Body))["card"]["attributes"].At(0)["label"].String(),
            text::Repeat("\u20AC", 16));

  // The address and the series don't fit any more.
  EXPECT_OK(MUST(Build("telegram", R"({"bottoken":"t","chatid":"7","uploadImage":true})"))->Notify({}, evaluation));
  // The title line and "Message: " take 29 bytes and 331 characters take 993, again 1022 with no
  // room for 3 more.
  EXPECT_THAT(Sent(), HasSubstr("caption: [Alerting] CPU high\nMessage: " + text::Repeat("\u20AC", 331) + "\nphoto: "));
}

// Works in two stages: the notifier leaves three commands in Mails, then a real console renders
// them and delivers them to a mail server of the test. The three evaluations have a picture to
// enclose, one to link and one whose file is missing.
TEST_F(NotifierKinds, MailShowsTheEvaluation) {
  const auto notifier = MUST(Build("email", R"({"addresses":"a@example.org;b@example.org","singleEmail":true})"));
  EXPECT_OK(notifier->Notify({}, Evaluation({{"image", "file"}, {"error", "boom"}})));
  EXPECT_OK(notifier->Notify({}, Evaluation({{"image", "public"}, {"message", "none"}, {"matches", "0"}})));
  EXPECT_OK(notifier->Notify({}, Evaluation({{"image", "gone"}, {"state", "ok"}})));

  mail::testkit::Server server;
  const testkit::Console console("[emails]\ncontent_types = text/html, text/plain\n[smtp]\nenabled = true\nhost = " +
                                 server.Address());
  // Delivered in the order they were made, which is the order server.Next() is read in below.
  for (const models::SendEmailCommandSync& command : Mails) {
    ASSERT_OK(console.Services().Notifications->SendEmailCommandHandlerSync({}, command));
  }
  const mail::testkit::ReceivedMail enclosed = server.Next();
  // With singleEmail set both addresses share one mail, so three mails arrive and not six.
  EXPECT_THAT(enclosed.To, ElementsAre("a@example.org", "b@example.org"));
  EXPECT_EQ(enclosed.Header.at("Subject"), "[Alerting] CPU high");
  // The picture sits beside the two forms of the text, in a "related" part, which lets the HTML
  // refer to it.
  ASSERT_EQ(enclosed.Structure, "multipart/related(multipart/alternative(text/plain text/html) image/png)");
  const std::string rule = "http://console/d/abc/servers?tab=alert&viewPanel=4&orgId=1";
  // The plain text keeps "&" as it is and shows 1.5 with three decimals; a match without a value
  // reads "null".
  EXPECT_THAT(enclosed.Parts[0].Content, testing::StartsWith("[Alerting] CPU high\n"
                                                             "\n"
                                                             "Act & see\n"
                                                             "\n"
                                                             "Error: boom\n"
                                                             "\n"
                                                             "load: 1.500\n"
                                                             "idle: null\n"
                                                             "\n"
                                                             "The alert:\n" +
                                                             rule + "\n"));
  const std::string& html = enclosed.Parts[1].Content;
  EXPECT_THAT(html, HasSubstr("border-left: 4px solid #D63232;"));
  // The same message as in the plain text, but escaped for HTML.
  EXPECT_THAT(html, HasSubstr(">Act &amp; see</p>"));
  // Matches the name that Notify put into EmbeddedImage.
  EXPECT_THAT(html, HasSubstr(R"(<img src="cid:1.png")"));
  EXPECT_THAT(enclosed.Parts[1].Links, testing::Contains(rule));

  // The file exists here as well, but with a public address it is linked and not enclosed, so
  // there is no "related" part.
  const mail::testkit::ReceivedMail linked = server.Next();
  ASSERT_EQ(linked.Structure, "multipart/alternative(text/plain text/html)");
  // Without message, error and matches their paragraphs vanish, and the title is followed directly
  // by the picture.
  EXPECT_THAT(linked.Parts[0].Content,
              testing::StartsWith("[Alerting] CPU high\n\nPicture: http://images/1\n\nThe alert:\n"));
  EXPECT_THAT(linked.Parts[1].Content, HasSubstr(R"(<img src="http://images/1")"));

  // The missing file costs the mail its picture, not its delivery.
  const mail::testkit::ReceivedMail without = server.Next();
  EXPECT_EQ(without.Structure, "multipart/alternative(text/plain text/html)");
  EXPECT_EQ(without.Header.at("Subject"), "[OK] CPU high");
}

// Pins which options of each form are marked as secure. The names have to be spelt as the
// notifiers look them up, case included: "apikey" for hipchat but "apiKey" for opsgenie.
TEST(NotifierForms, NameTheirSecrets) {
  std::map<std::string, std::set<std::string>> secrets;
  for (const NotifierKind& kind : Kinds({.OpsgenieURL = "https://api.opsgenie.com"})) {
    // Creates the entry even if no option is secure, so such a kind appears with an empty set and
    // a kind missing from `expected` fails the comparison.
    std::set<std::string>& names = secrets[kind.Plugin.Type];
    for (const NotifierOption& option : kind.Plugin.Options) {
      if (option.Secure) {
        names.insert(option.PropertyName);
      }
    }
  }
  const std::map<std::string, std::set<std::string>> expected = {
      {"LINE", {"token"}},
      {"dingding", {}},
      {"discord", {}},
      {"email", {}},
      {"googlechat", {}},
      {"hipchat", {"apikey"}},
      {"kafka", {}},
      {"opsgenie", {"apiKey"}},
      {"pagerduty", {"integrationKey"}},
      {"prometheus-alertmanager", {"basicAuthPassword"}},
      {"pushover", {"apiToken", "userKey"}},
      {"sensu", {"password"}},
      {"sensugo", {"apikey"}},
      {"slack", {"token", "url"}},
      {"teams", {}},
      {"telegram", {"bottoken"}},
      {"threema", {"api_secret"}},
      {"victorops", {}},
      {"webhook", {"password"}},
  };
  EXPECT_EQ(secrets, expected);
}

}  // namespace
}  // namespace lumeris::alerting::notifiers
