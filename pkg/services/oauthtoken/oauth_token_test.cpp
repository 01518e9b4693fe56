/*
 * Tests the service on a console with a database, a clock that the tests move, and test servers
 * that act as the provider. CurrentTokenTest signs a user in through a browser and follows the
 * token from there. RotatingTokenTest writes logins straight into the store, and its provider
 * shows up a refresh token that is used twice. Its `beforeAnswer` hook runs in the middle of a
 * refresh, which is where the tests place callers that leave, a second server, a stop or a change
 * in the store.
 */
#include "pkg/services/oauthtoken/oauth_token.h"

#include <atomic>

#include "base/json/reader.h"
#include "base/oauth2/testkit/token_service.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/login/social/social.h"
#include "pkg/login/social/testkit/openid_provider.h"
#include "pkg/registry/lifetime.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::oauthtoken {
namespace {

// Nothing but the JSON value true counts: the string "true" doesn't, and settings that are no
// object read as false without a failure.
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

  // The provider is started here and not in the fixture's members because it needs the URL from
  // the graph's settings. Signing in with the browser creates the user, whose id is then looked up
  // by email.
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
    // At 59 minutes the token is still given out as it is. 55 seconds later, 5 seconds short of an
    // hour, it counts as run out and is replaced.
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
  // Runs out at this very moment, so the provider is asked and refuses. The login read again after
  // that is the same one, and the refusal is logged.
  EXPECT_FALSE(TokenOf(linked("revoked", "oauth_generic_oauth", console.Clock.Now())));
  EXPECT_THAT(log.Find("failed to retrieve OAuth access token").at(0).at("error"), testing::HasSubstr("invalid_grant"));
  // A zero expiry means that the token doesn't run out, so "old" comes back and the provider isn't
  // asked.
  EXPECT_EQ(TokenOf(linked("everlasting", "oauth_generic_oauth", Time())).value().AccessToken, "old");
}

TEST_P(CurrentTokenTest, AClientThatHasLeftIsNoError) {
  const int64_t ann = SignIn();
  const CancelScope connection = ctx.WithCancel();
  connection.Cancel();
  user::SignedInUser user;
  user.UserID = ann;
  // The context is over before the call begins. The result is then empty, and no error line may
  // mention the cancelling.
  EXPECT_FALSE(graph.OAuthTokens->GetCurrentOAuthToken(connection, &user));
  EXPECT_THAT(log.Lines(), testing::Not(testing::Contains(testing::ContainsRegex("level=error.* canceled"))));
}

/// A provider that takes each refresh token once, and the second time for stolen: then it revokes all.
class RotatingTokenTest : public testing::TestWithParam<std::string_view> {
 protected:
  // Logged by each caller before it joins a refresh, so the number of these lines tells how many
  // have come that far.
  static constexpr const char* RunOut = "OAuth token has run out";

  /// A user whose access token has run out. The refresh token is the login.
  int64_t NewLogin(const std::string& login) {
    const int64_t id = console.NewUser(login).ID;
    valid.insert(login);
    Store(id, {.AccessToken = "old", .RefreshToken = login, .Expiry = console.Clock.Now()});
    return id;
  }

  void Store(int64_t userID, const oauth2::Token& token) {
    models::SetAuthInfoCommand link{.AuthModule = Module, .AuthId = "7", .UserId = userID, .OAuthToken = token};
    MUST(graph.AuthInfo->GetAuthInfo({}, {.UserId = userID}) ? graph.AuthInfo->UpdateAuthInfo({}, link)
                                                             : graph.AuthInfo->SetAuthInfo({}, link));
  }

  std::string AccessToken(int64_t userID, const Context& ctx = {}) const {
    return AccessToken(*graph.OAuthTokens, userID, ctx);
  }

  static std::string AccessToken(const OAuthTokenService& server, int64_t userID, const Context& ctx = {}) {
    user::SignedInUser user;
    user.UserID = userID;
    return server.GetCurrentOAuthToken(ctx, &user).value_or(oauth2::Token()).AccessToken;
  }

  /// As a second server of the installation has it.
  std::unique_ptr<OAuthTokenService> OfAnotherServer(const registry::Lifetime& lifetime) const {
    // Shares the clock, the store and the lock with the first server but has its own single
    // flight, so it is the lock that keeps the two apart.
    return std::make_unique<OAuthTokenService>(OAuthTokenService::Services{.Clock = console.Clock,
                                                                           .Social = *graph.Social,
                                                                           .AuthInfo = *graph.AuthInfo,
                                                                           .ServerLock = *graph.ServerLock,
                                                                           .Lifetime = lifetime});
  }

