/*
 * Runs a whole server over a data folder of its own and checks, through HTTP and WebSocket, how
 * channel rules and write configurations are stored, refused, tried out and applied. The folder
 * must exist before the console, for the server learns its path from the settings it starts with;
 * the fixtures keep that order through their members. Requests go in as a Caller of one
 * organisation, and effects are read back from answers, stored files, subscribers, the log or a
 * receiving endpoint. Steps within a test often build on what earlier ones stored, so their order
 * matters.
 */
#include "pkg/api/live/pipeline.h"

#include "base/http/testkit/test_server.h"
#include "base/os/file.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/live.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/pipeline/storage.h"
#include "pkg/services/live/pipeline/testkit/data_folder.h"
#include "pkg/services/secrets/secrets.h"

namespace lumeris::api {
namespace {

using hub::testkit::LiveClient;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::LogCapture;

constexpr std::string_view Rules = "/api/live/channel-rules";
constexpr std::string_view Configs = "/api/live/write-configs";

/// The answer has this status, and this text in its body.
testing::Matcher<Answer> Tells(int status, std::string_view text) {
  // Compares with the raw body, in which JSON has escaped quotes: a reason that quotes a field
  // must be given as \"load\", backslashes included.
  return AllOf(Answered(status), testing::Field("Body", &Answer::Body, HasSubstr(text)));
}

/// A data folder whose rule files are there before the server starts.
class RuleFiles {
 public:
  // The default is a file without rules, which the server lists as null.
  explicit RuleFiles(std::string_view rules = "{}") : folder(rules) {}

  // Holds the folder's path, so this object has to outlive the console that is started with these
  // settings.
  std::string Settings() const {
    return text::Concat("app_mode = development\n[paths]\ndata = ", folder.Path(),
                        "\n[feature_toggles]\nenable = live-pipeline\n");
  }

  std::string Read(std::string_view name) const { return MUST(os::ReadFile(folder / text::Concat("pipeline/", name))); }

  // Open to the tests, which also change, inspect or remove files behind the server's back.
  const pipeline::testkit::DataFolder folder;
};

// Members are built in the order they are declared: the console needs the settings of the files,
// and the callers need the console. On the way out the console goes before its folder does.
class LivePipelineAPITest : public testing::Test {
 protected:
  // Lets a derived fixture choose the rules that the server finds when it starts.
  explicit LivePipelineAPITest(std::string_view rules = "{}") : files(rules) {}

  // Makes a new user and a new organisation at each call, so a test that needs the same
  // administrator twice has to keep the Caller. In a fresh console the organisation gets the ID 2,
  // as the stored rules show.
  Caller AdminOfAnotherOrg() { return console.As(console.NewUser("otto", "Admin", console.NewOrg("Other"))); }

  // Signs the WebSocket in with the first of the caller's cookies; a caller without cookies can't
  // be used here.
  LiveClient Connect(const Caller& caller) {
    http::Header header;
    header.Set("Cookie", text::Concat(caller.Cookies.begin()->first, "=", caller.Cookies.begin()->second));
    return LiveClient(text::Concat("ws://", console.Address(), "/api/live/ws"), header);
  }

  const Context ctx;
  const RuleFiles files;
  testkit::Console console{files.Settings()};
  Caller admin = console.As(console.Admin());
  Caller editor = console.As(console.NewUser("edna", "Editor"));
};

// Follows the rules of two organisations through one shared file: what one of them adds, replaces
// or deletes must neither clash with the other's rules nor change them.
TEST_F(LivePipelineAPITest, EachOrganisationHasItsOwnRules) {
  Caller other = AdminOfAnotherOrg();
  EXPECT_THAT(admin.Get(Rules), Answered(200, R"({"rules":null})"));
  EXPECT_THAT(admin.Post(Rules, R"({"pattern":"stream/s/:x"})"),
              Answered(200, R"({"rule":{"pattern":"stream/s/:x","settings":{}}})"));
  // The same place in the pattern has another wildcard name here than in the first organisation's
  // rule. Within one organisation that is a conflict, between two it isn't. The role comes back in
  // its canonical spelling, "Editor" for "editor".
  EXPECT_THAT(other.Post(Rules, R"({"pattern":"stream/s/:y","settings":{"auth":{"publish":{"role":"editor"}}}})"),
              Answered(200, R"({"rule":{"pattern":"stream/s/:y","settings":{"auth":{"publish":{"role":"Editor"}}}}})"));
  // Kept to prove later that refused requests left the file as it was. The first organisation's
  // rule is stored without an orgId, the other's with 2.
  const std::string both = files.Read("live-channel-rules.json");
  EXPECT_EQ(both, R"({
  "rules": [
    {
      "pattern": "stream/s/:x",
      "settings": {}
    },
    {
      "orgId": 2,
      "pattern": "stream/s/:y",
      "settings": {
        "auth": {
          "publish": {
            "role": "Editor"
          }
        }
      }
    }
  ]
}
)");
  // Readable and writable for the owner of the file alone.
  EXPECT_EQ(MUST(os::Stat(files.folder / "pipeline/live-channel-rules.json")).Permissions, 0600U);

