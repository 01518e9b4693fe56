/*
 * Sends requests to the alert manager's routes as an administrator, an Editor and a Viewer, and
 * checks what is stored, shown and refused. The fixture runs with and without access control, and
 * its peer is a small server that passes on the Authorization header of the requests it gets. That
 * is how a secret is checked that the configuration hides: trying a contact point makes the server
 * send it. Many cases take the configuration as shown, change a bit of text with Edited and post
 * it back, so they depend on the exact JSON that the API writes.
 */
#include "pkg/services/ngalert/api/alertmanager/alertmanager.h"

#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::testkit::Account;
using lumeris::testkit::Answer;
using lumeris::testkit::Answered;
using lumeris::testkit::BothAccessesTest;
using lumeris::testkit::Caller;
using lumeris::testkit::Says;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

const std::string Config = "/api/alertmanager/zephrin/config/api/v1/alerts";
const std::string Receivers = "/api/alertmanager/zephrin/config/api/v1/receivers";
const std::string API = "/api/alertmanager/zephrin/api/v2/";
const std::string Provisioning = "/api/v1/provisioning/";

/// The text with the first part of each pair replaced by the second.
std::string Edited(std::string text, std::initializer_list<std::pair<std::string_view, std::string_view>> changes) {
  // The text to replace has to be there, or the test fails: otherwise a case whose pattern no
  // longer fits would post the unchanged text and prove nothing. The changes work one after the
  // other, so a later pair also sees what an earlier one put in.
  for (const auto& [from, to] : changes) {
    EXPECT_THAT(text, HasSubstr(from));
    // Replaces each occurrence, so a pattern has to be long enough to hit just the places that are
    // meant.
    text = text::ReplaceAll(text, from, to);
  }
  return text;
}

class AlertmanagerAPITest : public BothAccessesTest {
 protected:
  /// The second organisation gets no alert manager.
  AlertmanagerAPITest() : BothAccessesTest("[unified_alerting]\ndisabled_orgs = 2") {}

