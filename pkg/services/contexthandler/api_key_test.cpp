#include "base/crypto/encoding.h"
#include "base/text/strings.h"
#include "pkg/api/response/response.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/components/apikeygenprefixed/apikeygenprefixed.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/both_stores.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/services/contexthandler/last_use.h"
#include "pkg/services/contexthandler/verified_keys.h"
#include "pkg/services/serviceaccounts/store.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"

namespace lumeris::contexthandler {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::IssuedKey;
using testkit::NewPlainKey;
using testkit::NewServiceAccount;
using testkit::NewToken;

testing::Matcher<Answer> Refused(std::string_view message, int status = 401) {
  return Answered(status, text::Format(R"({"message":"%s"})", message));
}

std::string AccountPath(int64_t id, std::string_view rest = "") {
  return text::Format("/api/serviceaccounts/%d%s", id, rest);
}

class APIKeySignInTest : public testkit::BothStoresTest {
 protected:
  explicit APIKeySignInTest(std::string_view toggles = "", std::string_view settings = "")
      : BothStoresTest(toggles, settings) {
    graph.RouteRegister->Get(
        "/api/caller", middleware::RequireSignedIn, routing::Wrap([](models::ReqContext& c) {
          const AuthHTTPHeaderList* headers = AuthHTTPHeaderListFromContext(c.Ctx());
          return response::Response(response::JSON(
              200, text::Format(R"({"user":%d,"key":%d,"org":%d,"role":"%s","by":"%s"})", c.UserID, c.ApiKeyID, c.OrgID,
                                c.OrgRole, headers != nullptr ? text::Join(headers->Items, ",") : "")));
        }));
  }

  Answer WhoIs(std::string_view key) { return console.Stranger().WithBearer(key).Get("/api/caller"); }

  static testing::Matcher<Answer> Is(int64_t userID, int64_t keyID, std::string_view role, int64_t orgID = 1) {
    return Answered(200, text::Format(R"({"user":%d,"key":%d,"org":%d,"role":"%s","by":"Authorization"})", userID,
                                      keyID, orgID, role));
  }

  Caller Admin() { return console.As(console.Admin()); }
  apikey::APIKey Row(int64_t keyID) { return MUST(graph.APIKeys->GetApiKeyById(ctx, {keyID})); }
  void Execute(std::string_view statement) { MUST(store.NewSession(ctx).Exec(statement)); }