  // Each of these is well-formed JSON with a pattern, but breaks a rule of the storage or of the
  // pipeline, which gives 500. The second PUT case and the DELETE matter most: "stream/s/:y" does
  // exist, but in the other organisation, so for this one the first conflicts with its own ':x'
  // and the second finds nothing.
  const std::tuple<const char*, const char*, const char*> refused[] = {
      {"POST", R"({"pattern":"stream/s/:x"})", "pattern already exists in org: stream/s/:x"},
      {"POST", R"({"pattern":"stream/s/:z"})", "conflicts with existing wildcard ':x'"},
      {"PUT", R"({"pattern":"stream/s/:y"})", "conflicts with existing wildcard ':x'"},
      {"PUT", R"({"pattern":"a b"})", "invalid channel rule: invalid pattern: pattern format error, must match"},
      {"POST", R"({"pattern":"a","settings":{"subscribers":[{"type":"multiple"}]}})", "unknown subscriber type"},
      {"POST", R"({"pattern":"a","settings":{"frameOutputs":[null]}})", "unknown output type"},
      {"PUT", R"({"pattern":"a","settings":{"converter":{"type":"jsonExact"}}})",
       "invalid channel rule: error building converter for a: missing configuration for jsonExact"},
      {"POST",
       R"({"pattern":"a","settings":{"converter":{"type":"jsonExact","jsonExact":{"fields":[{"name":"load"}]}}}})",
       R"(invalid channel rule: field \"load\" has no type)"},
      {"DELETE", R"({"pattern":"stream/s/:y"})", "rule not found"},
  };
  for (const auto& [method, body, reason] : refused) {
    EXPECT_THAT(admin.Do(method, Rules, body), Tells(500, reason)) << body;
  }
  // These fail before the rule gets as far as the checks above, hence 400: broken JSON, a missing
  // pattern, and a role that can't be parsed.
  for (const auto& [method, body] :
       {std::pair("POST", "{"), std::pair("PUT", "{}"), std::pair("DELETE", "{}"),
        std::pair("PUT", R"({"pattern":"a","settings":{"auth":{"publish":{"role":"x"}}}})")}) {
    EXPECT_THAT(admin.Do(method, Rules, body), Answered(400)) << method << body;
  }
  EXPECT_THAT(editor.Post(Rules, R"({"pattern":"a"})"), Answered(403));
  // A request that nests as deep as JSON may is too deep for the file.
  const auto tips = [](std::string_view tip) {
    // Wraps a tip for the field "load" in a complete rule, which puts the tip at the sixth level
    // of nesting.
    return text::Format(
        R"({"pattern":"c","settings":{"converter":{"type":"jsonAuto","jsonAuto":{"fieldTips":{"load":%s}}}}})", tip);
  };
  // The rule opens five objects around the tip and the tip three more, so 8 + 992 makes 1000
  // levels. The file puts each rule into an array within an object, which makes 1002.
  const std::string nested = text::Concat(std::string(992, '['), std::string(992, ']'));
  EXPECT_THAT(admin.Post(Rules, tips(text::Format(R"({"config":{"custom":{"a":%s}}})", nested))),
              Tells(500, "can't save rules to file: "));
  // Neither the refused requests nor the save that failed halfway may have touched the file.
  EXPECT_EQ(files.Read("live-channel-rules.json"), both);

  // Tips may have no type.
  const std::string percent = R"({"name":"","value":"","config":{"unit":"percent"}})";
  EXPECT_THAT(admin.Post(Rules, tips(percent)), Tells(200, percent));
  // Removed again, so that the lists below hold just the rules they are about.
  EXPECT_THAT(admin.Do("DELETE", Rules, R"({"pattern":"c"})"), Answered(200));