  static constexpr const char* Module = "oauth_generic_oauth";

  /// Runs before each answer.
  std::function<void(const std::string& refreshToken)> beforeAnswer = [](const std::string&) {};
  std::mutex mutex;
  std::set<std::string> valid;
  const testkit::LogCapture log;
  oauth2::testkit::TokenService provider{
      [this](http::ResponseWriter& writer, const oauth2::testkit::TokenRequest& request, std::string_view) {
        const std::string used(request.Form.Get("refresh_token"));
        // Comes before the lock, so that a hook that waits holds up its own request alone, and a
        // hook may take `mutex` itself.
        beforeAnswer(used);
        const std::lock_guard lock(mutex);
        // An unknown token empties the set, so one reuse also makes later refreshes with the
        // tokens issued so far fail.
        if (valid.erase(used) == 0) {
          valid.clear();
          writer.WriteHeader(400);
          writer.Write(R"({"error":"invalid_grant"})").Ignore();
          return;
        }
        // For "ann" the answer is the access token "for ann" and the refresh token "ann+"; the
        // next refresh then brings "for ann+" and "ann++".
        valid.insert(used + "+");
        const std::string answer =
            text::Format(R"({"access_token":"for %s","refresh_token":"%s+","expires_in":3600})", used, used);
        writer.Write(answer).Ignore();
      }};
  testkit::Console console{{.Driver = GetParam(),
                            .Settings = text::Format("[auth.generic_oauth]\nenabled = true\nclient_id = console\n"
                                                     "token_url = %s\n",
                                                     provider.URL())}};
  wiring::Graph& graph = console.Services();
};
ON_ALL_DATABASES(RotatingTokenTest);

TEST_P(RotatingTokenTest, AllPanelsShareOneRefreshThatOutlivesThem) {
  const int64_t ann = NewLogin("ann");
  const int64_t bob = NewLogin("bob");
  tasks::Signal asked;
  tasks::Signal mayAnswer;
  beforeAnswer = [&](const std::string& refreshToken) {
    // Holds back the answer for "ann" alone. The one for "bob" must get through meanwhile, which
    // shows that users don't wait for each other.
    if (refreshToken == "ann") {
      asked.Set();
      MUST(mayAnswer.Wait({}));
    }
  };

  tasks::Group closedPage;
  closedPage.Start([&](const Context& ctx) -> Result<> {
    EXPECT_EQ(AccessToken(ann, ctx), "");
    return {};
  });
  // The page is closed only when the provider has been asked, so that a refresh is surely under
  // way.
  MUST(asked.Wait({}));
  closedPage.Cancel();
  MUST(closedPage.Wait());
  EXPECT_EQ(AccessToken(bob), "for bob");

  tasks::Group panels;
  for (int i = 0; i < 10; ++i) {
    panels.Start([&](const Context& ctx) -> Result<> {
      EXPECT_EQ(AccessToken(ann, ctx), "for ann");
      return {};
    });
  }
  // The closed page, "bob" and the ten panels: 1 + 1 + 10 = 12. The answer is held back until
  // then, or late panels would find the stored token and not share the refresh.
  EXPECT_SOON(log.Find(RunOut), testing::SizeIs(12));
  mayAnswer.Set();
  MUST(panels.Wait());

  console.Clock.Advance(1h);
  EXPECT_EQ(AccessToken(ann), "for ann+");
  // One with "ann", one with "bob" and one with "ann+" an hour later.
  EXPECT_EQ(provider.Requests().size(), 3);
}

TEST_P(RotatingTokenTest, ServersTakeTurns) {
  constexpr const char* Waiting = "waiting for another server to refresh the OAuth token";
  const int64_t ann = NewLogin("ann");
  const auto second = OfAnotherServer(*graph.Lifetime);
  tasks::Group panel;
  beforeAnswer = [&](const std::string&) {
    // Only in the first request; the refresh at the end of the test must not start another panel.
    if (provider.Requests().size() == 1) {
      panel.Start([&](const Context&) -> Result<> {
        EXPECT_EQ(AccessToken(*second, ann), "for ann");
        return {};
      });
      // Waits until the second server has found the lock taken, so that the two really overlap. In
      // its own turn that server reads the login anew and finds "for ann" still good.
      EXPECT_SOON(log.Find(Waiting), testing::Not(testing::IsEmpty()));
    }
  };
  EXPECT_EQ(AccessToken(ann), "for ann");
  MUST(panel.Wait());
  console.Clock.Advance(1h);
  EXPECT_EQ(AccessToken(ann), "for ann+") << "the provider has revoked nothing";
}

