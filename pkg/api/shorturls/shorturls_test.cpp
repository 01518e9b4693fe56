/*
 * Drives the short URL routes through a test console and checks the answers, the redirects, the
 * stored record and the log. The fixture gives each test a signed-in viewer and the console's root
 * address. Apart from the test of refused paths, each test creates a name with a POST, takes the
 * uid from the JSON and opens it under /goto.
 */
#include "pkg/api/shorturls/shorturls.h"

#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/shorturls/service.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::RedirectedTo;

class ShortURLAPITest : public testkit::ConsoleTest {
 protected:
  const testkit::Account vera = console.NewUser("vera");
  Caller viewer = console.As(vera);
  const std::string root = console.Services().Cfg->AppURL;
};
ON_ALL_DATABASES(ShortURLAPITest);

TEST_P(ShortURLAPITest, AShortURLLeadsToItsPath) {
  const Answer made = viewer.Post("/api/short-urls", R"({"path":"d/abc/home?from=1"})");
  const std::string uid(made.Json()["uid"].AsString().value_or(""));
  EXPECT_THAT(made, Answered(200, text::Format(R"({"url":"%sgoto/%s?orgId=1"})", root, uid)));
  // The clock moves on before the visit, so a LastSeenAt equal to the current time must come from
  // the redirect, not from the creation an hour earlier.
  console.Clock.Advance(1h);
  EXPECT_THAT(viewer.Get("/goto/" + uid), RedirectedTo(root + "d/abc/home?from=1"));
  const auto stored = MUST(console.Services().ShortURLs->GetShortURLByUID(ctx, console.Identity(vera), uid));
  EXPECT_EQ(stored.LastSeenAt, console.Clock.Now().Unix());

  // A user of another organisation gets the index page for vera's uid, just as for the other two
  // names.
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  for (const std::string& path : {"/goto/" + uid, std::string("/goto/a.b"), std::string("/goto/gone")}) {
    const Answer page = outsider.Get(path);
    EXPECT_EQ(page.Status, 200);
    EXPECT_TRUE(page.Body.contains("zephrinBootData")) << page.Body;
  }
  EXPECT_THAT(console.Stranger().Get("/goto/" + uid), RedirectedTo("/login"));
}

TEST_P(ShortURLAPITest, TheLogShowsNoSnapshotsKey) {
  const testkit::LogCapture log;
  const Answer made = viewer.Post("/api/short-urls", R"({"path":"dashboard/snapshot/0123456789abcdefghij"})");
  ASSERT_THAT(viewer.Get("/goto/" + std::string(made.Json()["uid"].AsString().value_or(""))), Answered(302));
  // One line comes from creating and one from redirecting. The shortened key keeps four
  // characters, so the ten digits searched for next must not turn up.
  EXPECT_EQ(log.CountLinesWith("dashboard/snapshot/0123..."), 2);
  EXPECT_EQ(log.CountLinesWith("0123456789"), 0);
}

TEST_P(ShortURLAPITest, OnlyPathsOfTheConsoleGetOne) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {R"({"path":"/d/abc"})", "shorturl.absolute-path", "Path should be relative"},
      {R"({"path":"d/../x"})", "shorturl.invalid-path", "Invalid short URL path"},
      {R"({"path":1})", "shorturl.bad-request", "Bad request"}};
  for (const auto& [body, messageID, message] : cases) {
    EXPECT_THAT(viewer.Post("/api/short-urls", body),
                Answered(400, text::Format(R"({"messageId":"%s","message":"%s"})", messageID, message)));
  }
  EXPECT_THAT(console.Stranger().Post("/api/short-urls", R"({"path":"a"})"), Answered(401));
}

TEST_P(ShortURLAPITest, ALineBreakSplitsNoHeader) {
  // The raw string leaves the escapes to the JSON parser, so the path that is posted holds real
  // line breaks. Location must still end in b: what follows the breaks stays inside that one
  // header.
  const Answer made = viewer.Post("/api/short-urls", R"({"path":"a\r\nX-Evil: 1\r\n\r\nb"})");
  const Answer answer = viewer.Get("/goto/" + std::string(made.Json()["uid"].AsString().value_or("")));
  EXPECT_EQ(answer.Status, 302);
  EXPECT_EQ(answer.Header.Get("X-Evil"), "");
  EXPECT_TRUE(answer.Header.Get("Location").ends_with("b")) << answer.Header.Get("Location");
}

}  // namespace
}  // namespace lumeris::api