  wiring::Graph& graph = console.Services();
  const int64_t bot = NewServiceAccount(console, "bot", "Editor");
};
ON_BOTH_STORES(APIKeySignInTest);

TEST_P(APIKeySignInTest, AKeyActsWithItsRoleInItsOwnOrganisation) {
  const int64_t otherOrg = console.NewOrg("Other");
  const IssuedKey plain = NewPlainKey(console, "plain", "Admin", 0, otherOrg);
  const IssuedKey token = NewToken(console, bot, "token");
  const Caller stranger = console.Stranger();

  EXPECT_THAT(WhoIs(token.Secret), Is(bot, 0, "Editor"));
  EXPECT_THAT(stranger.WithBasicAuth("api_key", token.Secret).Get("/api/caller"), Is(bot, 0, "Editor"));
  EXPECT_THAT(Admin().WithBearer(token.Secret).Get("/api/caller?targetOrgId=2"), Is(bot, 0, "Editor"));
  EXPECT_THAT(stranger.WithBearer(plain.Secret).Get("/api/caller?targetOrgId=1"), Is(0, plain.ID, "Admin", otherOrg));
  EXPECT_THAT(stranger.WithBasicAuth("sa-bot", "").Get("/api/caller"), Refused("invalid username or password"));

  // The account's role gives the permissions, at the latest when the cached ones have expired.
  EXPECT_THAT(stranger.WithBearer(token.Secret).Get(AccountPath(bot)), Answered(403));
  ASSERT_THAT(Admin().Patch(AccountPath(bot), R"({"role":"Admin"})"), Answered(200));
  console.Clock.Advance(11s);
  EXPECT_THAT(stranger.WithBearer(token.Secret).Get(AccountPath(bot)), Answered(200));

  ASSERT_THAT(Admin().Patch(AccountPath(bot), R"({"isDisabled":true})"), Answered(200));
  console.Clock.Advance(6s);
  EXPECT_THAT(WhoIs(token.Secret), Refused("Service account is disabled"));
}

TEST_P(APIKeySignInTest, AKeyThatHasWorkedStopsWithTheNextRequest) {
  const IssuedKey deleted = NewToken(console, bot, "deleted");
  const IssuedKey revoked = NewToken(console, bot, "revoked");
  const IssuedKey expiring = NewToken(console, bot, "expiring", 2);
  const IssuedKey orphaned = NewToken(console, bot, "orphaned");
  const IssuedKey replaced = NewPlainKey(console, "replaced");
  console.Clock.Advance(1999ms);
  for (const IssuedKey& key : {deleted, revoked, expiring, orphaned, replaced}) {
    ASSERT_THAT(WhoIs(key.Secret), Answered(200));
  }

  ASSERT_THAT(Admin().Delete(AccountPath(bot, text::Format("/tokens/%d", deleted.ID))),
              Answered(200, R"({"message":"Service account token deleted"})"));
  EXPECT_THAT(WhoIs(deleted.Secret), Refused("invalid API key"));

  ASSERT_OK(graph.ServiceAccountStore->RevokeServiceAccountToken(ctx, 1, bot, revoked.ID));
  EXPECT_THAT(WhoIs(revoked.Secret), Refused("Revoked token"));

  console.Clock.Advance(1ms);
  EXPECT_THAT(WhoIs(expiring.Secret), Refused("Expired API key"));

  EXPECT_THAT(WhoIs(orphaned.Secret), Answered(200));
  ASSERT_THAT(Admin().Delete(AccountPath(bot)), Answered(200));
  EXPECT_THAT(WhoIs(orphaned.Secret), Refused("invalid API key"));

  ASSERT_OK(graph.APIKeys->DeleteApiKey(ctx, {.Id = replaced.ID, .OrgId = 1}));
  const IssuedKey namesake = NewPlainKey(console, "replaced");
  EXPECT_THAT(WhoIs(namesake.Secret), Answered(200));
  EXPECT_THAT(WhoIs(replaced.Secret), Refused("invalid API key"));
}

TEST_P(APIKeySignInTest, RefusesWhatIsNoKey) {
  const IssuedKey token = NewToken(console, bot, "token");
  ASSERT_THAT(WhoIs(NewPlainKey(console, "plain").Secret), Answered(200));
  const std::string noKeys[] = {
      "short",
      "vx",
      token.Secret + "0",
      " " + token.Secret,
      apikeygenprefixed::New("sa").ClientSecret,
      Row(token.ID).Key,
      apikeygen::New(1, "plain").ClientSecret,
      apikeygen::New(1, "unknown").ClientSecret,
      crypto::Base64Encode("{}"),
      crypto::Base64Encode(R"({"k":"x","n":"\u0000","id":9223372036854775807})"),
  };
  for (const std::string& text : noKeys) {
    // Twice, since a failure must not be remembered as a success.
    EXPECT_THAT(WhoIs(text), Refused("invalid API key")) << text;
    EXPECT_THAT(WhoIs(text), Refused("invalid API key")) << text;
  }
  for (const std::string& field : {std::string("Bearer "), "bearer " + token.Secret}) {
    EXPECT_THAT(console.Stranger().With("Authorization", field).Get("/api/caller"),
                Refused("Invalid Basic Auth Header"));
  }

  Execute("UPDATE api_key SET service_account_id = 99");
  EXPECT_THAT(WhoIs(token.Secret), Refused("Unable to link API key to service account", 500));
  Execute("DROP TABLE api_key");
  EXPECT_THAT(WhoIs(token.Secret), Refused("invalid API key", 500));
}

TEST_P(APIKeySignInTest, AConvertedKeyGoesOnWorkingAndCanBeTurnedBack) {
  const IssuedKey key = NewPlainKey(console, "ci", "Editor");
  EXPECT_THAT(WhoIs(key.Secret), Is(0, key.ID, "Editor"));

  EXPECT_THAT(Admin().Post(text::Format("/api/serviceaccounts/migrate/%d", key.ID)),
              Answered(200, R"({"message":"Service accounts migrated"})"));
  const int64_t account = Row(key.ID).ServiceAccountId.value();
  EXPECT_THAT(WhoIs(key.Secret), Is(account, 0, "Editor"));

  EXPECT_THAT(Admin().Post(AccountPath(account, text::Format("/revert/%d", key.ID))),
              Answered(200, R"({"message":"reverted service account to API key"})"));
  EXPECT_THAT(WhoIs(key.Secret), Is(0, key.ID, "Editor"));
  EXPECT_THAT(Admin().Get(AccountPath(account)), Answered(404));
}

TEST_P(APIKeySignInTest, AUseIsStampedBeforeTheServerIsGone) {
  const IssuedKey used = NewToken(console, bot, "used");
  const IssuedKey expired = NewToken(console, bot, "expired", 1);
  console.Clock.Advance(3s);
  {
    testkit::Console second(
        {.Settings = isPlain ? "[feature_toggles]\nenable = newDBLibrary" : "", .Beside = &console});
    EXPECT_THAT(second.Stranger().WithBearer(used.Secret).Get("/api/login/ping"), Answered(200));
    EXPECT_THAT(second.Stranger().WithBearer(expired.Secret).Get("/api/login/ping"), Answered(401));
  }
  EXPECT_EQ(Row(used.ID).LastUsedAt, console.Clock.Now());
  EXPECT_EQ(Row(expired.ID).LastUsedAt, std::nullopt);
}

/// Every statement is in the log, with its arguments.
class TalkativeKeySignInTest : public APIKeySignInTest {
 protected:
  TalkativeKeySignInTest()
      : APIKeySignInTest("userRemoteCache",
                         "[database]\nlog_queries = true\n"
                         "[server]\nrouter_logging = true\n[auth.basic]\nenabled = false") {}