  // PUT on a pattern that exists replaces the rule in its place: it still comes first in the list
  // below.
  EXPECT_THAT(admin.Put(Rules, R"({"pattern":"stream/s/:x","settings":{"converter":{"type":"jsonAuto"}}})"),
              Answered(200));
  // No write configuration has this UID. Storing such a rule is allowed, so a rule may be saved
  // before the configuration it names.
  const std::string remote = R"({"type":"remoteWrite","remoteWrite":{"uid":"later"}})";
  // PUT on an unknown pattern adds the rule at the end.
  EXPECT_THAT(admin.Put(Rules, text::Format(R"({"pattern":"b","settings":{"frameOutputs":[%s]}})", remote)),
              Answered(200));
  // A PUT replaces the settings as a whole: the output stored just before is gone, rather than
  // merged with the new, empty settings.
  EXPECT_THAT(admin.Put(Rules, R"({"pattern":"b"})"), Answered(200));
  EXPECT_THAT(admin.Get(Rules), Answered(200, R"({"rules":[{"pattern":"stream/s/:x","settings":{"converter":)"
                                              R"({"type":"jsonAuto"}}},{"pattern":"b","settings":{}}]})"));
  EXPECT_THAT(admin.Do("DELETE", Rules, R"({"pattern":"stream/s/:x"})"), Answered(200, "{}"));
  EXPECT_THAT(admin.Get(Rules), Answered(200, R"({"rules":[{"pattern":"b","settings":{}}]})"));
  EXPECT_THAT(other.Get(Rules).Body, HasSubstr("stream/s/:y"));

