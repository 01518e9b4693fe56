/*
 * Plays a browser against `SignIn` from its first page to the end of its session. A `Visitor`
 * holds the cookie between calls: `Open` or `Begin` yields the redirect to the provider, the
 * provider or the test makes the way back from it, `ComeBack` hands that to `SignIn`, and later
 * calls of `Open` show what the session is worth. The providers are a complete one, a Node process
 * that issues the tokens it is told to, and `ScriptedProvider`, which can be held up halfway. Only
 * the proxy's clock is moved by hand, so tokens age without waiting, while races between tasks are
 * arranged with signals.
 */
#include "proxy/oidc/sign_in.h"

#include <atomic>

#include "base/crypto/encoding.h"
#include "base/http/cookie.h"
#include "base/http/testkit/recorder.h"
#include "base/http/testkit/test_server.h"
#include "base/jose/testkit/issuer.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "suite/testkit/openid_provider.h"

namespace lumeris::oidc {
namespace {

using http::testkit::Recorder;
using testing::HasSubstr;
using testing::StartsWith;

// `SettingsFor` gives only the part before "/api-proxy", so comparisons with `Site` also show that
// `SignIn` adds this prefix itself.
const std::string Site = "https://192.0.2.1:8443/api-proxy";
// The escaped space and the query reveal a path that is decoded or encoded once too often: "a%20b"
// travels to the provider as "a%2520b" and must be "a%20b" again at the end.
constexpr std::string_view Page = "/v1/ardentix/7/a%20b?x=1";

// The token path is the same at all the providers used here, the other two differ. The logout
// address has a query of its own, which must arrive unchanged.
Settings SettingsFor(const std::string& issuer, const std::string& authorizationPath, const std::string& userInfoPath) {
  return {.ProductURL = "https://192.0.2.1:8443",
          .IssuerURI = issuer,
          .AuthorizationURI = issuer + authorizationPath,
          .TokenURI = issuer + "/token",
          .UserInfoURI = issuer + userInfoPath,
          .LogoutURI = issuer + "/logout?a=1",
          .ClientID = "proxy",
          .ClientSecret = std::string(suite::testkit::OpenIDProvider::ClientSecret),
          .Scopes = "openid profile"};
}

/// A browser at a `SignIn` of its own.
class Visitor {
 public:
  explicit Visitor(Settings settings) : signIn(std::move(settings), nullptr, log, clock) {}

  // Cancelling `ctx` stands for a browser that leaves. Without a cookie the header is left out
  // altogether, as on a first visit.
  http::Request Request(std::string_view target, const Context& ctx = {}) const {
    http::Request request = http::testkit::IncomingRequest("GET", target);
    request.Context = ctx;
    if (!cookie.empty()) {
      request.Header.Set("Cookie", "lumeris_api_session=" + cookie);
    }
    return request;
  }

  /// The access token, or what was answered instead: "401 text" or "307 location".
  std::string Open(std::string_view target = Page, const Context& ctx = {}) {
    Recorder writer;
    const std::optional<std::string> token = signIn.Authenticate(writer, Request(target, ctx));
    // Without a token the answer is in `writer`. Reading it also takes over the cookie that it
    // sets, so one visit can change the session of the next.
    return token ? *token : Seen(writer);
  }

  /// Like `Open`, for the way back from the provider. An error is its text.
  std::string ComeBack(std::string_view target, const Context& ctx = {}) {
    Recorder writer;
    const Result<> outcome = signIn.Callback(writer, Request(target, ctx));
    // Only a success has an answer to read. After an error the visitor keeps its cookie and can
    // try the same address again.
    return outcome ? Seen(writer) : std::string(outcome.Err().Text());
  }

  std::string LogOut() {
    Recorder writer;
    signIn.Logout(writer, Request("/v1/logout"));
    return Seen(writer);
  }

  /// Opens the page, and returns the parameters with which the browser is sent to the provider.
  url::Values Begin() { return MUST(url::Parse(text::Cut(Open(), " ").After)).Query(); }

  // It starts at the real time because a provider with a clock of its own dates its tokens by
  // that. The order of these members matters: `signIn` keeps references to `log` and `clock`, so
  // it is built after them and destroyed before them.
  testkit::ManualClock clock{tasks::Clock::System().Now()};
  io::StringWriter written;
  const linelog::LineWriter log{written};
  std::string cookie;
  SignIn signIn;

