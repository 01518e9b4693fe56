// Fills in the templates of docs/messages.md, provisions its example, and has it send what the page promises.

#include <algorithm>

#include "alertmanager/template/template.h"
#include "base/http/testkit/test_server.h"
#include "base/io/io.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/ngalert/eval/eval.h"
#include "pkg/services/ngalert/state/stateimpl/template.h"

namespace lumeris::provisioning {
namespace {

using testing::HasSubstr;

/// What stands on the page between these two texts.
std::string Between(std::string_view begin, std::string_view end) {
  const std::string page = MUST(os::ReadFile("docs/messages.md"));
  return std::string(text::Cut(text::Cut(page, begin).After, end).Before);
}

TEST(MessagesPage, ItsTemplatesOfRulesCanBeFilledIn) {
  // One of its templates is an "if" without an end.
  const std::string section = Between("## Annotations and labels of a rule", "\n## ") + "{{ end }}";
  const ngalert::state::TemplateData data =
      ngalert::state::NewTemplateData({{"host", "a"}}, {.Values = {{"B", {"B", {{"host", "a"}}, 1234567}}}});
  const tmpl::Set functions = ngalert::state::NewTemplateSet({});
  EXPECT_THAT(MUST(ngalert::state::Template(functions, "", section).Expand({}, data)), HasSubstr("as in `1.235M`"));
}

TEST(MessagesPage, ItsExampleWritesMessages) {
  tasks::Queue<std::string> sent(1);
  http::testkit::TestServer peer(
      [&](http::ResponseWriter&, http::Request& request) { sent.Offer(MUST(io::ReadAll(*request.Body))); });
  const testkit::TempFolder folder;
  folder.Write("alerting/night.yaml",
               text::ReplaceAll(Between("```yaml\n", "```\n"), "https://chat.example.org", peer.URL()));
  testkit::Console console("[paths]\nprovisioning = " + folder.Path());

  testkit::Caller admin = console.As(console.Admin());
  const json::Value stored = MUST(json::Parse(admin.Get("/api/v1/provisioning/contact-points").Body));
  const auto contactPoint = std::ranges::find(stored.Items(), json::Value("night-shift"),
                                              [](const json::Value& each) { return each["uid"]; });
  ASSERT_NE(contactPoint, stored.Items().end());
  const std::string trial = text::Format(R"({"receivers":[{"name":"a","zephrin_managed_receiver_configs":[%s]}]})",
                                         MUST(json::Marshal(*contactPoint)));
  EXPECT_THAT(admin.Post("/api/alertmanager/zephrin/config/api/v1/receivers/test", trial), testkit::Answered(200));
  EXPECT_THAT(MUST(sent.Receive({})),
              testing::ContainsRegex("firing since [0-2][0-9]:[0-5][0-9]: TestAlert, Notification test"));

  const std::string posted = R"({"name":)" + Between(R"(`{"name":)", "`");
  EXPECT_THAT(admin.Post("/api/v1/provisioning/contact-points",
                         text::ReplaceAll(posted, "{...}", MUST(json::Marshal((*contactPoint)["settings"])))),
              testkit::Answered(202));

  const json::Value calm = admin.Get("/api/v1/provisioning/templates/calm").Json()["template"];
  const alertmanager::templates::Data ended{
      .Alerts = {{.Status = "resolved",
                  .Labels = {{"alertname", "Disk"}},
                  .StartsAt = MUST(Time::Parse(layouts::RFC3339, "2024-03-05T04:12:00Z")),
                  .EndsAt = MUST(Time::Parse(layouts::RFC3339, "2024-03-05T04:13:00Z"))}}};
  std::string told;
  MUST(MUST(alertmanager::templates::Template::FromGlobs({}))
           .ExecuteTextString({}, calm.String() + R"({{ template "calm" . }})", tmpl::Value::Of(ended), told));
  EXPECT_THAT(told, HasSubstr("resolved at 04:13: Disk"));
}

}  // namespace
}  // namespace lumeris::provisioning