  /// A configuration whose one contact point has a password.
  std::string WithPassword() const {
    // The username is a plain setting and the password a secure one, so answers can show the first
    // and must hide the second.
    return Edited(R"({"template_files":{},"alertmanager_config":{"route":{"receiver":"ops"},"receivers":[
                      {"name":"ops","zephrin_managed_receiver_configs":[{"name":"ops","type":"webhook",
                       "settings":{"url":"{peer}","username":"u"},"secureSettings":{"password":"open sesame"}}]}]}})",
                  {{"{peer}", peer.URL()}});
  }

  /// The credentials with which a test of the first stored receiver reaches the peer.
  std::string CredentialsOfTest() {
    // This receiver comes from an answer that hides the password, so the header can hold it only
    // if the server fills it in from the store. It is the first receiver that is tried; a test
    // that adds others has to put them behind "ops".
    const json::Value stored = editor.Get(Config).Json()["alertmanager_config"]["receivers"].Items()[0];
    const std::string body = MUST(json::Marshal(json::Value::Object({{"receivers", json::Value::Array({stored})}})));
    EXPECT_THAT(editor.Post(Receivers + "/test", body), Answered(200)) << body;
    // The limit of a minute turns a request that doesn't come into a failure instead of a hang.
    return MUST(credentials.Receive(Context().WithTimeout(1min)));
  }

  // Declared before the peer and so destroyed after it, because the peer's handler writes here for
  // as long as the peer runs.
  tasks::Queue<std::string> credentials{100};
  const http::testkit::TestServer peer{[this](http::ResponseWriter&, http::Request& request) {
    credentials.Send({}, std::string(request.Header.Get("Authorization"))).Ignore();
  }};
  wiring::Alerting& alerting = *graph.Alerting;
  Caller admin = console.As(console.Admin());
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller viewer = console.As(console.NewUser("vera"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(AlertmanagerAPITest);

// A configuration goes out with its secret hidden and comes back as it was shown, and the secret
// must survive. The header that the peer gets before and after is the proof.
TEST_P(AlertmanagerAPITest, KeepsTheSecretsOfAConfigurationThatComesBack) {
  EXPECT_THAT(editor.Post(Config, WithPassword()), Says(202, "configuration created"));
  const std::string credentials = CredentialsOfTest();
  // Basic authentication joins username and password with a colon before it encodes them, so a
  // lost password or another username would change this text.
  EXPECT_EQ(credentials, "Basic dTpvcGVuIHNlc2FtZQ==");
  const std::string shown = editor.Get(Config).Body;
  // The answer says that a password is set, but not which.
  EXPECT_THAT(shown, AllOf(HasSubstr(R"("secureFields":{"password":true})"), Not(HasSubstr("sesame"))));

  EXPECT_THAT(editor.Post(Config, shown), Says(202, "configuration created"));
  // The whole text is compared, so the round trip mustn't give the contact point a new uid either.
  EXPECT_EQ(editor.Get(Config).Body, shown);
  EXPECT_EQ(CredentialsOfTest(), credentials);

  const std::string status = viewer.Get(API + "status").Body;
  EXPECT_THAT(status, AllOf(HasSubstr(R"("secureSettings":{})"), HasSubstr(R"("status":"disabled")")));
  // Who may not read the configuration doesn't learn it from the status either.
  EXPECT_EQ(viewer.Get(Config).Status, hasAccessControl ? 200 : 403);
  // Holds for two reasons. With access control the Viewer may read contact points but not change
  // them, so just the address goes; without it a Viewer lacks the fallback role for reading, so
  // the settings are emptied.
  EXPECT_THAT(status, Not(HasSubstr(peer.URL())));
  EXPECT_THAT(editor.Get(API + "status").Body, HasSubstr(peer.URL()));

  // Deletion leaves the default configuration and not an empty one.
  EXPECT_THAT(editor.Delete(Config), Says(202, "configuration deleted; the default is applied"));
  EXPECT_THAT(editor.Get(Config).Body, AllOf(HasSubstr("zephrin-default-email"), Not(HasSubstr("ops"))));
}

// Checks both routes that hide addresses. The Viewer's look is compared only with access control,
// since without it a Viewer gets no configuration at all.
TEST_P(AlertmanagerAPITest, OnlyWhoMayChangeContactPointsSeesTheirAddresses) {
  const std::string webhook = text::Format(R"("url":%q)", peer.URL());
  const std::string_view kafka = R"("kafkaRestProxy":"http://u:p@localhost")";
  // The text "]}]}}" closes, in turn, the contact points, the receiver, the list of receivers, the
  // configuration and the whole. Its replacement closes the first two, adds the receiver "log" and
  // ends with the same five signs.
  EXPECT_THAT(editor.Post(Config, Edited(WithPassword(), {{"]}]}}", text::Format(R"(]},
                  {"name":"log","zephrin_managed_receiver_configs":[
                   {"name":"log","type":"kafka","settings":{%s,"kafkaTopic":"t"}}]}]}})",
                                                                                 kafka)}})),
              Answered(202));
  const auto seesAddresses = AllOf(HasSubstr(webhook), HasSubstr(kafka));
  // The username and the topic must stay, which shows that single settings are taken out and the
  // rest is kept.
  const auto seesTheRest = AllOf(Not(HasSubstr(R"("url")")), Not(HasSubstr("kafkaRestProxy")),
                                 HasSubstr(R"("username":"u")"), HasSubstr(R"("kafkaTopic":"t")"));
  for (const std::string& path : {Config, API + "status"}) {
    if (hasAccessControl) {
      EXPECT_THAT(viewer.Get(path).Body, seesTheRest);
    }
    // The look of a Viewer has changed nothing.
    EXPECT_THAT(editor.Get(path).Body, seesAddresses);
  }
  if (hasAccessControl) {
    // What a Viewer sees lacks the addresses, so it can't be saved over the real ones.
    EXPECT_THAT(editor.Post(Config, viewer.Get(Config).Body), Answered(400));
  }
}

