#include "pkg/api/usertoken/user_token.h"

#include "pkg/models/user_token_service.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::api {
namespace {

using testkit::Answered;
using testkit::Caller;

class UserTokenAPITest : public testkit::ConsoleTest {
 protected:
  int64_t SessionOf(const Caller& browser) {
    return MUST(graph.AuthTokens->LookupToken(ctx, browser.Cookies.at("zephrin_session"))).Id;
  }

  wiring::Graph& graph = console.Services();
  const testkit::Account ann = console.NewUser("ann");
};
ON_ALL_DATABASES(UserTokenAPITest);

TEST_P(UserTokenAPITest, ListsTheCallersSessionsWithTheirDevices) {
  const auto timeText = [&] { return console.Clock.Now().Local().Format(layouts::RFC3339); };
  const std::string created = timeText();
  console.As(console.Admin());
  Caller phone = console.Stranger()
                     .With("X-Forwarded-For", "203.0.113.9, 10.0.0.1")
                     .With("User-Agent",
                           "Mozilla/5.0 (iPhone; CPU iPhone OS 15_6 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like "
                           "Gecko) Version/15.6 Mobile/15E148 Safari/604.1");
  phone.LogIn("ann", ann.Password);
  Caller unknown = console.As(ann);
  console.Clock.Advance(1min);

  std::vector<std::string> listed;
  const json::Value answer = unknown.Get("/api/user/auth-tokens").Json();
  for (const json::Value& session : answer.Items()) {
    listed.push_back(MUST(json::Marshal(session)));
  }
  EXPECT_THAT(listed,
              testing::UnorderedElementsAre(
                  text::Format(R"({"browser":"Mobile Safari","browserVersion":"15.6","clientIp":"203.0.113.9",)"
                               R"("createdAt":"%s","device":"iPhone","id":%d,"isActive":false,"os":"iOS",)"
                               R"("osVersion":"15.6","seenAt":"%s"})",
                               created, SessionOf(phone), created),
                  text::Format(R"({"browser":"Other","browserVersion":"","clientIp":"","createdAt":"%s",)"
                               R"("device":"Other","id":%d,"isActive":true,"os":"Other","osVersion":"","seenAt":"%s"})",
                               created, SessionOf(unknown), timeText())));
  EXPECT_EQ(console.Stranger().WithBasicAuth("bob", console.NewUser("bob").Password).Get("/api/user/auth-tokens").Body,
            "[]");
}

TEST_P(UserTokenAPITest, EndsOnlyTheCallersOtherSessions) {
  Caller here = console.As(ann);
  Caller there = console.As(ann);
  Caller admin = console.As(console.Admin());
  const struct {
    int64_t session;
    int status;
    const char* message;
  } cases[] = {
      {SessionOf(here), 400, "Cannot revoke active user auth token"},
      {SessionOf(admin), 404, "User auth token not found"},
      {SessionOf(there), 200, "User auth token revoked"},
      {SessionOf(there), 404, "User auth token not found"},
      {INT64_MAX, 404, "User auth token not found"},
  };
  for (const auto& [session, status, message] : cases) {
    EXPECT_THAT(here.Post("/api/user/revoke-auth-token", text::Format(R"({"authTokenId":%d})", session)),
                Answered(status, text::Format(R"({"message":"%s"})", message)));
  }
  EXPECT_THAT(here.Post("/api/user/revoke-auth-token", R"({"authTokenId":"1"})"),
              Answered(400, R"({"message":"bad request data"})"));
  EXPECT_THAT(here.Get("/api/login/ping"), Answered(200));
  EXPECT_THAT(admin.Get("/api/login/ping"), Answered(200));
  EXPECT_THAT(there.Get("/api/login/ping"), Answered(401));
}

TEST_P(UserTokenAPITest, EndsAllSessionsOfAUser) {
  const UserTokenAPI api({*graph.Users, *graph.AuthTokens});
  Caller browser = console.As(ann);
  EXPECT_EQ(api.LogoutUserFromAllDevicesInternal(ctx, 999).Status(), 404);
  EXPECT_EQ(api.LogoutUserFromAllDevicesInternal(ctx, ann.ID).Body(), R"({"message":"User logged out"})");
  EXPECT_THAT(browser.Get("/api/login/ping"), Answered(401));
}

}  // namespace
}  // namespace lumeris::api
