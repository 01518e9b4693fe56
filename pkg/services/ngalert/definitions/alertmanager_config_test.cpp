/*
 * Pins down how configuration documents are read, written and made ready for the database. Each
 * test starts from a JSON text, which Read turns into the wanted type or into the error of the
 * first check that fails. The refusals compare error texts in full, so they also fix the wording
 * and, where a document breaks several rules, which one is reported. The other tests follow a
 * document further: back to JSON, through encryption, or through YAML into the gettable shape.
 */
#include "pkg/services/ngalert/definitions/alertmanager_config.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/yaml/yaml.h"
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"

namespace lumeris::ngalert::definitions {
namespace {

using testing::HasSubstr;

/// A document with these parts of "alertmanager_config".
std::string Document(std::string_view parts) {
  // The parts are the members of the inner object without its braces, so an empty text gives an
  // object that is there but has no route.
  return text::Format(R"({"alertmanager_config":{%s}})", parts);
}

// The caller names T, as nothing in the arguments tells it. A failed read comes back as the
// result's error, which lets one test look at refusals and another unwrap the value.
template <class T>
Result<T> Read(std::string_view json) {
  T value;
  TRY(json::Unmarshal(json, value));
  return value;
}

// Its name is the one that the routes of the refusal cases point to, so adding it to a document
// settles the check for undefined receivers.
constexpr std::string_view Ops = R"({"name":"ops","zephrin_managed_receiver_configs":[{"uid":"u","type":"webhook"}]})";

// Most cases break one rule and leave out the receivers, which shows that their rule is checked
// before receivers are looked up. With x and y both undefined, the error names y: the nested route
// is checked before the one that holds it.
TEST(PostableUserConfig, RefusesWhatDoesNotFitTogether) {
  // The object stays open so that a case can add members to the root route. Each case has to close
  // it with its own brace.
  const std::string route = R"("route":{"receiver":"ops")";
  // Open as well: a case either appends another receiver after a comma or closes the list at once.
  const std::string receivers = text::Format(R"("receivers":[%s)", Ops);
  const struct {
    std::string Parts;
    std::string_view Error;
  } cases[] = {
      {"", "no routes provided"},
      {R"("route":{})", "root route must specify a default receiver"},
      {route + R"(,"match":{"a":"b"}})", "root route must not have any matchers"},
      {route + R"(,"mute_time_intervals":["a"]})", "root route must not have any mute time intervals"},
      {route + R"(,"group_by":["...","a"]})",
       "cannot have wildcard group_by (`...`) and other other labels at the same time"},
      {route + R"(,"routes":[{"receiver":"ops","group_by":["a","a"]}]})",
       "duplicated label \"a\" in group_by, ops [a a]"},
      {route + R"(,"group_interval":"0s"})", "group_interval cannot be zero"},
      {route + R"(,"repeat_interval":"0s"})", "repeat_interval cannot be zero"},
      {route + R"(,"object_matchers":[["a","==","b"]]})", "unsupported match type \"==\" in matcher"},
      {route + R"(},"inhibit_rules":[{"source_match":{"a b":"c"}}])", "invalid label name \"a b\""},
      {route + R"(},"mute_time_intervals":[{"time_intervals":[]}])", "missing name in mute time interval"},
      {route + R"(},"mute_time_intervals":[{"name":"a"},{"name":"a"}])", "mute time interval \"a\" is not unique"},
      {route + R"(,"routes":[{"mute_time_intervals":["x"],"routes":[{"mute_time_intervals":["y"]}]}]})",
       "undefined time interval \"y\" used in route"},
      {route + "}", "unexpected receiver (ops) is undefined"},
      {route + "}," + receivers + R"(,{"name":"mail","email_configs":[{"to":"a"}]}])",
       "cannot mix Alertmanager & Lumeris receiver types"},
      {route + R"(},"receivers":[{"name":"ops","slack_configs":[{}],"zephrin_managed_receiver_configs":[{}]}])",
       "cannot have both Alertmanager SlackConfigs & Lumeris receivers together"},
      {route + R"(,"continue":true},)" + receivers + "]", "cannot have continue in root route"},
      {route + "}," + receivers + R"(,{"name":"nobody"}])", "(no error)"},
      {route + R"(,"group_by":["any text"],"group_wait":"0s"},)" + receivers + "]", "(no error)"},
  };
  for (const auto& [parts, error] : cases) {
    // A successful read has the error text "(no error)", so accepted documents can stand in the
    // same table. The parts are printed on failure because the cases have no names.
    EXPECT_EQ(testkit::ErrorText(Read<PostableUserConfig>(Document(parts))), error) << parts;
  }
  // Without the key "alertmanager_config" the message differs from that of the first case, where
  // the object is present but empty.
  EXPECT_FAILS(Read<PostableUserConfig>("{}"), "no route provided in config");
  // The postable shape accepts this very document in the table above, since an empty receiver goes
  // with either type. The gettable shape is stricter and takes it for a mixture.
  EXPECT_FAILS(Read<GettableUserConfig>(Document(route + "}," + receivers + R"(,{"name":"nobody"}])")),
               "cannot mix Alertmanager & Lumeris receiver types");
}

TEST(PostableUserConfig, ComesBackWhole) {
  // The comparison is exact, so this text must already look as the writer leaves it: keys in its
  // order, no spaces, null for the missing templates and object matchers in sorted order. The
  // number 1.50 must keep its last zero.
  const std::string document =
      R"({"template_files":{"a":"{{ define \"a\" }}b{{ end }}"},"alertmanager_config":{)"
      R"("route":{"receiver":"ops","group_by":["..."],"routes":[{"receiver":"ops","match":{"a":"b"},)"
      R"("match_re":{"c":"d.*"},"matchers":["e=\"f\""],"object_matchers":[["a","=","2"],["a","!=","2"],)"
      R"(["b","=~","\"\"1\"\""]],"mute_time_intervals":["night"],"continue":true,"group_wait":"0s",)"
      R"("group_interval":"5m","repeat_interval":"4h","provenance":"api"}]},)"
      R"("inhibit_rules":[{"source_matchers":["a=\"b\""],"target_match":{"c":"d"},"equal":["e"]}],)"
      R"("mute_time_intervals":[{"name":"night","time_intervals":[{"times":[{"start_time":"22:00",)"
      R"("end_time":"24:00"}],"weekdays":["monday:friday"]}]}],"templates":null,)"
      R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[{"uid":"u","name":"o","type":"webhook",)"
      R"("disableResolveMessage":true,"settings":{"n":1.50,"url":"http://a"},"secureSettings":{"password":"cA=="}}]}]}})";
  const PostableUserConfig config = MUST(Read<PostableUserConfig>(document));
  EXPECT_EQ(MUST(json::Marshal(config)), document);
  // Reading takes one pair of quotes off a matcher's value: the text ""1"" becomes "1" with a
  // single pair. The comparison above shows that writing restores the other pair.
  EXPECT_EQ(config.AlertmanagerConfig.Route->Routes[0].ObjectMatchers[2].Value(), "\"1\"");
  EXPECT_TRUE(config.AlertmanagerConfig.Route->GroupByAll);
}