// A refused body must leave the stored text as it was, whichever check stops it: the parsing, the
// comparison with stored contact points or the building of the new configuration.
TEST_P(AlertmanagerAPITest, ChangesNothingWhenItRefusesAConfiguration) {
  EXPECT_THAT(editor.Post(Config, WithPassword()), Answered(202));
  const std::string shown = editor.Get(Config).Body;
  // A body, the status and the start of the message. Putting "x" in front of a uid makes one that
  // isn't stored, so the message starts with "unknown receiver: x" whatever the uid was. Turning
  // "url" into "address" leaves a webhook without an address, which fails only when it is built.
  const std::tuple<std::string, int, std::string_view> cases[] = {
      {"", 400, "bad request data"},
      {"{}", 400, "bad request data"},
      {Edited(shown, {{R"("receiver":"ops")", R"("receiver":"nobody")"}}), 400, "bad request data"},
      {Edited(shown, {{R"("uid":")", R"("uid":"x)"}}), 400, "unknown receiver: x"},
      {Edited(shown, {{R"("url":)", R"("address":)"}}), 400,
       "failed to save and apply Alertmanager configuration: failed to build"},
      {Edited(shown, {{R"("receivers":)", R"("mute_time_intervals":[{"name":"m","time_intervals":[
                                              {"location":"Mars/Olympus"}]}],"receivers":)"}}),
       400, "failed to save and apply Alertmanager configuration: mute time interval"},
      {R"({"alertmanager_config":{"route":{"receiver":"a"},"receivers":[
            {"name":"a","webhook_configs":[{"url":"http://localhost"}]}]}})",
       500, "unexpected backend type (zephrin) for payload type (alertmanager)"},
  };
  for (const auto& [body, status, message] : cases) {
    const Answer answer = editor.Post(Config, body);
    EXPECT_EQ(answer.Status, status) << body;
    // Compares just the start, since some messages go on with a uid or the details of a failed
    // build.
    EXPECT_THAT(std::string(answer.Json()["message"].AsString().value_or("")), testing::StartsWith(message));
    EXPECT_EQ(editor.Get(Config).Body, shown);
  }
  // The text would be accepted as JSON; the content type alone makes the difference.
  EXPECT_THAT(editor.With("Content-Type", "text/plain").Post(Config, shown), Says(400, "bad request data"));
  EXPECT_EQ(CredentialsOfTest(), "Basic dTpvcGVuIHNlc2FtZQ==");

  // The new organisation is the second, which the fixture leaves without an alert manager. Reading
  // fails because no configuration is stored, saving and the status because the alert manager is
  // missing; the three differ in message but not in status.
  Caller stranger = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_THAT(stranger.Get(Config),
              Says(404, "failed to get latest configuration: could not find an Alertmanager configuration"));
  EXPECT_THAT(stranger.Post(Config, WithPassword()), Says(404, "Alertmanager does not exist for this organization"));
  EXPECT_THAT(stranger.Get(API + "status"), Says(404, "Alertmanager does not exist for this organization"));
}