  // Written past the server, which shows that a list reads the file anew. A role that a request
  // couldn't have brought in makes the whole list fail, instead of leaving that rule out.
  files.folder.Write("pipeline/live-channel-rules.json",
                     R"({"rules":[{"settings":{"auth":{"publish":{"role":"Owner"}}}}]})");
  EXPECT_THAT(admin.Get(Rules), Tells(500, "invalid role value: Owner"));
}

// Checks three places for each way to set a password: the answer must not show it, the file must
// not hold it in plain text, and the decrypted store must have the expected one.
TEST_F(LivePipelineAPITest, PasswordsOfWriteConfigurationsStayHidden) {
  // Goes around the API, since no answer would tell. The 1 is the organisation of the first
  // administrator.
  const auto password = [&] {
    const auto stored = MUST(console.Services().Live->RuleStorage->GetWriteConfig(ctx, 1, {.UID = "a"}));
    return MUST(console.Services().Secrets->DecryptJsonData(ctx, stored->SecureSettings)).at("basicAuthPassword");
  };
  // Method, basicAuth, secureSettings and the password expected afterwards. Each step starts from
  // the configuration the one before it left. In the fourth, both places name a password and
  // secureSettings wins; in the last, an empty string there counts as a value and replaces
  // "third!", whereas leaving the password out keeps it.
  const std::tuple<const char*, const char*, const char*, const char*> steps[] = {
      {"POST", R"({"user":"u","password":"first!"})", "{}", "first!"},
      // Who doesn't mention the password keeps it.
      {"PUT", R"({"user":"u"})", "{}", "first!"},
      {"PUT", R"({"user":"u","password":"second!"})", "{}", "second!"},
      {"PUT", R"({"user":"u","password":"second!"})", R"({"basicAuthPassword":"third!"})", "third!"},
      {"PUT", R"({"user":"u"})", R"({"basicAuthPassword":""})", ""},
  };
  for (const auto& [method, basicAuth, secrets, expected] : steps) {
    const Answer answer =
        admin.Do(method, Configs,
                 text::Format(R"({"uid":"a","settings":{"endpoint":"http://x","basicAuth":%s},"secureSettings":%s})",
                              basicAuth, secrets));
    // The same for all five steps, even for the empty password: secureFields tells that a value is
    // stored, not that it has any text.
    EXPECT_EQ(answer.Body, R"({"writeConfig":{"uid":"a","settings":{"endpoint":"http://x","basicAuth":{"user":"u"}},)"
                           R"("secureFields":{"basicAuthPassword":true}}})");
    EXPECT_EQ(password(), expected);
    // Each password that isn't empty ends in "!", so one search finds whichever of them leaked,
    // old or new.
    EXPECT_THAT(files.Read("write-configs.json"), Not(HasSubstr("!")));
  }
}

// The same UID is free in one organisation while it is taken in another, and a configuration can't
// be deleted from outside its own.
TEST_F(LivePipelineAPITest, EachOrganisationHasItsOwnWriteConfigurations) {
  EXPECT_THAT(admin.Get(Configs), Answered(200, R"({"writeConfigs":[]})"));
  EXPECT_THAT(admin.Post(Configs, R"({"uid":"a","settings":{"endpoint":"http://x"}})"), Answered(200));
  // Without a UID, POST makes one up. PUT can't, for it has to know which configuration is meant,
  // and refuses with 400 below.
  const Answer made = admin.Post(Configs, R"({"settings":{"endpoint":"http://y"}})");
  EXPECT_FALSE(made.Json()["writeConfig"]["uid"].AsString()->empty());
  const std::tuple<const char*, const char*, int, const char*> refused[] = {
      {"POST", R"({"uid":"a","settings":{"endpoint":"http://x"}})", 500, "backend already exists in org: a"},
      {"POST", R"({"uid":"b"})", 500, "invalid write config: endpoint required"},
      {"PUT", R"({"settings":{"endpoint":"http://x"}})", 400, "UID required"},
      {"DELETE", R"({"uid":"b"})", 500, "write config not found"},
  };
  for (const auto& [method, body, status, reason] : refused) {
    EXPECT_THAT(admin.Do(method, Configs, body), Tells(status, reason)) << body;
  }
  Caller other = AdminOfAnotherOrg();
  EXPECT_THAT(other.Get(Configs), Answered(200, R"({"writeConfigs":[]})"));
  // Fails because this organisation has no "a". The administrator's own DELETE after it succeeds,
  // which proves that the configuration was still there.
  EXPECT_THAT(other.Do("DELETE", Configs, R"({"uid":"a"})"), Answered(500));
  EXPECT_THAT(admin.Do("DELETE", Configs, R"({"uid":"a"})"), Answered(200, "{}"));
}

// Sends rules and a sample in one request and expects the converted frames back, without anything
// reaching a real stream.
TEST_F(LivePipelineAPITest, RulesCanBeTriedOnSampleData) {
  // The sample travels as a string inside the JSON request, so its quotes must come escaped
  // already. Several rules are given separated by commas, and an empty text means no rules. The
  // channel is fixed, so a rule for "a" doesn't match it.
  const auto test = [&](std::string_view rule, std::string_view data = R"({\"a\":1})") {
    return admin.Post("/api/live/pipeline-convert-test",
                      text::Format(R"({"channelRules":[%s],"channel":"stream/s/a","data":"%s"})", rule, data));
  };
  const Answer converted = test(
      R"({"pattern":"stream/s/:x","settings":{"converter":{"type":"jsonFrame"},"frameOutputs":[{"type":"managedStream"}]}})",
      R"({\"schema\":{\"fields\":[{\"name\":\"v\",\"type\":\"number\",\"typeInfo\":{\"frame\":\"float64\"}}]},\"data\":{\"values\":[[1]]}})");
  EXPECT_THAT(converted, Answered(200));
  EXPECT_THAT(converted.Body,
              AllOf(HasSubstr(R"({"channelFrames":[{"channel":"","frame":{"schema":)"), HasSubstr("[[1]]")));
  // The rule has a managed stream as its output, yet the channel isn't listed: the trial didn't
  // push to it.
  EXPECT_THAT(admin.Get("/api/live/list").Body, Not(HasSubstr("stream/s/a")));

  // From the fifth case on, the patterns don't match the channel and the request still fails, so
  // the rules are built as a whole before one is looked up. Unlike saving, a trial also refuses an
  // output whose write configuration is unknown.
  const std::tuple<const char*, int, const char*> refused[] = {
      {"", 404, "No rule found"},
      {R"({"pattern":"stream/s/a"})", 404, "No converter found"},
      {R"({"pattern":"a/:x"},{"pattern":"a/:y"})", 500, "conflicts with existing wildcard ':x'"},
      {R"({"pattern":"stream/s/a","settings":{"converter":{"type":"jsonFrame"}}})", 500, "Error converting data"},
      {R"({"pattern":"a","settings":{"converter":{"type":"jsonExact"}}})", 500,
       "error building converter for a: missing configuration for jsonExact"},
      {R"({"pattern":"a","settings":{"frameOutputs":[{"type":"remoteWrite","remoteWrite":{"uid":"u"}}]}})", 500,
       "error building frame outputter for a: unknown write config uid: u"},
      {R"({"pattern":"a","settings":{"dataOutputs":[{"type":"redirect"}]}})", 500,
       "error building data outputter for a: missing configuration for redirect"},
      {R"({"pattern":"a","settings":{"subscribers":[{"type":"multiple","multiple":{"subscribers":[{"type":"x"}]}}]}})",
       500, "error building subscriber for a: unknown subscriber type: x"},
  };
  for (const auto& [rules, status, reason] : refused) {
    EXPECT_THAT(test(rules), Tells(status, reason)) << rules;
  }
  EXPECT_THAT(admin.Post("/api/live/pipeline-convert-test", "[]"), Answered(400));

  // Looks at one converter by its position, so the order of the list is part of what is checked.
  const json::Value entities = admin.Get("/api/live/pipeline-entities").Json();
  EXPECT_EQ(
      MUST(json::Marshal(entities["converters"].Items()[2])),
      R"({"description":"accept influx line protocol","example":{"frameFormat":"labels_column"},"type":"influxAuto"})");
}

// Starts the server with rules already in the file. That is the way to get rules in that the API
// would refuse, like the two of organisation 2 with conflicting wildcards.
class LiveRulesTest : public LivePipelineAPITest {
 protected:
  LiveRulesTest()
      : LivePipelineAPITest(R"({"rules":[
          {"pattern":"stream/s/:x","settings":{
            "auth":{"subscribe":{"role":"Editor"}},
            "converter":{"type":"jsonFrame"},
            "frameOutputs":[{"type":"managedStream"}],
            "subscribers":[{"type":"managedStream"}]}},
          {"pattern":"stream/lost/:x","settings":{
            "frameOutputs":[{"type":"remoteWrite","remoteWrite":{"uid":"missing"}}]}},
          {"pattern":"zephrin/*rest","settings":{"subscribers":[{"type":"builtin"}],"dataOutputs":[{"type":"builtin"}],
            "auth":{"publish":{"role":"Editor"}}}},
          {"orgId":2,"pattern":"a/:x"},
          {"orgId":2,"pattern":"a/:y"}]})") {
    // The base has built the console by now, so the roles go into the registry of the running
    // server.
    MUST(console.Services().RoleRegistry->RegisterFixedRoles({}));
  }

  // The answer repeats the ID 1, which tells it apart from messages of the channel.
  static std::string Subscribe(std::string_view channel) {
    return text::Format(R"({"id":1,"do":"subscribe","channel":"%s"})", channel);
  }
};

// Checks that matching rules settle who may subscribe and publish, and that a broken set of rules
// stops its own organisation alone.
TEST_F(LiveRulesTest, DecideAboutTheirChannels) {
  // First, since permissions are cached.
  EXPECT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard":{"title":"a","uid":"a"}})"), Answered(200));

  // The "%d" is a mark for ReplaceAll, not for a formatting function.
  const std::string frame =
      R"({"schema":{"fields":[{"name":"v","type":"number","typeInfo":{"frame":"float64"}}]},"data":{"values":[[%d]]}})";
  const auto push = [&](Caller& caller, std::string_view value) {
    return caller.Post("/api/live/publish",
                       text::Concat(R"({"channel":"stream/s/a","data":)", text::ReplaceAll(frame, "%d", value), "}"));
  };
  // The rule speaks of subscribing and says nothing of publishing, so its "Editor" doesn't help
  // here: the editor is refused and the administrator is let through.
  EXPECT_THAT(push(editor, "1"), Answered(403));
  EXPECT_THAT(push(admin, "1"), Answered(200));
  LiveClient subscriber = Connect(editor);
  // Subscribers name the organisation before the channel, publishers don't. The answer brings the
  // last frame, pushed before this client came.
  EXPECT_THAT(subscriber.Ask(Subscribe("1/stream/s/a")), HasSubstr("[[1]]"));
  EXPECT_THAT(push(admin, "2"), Answered(200));
  // The schema is the same as before, so this message carries the values alone.
  EXPECT_EQ(subscriber.Read(), R"({"event":"message","channel":"1/stream/s/a","data":{"data":{"values":[[2]]}}})");
  EXPECT_THAT(Connect(console.As(console.NewUser("vera"))).Ask(Subscribe("1/stream/s/a")), HasSubstr("403"));

  EXPECT_EQ(subscriber.Ask(Subscribe("1/zephrin/dashboard/uid/a")), R"({"id":1})");
  // Here the rule does set a role for publishing, and the editor has it.
  EXPECT_THAT(editor.Post("/api/live/publish",
                          R"({"channel":"zephrin/dashboard/uid/a","data":{"uid":"a","action":"editing-started"}})"),
              Answered(200));

  // What is wrong with the rules of one organisation concerns nobody else.
  EXPECT_THAT(AdminOfAnotherOrg().Post("/api/live/publish", R"({"channel":"zephrin/broadcast/a","data":1})"),
              Answered(500));
}

// Follows one value from a push through the rule to an outside endpoint, and checks that outputs
// without a configuration don't hold up the one that has it.
TEST(LivePipeline, WritesToItsEndpointsWithTheStoredPassword) {
  // Declared before the receiver, whose handler refers to it.
  tasks::Queue<std::string> callers(1);
  http::testkit::TestServer receiver([&](http::ResponseWriter& writer, http::Request& request) {
    callers.Offer(std::string(request.Header.Get("Authorization")));
    writer.WriteHeader(http::StatusNoContent);
  });
  // The organisation made below gets the ID 2, so the rule is stored for it in advance. Two
  // outputs name the UID "missing" and a third names "a", which is created after the start.
  const RuleFiles files(R"({"rules":[{"orgId":2,"pattern":"stream/s/a","settings":{
      "dataOutputs":[{"type":"zephrinlog","zephrinlog":{"uid":"missing"}}],"converter":{"type":"jsonAuto"},
      "frameOutputs":[{"type":"zephrinlog","zephrinlog":{"uid":"missing"}},
                      {"type":"remoteWrite","remoteWrite":{"uid":"a"}}]}}]})");
  testkit::Console console(files.Settings());
  Caller admin = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  const std::string config = text::Format(
      R"({"uid":"a","settings":{"endpoint":"%s","basicAuth":{"user":"ann","password":"secret"}}})", receiver.URL());
  EXPECT_THAT(admin.Post(Configs, config), Answered(200));
  const LogCapture log;
  // Stops the test on failure, since without an accepted push there would be no request to wait
  // for at the end.
  ASSERT_THAT(admin.Post("/api/live/publish", R"({"channel":"stream/s/a","data":{"load":1}})"), Answered(200));
  // One entry, although two outputs of the rule lack the same configuration.
  EXPECT_THAT(log.Find("Outputs of channel rules send nothing, for their write configuration doesn't exist"),
              ElementsAre(AllOf(Contains(Pair("orgId", "2")), Contains(Pair("uid", "missing")))));
  // Moves the console's clock instead of waiting for real time to pass.
  console.Clock.Advance(15s);
  // The password is hidden in answers and encrypted in the file, but the endpoint must get it as
  // it was entered.
  EXPECT_EQ(MUST(callers.Receive({})), http::BasicAuthorization("ann", "secret"));
}

