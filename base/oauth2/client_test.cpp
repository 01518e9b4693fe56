/*
 * Checks how token answers are read, which requests a client sends and when it renews. In the
 * fixture, `Answer` plays the token endpoint: it notes each request in `seen` and replies with the
 * entry of `answers` at the same position, so a test scripts the replies first and compares the
 * requests afterwards. Time stands still unless a test advances `clock`. The tests on proxies and
 * redirects use servers on the loopback host instead.
 */
#include "base/oauth2/client.h"

#include "base/http/reply.h"
#include "base/http/testkit/calls.h"
#include "base/http/testkit/test_server.h"
#include "base/http/transport.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::oauth2 {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr std::string_view JSON = "application/json";

TEST(TokenAnswer, IsReadInEitherForm) {
  const Time now = Time::FromUnix(1000);
  // The present is 1000, so a lifetime of 60 ends at 1060 and cannot be confused with the absolute
  // times 5 and 2000. In the second row "expires_in" wins over "expires_on". The third is JSON
  // despite its type, as it begins with a brace after the space. A lifetime of 0 or an empty one
  // means no known end, and 1e30 is cut to 9'000'000'000 seconds.
  const struct {
    std::string_view Type, Body;
    Time Expiry;
  } cases[] = {
      {JSON, R"({"access_token":"a b","id_token":"i","expires_in":60})", now + 60s},
      {"", R"({"access_token":"a b","id_token":"i","expires_in":"60","expires_on":5})", now + 60s},
      {"text/plain", R"( {"access_token":"a b","id_token":"i","expires_on":"2000"})", Time::FromUnix(2000)},
      {JSON, R"({"access_token":"a b","id_token":"i","expires_in":0,"error":null})", Time()},
      {JSON, R"({"access_token":"a b","id_token":"i","expires_in":1e30})", now + 9'000'000'000s},
      {"application/x-www-form-urlencoded; charset=utf-8", "access_token=a+b&id_token=i&expires_in=60", now + 60s},
      {"text/plain", "access_token=a%20b&expires_in=&id_token=i\n", Time()},
  };
  for (const auto& [type, body, expiry] : cases) {
    SCOPED_TRACE(body);
    const Token token = MUST(ParseTokenAnswer({200, type, body}, now));
    // None of the bodies names a token type, so this also checks the default.
    EXPECT_EQ(token.Authorization(), "Bearer a b");
    EXPECT_EQ(token.IDToken(), "i");
    EXPECT_EQ(token.Expiry, expiry);
  }
}

TEST(TokenAnswer, FailsWithoutQuotingTheBody) {
  // Where a body holds "secret", the expected text must not. Status 502 is reported as such
  // although the page is unreadable too, and "error" makes a refusal even of status 200. An object
  // that is not closed and a broken percent escape count as unreadable, while an access token that
  // is a number counts as missing.
  const std::pair<TokenAnswer, std::string> cases[] = {
      {{502, "text/html", "<p>secret</p>"}, "cannot fetch token: 502 Bad Gateway"},
      {{400, JSON, R"({"error":"invalid_grant","error_description":"used","access_token":"secret"})"},
       R"(cannot fetch token: 400 Bad Request: "invalid_grant": "used")"},
      {{200, "text/plain", "error=bad_code"}, R"(cannot fetch token: 200 OK: "bad_code")"},
      {{200, JSON, R"({"access_token":"secret")"},
       "the token answer with status 200 is neither a JSON object nor a form"},
      {{200, "text/plain", "access_token=%secret"},
       "the token answer with status 200 is neither a JSON object nor a form"},
      {{200, JSON, R"({"access_token":7,"refresh_token":"secret"})"},
       "the token answer with status 200 has no access_token"},
      {{200, JSON, R"({"access_token":"secret","expires_in":"nan"})"},
       R"("expires_in" in the token answer is no number)"},
  };
  for (const auto& [answer, reason] : cases) {
    EXPECT_FAILS(ParseTokenAnswer(answer, Time()), "oauth2: " + reason);
  }
}

/// The answers are scripted here; pkg/server has the whole flow against a real provider.
class OAuthClient : public testing::Test {
 protected:
  Client With(AuthStyle style) const {
    // The space in the id and the ampersand in the secret make it visible whether each was
    // escaped.
    return {{.ClientID = "my id", .ClientSecret = "s&cret", .TokenURL = "http://idp/token", .Style = style}, clock};
  }

  Result<http::Response> Answer(const http::Request& request) {
    const std::string body = request.Body ? MUST(io::ReadAll(*request.Body)) : "";
    const std::optional<http::Credentials> basic = request.BasicAuth();
    // With Basic credentials the entry is "id:secret body", otherwise the body alone. The
    // credentials are noted as they arrive, still escaped: "my+id:s%26cret".
    seen.push_back(basic ? text::Concat(basic->Username, ":", basic->Password, " ", body) : body);
    // The request has been noted already, hence the 1. `at` throws when more requests come than
    // were scripted, so an unexpected retry does not go unnoticed.
    const auto [status, text] = answers.at(seen.size() - 1);
    return http::Response{.StatusCode = status, .Body = std::make_unique<io::StringReader>(text)};
  }

  static constexpr const char* Granted = R"({"access_token":"new","expires_in":60})";
  const Context ctx;
  testkit::ManualClock clock;
  std::vector<std::pair<int, std::string>> answers;
  std::vector<std::string> seen;
  const http::Client via{.Transport =
                             http::RoundTripperFunc([this](const http::Request& sent) { return Answer(sent); })};
};

TEST_F(OAuthClient, BuildsTheAuthorisationURL) {
  // An empty state, redirect address and scope list leave no empty parameters behind.
  EXPECT_EQ(Client({.ClientID = "id", .AuthURL = "http://idp/auth"}, clock).AuthCodeURL(""),
            "http://idp/auth?client_id=id&response_type=code");
  // The address has a query of its own, so the parameters follow with an ampersand. They come
  // sorted by name, whatever the order of setting.
  const Client full({.ClientID = "id", .AuthURL = "/auth?p=1", .RedirectURL = "/back", .Scopes = {"a", "b"}}, clock);
  EXPECT_EQ(full.AuthCodeURL("s=", {{"hd", "x"}}),
            "/auth?p=1&client_id=id&hd=x&redirect_uri=%2Fback&response_type=code&scope=a+b&state=s%3D");
}

TEST_F(OAuthClient, ShowsItsCredentialsWhereTheServerTakesThem) {
  const std::string inHeader = "my+id:s%26cret code=c&grant_type=authorization_code";
  const std::string inForm = "client_id=my+id&client_secret=s%26cret&code=c&grant_type=authorization_code";
  // The statuses are used up by two exchanges in a row. With {401, 200, 200} the first exchange is
  // refused in the header and succeeds in the form, and the second goes straight to the form. With
  // {400, 400, 200} nothing has worked after the first, so the second starts with the header
  // again. With {200, 401} the header is settled, and the later refusal brings no attempt in the
  // form.
  const struct {
    AuthStyle Style;
    std::vector<int> Statuses;
    std::vector<std::string> Seen;
  } cases[] = {
      {AuthStyle::InHeader, {401, 200}, {inHeader, inHeader}},
      {AuthStyle::InParams, {401, 200}, {inForm, inForm}},
      {AuthStyle::AutoDetect, {200, 401}, {inHeader, inHeader}},
      {AuthStyle::AutoDetect, {401, 200, 200}, {inHeader, inForm, inForm}},
      {AuthStyle::AutoDetect, {400, 400, 200}, {inHeader, inForm, inHeader}},
  };
  for (const auto& [style, statuses, expected] : cases) {
    seen.clear();
    answers.clear();
    for (const int status : statuses) {
      // The body holds no "error" even when the status is 401, so the status alone must make the
      // refusal.
      answers.emplace_back(status, Granted);
    }
    // A new client for each row, since it remembers what has worked.
    const Client client = With(style);
    client.Exchange(ctx, via, "c").Ignore();
    client.Exchange(ctx, via, "c").Ignore();
    EXPECT_EQ(seen, expected);
  }
}

TEST_F(OAuthClient, SendsNoCredentialsWhenItHasNone) {
  // One answer is enough, because a client without credentials has no second place to try.
  answers = {{400, ""}};
  EXPECT_FAILS(Client({.TokenURL = "http://idp/token"}, clock).Grant(ctx, via, {{"assertion", "a"}}), HasSubstr("400"));
  EXPECT_THAT(seen, ElementsAre("assertion=a"));
}

TEST_F(OAuthClient, ReportsTheTellingRefusalWithoutSecrets) {
  // The second answer only says that the form is the wrong place, so the first must be the one
  // reported. Its description repeats the code and the client's secret, plain and escaped. These
  // are blanked, while the id, which is no secret, stays.
  answers = {
      {400, R"({"error":"invalid_grant","error_description":"c0de of my id, s&cret, s%26cret, bXkraWQ6cyUyNmNyZXQ="})"},
      {401, R"({"error":"invalid_client"})"}};
  EXPECT_FAILS(
      With(AuthStyle::AutoDetect).Exchange(ctx, via, "c0de"),
      R"(oauth2: cannot fetch token: 400 Bad Request: "invalid_grant": "xxxxx of my id, xxxxx, xxxxx, xxxxx")");
}

TEST_F(OAuthClient, RefusesAnEndlessAnswer) {
  // The spaces keep the JSON valid, so the size is the only ground for failure. It is no refusal
  // either, so the single answer suffices although the style is undecided.
  answers = {{200, Granted + std::string(MaxAnswerSize, ' ')}};
  EXPECT_FAILS(With(AuthStyle::AutoDetect).Exchange(ctx, via, "c"), io::ErrTooLarge);
}

TEST_F(OAuthClient, GivesAnExchangeThirtySecondsAtMost) {
  // Starts at the far end, so the comparison below fails if the request carries no deadline.
  Instant deadline = Never;
  const http::Client watched{.Transport = http::RoundTripperFunc([&](const http::Request& sent) {
                               deadline = sent.Context.Deadline();
                               return Answer(sent);
                             })};
  answers = {{200, Granted}};
  ASSERT_OK(With(AuthStyle::InParams).Grant(ctx, watched, {}));
  // The system's clock is read after the request, so the sum cannot lie before a deadline that was
  // set 30 seconds ahead during it. The fixture's clock has no part in this.
  EXPECT_LE(deadline, tasks::Clock::System().Monotonic() + 30s);
}

TEST(MetadataClient, GoesPastTheProxyOfTheEnvironment) {
  const auto answering = [](std::string name) {
    return [name](http::ResponseWriter& writer, http::Request&) { writer.Write(name).Ignore(); };
  };
  const http::testkit::TestServer proxy(answering("proxy"));
  const http::testkit::TestServer machine(answering("machine"));
  const testkit::ScopedEnv variable("HTTP_PROXY", proxy.URL());
  // Replaces a value from outside that might exempt the address and so keep the ordinary client
  // from the proxy.
  const testkit::ScopedEnv noExemptions("NO_PROXY", "none.test");
  // This address leads to the loopback host too, but unlike 127.0.0.1 it is not exempt from proxies.
  const std::string url = text::ReplaceAll(machine.URL(), "127.0.0.1", "0.0.0.0");

  const http::Client ordinary{.Transport = http::NewTransport({.Proxy = http::ProxyFromEnvironment()})};
  // Shows first that the proxy does catch requests to this address. Otherwise the next line would
  // prove nothing.
  ASSERT_EQ(MUST(http::testkit::BodyOf(ordinary.Get({}, url))), "proxy");
  EXPECT_EQ(MUST(http::testkit::BodyOf(MetadataClient().Get({}, url))), "machine");
}

TEST_F(OAuthClient, RenewsATokenInItsLastTenSeconds) {
  answers = {{200, Granted}, {200, R"({"access_token":"newer","refresh_token":"r2"})"}};
  const Client client = With(AuthStyle::InHeader);
  TokenSource source(client, via, {.AccessToken = "old", .RefreshToken = "r1", .Expiry = clock.Now() + 10s});
  const auto after = [&](Duration wait) {
    clock.Advance(wait);
    const Token token = MUST(source.Token(ctx));
    return token.AccessToken + " " + token.RefreshToken;
  };
  // Ten seconds are left, which still counts as valid. A second later nine are left, and the
  // answer brings a token that ends at second 61 but no refresh token, so "r1" is kept.
  EXPECT_EQ(after(0s), "old r1");
  EXPECT_EQ(after(1s), "new r1");
  // At second 51 ten are left again, and at 52 the second renewal is due. Its answer names no
  // lifetime, so that token is still used after 1000 hours.
  EXPECT_EQ(after(50s), "new r1");
  EXPECT_EQ(after(1s), "newer r2");
  EXPECT_EQ(after(1000h), "newer r2");
  // Both renewals show "r1"; "r2" arrives only with the second.
  EXPECT_THAT(seen, testing::Each("my+id:s%26cret grant_type=refresh_token&refresh_token=r1"));

  // A token that has run out and cannot be renewed fails before any request is sent.
  EXPECT_FAILS(client.Renew(ctx, via, {.AccessToken = "old", .Expiry = clock.Now()}), ErrNoRefreshToken);
}

TEST_F(OAuthClient, KeepsTheTokenFromOtherHosts) {
  const auto echo = [](http::ResponseWriter& writer, http::Request& request) {
    // Redirects to the address in "to", if there is one. Otherwise the body is the Authorization
    // header that arrived.
    if (const std::string target(request.URL.Query().Get("to")); !target.empty()) {
      return http::Redirect(writer, request, target, http::StatusFound);
    }
    writer.Write(request.Header.Get("Authorization")).Ignore();
  };
  const http::testkit::TestServer provider(echo);
  const http::testkit::TestServer stranger(echo);
  const Client client = With(AuthStyle::InHeader);
  const http::Client authorized = client.Authorized({}, {.AccessToken = "t"});

  // The redirect stays on the same server, so the token has to come along.
  EXPECT_EQ(MUST(http::testkit::BodyOf(authorized.Get(ctx, provider.URL() + "/?to=/moved"))), "Bearer t");
  // An empty body means that the other server was reached and got no Authorization header.
  EXPECT_EQ(MUST(http::testkit::BodyOf(authorized.Get(ctx, provider.URL() + "/?to=" + stranger.URL()))), "");
}

}  // namespace
}  // namespace lumeris::oauth2