// A secret stored under another key can't be read. It mustn't stop changes elsewhere in the
// configuration, but a change of the very contact point needs the secret anew.
TEST_P(AlertmanagerAPITest, ContactPointsWhoseSecretsCannotBeReadHoldUpNoOtherChange) {
  const auto slack = [](std::string_view name) {
    // So long that what it decrypts to under another key never passes for a URL, not even one with an early "#".
    return text::Format(R"({"name":%q,"zephrin_managed_receiver_configs":[{"name":%q,"type":"slack",)"
                        R"("settings":{"title":%q},"secureSettings":{"url":"https://localhost/%s"}}]})",
                        name, name, name, std::string(5000, 'x'));
  };
  // Puts "dev" and "chat" behind "ops", which so stays the first receiver, the one that
  // CredentialsOfTest tries.
  EXPECT_THAT(
      editor.Post(Config, Edited(WithPassword(), {{"]}]}}", "]}," + slack("dev") + "," + slack("chat") + "]}}"}})),
      Answered(202));
  {
    // A second console beside the first, with another secret_key: it works on the same stored
    // configuration but can't decrypt what the first has encrypted. The block ends its life before
    // the first console is used again.
    lumeris::testkit::Console other({.Settings = "[security]\nsecret_key = other", .Beside = &console});
    Caller there = other.As(console.Admin());
    const std::string_view title = R"("title":"dev"})";
    // The changes build on each other, because an accepted one stays stored. The route and the
    // username leave the unreadable contact points alone and pass. For "dev" a new title, an empty
    // uid or the secret ":", which is no URL, are refused. The last change gives "dev" a new title
    // together with a new address and passes, although the secret of "chat" still can't be read.
    const std::tuple<std::string_view, std::string_view, int> changes[] = {
        {R"("receiver":"ops")", R"("receiver":"dev")", 202},
        {R"("username":"u")", R"("username":"v")", 202},
        {title, R"("title":"new"})", 400},
        {title, R"("title":"dev"},"uid":"")", 400},
        {title, R"("title":"dev"},"secureSettings":{"url":":"})", 400},
        {title, R"("title":"new"},"secureSettings":{"url":"https://localhost"})", 202},
    };
    for (const auto& [from, to, status] : changes) {
      EXPECT_THAT(there.Post(Config, Edited(there.Get(Config).Body, {{from, to}})), Answered(status)) << to;
    }
  }
  // The header now has the username that the second console saved. The password is still right
  // although that console couldn't read it, so its saves have kept the stored secret.
  EXPECT_EQ(CredentialsOfTest(), "Basic djpvcGVuIHNlc2FtZQ==");
}

// What came in through provisioning is shown here and may be posted back, but not changed, renamed
// or removed.
TEST_P(AlertmanagerAPITest, RefusesChangesOfProvisionedResources) {
  EXPECT_THAT(editor.Post(Config, WithPassword()), Answered(202));
  // Has to come before the policies, which send alerts to "made".
  EXPECT_THAT(admin.Post(Provisioning + "contact-points", Edited(R"({"uid":"p","name":"made","type":"webhook",
                                    "settings":{"url":"{peer}/made","username":"p","password":"q"}})",
                                                                 {{"{peer}", peer.URL()}})),
              Answered(202));
  EXPECT_THAT(admin.Put(Provisioning + "templates/made", R"({"template":"made text"})"), Answered(202));
  EXPECT_THAT(
      admin.Post(Provisioning + "mute-timings",
                 R"({"name":"made","time_intervals":[{"weekdays":["monday:friday"],"location":"Europe/Berlin"}]})"),
      Answered(201));
  EXPECT_THAT(admin.Put(Provisioning + "policies",
                        R"({"receiver":"ops","routes":[{"receiver":"made","object_matchers":[["a","=~","b|c"]]}]})"),
              Answered(202));

  const std::string shown = editor.Get(Config).Body;
  const std::string policies = "policies were provisioned and cannot be changed through the UI";
  // A text, its replacement and the message that must come. Taking "provenance" away counts as a
  // change of the policies, and a space at the end as a change of the template. Another name or an
  // empty uid reads as a deletion, because the provisioned "made" is then no longer in the posted
  // configuration.
  const std::tuple<std::string_view, std::string_view, std::string> refused[] = {
      {"b|c", "b|d", policies},
      {R"(],"provenance":"api"})", "]}", policies},
      {"made text", "made text ", "cannot save provisioned template 'made'"},
      {R"("template_files":{"made")", R"("template_files":{"other")", "cannot delete provisioned template 'made'"},
      {"/made", "/changed", "cannot save provisioned contact point 'made'"},
      {R"("uid":"p")", R"("secureSettings":{"password":"r"},"uid":"p")",
       "cannot save provisioned contact point 'made'"},
      {R"("uid":"p")", R"("uid":"")", "cannot delete provisioned contact point 'made'"},
      {"monday:friday", "monday:saturday", "cannot save provisioned mute time 'made'"},
      {R"({"name":"made","time_intervals")", R"({"name":"other","time_intervals")",
       "cannot delete provisioned mute time 'made'"},
  };
  for (const auto& [from, to, message] : refused) {
    EXPECT_THAT(editor.Post(Config, Edited(shown, {{from, to}})), Says(400, message)) << to;
  }
  // Still the same after all the refusals, so none of them saved a part.
  EXPECT_EQ(editor.Get(Config).Body, shown);

  // What isn't provisioned may still change, and an empty secret doesn't replace a provisioned one.
  EXPECT_THAT(editor.Post(Config, Edited(shown, {{R"("username":"u")", R"("username":"v")"},
                                                 {R"("uid":"p")", R"("secureSettings":{"password":""},"uid":"p")"},
                                                 {R"("location")", R"("months":[],"location")"}})),
              Answered(202));
  // Just the username differs: neither the empty password nor the empty list of months has left a
  // trace.
  EXPECT_EQ(editor.Get(Config).Body, Edited(shown, {{R"("username":"u")", R"("username":"v")"}}));
}

