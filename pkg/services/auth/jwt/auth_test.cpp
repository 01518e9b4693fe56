/*
 * Runs the token service against key files, a faked key set endpoint and a test OpenID provider,
 * and compares the error text of the outcomes. The fixture has two clocks that are moved by hand:
 * its own goes to the service and decides about claims and key renewal, while the console's
 * decides when cached keys expire. A test therefore advances just the one whose effect it wants to
 * see.
 */
#include "pkg/services/auth/jwt/auth.h"

#include "base/http/testkit/calls.h"
#include "base/jose/testkit/issuer.h"
#include "base/jose/token.h"
#include "base/net/testkit/certificates.h"
#include "base/text/strings.h"
#include "pkg/login/social/social.h"
#include "pkg/login/social/testkit/openid_provider.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::jwt {
namespace {

using jose::testkit::Issuer;
using testing::HasSubstr;
using testkit::ErrorText;

const std::string Accepted = "(no error)";

class JWTServiceTest : public testing::Test {
 protected:
  // The settings are added to an enabled [auth.jwt] section. The cache is the console's, so
  // services made in one test share what is cached for the same URL.
  Result<std::unique_ptr<models::JWTService>> With(const std::string& settings, http::Sender transport = nullptr) {
    return ProvideService(testkit::LoadCfg("[auth.jwt]\nenabled = true\n" + settings), *console.Services().RemoteCache,
                          clock, std::move(transport));
  }

  std::string File(const std::string& key, std::string_view content) {
    return key + " = " + console.Folder.Write(key, content) + "\n";
  }

