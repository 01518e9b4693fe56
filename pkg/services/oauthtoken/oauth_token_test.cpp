#include "pkg/services/oauthtoken/oauth_token.h"

#include "base/json/reader.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/login/social/social.h"
#include "pkg/login/social/testkit/openid_provider.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::oauthtoken {
namespace {

TEST(OAuthPassThru, IsOnOnlyWhenTheSettingIsTrue) {
  for (const auto& [settings, enabled] : {std::pair(R"({"oauthPassThru":true})", true),
                                          {R"({"oauthPassThru":"true"})", false},
                                          {R"({"oauthPassThru":false})", false},
                                          {"[]", false},
                                          {"null", false}}) {
    datasources::DataSource source;
    source.JsonData = simplejson::Json(MUST(json::Parse(settings)));
    EXPECT_EQ(OAuthTokenService::IsOAuthPassThruEnabled(source), enabled) << settings;
  }
}

class CurrentTokenTest : public testing::TestWithParam<std::string_view> {
 protected:
  std::optional<oauth2::Token> TokenOf(int64_t userID) const {
    user::SignedInUser user;
    user.UserID = userID;
    return graph.OAuthTokens->GetCurrentOAuthToken(ctx, &user);
  }

  int64_t SignIn() {
    provider.Start(graph.Cfg->AppURL);
    provider.SetAccount("id-ann", R"({"email":"ann@example.org"})");
    testkit::Caller browser = console.Stranger();
    browser.Get(provider.Authorize(browser, "id-ann"));
    return MUST(graph.Users->GetByEmail(ctx, {"ann@example.org"})).ID;
  }

  int StatusAtProvider(const oauth2::Token& token) const {
    http::Request request = MUST(http::NewRequest(ctx, "GET", provider.URL() + "/me"));
    request.Header.Set("Authorization", token.Authorization());
    return MUST(MUST(graph.Social->GetOAuthHttpClient("generic_oauth")).Do(request)).StatusCode;
  }

  const Context ctx;
  const testkit::LogCapture log;
  social::testkit::OpenIDProvider provider;
  testkit::Console console{{.Driver = GetParam(), .Settings = provider.Settings()}};
  wiring::Graph& graph = console.Services();
};
ON_ALL_DATABASES(CurrentTokenTest);

TEST_P(CurrentTokenTest, IsRefreshedShortlyBeforeItRunsOutAndStored) {
  const int64_t ann = SignIn();
  oauth2::Token token = TokenOf(ann).value();
  std::vector<std::string> secrets;
  // The second refresh works only with the refresh token that the first has brought.
  for (size_t round = 1; round <= 2; ++round) {
    console.Clock.Advance(59min);
    const oauth2::Token stored = TokenOf(ann).value();
    EXPECT_EQ(stored.AccessToken, token.AccessToken);
    EXPECT_EQ(stored.IDToken(), token.IDToken());

    console.Clock.Advance(55s);
    token = TokenOf(ann).value();
    EXPECT_NE(token.AccessToken, stored.AccessToken);
    EXPECT_EQ(StatusAtProvider(token), 200);
    EXPECT_EQ(log.Find("updated OAuth info for user").size(), round);
    secrets.insert(secrets.end(), {token.AccessToken, token.RefreshToken, std::string(token.IDToken())});
  }
  testkit::ExpectKeptSecret(secrets, console, log);
}

TEST_P(CurrentTokenTest, IsNoneWhereThereIsNoneToBeHad) {
  provider.Start(graph.Cfg->AppURL);
  EXPECT_FALSE(graph.OAuthTokens->GetCurrentOAuthToken(ctx, nullptr));
  EXPECT_FALSE(TokenOf(0));
  EXPECT_FALSE(TokenOf(console.Admin().ID));
  EXPECT_EQ(log.Find("no OAuth token for user found").size(), 2U);

  const auto linked = [&](const std::string& login, const std::string& module, Time expiry) {
    const int64_t id = console.NewUser(login).ID;
    const oauth2::Token token{.AccessToken = "old", .RefreshToken = "revoked", .Expiry = expiry};
    MUST(graph.AuthInfo->SetAuthInfo(ctx, {.AuthModule = module, .AuthId = login, .UserId = id, .OAuthToken = token}));
    return id;
  };
  EXPECT_FALSE(TokenOf(linked("directory", "ldap", Time())));
  EXPECT_EQ(log.Find("failed to get OAuth connector").size(), 1U);
  EXPECT_FALSE(TokenOf(linked("revoked", "oauth_generic_oauth", console.Clock.Now())));
  EXPECT_THAT(log.Find("failed to retrieve OAuth access token").at(0).at("error"), testing::HasSubstr("invalid_grant"));
  EXPECT_EQ(TokenOf(linked("everlasting", "oauth_generic_oauth", Time())).value().AccessToken, "old");
}

}  // namespace
}  // namespace lumeris::oauthtoken