// Provisioning can come between the reading of the current configuration and the saving of the new
// one. The save then has to read again and ask the guard once more, or it would overwrite what the
// guard has not seen.
TEST_P(AlertmanagerAPITest, GuardsResourcesThatAreProvisionedDuringTheSave) {
  std::vector<size_t> templates;
  const auto guard = [&](const definitions::GettableUserConfig& current, definitions::PostableUserConfig&) {
    // Just the first call provisions the template. By then the guard has been handed the old
    // configuration, so the change comes too late for this round.
    if (templates.empty()) {
      EXPECT_THAT(admin.Put(Provisioning + "templates/made", R"({"template":"text"})"), Answered(202));
    }
    templates.push_back(current.TemplateFiles.size());
    // The first round passes with 0 templates, the second is refused with 1. Without a second
    // round the save would succeed and "refused" would not come.
    return templates.back() == 0 ? Result<>() : errors::New("refused");
  };
  const auto posted = MUST(json::Unmarshal<definitions::PostableUserConfig>(WithPassword()));
  EXPECT_FAILS(alerting.MultiOrgAlertmanager->ApplyAlertmanagerConfiguration(ctx, 1, posted, guard), "refused");
  EXPECT_THAT(templates, testing::ElementsAre(0, 1));
}

// Follows a silence from creation through change to deletion; `id` is moved on to the silence that
// holds at the time.
TEST_P(AlertmanagerAPITest, KeepsSilences) {
  const std::string silences = API + "silences";
  // Lacks the closing brace, so that a case can add an ID or just close it.
  const std::string silence =
      R"({"comment":"c","createdBy":"edna","startsAt":"2020-01-01T00:00:00Z",)"
      R"("endsAt":"2999-01-01T00:00:00Z","matchers":[{"name":"a","value":"b","isRegex":false}])";
  const Answer created = editor.Post(silences, silence + "}");
  EXPECT_THAT(created, Answered(202));
  std::string id(created.Json()["silenceID"].AsString().value());
  const std::string shown = text::Format(R"({"id":%q,"status":{"state":"active"},"comment":"c"})", id);
  EXPECT_THAT(viewer.Get(API + "silence/" + id), Answered(200, shown));
  // The filter is a=b with its sign escaped. Below, a=c fits nothing and gives an empty list,
  // while "a" alone is no matcher and gives 400.
  EXPECT_THAT(viewer.Get(silences + "?filter=a%3Db").Body, HasSubstr(id));
  EXPECT_EQ(viewer.Get(silences + "?filter=a%3Dc").Body, "[]");
  EXPECT_THAT(viewer.Get(silences + "?filter=a").Status, 400);

  const std::string changed = text::ReplaceAll(silence, R"("c")", R"("d")");
  // Changing a silence expires the old one and makes a new one, hence the new ID below.
  const Answer replaced = editor.Post(silences, text::Format(R"(%s,"id":%q})", changed, id));
  EXPECT_THAT(replaced, Answered(202));
  EXPECT_THAT(viewer.Get(API + "silence/" + id), Answered(200, R"({"status":{"state":"expired"}})"));
  id = replaced.Json()["silenceID"].AsString().value();
  EXPECT_THAT(viewer.Get(API + "silence/" + id), Answered(200, R"({"status":{"state":"active"},"comment":"d"})"));
  EXPECT_THAT(editor.Post(silences, changed + R"(,"id":"unknown"})"), Says(404, "silence not found"));
  EXPECT_THAT(editor.Post(silences, R"({"comment":"c"})").Body, HasSubstr("silence failed validation: "));
  // With 2999 turned into 2020 the end falls on the start, the first of January 2020, and a
  // silence without length is refused.
  EXPECT_THAT(editor.Post(silences, text::ReplaceAll(silence, "2999", "2020") + "}").Status, 400);
  // The route's guard stops the Viewer with 403, whereas the handler stops "mark" below with 401.
  EXPECT_THAT(viewer.Post(silences, silence + "}"), Answered(403));

  EXPECT_THAT(editor.Delete(API + "silence/" + id), Says(200, "silence deleted"));
  // Deletion expires the silence but doesn't erase it.
  EXPECT_THAT(viewer.Get(API + "silence/" + id), Answered(200, R"({"status":{"state":"expired"}})"));
  EXPECT_THAT(editor.Delete(API + "silence/unknown"), Says(404, "silence not found"));
  EXPECT_THAT(viewer.Get(API + "silence/unknown"), Says(404, "silence not found"));

  if (hasAccessControl) {
    const Account maker = console.NewUser("mark");
    // With just the permission to create, "mark" passes the route, where either permission will
    // do. PostSilence then tells the two cases apart: 202 without an ID, 401 with one.
    accesscontrol::testkit::Grant(*graph.SQLStore, {.UserID = maker.ID},
                                  {{.Action = std::string(accesscontrol::ActionAlertingInstanceCreate)}});
    Caller mark = console.As(maker);
    EXPECT_THAT(mark.Post(silences, silence + "}"), Answered(202));
    EXPECT_THAT(mark.Post(silences, text::Format(R"(%s,"id":%q})", changed, id)),
                Says(401, "user is not authorized to update silences"));
  }
}