  const testkit::LogCapture log;
};
ON_BOTH_STORES(TalkativeKeySignInTest);

TEST_P(TalkativeKeySignInTest, NoSecretIsLoggedOrStored) {
  const Answer made = Admin().Post(AccountPath(bot, "/tokens"), R"({"name":"token"})");
  const std::string token = text::Split(text::Cut(made.Body, R"("key":")").After, "\"").front();
  const IssuedKey plain = NewPlainKey(console, "plain");
  for (const std::string& key : {token, plain.Secret}) {
    EXPECT_THAT(console.Stranger().WithBasicAuth("api_key", key).Get("/api/caller"), Answered(200));
    EXPECT_THAT(WhoIs(key + "!"), Answered(401));
  }

  testkit::ExpectKeptSecret(
      {MUST(apikeygenprefixed::Decode(token)).Secret, MUST(apikeygen::Decode(plain.Secret)).Key, plain.Secret}, console,
      log);
}

TEST_P(TalkativeKeySignInTest, TheLogNamesAKeyWithoutAccount) {
  ASSERT_THAT(WhoIs(NewPlainKey(console, "deploy").Secret), Answered(200));
  EXPECT_EQ(log.Find("Request Completed").back().at("apiKey"), "deploy");
}

TEST_P(TalkativeKeySignInTest, AnAccountIsMarkedAsSeenOnceThoughItsViewIsCached) {
  const IssuedKey token = NewToken(console, bot, "token");
  for (int request = 0; request < 3; ++request) {
    ASSERT_THAT(WhoIs(token.Secret), Answered(200));
  }
  EXPECT_EQ(log.Find("Updating last user_seen_at").size(), 1);
}

TEST(LastUseStampsTest, WritesOnceASecondForEachKeyUnlessThatFails) {
  const testkit::LogCapture capture;
  const log::Logger logger = log::New("context");
  testkit::ManualClock clock;
  std::array<std::atomic<int>, 10> written{};
  const auto update = [&](const Context&, int64_t keyID) {
    ++written.at(keyID);
    if (keyID == 9) {
      errors::Fail("broken");
    }
    return keyID == 8 ? Result<>(errors::New("refused")) : Result<>();
  };
  {
    LastUseStamps stamps(clock, update);
    for (const Duration step : {0ms, 999ms, 1ms, 0ms}) {
      clock.Advance(step);
      stamps.Stamp(1, logger);
    }
    stamps.Stamp(2, logger);
    stamps.Stamp(9, logger);
    EXPECT_SOON((stamps.Stamp(8, logger), written[8].load()), testing::Ge(2));
  }
  EXPECT_EQ(written[1], 2);
  EXPECT_EQ(written[2], 1);
  EXPECT_EQ(capture.Find("failed to update last use date for api key").at(0).at("id"), "8");
  EXPECT_EQ(capture.Find("api key authentication panic").size(), 1);
}

TEST(VerifiedKeysTest, KeepsTheNewestKeyAndNoMoreThanItsCapacity) {
  VerifiedKeys keys(3);
  for (int number = 0; number < 50; ++number) {
    keys.Remember(std::to_string(number), text::Format("hash %d", number));
    ASSERT_EQ(keys.HashOf(std::to_string(number)), text::Format("hash %d", number));
  }
  int known = 0;
  for (int number = 0; number < 50; ++number) {
    known += keys.HashOf(std::to_string(number)).has_value() ? 1 : 0;
  }
  EXPECT_EQ(known, 3);
}

}  // namespace
}  // namespace lumeris::contexthandler