// A missing file isn't taken for an empty one: the start fails, and the message names the path.
TEST(LivePipeline, DoesNotStartWithoutItsFiles) {
  const RuleFiles files;
  MUST(os::Remove(files.folder / "pipeline/write-configs.json"));
  EXPECT_THAT([&] { testkit::Console console(files.Settings()); },
              testing::ThrowsMessage<errors::HardFailure>(HasSubstr(files.folder / "pipeline/write-configs.json")));
}

TEST(LivePipeline, HasFixedRulesForDevelopers) {
  // Set before the console is built, for the rules are chosen as the server starts.
  const testkit::ScopedEnv dev("ZQ_LIVE_DEV_BUILDER", "1");
  testkit::Console console("[feature_toggles]\nenable = live-pipeline\n");
  Caller admin = console.As(console.Admin());
  // These rules don't come from a storage, so the routes that need one don't exist. The list of
  // entities doesn't need it.
  EXPECT_THAT(admin.Get(Rules), Answered(404));
  EXPECT_THAT(admin.Get("/api/live/pipeline-entities"), Answered(200));
  EXPECT_THAT(
      admin.Post("/api/live/publish", R"({"channel":"stream/json/exact","data":{"value1":5,"value2":3,"value3":1,)"
                                      R"("value4":7,"annotation":"a","map":{"red":1},"host":"h","status":"running"}})"),
      Answered(200));
  std::vector<std::string> channels;
  const json::Value list = admin.Get("/api/live/list").Json();
  for (const json::Value& channel : list["channels"].Items()) {
    channels.push_back(channel["channel"].String());
  }
  // One push to "stream/json/exact" feeds further channels derived from its fields. Other channels
  // may be listed too, hence a superset.
  EXPECT_THAT(channels, testing::IsSupersetOf({"stream/json/exact", "stream/json/exact/annotation/changes",
                                               "stream/json/exact/condition", "stream/json/exact/value3/changes",
                                               "stream/json/exact/value4/state"}));
}

}  // namespace
}  // namespace lumeris::api