 private:
  // An empty value in the answer empties `cookie` too, and the next request then carries none.
  std::string Seen(const Recorder& answer) {
    for (const http::Cookie& set : http::ReadSetCookies(answer.Sent)) {
      cookie = set.Value;
    }
    return text::Format("%d %s", answer.Status,
                        answer.Sent.Has("Location") ? answer.Sent.Get("Location") : std::string_view(answer.Body));
  }
};

TEST(SignIn, ASessionOfARealProviderLastsWhileItIsUsed) {
  suite::testkit::OpenIDProvider provider;
  // The registered address ends in a wildcard, since the page that was asked for is part of its
  // query and differs from visit to visit.
  provider.Start({.ClientID = "proxy",
                  .RedirectURI = Site + "/v1/oidc-callback?lumeris_redirect_url=*",
                  .AuthMethod = "client_secret_post"});
  provider.SetAccount("id-ann", "{}");
  Visitor ann(SettingsFor(provider.BrowserURL(), "/auth", "/me"));

  const std::string sentAway = ann.Open();
  ASSERT_THAT(sentAway, StartsWith("307 " + provider.BrowserURL() + "/auth?client_id=proxy&nonce="));
  const std::string back = provider.SignIn(text::Cut(sentAway, " ").After, "id-ann");
  ASSERT_THAT(back, StartsWith(Site + "/v1/oidc-callback?lumeris_redirect_url="
                                      "%2Fv1%2Fardentix%2F7%2Fa%2520b%3Fx%3D1&"));
  // `SignIn` gets its requests with the path behind "/api-proxy", so that part is cut off before
  // the browser comes back.
  const std::string callback = back.substr(Site.size());
  EXPECT_EQ(ann.ComeBack(callback), "307 " + Site + std::string(Page));
  std::string token = ann.Open();
  EXPECT_EQ(ann.Open(), token);

  // The provider ends a sign-in whose refresh token comes a second time.
  for (int renewal = 0; renewal < 2; ++renewal) {
    // Eleven steps of 5 minutes make 3300 s with the same token. The 355 s after them bring it to
    // 3655 s, when a renewal is due. The session itself outlives this because each visit prolongs
    // it.
    for (int i = 0; i < 11; ++i) {
      ann.clock.Advance(5min);
      EXPECT_EQ(ann.Open(), token);
    }
    ann.clock.Advance(355s);  // The provider goes by its own clock, and may have signed the token some seconds later.
    // Eight requests find the old token at the same moment. They have to share one renewal, as a
    // refresh token sent twice would end the sign-in. The second round of the outer loop shows
    // that the session has kept the refresh token from the first.
    std::array<std::string, 8> tokens;
    tasks::Group page;
    for (std::string& one : tokens) {
      page.Start([&](const Context&) -> Result<> {
        // Each task has its own recorder and doesn't use `Open`, which could write `ann.cookie`
        // from several tasks at once.
        Recorder writer;
        one = ann.signIn.Authenticate(writer, ann.Request(Page)).value_or("none");
        return {};
      });
    }
    MUST(page.Wait());
    EXPECT_NE(tokens[0], token);
    EXPECT_THAT(tokens, testing::Each(tokens[0]));
    token = tokens[0];
  }

  // A pause of 355 s was survived above, one of 361 s is not: the limit for an unused session lies
  // between them.
  ann.clock.Advance(361s);
  EXPECT_THAT(ann.Open(), StartsWith("307 " + provider.BrowserURL()));
  EXPECT_THAT(ann.written.Text, testing::Not(HasSubstr(token)));
}

TEST(SignIn, OddIdentityTokensAreRefused) {
  const int port = testkit::FreePort();
  testkit::Process provider({.Arguments = {"node", "proxy/oidc/testkit/odd_provider.mjs", std::to_string(port)}});
  // A request before this line of output could find nobody listening on the port.
  provider.AwaitOutput("ready for requests");
  Visitor ann(SettingsFor(text::Format("http://localhost:%d", port), "/authorize", "/userinfo"));

  const std::string incorrect = "Invalid operation: it may have been called by an incorrect procedure";
  const std::string welcome = "307 " + Site;
  // The token ends with a dot and nothing behind it, so it has no signature, and its header says
  // so.
  const std::string withoutKey = crypto::Base64Encode(R"({"alg":"none"})", crypto::Base64::UrlUnpadded) + ".e30.";
  // Each row is a piece of JSON that the provider obeys, with the result that it must lead to.
  // "%s" becomes the nonce of the attempt, which isn't known before the browser is sent away. The
  // first row is accepted, since "proxy" is among the audiences; in the third the nonce stands
  // under the wrong claim, which counts like a wrong nonce.
  const std::pair<std::string, testing::Matcher<std::string>> cases[] = {
      {R"("claims":{"nonce":"%s","aud":["other","proxy"]})", welcome},
      {R"("claims":{"nonce":"other"})", incorrect},
      {R"("claims":{"sub":"%s"})", incorrect},
      {R"("claims":{"nonce":"%s","aud":"other"})", "Access token verify failed: the token is for other"},
      {R"("claims":{"nonce":"%s","iss":"http://other"})",
       "Access token verify failed: the token is from the issuer http://other"},
      {R"("claims":{"nonce":"%s","exp":1})", "Access token verify failed: the token has expired"},
      {R"("answer":{"id_token":null})", "Invalid operation: Extra function failed."},
      {R"("answer":{"id_token":")" + withoutKey + "\"}",
       R"(Access token verify failed: the issuer does not sign with "none")"},
      {R"("answer":{"id_token":"junk"})", StartsWith("Access token verify failed: ")},
      {R"("answer":{"error":"invalid_grant"})",
       R"(Access token fetch failed: oauth2: cannot fetch token: 200 OK: "invalid_grant")"},
  };
  for (const auto& [wishes, want] : cases) {
    // Without a cookie each row begins a session of its own, untouched by the refusal before it.
    ann.cookie.clear();
    const url::Values sent = ann.Begin();
    // The wishes travel as the authorisation code, which the proxy passes on unread. With the
    // nonce "n1", the first row becomes {"claims":{"nonce":"n1","aud":["other","proxy"]}}.
    const std::string code = "{" + text::ReplaceAll(wishes, "%s", sent.Get("nonce")) + "}";
    const std::string back =
        text::Concat("/v1/oidc-callback?state=", sent.Get("state"), "&code=", url::QueryEscape(code));
    EXPECT_THAT(ann.ComeBack(back), want) << wishes;
  }
}

/// A provider that the test can hold up.
class ScriptedProvider {
 public:
  Settings GetSettings() const { return SettingsFor(server.URL(), "/auth", "/me"); }

