#include "plugin-sdk/google/tokenprovider/token_provider.h"

#include "base/jose/token.h"
#include "base/net/testkit/certificates.h"
#include "base/oauth2/testkit/token_service.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"

namespace lumeris::tokenprovider {
namespace {

class GoogleTokens : public testing::Test {
 protected:
  testkit::ManualClock clock;
  TokenCache cache{clock};
  int exchanges = 0;
};

TEST_F(GoogleTokens, AreSharedByKindDataSourceRouteAndScopes) {
  const oauth2::testkit::TokenService service;
  const Config first{.RoutePath = "api",
                     .RouteMethod = "GET",
                     .DataSourceID = 1,
                     .DataSourceUpdated = Time::FromUnix(100),
                     .Scopes = {"b", "a"},
                     .JwtTokenConfig = {"robot", net::testkit::Authority().Issue({.RSA = true}).Key, service.URL()}};
  const std::pair<void (*)(Config&), std::string_view> changes[] = {
      {[](Config&) {}, "token-1"},
      {[](Config& config) { config.Scopes = {"a", "b"}; }, "token-1"},
      {[](Config& config) { config.DataSourceUpdated += 999ms; }, "token-1"},
      {[](Config& config) { config.DataSourceUpdated += 1s; }, "token-2"},
      {[](Config& config) { config.DataSourceID = 2; }, "token-3"},
      {[](Config& config) { config.RoutePath = "other"; }, "token-4"},
      {[](Config& config) { config.RouteMethod = "POST"; }, "token-5"},
      {[](Config& config) { config.Scopes = {}; }, "token-6"},
  };
  for (const auto& [change, expected] : changes) {
    Config config = first;
    change(config);
    EXPECT_EQ(MUST(NewJwtAccessTokenProvider(config, cache).GetAccessToken({})), expected);
  }
  const auto assertion = MUST(jose::SignedToken::Parse(service.Requests().at(0).Form.Get("assertion")));
  EXPECT_THAT(assertion.UnverifiedPayload(), testing::HasSubstr(R"("iss":"robot","scope":"b a")"));

  const testkit::TempFolder folder;
  const std::string user = R"({"type":"authorized_user","refresh_token":"r","token_uri":")" + service.URL() + R"("})";
  const testkit::ScopedEnv file("GOOGLE_APPLICATION_CREDENTIALS", folder.Write("key.json", user));
  EXPECT_EQ(MUST(NewGceAccessTokenProvider(first, cache).GetAccessToken({})), "token-7");
  EXPECT_EQ(MUST(NewGceAccessTokenProvider(first, cache).GetAccessToken({})), "token-7");
  EXPECT_EQ(service.Requests().at(6).Form.Get("refresh_token"), "r");
}

TEST_F(GoogleTokens, AreUsedAgainWhileTheyHaveMoreThanTenSeconds) {
  const struct {
    std::string Key;
    Result<oauth2::Token> Issued;
    int Exchanges;
  } cases[] = {
      {"11 seconds", oauth2::Token{.AccessToken = "t", .Expiry = clock.Now() + 11s}, 1},
      {"10 seconds", oauth2::Token{.AccessToken = "t", .Expiry = clock.Now() + 10s}, 2},
      {"no expiry", oauth2::Token{.AccessToken = "t"}, 2},
      {"refused", errors::New("refused"), 2},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.Key);
    exchanges = 0;
    const TokenSource source{row.Key, [&](const Context&, const tasks::Clock&) {
                               ++exchanges;
                               return row.Issued;
                             }};
    cache.GetAccessToken({}, source).Ignore();
    EXPECT_EQ(testkit::ErrorText(cache.GetAccessToken({}, source)), testkit::ErrorText(row.Issued));
    EXPECT_EQ(exchanges, row.Exchanges);
  }
}

TEST_F(GoogleTokens, WaitersShareOneExchangeOrLeaveWithTheirContext) {
  tasks::Signal begun;
  tasks::Signal answer;
  const TokenSource slow{"key", [&](const Context& ctx, const tasks::Clock&) -> Result<oauth2::Token> {
                           ++exchanges;
                           begun.Set();
                           TRY(answer.Wait(ctx));
                           return oauth2::Token{.AccessToken = "t", .Expiry = clock.Now() + 1h};
                         }};
  const auto ask = [&](const Context& ctx) { return cache.GetAccessToken(ctx, slow).Status(); };
  tasks::Group callers;
  for (int i = 0; i < 5; ++i) {
    callers.Start(ask);
  }
  MUST(begun.Wait({}));

  tasks::Group impatient;
  impatient.Start(ask);
  impatient.Cancel();
  EXPECT_FAILS(impatient.Wait(), ErrCanceled);

  const TokenSource other{"other key", [](const Context&, const tasks::Clock&) -> Result<oauth2::Token> {
                            return oauth2::Token{.AccessToken = "other"};
                          }};
  EXPECT_EQ(MUST(cache.GetAccessToken(Context().WithTimeout(60s), other)), "other") << "behind a silent server";

  answer.Set();
  EXPECT_OK(callers.Wait());
  EXPECT_EQ(exchanges, 1);
}

}  // namespace
}  // namespace lumeris::tokenprovider