// The limit holds for the patterns of one request together. One pattern, a third of the limit, is
// accepted through each of the doors; four come to 4/3 of it and are refused, though each alone
// would do.
TEST_P(AlertmanagerAPITest, RefusesPatternsThatAreTooLargeTogether) {
  const std::string policies = Provisioning + "policies";
  // A third of the size that all patterns of one request may have together.
  const std::string pattern = "[" + text::Repeat(R"(\\pL)", 1100) + "]";
  // Numbers the matchers, so that their names differ: for a count of 2 they are a0 and a1.
  const auto matchers = [&](int count, std::string_view form) {
    std::vector<std::string> all;
    for (int i = 0; i < count; ++i) {
      all.push_back(text::Format(form, i, pattern));
    }
    return text::Join(all, ",");
  };
  const auto query = [&](std::string_view path) {
    return [this, &pattern, path](int count) {
      std::string url = text::Concat(API, path, "?receiver=a");
      for (int i = 0; i < count; ++i) {
        // The pattern is written for JSON, with doubled backslashes. A query has no such layer, so
        // they are halved before the escaping.
        url += "&filter=" + url::QueryEscape("a=~" + text::ReplaceAll(pattern, R"(\\)", R"(\)"));
      }
      return viewer.Get(url);
    };
  };
  // Serves both the policies and the "route" of a whole configuration, because the two have the
  // same form.
  const auto tree = [&](int count) {
    return text::Format(R"({"receiver":"zephrin-default-email","routes":[{"receiver":"zephrin-default-email",)"
                        R"("object_matchers":[%s]}]})",
                        matchers(count, R"(["a%d","=~","%s"])"));
  };
  // A name for the messages of failures, the status of an accepted request, and the request itself
  // with the given number of patterns.
  const std::tuple<std::string_view, int, std::function<Answer(int)>> doors[] = {
      {"silences", 200, query("silences")},
      {"alerts", 200, query("alerts")},
      {"groups", 200, query("alerts/groups")},
      {"new silence", 202,
       [&](int count) {
         return editor.Post(API + "silences",
                            text::Format(R"({"comment":"c","createdBy":"e","startsAt":"2020-01-01T00:00:00Z",)"
                                         R"("endsAt":"2999-01-01T00:00:00Z","matchers":[%s]})",
                                         matchers(count, R"({"name":"a%d","value":"%s","isRegex":true})")));
       }},
      {"configuration", 202,
       [&](int count) {
         return editor.Post(Config, text::Format(R"({"alertmanager_config":{"route":%s,"receivers":[
                                                     {"name":"zephrin-default-email"}]}})",
                                                 tree(count)));
       }},
      {"policies", 202, [&](int count) { return admin.Put(policies, tree(count)); }},
  };
  for (const auto& [name, status, ask] : doors) {
    EXPECT_THAT(ask(1), Answered(status)) << name;
    const Answer refused = ask(4);
    EXPECT_EQ(refused.Status, 400) << name;
    EXPECT_THAT(refused.Body, HasSubstr("the regular expressions of one request are too large together")) << name;
  }
}