TEST(ProcessConfig, EncryptsAndNamesContactPoints) {
  // The first contact point has a uid and a secret, the other two have nothing, so both the
  // keeping and the making of uids are covered.
  PostableUserConfig config = MUST(Read<PostableUserConfig>(
      Document(R"("route":{"receiver":"a"},"receivers":[{"name":"a","zephrin_managed_receiver_configs":[)"
               R"({"uid":"u","secureSettings":{"k":"v"}},{},{}]}])")));
  ASSERT_OK(config.ProcessConfig(
      {}, [](const Context&, std::string_view value) { return Result<std::string>(text::Concat("<", value, ">")); }));
  const auto& contactPoints = config.AlertmanagerConfig.Receivers[0].ZephrinManagedReceivers;
  EXPECT_EQ(contactPoints[0].SecureSettings.at("k"), "PHY+");
  EXPECT_EQ(contactPoints[0].UID, "u");
  EXPECT_GE(contactPoints[1].UID.size(), 9u);
  EXPECT_NE(contactPoints[1].UID, contactPoints[2].UID);
  // The secret is still in the document after the first run, so encryption is called again and its
  // failure reaches the caller with a prefix.
  EXPECT_FAILS(config.ProcessConfig(
                   {}, [](const Context&, std::string_view) -> Result<std::string> { return errors::New("no key"); }),
               "failed to encrypt secure settings: no key");
}

TEST(ExternalConfigurations, KeepWhatWeDoNotKnow) {
  // The key "new" belongs to no field. It can only survive because the YAML is made of the raw
  // JSON that was kept on reading.
  const std::string document =
      R"({"alertmanager_config":{"new":[1],"receivers":[{"name":"a","webhook_configs":[{"url":"http://a"}]}],)"
      R"("route":{"receiver":"a"}},"template_files":{"t":"x"}})";
  const PostableUserConfig posted = MUST(Read<PostableUserConfig>(document));
  EXPECT_EQ(posted.AlertmanagerConfig.ReceiverType(), ReceiverType::Alertmanager);
  const std::string yaml = MUST(yaml::Marshal(posted));
  GettableUserConfig read;
  // Even when unknown keys are refused, "new" has to pass, as an external alert manager may know
  // more settings than we do.
  ASSERT_OK(yaml::Unmarshal(yaml, read, yaml::UnknownKeys::Refuse));
  EXPECT_EQ(MUST(json::Marshal(read.AsReceived())), document);
  // The typed fields are filled as well, beside the value that keeps everything.
  EXPECT_EQ(read.AlertmanagerConfig.Receivers[0].WebhookConfigs.size(), 1u);
}

TEST(GettableStatus, ShowsAnExternalConfiguration) {
  // The configuration arrives as YAML inside a JSON string. Reading the status parses it too,
  // which is why the routes and receivers can be looked at below.
  const GettableStatus status = MUST(Read<GettableStatus>(
      R"({"cluster":{"status":"ready","peers":[]},"uptime":"2024-01-02T03:04:05.000Z","versionInfo":{"version":"1"},)"
      R"("config":{"original":"route: {receiver: a, routes: [{matchers: [b=c]}]}\nreceivers: [{name: a}]"}})"));
  EXPECT_EQ(status.Config.Route->Routes[0].Matchers[0].String(), "b=\"c\"");
  EXPECT_EQ(status.Config.Receivers[0].Name, "a");
  EXPECT_THAT(MUST(json::Marshal(status)), HasSubstr(R"("uptime":"2024-01-02T03:04:05.000Z")"));
}

}  // namespace
}  // namespace lumeris::ngalert::definitions