TEST_P(RotatingTokenTest, AStopWaitsForAProviderAWhile) {
  for (const bool hangs : {false, true}) {
    const int64_t user = NewLogin(hangs ? "eve" : "ann");
    tasks::Signal asked;
    // The provider that hangs still waits for it when everybody else has given up.
    const auto mayAnswer = std::make_shared<tasks::Signal>();
    beforeAnswer = [&asked, mayAnswer](const std::string&) {
      asked.Set();
      MUST(mayAnswer->Wait({}));
    };
    registry::Lifetime lifetime;
    const CancelScope running = Context().WithCancel();
    MUST(lifetime.Run(running));
    const auto server = OfAnotherServer(lifetime);
    std::atomic<bool> answered = false;
    tasks::Group panel;
    panel.Start([&](const Context& ctx) -> Result<> {
      EXPECT_EQ(AccessToken(*server, user, ctx), hangs ? "" : "for ann");
      answered = true;
      return {};
    });
    MUST(asked.Wait({}));
    running.Cancel();
    // This is 4 of the 5 seconds of grace, so a provider that answers now is still heard.
    console.Clock.Advance(4s);
    if (hangs) {
      // Moves the clock a second further with each try, until the grace is over and the refresh is
      // cancelled.
      EXPECT_SOON((console.Clock.Advance(1s), answered.load()), true);
    } else {
      mayAnswer->Set();
    }
    MUST(panel.Wait());
    mayAnswer->Set();
  }
  EXPECT_THAT(log.Find("failed to retrieve OAuth access token").at(0).at("error"),
              testing::HasSubstr(ErrCanceled.Text));
}

TEST_P(RotatingTokenTest, WhatIsStoredMeanwhileStays) {
  const int64_t ann = NewLogin("ann");
  const oauth2::Token newer{.AccessToken = "newer", .RefreshToken = "newer", .Expiry = console.Clock.Now() + 2h};

  // The provider accepts "ann", but the login has changed since it was read, so "for ann" isn't
  // stored over it.
  beforeAnswer = [&](const std::string&) { Store(ann, newer); };
  EXPECT_EQ(AccessToken(ann), "newer") << "of a login";
  EXPECT_EQ(AccessToken(ann), "newer");

  const int64_t bob = NewLogin("bob");
  // Here the provider refuses as well. The valid token found in the store makes up for that, so no
  // error is logged.
  beforeAnswer = [&](const std::string&) {
    Store(bob, newer);
    const std::lock_guard lock(mutex);
    valid.clear();
  };
  EXPECT_EQ(AccessToken(bob), "newer") << "of another server, which has used up the refresh token";
  EXPECT_THAT(log.Find("failed to retrieve OAuth access token"), testing::IsEmpty());

  const int64_t eve = NewLogin("eve");
  beforeAnswer = [&](const std::string&) {
    // The second makes the jwt login the latest. The refresh still stores into the login it began
    // with and leaves their order as it is.
    console.Clock.Advance(1s);
    MUST(graph.AuthInfo->SetAuthInfo({}, {.AuthModule = "jwt", .AuthId = "eve", .UserId = eve}));
  };
  EXPECT_EQ(AccessToken(eve), "for eve");
  EXPECT_EQ(MUST(graph.AuthInfo->GetAuthInfo({}, {.UserId = eve})).AuthModule, "jwt") << "the latest login";
  EXPECT_EQ(MUST(graph.AuthInfo->GetAuthInfo({}, {.UserId = eve, .AuthModule = Module})).OAuthRefreshToken, "eve+");
}

TEST_P(RotatingTokenTest, ATokenThatCannotBeStoredIsNotUsed) {
  const int64_t ann = NewLogin("ann");
  beforeAnswer = [&](const std::string&) {
    // Happens after the login was read and before the new token is stored, so the reading works
    // and the storing fails.
    MUST(graph.SQLStore->WithDbSession(
        {}, [](db::DBSession& session) { return session.Exec("ALTER TABLE user_auth RENAME TO elsewhere").Status(); }));
  };
  EXPECT_EQ(AccessToken(ann), "");
  EXPECT_EQ(log.Find("failed to update auth info during token refresh").size(), 1);
}

}  // namespace
}  // namespace lumeris::oauthtoken