// Puts two alerts straight into the alert manager of organisation 1, without rules that fire, and
// reads them through the routes.
TEST_P(AlertmanagerAPITest, ListsAlerts) {
  EXPECT_THAT(editor.Post(Config, WithPassword()), Answered(202));
  definitions::PostableAlerts alerts;
  for (const char* name : {"hot", "cold"}) {
    alerts.PostableAlerts.push_back({.StartsAt = console.Clock.Now(), .Alert = {.Labels = {{{"alertname", name}}}}});
  }
  MUST(MUST(alerting.MultiOrgAlertmanager->AlertmanagerFor(1))->PutAlerts(alerts));
  const std::string hot = R"([{"labels":{"alertname":"hot"},"receivers":[{"name":"ops"}]}])";
  EXPECT_EQ(viewer.Get(API + "alerts").Json().Items().size(), 2u);
  // Both filters must hold: alertname=~"h.*" fits "hot" but not "cold", and "x=" fits alerts that
  // have no label x.
  EXPECT_THAT(viewer.Get(API + "alerts?receiver=ops&filter=alertname%3D~%22h.*%22&filter=x%3D"), Answered(200, hot));
  // The receiver is matched as a whole, so "op" doesn't find "ops".
  EXPECT_EQ(viewer.Get(API + "alerts?receiver=op").Body, "[]");
  // The test makes no silence, so leaving silenced alerts out as well changes nothing.
  EXPECT_EQ(viewer.Get(API + "alerts?active=false").Json().Items().size(),
            viewer.Get(API + "alerts?active=false&silenced=false").Json().Items().size());
  // Faulty queries: "x" has no operator, and the receiver "(" below is no regular expression.
  EXPECT_THAT(viewer.Get(API + "alerts?filter=x"), Answered(400));
  EXPECT_THAT(viewer.Get(API + "alerts/groups?receiver=("), Answered(400));
  EXPECT_THAT(viewer.Get(API + "alerts/groups"), Answered(200));
  EXPECT_THAT(viewer.Get(Receivers),
              Answered(200, R"([{"name":"ops","active":true,"integrations":[{"name":"webhook"}]}])"));
}

// Checks how the results of several contact points make one status, and how the header limits the
// time.
TEST_P(AlertmanagerAPITest, TriesContactPoints) {
  const auto contactPoint = [&](std::string_view settings) {
    return text::Format(R"({"name":"c","type":"webhook","settings":{%s}})", settings);
  };
  // One contact point reaches the peer, the next is invalid for lack of an address, and the third
  // has a valid address where the connection is expected to fail.
  const std::string good = contactPoint(text::Format(R"("url":%q)", peer.URL()));
  const std::string bad = contactPoint("");
  const std::string refusing = contactPoint(R"("url":"http://127.0.0.1:1")");
  const auto body = [](std::initializer_list<std::string> receivers) {
    std::vector<std::string> items;
    for (const std::string& contactPoints : receivers) {
      // The number is the count of items before this one is added, so the receivers are called r0,
      // r1 and so on.
      items.push_back(
          text::Format(R"({"name":"r%d","zephrin_managed_receiver_configs":[%s]})", items.size(), contactPoints));
    }
    return text::Format(R"({"alert":{"labels":{"a":"b"}},"receivers":[%s]})", text::Join(items, ","));
  };
  // A body, the header Request-Timeout and the status. Spaces around 29 don't matter, 30 itself is
  // already too much, and 0 runs out at once with 408. Two bad contact points give 400 as two
  // receivers with one each, but 207 as one receiver with both. A good one beside one that refuses
  // gives 207 too.
  const std::tuple<std::string, std::string_view, int> cases[] = {
      {body({good}), "", 200},
      {body({good}), " 29 ", 200},
      {body({good}), "30", 400},
      {body({good}), "soon", 400},
      {body({good}), "0", 408},
      {body({bad, bad}), "", 400},
      {body({bad + "," + bad}), "", 207},
      {body({good + "," + refusing}), "", 207},
      {body({}), "", 400},
      {body({R"({"uid":"x"})"}), "", 400},
  };
  for (const auto& [posted, timeout, status] : cases) {
    EXPECT_THAT(editor.With("Request-Timeout", timeout).Post(Receivers + "/test", posted), Answered(status)) << posted;
  }
  // The results keep the order of the request, and r1 fails without holding up r2 behind it. The
  // label "a" of the request joins the two that a test alert has by itself.
  EXPECT_THAT(
      editor.Post(Receivers + "/test", body({good, bad, good})),
      Answered(207,
               R"({
      "alert":{"labels":{"a":"b","alertname":"TestAlert","instance":"Zephrin"}},
      "receivers":[
        {"name":"r0","zephrin_managed_receiver_configs":[{"name":"c","status":"ok"}]},
        {"name":"r1","zephrin_managed_receiver_configs":[{"name":"c","status":"failed","error":"the receiver is invalid: )"
               R"(failed to validate receiver \"c\" of type \"webhook\": could not find url property in settings"}]},
        {"name":"r2","zephrin_managed_receiver_configs":[{"name":"c","status":"ok"}]}]})"));
  EXPECT_THAT(editor.With("Request-Timeout", "30").Post(Receivers + "/test", body({good})),
              Says(400, "exceeded maximum timeout of 30 seconds"));
}

}  // namespace
}  // namespace lumeris::ngalert::api