  const Context ctx;
  // With a minute of leeway, second 1000 puts the limits at 940 for "exp" and at 1060 for "nbf"
  // and "iat".
  testkit::ManualClock clock{Time::FromUnix(1000)};
  testkit::Console console;
  const Issuer issuer{"k1"};
};

TEST_F(JWTServiceTest, ABrokenSettingStopsTheStart) {
  const std::pair<std::string, testing::Matcher<std::string>> cases[] = {
      {"", "key set for jwt verification is not configured"},
      {"key_file = a\njwk_set_url = b",
       "key set configuration is ambiguous: you should set either key_file, jwk_set_file or jwk_set_url"},
      {"jwk_set_url = http://idp/keys", "jwt_set_url must have https scheme"},
      {"jwk_set_url = https://u:secret@[::1", "invalid URL"},
      {"jwk_set_file = /missing", HasSubstr("/missing")},
      {File("key_file", issuer.JWKSet()), "failed to parse pem-encoded file"},
      {File("jwk_set_file", issuer.JWK()), HasSubstr("invalid JWK set")},
      {"expect_claims = {", HasSubstr("expect_claims: ")},
      {"expect_claims = []", "expect_claims: no JSON object"},
      {R"(expect_claims = {"iss":1})", R"("iss" expectation has invalid type number, string expected)"},
      {R"(expect_claims = {"aud":null})", R"("aud" expectation has invalid type null, array or string expected)"},
      {R"(expect_claims = {"aud":["a",{}]})",
       R"("aud" expectation contains value with invalid type object, string expected)"},
  };
  for (const auto& [settings, reason] : cases) {
    EXPECT_FAILS(With(settings), reason);
  }
  EXPECT_THROW(testkit::Console({.Settings = "[auth.jwt]\nenabled = true", .Beside = &console}), errors::HardFailure);
}

TEST_F(JWTServiceTest, HoldsClaimsAgainstTheClockAndTheExpectations) {
  const std::string parties = R"({"iss":"i","sub":"s","aud":["a","b"]})";
  const std::string others = R"({"n":5,"o":{"l":[1,null]}})";
  // At second 1000, "exp" 940 just passes, while 939.9 is cut to 939 and has expired; "nbf" 1060.9
  // is cut to 1060 and passes. Dates as far off as 1e300 are clamped, not refused, and "exp" 0 is
  // a real date, not a missing one. Expected audiences may come in any order among others, but a
  // list inside another claim must match in order, and 5.0 equals 5.
  const struct {
    std::string Expected, Claims;
    testing::Matcher<std::string> Outcome;
  } cases[] = {
      {"{}", R"({"exp":940,"nbf":1060.9,"iat":1060})", Accepted},
      {"{}", R"({"exp":1e300,"nbf":null,"iat":-1e300})", Accepted},
      {"{}", R"({"exp":1e999})", HasSubstr("number out of range")},
      {"{}", R"({"exp":939.9})", HasSubstr("(exp)")},
      {"{}", R"({"exp":0})", HasSubstr("(exp)")},
      {"{}", R"({"nbf":1061})", HasSubstr("(nbf)")},
      {"{}", R"({"iat":1061})", HasSubstr("(iat)")},
      {"{}", R"({"exp":"2000"})", R"("exp" claim has invalid type string, number expected)"},
      {"{}", R"({"sub":null})", R"("sub" claim has invalid type null, string expected)"},
      {"{}", R"({"aud":[1]})", R"("aud" claim contains value with invalid type number, string expected)"},
      {"{}", "[]", HasSubstr("no JSON object")},
      {parties, R"({"iss":"i","sub":"s","aud":["b","c","a"]})", Accepted},
      {parties, R"({"sub":"s","aud":["a","b"]})", HasSubstr("(iss)")},
      {parties, R"({"iss":"i","sub":"S","aud":["a","b"]})", HasSubstr("(sub)")},
      {parties, R"({"iss":"i","sub":"s","aud":"a"})", HasSubstr("(aud)")},
      {R"({"aud":"a"})", R"({"aud":["b","a"]})", Accepted},
      {others, R"({"n":5.0,"o":{"l":[1e0,null]}})", Accepted},
      {others, R"({"n":"5"})", R"("n" claim mismatch)"},
      {others, R"({"n":5,"o":{"l":[null,1]}})", R"("o" claim mismatch)"},
      {others, R"({"n":5})", R"("o" claim is missing)"},
  };
  const std::string keys = File("jwk_set_file", issuer.JWKSet());
  for (const auto& [expected, claims, outcome] : cases) {
    EXPECT_THAT(ErrorText(MUST(With(keys + "expect_claims = " + expected))->Verify(ctx, issuer.Sign(claims))), outcome)
        << claims;
  }
}

TEST_F(JWTServiceTest, TriesEachKeyWithTheTokensID) {
  const Issuer twin("k1");
  const Issuer other("k2");
  // Two of the three keys are called k1, and the key of k2 lies between them, so a token of twin
  // fails with the first k1 key and passes with the second.
  const auto service = MUST(
      With(File("jwk_set_file", R"({"keys":[)" + text::Join({issuer.JWK(), other.JWK(), twin.JWK()}, ",") + "]}")));
  for (const Issuer* trusted : {&issuer, &twin, &other}) {
    EXPECT_OK(service->Verify(ctx, trusted->Sign("{}")));
  }
  // Turns a.b.c into a=.b=.c==, which Verify has to read like the token without padding.
  EXPECT_OK(service->Verify(ctx, text::ReplaceAll(issuer.Sign("{}"), ".", "=.") + "=="));
  EXPECT_FAILS(service->Verify(ctx, Issuer("k1").Sign("{}")), jose::ErrBadSignature);
  EXPECT_FAILS(service->Verify(ctx, Issuer().Sign("{}")), "no keys found");
}

TEST_F(JWTServiceTest, AKeyFileServesOnlyTokensWithoutAKeyID) {
  const std::string pem = net::testkit::Authority().Issue({.RSA = true}).Key;
  // A key read from PEM has no ID, so just the token without one finds it.
  const auto service = MUST(With(File("key_file", pem)));
  const jose::Key key = MUST(jose::Key::FromPEM(pem));
  EXPECT_OK(service->Verify(ctx, MUST(jose::SignRS256(key, json::Value::Object()))));
  EXPECT_FAILS(service->Verify(ctx, MUST(jose::SignRS256(key, json::Value::Object(), "k1"))), "no keys found");
}

TEST_F(JWTServiceTest, CachesOnlyAGoodAnswerOfTheKeySetURL) {
  const auto endpoint = std::make_shared<http::testkit::FakeTransport>();
  const auto service = MUST(With("jwk_set_url = https://idp/keys\ncache_ttl = 10m", endpoint));
  const std::string token = issuer.Sign("{}");
  // The three bad answers leave nothing in the cache, so the good one that follows is fetched. It
  // is kept for 10 minutes: 9 minutes later the emptied set at the endpoint goes unnoticed, and at
  // 11 minutes it is fetched and the token is refused.
  const struct {
    Duration After;
    int Status;
    std::string Body;
    testing::Matcher<std::string> Outcome;
  } steps[] = {
      {0s, 503, R"({"keys":[]})", HasSubstr("status 503")},
      {0s, 200, "<html>", HasSubstr("invalid JWK set")},
      {0s, 200, issuer.JWKSet() + std::string(10 << 20, ' '), HasSubstr("too large")},
      {0s, 200, issuer.JWKSet(), Accepted},
      {9min, 200, R"({"keys":[]})", Accepted},
      {2min, 200, R"({"keys":[]})", "no keys found"},
  };
  for (const auto& [after, status, body, outcome] : steps) {
    console.Clock.Advance(after);
    endpoint->Status = status;
    endpoint->Body = body;
    EXPECT_THAT(ErrorText(service->Verify(ctx, token)), outcome);
  }

  // The cache still holds the empty set for this URL. The accepted token shows that a lifetime of
  // 0s leaves the cache unread, and the failure after it that nothing was stored.
  const auto uncached = MUST(With("jwk_set_url = https://idp/keys\ncache_ttl = 0s", endpoint));
  endpoint->Body = issuer.JWKSet();
  EXPECT_OK(uncached->Verify(ctx, token));
  endpoint->Status = 500;
  EXPECT_FAILS(uncached->Verify(ctx, token), HasSubstr("status 500"));
}

TEST_F(JWTServiceTest, AsksForANewKeyOnceAMinuteAtMost) {
  const auto endpoint = std::make_shared<http::testkit::FakeTransport>();
  endpoint->Body = issuer.JWKSet();
  const auto service = MUST(With("jwk_set_url = https://idp/keys", endpoint));
  const Issuer next("k2");
  // The unknown k2 leads to a second request, and its failure uses up the minute all the same:
  // after 59 seconds the endpoint isn't asked, at 60 it is, which makes three requests. The
  // renewed set has no k1 any more, so the last token is refused without a fourth.
  const struct {
    Duration After;
    const Issuer& Signer;
    int Status;
    std::string Body;
    std::string Outcome;
    size_t Requests;
  } steps[] = {
      {0s, issuer, 200, issuer.JWKSet(), Accepted, 1},      {0s, next, 503, "", "no keys found", 2},
      {59s, next, 200, next.JWKSet(), "no keys found", 2},  {0s, issuer, 200, next.JWKSet(), Accepted, 2},
      {1s, next, 200, next.JWKSet(), Accepted, 3},          {0s, next, 200, next.JWKSet(), Accepted, 3},
      {0s, issuer, 200, next.JWKSet(), "no keys found", 3},
  };
  // The row has to be taken by reference, as its distance from the start of the table gives the
  // index shown on failure.
  for (const auto& step : steps) {
    SCOPED_TRACE(&step - steps);
    // This moves the renewal interval alone; the cached set doesn't age, as the console's clock
    // stands still.
    clock.Advance(step.After);
    endpoint->Status = step.Status;
    endpoint->Body = step.Body;
    EXPECT_EQ(ErrorText(service->Verify(ctx, step.Signer.Sign("{}"))), step.Outcome);
    EXPECT_EQ(endpoint->Requests.size(), step.Requests);
  }
}

TEST(JWTService, VerifiesTheIDTokenOfARealProviderWithItsKeySet) {
  social::testkit::OpenIDProvider provider;
  testkit::Console console(provider.Settings());
  wiring::Graph& graph = console.Services();
  provider.Start(graph.Cfg->AppURL);
  provider.SetAccount("id-ann", R"({"email":"ann@example.org"})");
  testkit::Caller browser = console.Stranger();
  browser.Get(provider.Authorize(browser, "id-ann"));
  const std::string token = MUST(graph.AuthInfo->GetAuthInfo({}, {.AuthId = "id-ann"})).OAuthIdToken;

  const setting::Cfg cfg = testkit::LoadCfg(text::Format(
      "[auth.jwt]\nenabled = true\njwk_set_url = %s/jwks\nexpect_claims = %s", provider.URL(), R"({"aud":"console"})"));
  const auto verify = [&](http::Sender transport) {
    return MUST(ProvideService(cfg, *graph.RemoteCache, tasks::Clock::System(), std::move(transport)))
        ->Verify({}, token);
  };
  // The default transport doesn't accept the provider's certificate, so fetching the keys fails
  // before a signature is checked. The transport of the configured OAuth client does accept it.
  EXPECT_FAILS(verify(nullptr), HasSubstr("certificate"));
  EXPECT_EQ(MUST(verify(MUST(graph.Social->GetOAuthHttpClient("generic_oauth")).Transport))["email"],
            "ann@example.org");
}

}  // namespace
}  // namespace lumeris::jwt
