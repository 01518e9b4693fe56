// Provisions the example of docs/messages.md, and has it send what the page promises.

#include <algorithm>

#include "base/http/testkit/test_server.h"
#include "base/io/io.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::provisioning {
namespace {

TEST(MessagesPage, ItsExampleWritesMessages) {
  tasks::Queue<std::string> sent(1);
  http::testkit::TestServer peer(
      [&](http::ResponseWriter&, http::Request& request) { sent.Offer(MUST(io::ReadAll(*request.Body))); });
  const std::string page = MUST(os::ReadFile("docs/messages.md"));
  const std::string_view example = text::Cut(text::Cut(page, "```yaml\n").After, "```\n").Before;
  const testkit::TempFolder folder;
  folder.Write("alerting/night.yaml", text::ReplaceAll(example, "https://chat.example.org", peer.URL()));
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
}

}  // namespace
}  // namespace lumeris::provisioning