  /// Where the browser comes back to after `Visitor::Begin`.
  std::string Grant(const url::Values& sent, Time expiry) {
    // These claims go into all later tokens, those of renewals too, until the next call. The code
    // in the returned address can be a fixed one, as `Answer` doesn't look at it.
    claims = text::Format(R"({"iss":"%s","aud":"proxy","nonce":"%s","exp":%d})", server.URL(), sent.Get("nonce"),
                          expiry.Unix());
    return text::Concat("/v1/oidc-callback?code=c&state=", sent.Get("state"));
  }

  // Pasted into the discovery document as it stands, so a test can also make that document
  // unreadable.
  std::string Algorithms = R"(["ES256","none","HS256"])";
  std::string OddKeys;  ///< Answered in place of the keys, if it isn't empty.
  std::atomic<int> Renewals = 0;
  tasks::Signal RenewalHasBegun;
  tasks::Signal RenewalMayEnd;
  // Atomic, like the counter and the status, because the server's tasks use it while the test
  // runs. The two strings above are only changed between visits.
  std::atomic<bool> HoldsKeysBack = false;
  tasks::Signal KeysWereAskedFor;
  std::atomic<int> UserInfoStatus = 200;

 private:
  std::string Answer(http::ResponseWriter& writer, const http::Request& request) {
    if (request.URL.Path == "/.well-known/openid-configuration") {
      return text::Format(R"({"issuer":"%s","jwks_uri":"%s/keys","id_token_signing_alg_values_supported":%s})",
                          server.URL(), server.URL(), Algorithms);
    }
    if (request.URL.Path == "/keys") {
      if (HoldsKeysBack) {
        KeysWereAskedFor.Set();
        // Holds the keys until the proxy gives up its request, so the browser's leaving has to
        // reach this far.
        const Error whenTheProxyLeaves = tasks::WaitForEnd(request.Context);
      }
      return OddKeys.empty() ? issuer.JWKSet() : OddKeys;
    }
    if (request.URL.Path == "/me") {
      writer.WriteHeader(UserInfoStatus);
      return "{}";
    }
    // Whatever has matched no path above is a request for tokens. The form of a renewal names its
    // refresh token, that of a code doesn't.
    if (MUST(io::ReadAll(*request.Body)).contains("refresh_token")) {
      ++Renewals;
      RenewalHasBegun.Set();
      // The wait also ends when the proxy hangs up. If the test has set the signal beforehand, the
      // renewal passes at once.
      RenewalMayEnd.Wait(request.Context).Ignore();
      return text::Format(R"({"access_token":"second","expires_in":3600,"id_token":"%s"})", issuer.Sign(claims));
    }
    return text::Format(R"({"access_token":"first","refresh_token":"r","expires_in":60,"id_token":"%s"})",
                        issuer.Sign(claims));
  }

  const jose::testkit::Issuer issuer;
  std::string claims;
  // Declared last, since its tasks use the members above: it starts when they exist and stops
  // before they go.
  const http::testkit::TestServer server{[this](http::ResponseWriter& writer, const http::Request& request) {
    writer.Header().Set("Content-Type", "application/json");
    writer.Write(Answer(writer, request)).Ignore();
  }};
};

TEST(SignIn, ARenewalOutlivesTheBrowsersRequest) {
  ScriptedProvider provider;
  Visitor ann(provider.GetSettings());
  const url::Values sent = ann.Begin();
  ASSERT_THAT(ann.ComeBack(provider.Grant(sent, ann.clock.Now() + 1min)), StartsWith("307 "));
  EXPECT_EQ(ann.Open(), "first");

  // This brings the clock exactly to the expiry, which already counts as expired.
  ann.clock.Advance(1min);
  const CancelScope leaving = Context().WithCancel();
  tasks::Group requests;
  requests.Start([&](const Context&) -> Result<> {
    EXPECT_THROW(ann.Open(Page, leaving), errors::HardFailure);
    return {};
  });
  // Leaving sooner could cancel the request before there is a renewal to outlive it.
  MUST(provider.RenewalHasBegun.Wait(Context().WithTimeout(1min)));
  leaving.Cancel();
  MUST(requests.Wait());
  EXPECT_THAT(ann.written.Text,
              HasSubstr("[INFO]  The client left: Failed to refresh access token: context canceled\n"));
  provider.Grant(sent, ann.clock.Now() + 1min);  // The new identity token counts if the renewal ends before `Open`.
  provider.RenewalMayEnd.Set();
  EXPECT_EQ(ann.Open(), "second");
  // One renewal served both the request that was given up and the one after it.
  EXPECT_EQ(provider.Renewals, 1);
}

TEST(SignIn, ABrowserThatLeavesEarlySpoilsNothingAndIsNoFailure) {
  ScriptedProvider provider;
  Visitor ann(provider.GetSettings());
  const std::string back = provider.Grant(ann.Begin(), ann.clock.Now() + 1min);
  const CancelScope gone = Context().WithCancel();
  gone.Cancel();
  // The exchange is cut off before it succeeds, and the attempt must remain: the next line comes
  // back with the same address and is let in.
  EXPECT_THROW(ann.ComeBack(back, gone), errors::HardFailure);
  ASSERT_THAT(ann.ComeBack(back), StartsWith("307 "));
  provider.HoldsKeysBack = true;
  const CancelScope leaving = Context().WithCancel();
  tasks::Group requests;
  requests.Start([&](const Context&) -> Result<> {
    EXPECT_THROW(ann.Open(Page, leaving), errors::HardFailure);
    return {};
  });
  MUST(provider.KeysWereAskedFor.Wait(Context().WithTimeout(1min)));
  leaving.Cancel();
  MUST(requests.Wait());
  EXPECT_THAT(ann.written.Text, testing::Not(HasSubstr("[ERROR]")));
  for (const std::string_view failure : {"Exchange function failed: ", "Verify function failed: "}) {
    EXPECT_THAT(ann.written.Text, HasSubstr(text::Concat("[INFO]  The client left: ", failure)));
  }

  // The session has survived the interrupted check, so the first token still counts.
  provider.HoldsKeysBack = false;
  provider.RenewalMayEnd.Set();
  EXPECT_EQ(ann.Open(), "first");
  ann.clock.Advance(1min);
  EXPECT_EQ(ann.Open(), "second");
}

TEST(SignIn, SessionsEnd) {
  ScriptedProvider provider;
  Visitor ann(provider.GetSettings());
  const auto signIn = [&] {
    ASSERT_THAT(ann.ComeBack(provider.Grant(ann.Begin(), ann.clock.Now() + 1min)), StartsWith("307 " + Site));
    ASSERT_EQ(ann.Open(), "first");
  };
  const std::string toSignIn = "307 " + provider.GetSettings().AuthorizationURI;

  signIn();
  // Logging out empties the cookie. Bringing the old one back shows that the session has ended in
  // the proxy too, and that its id isn't taken up again for the new attempt.
  const std::string id = ann.cookie;
  EXPECT_EQ(ann.LogOut(), "307 " + provider.GetSettings().LogoutURI);
  EXPECT_EQ(ann.cookie, "");
  ann.cookie = id;
  EXPECT_THAT(ann.Open(), StartsWith(toSignIn));
  EXPECT_NE(ann.cookie, id);

  signIn();
  provider.Algorithms = "[]";  // Then only RS256 counts, and the access token is renewed by the user info alone.
  EXPECT_EQ(ann.Open(), "first");
  provider.UserInfoStatus = 401;
  EXPECT_THAT(ann.Open(), StartsWith(toSignIn));
  EXPECT_THAT(ann.written.Text, HasSubstr("[ERROR] Failed to refresh access token: Invalid operation: "));

  provider.Algorithms = R"(["ES256"])";
  signIn();
  provider.OddKeys = "<html>";
  EXPECT_THAT(ann.Open(), StartsWith(toSignIn));
  const std::string issuer = provider.GetSettings().IssuerURI;
  EXPECT_THAT(ann.written.Text, HasSubstr(text::Format("[ERROR] Verify function failed: reading %s/keys: ", issuer)));

  provider.OddKeys.clear();
  signIn();
  provider.Algorithms = "junk";
  EXPECT_THAT(ann.Open(),
              StartsWith(text::Format("401 Invalid operation: reading %s/.well-known/openid-configuration: ", issuer)));
  // The discovery document is still unreadable, but sending the browser to sign in doesn't need
  // it, and the refused session isn't tried again.
  EXPECT_THAT(ann.Open(), StartsWith(toSignIn));
}

TEST(SignIn, ComingBackTakesTheAttemptThatHasBegun) {
  ScriptedProvider provider;
  Visitor ann(provider.GetSettings());
  EXPECT_EQ(ann.ComeBack("/v1/oidc-callback"), "Session does not exist: http: named cookie not present");
  ann.cookie = "unknown";
  EXPECT_EQ(ann.ComeBack("/v1/oidc-callback"), "Cache data does not exist.");
  const url::Values sent = ann.Begin();
  const std::string back = provider.Grant(sent, ann.clock.Now() + 1min);
  // A way back without the state is refused, yet leaves the attempt in place for the next line.
  EXPECT_EQ(ann.ComeBack("/v1/oidc-callback?code=c"),
            "Invalid operation: it may have been called by an incorrect procedure");
  // The line feed is decoded from the query and must be escaped again, or it would break the
  // Location header in two.
  EXPECT_EQ(ann.ComeBack(back + "&lumeris_redirect_url=%2Fv1%2Fa%0Ab"), "307 " + Site + "/v1/a%0Ab");

  // Another page that is opened meanwhile begins anew.
  ann.cookie.clear();
  const std::string late = provider.Grant(ann.Begin(), ann.clock.Now() + 1min);
  const std::string id = ann.cookie;
  EXPECT_THAT(ann.Open(), StartsWith("307 "));
  // The visit in between has replaced the attempt. With its old cookie, the first one is no longer
  // found.
  ann.cookie = id;
  EXPECT_EQ(ann.ComeBack(late), "Cache data does not exist.");
}

}  // namespace
}  // namespace lumeris::oidc
