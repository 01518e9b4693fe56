/*
 * Drives login, logout and the login page through a running console, mostly as a browser that
 * keeps its cookies. The tests of LoginTest run on each database and cover what depends on stored
 * sessions and attempts; the others start a console with the settings they need. Whether a session
 * has really ended is checked with a copy of its cookie, because the browser loses its own either
 * way. Some tests add a route of their own to reach SignIn from within a request.
 */
#include "pkg/api/login/login.h"

#include "base/text/strings.h"
#include "pkg/api/login/sign_in.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/login/errors.h"
#include "pkg/models/login_info.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user_token_service.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;
using testkit::RedirectedTo;

const std::string SessionCookie = "zephrin_session";
constexpr const char* Refusal = R"({"message":"Invalid username or password"})";
constexpr const char* UnderSubPath = "[server]\nroot_url = http://localhost/console/\n";

TEST(ValidateRedirectTo, AcceptsOnlyPathsOfTheConsole) {
  // An empty `refusal` means that the address is accepted. Where no sub-path is given, the console
  // is taken to sit at the root.
  const struct {
    const char* address;
    std::optional<Error> refusal;
    const char* subURL = "";
  } cases[] = {
      {"/", {}},
      {"/d/abc?next=//host#http://host", {}},
      {"/a/../b", {}},
      {"/a\\b", {}},
      {"/console/d/abc", {}, "/console"},
      {"/console", login::ErrInvalidRedirectTo, "/console"},
      {"/consoles/d", login::ErrInvalidRedirectTo, "/console"},
      {"/%zz", login::ErrInvalidRedirectTo},
      {"/\t/host", login::ErrInvalidRedirectTo},
      {"/a#\r\nSet-Cookie: a=b", login::ErrInvalidRedirectTo},
      {"http://host/", login::ErrAbsoluteRedirectTo},
      {"javascript:alert(1)", login::ErrAbsoluteRedirectTo},
      {"", login::ErrForbiddenRedirectTo},
      {"d/abc", login::ErrForbiddenRedirectTo},
      {"//host/d", login::ErrForbiddenRedirectTo},
      {"//@/d", login::ErrForbiddenRedirectTo},
      {"///host", login::ErrForbiddenRedirectTo},
      {"/%2Fhost", login::ErrForbiddenRedirectTo},
      {"/\\host", login::ErrForbiddenRedirectTo},
  };
  // What follows the path does not matter, so //host is fine inside a query. With a sub-path the
  // address must go on after it with a slash: /console and /consoles/d both fail. /%2Fhost is
  // refused because it decodes to //host, and /\host because browsers read the backslash as a
  // slash.
  for (const auto& [address, refusal, subURL] : cases) {
    const Result<> verdict = ValidateRedirectTo(address, subURL);
    EXPECT_TRUE(refusal ? verdict.Is(*refusal) : verdict.Ok()) << address << ": " << testkit::ErrorText(verdict);
  }
}

// The account is made anew for each test, so attempts and sessions of one test do not reach the
// next.
class LoginTest : public testkit::ConsoleTest {
 protected:
  const testkit::Account ann = console.NewUser("ann");
};
// Repeats each TEST_P of this fixture on every database that is set up for testing.
ON_ALL_DATABASES(LoginTest);

TEST_P(LoginTest, SignsInAndOutAndLogsNoSecret) {
  const testkit::LogCapture capture;
  Caller browser = console.Stranger();
  EXPECT_THAT(browser.Get("/api/login/ping"), Answered(401, R"({"message":"Unauthorized"})"));

  // This address has to reappear in the log line checked at the end.
  browser.Header.Set("X-Real-IP", "192.0.2.7");
  const testkit::Answer answer = browser.LogIn("ann", ann.Password);
  EXPECT_EQ(answer.Body, R"({"message":"Logged in"})");
  const std::string token = browser.Cookies.at(SessionCookie);
  // 2592000 seconds are 30 days. HttpOnly keeps the token away from scripts in the page.
  EXPECT_EQ(answer.Header.Get("Set-Cookie"),
            SessionCookie + "=" + token + "; Path=/; Max-Age=2592000; HttpOnly; SameSite=Lax");
  EXPECT_EQ(browser.Get("/api/login/ping").Body, R"("Logged in")");
  EXPECT_THAT(browser.Get("/metrics").Body, HasSubstr("api_login_post_total 1\n"));

  // Signing out of a session that is due for rotation hands out no new token.
  console.Clock.Advance(11min);
  // A copy that still holds the cookie after the logout. Its 401 shows that the session has ended
  // on the server and was not just forgotten by the browser.
  Caller thief = browser;
  EXPECT_THAT(browser.Get("/logout"), RedirectedTo("/login"));
  EXPECT_THAT(browser.Cookies, IsEmpty());
  EXPECT_THAT(thief.Get("/api/login/ping"), Answered(401));
  // Signing out a second time, now without a cookie, works the same way.
  EXPECT_THAT(browser.Get("/logout"), RedirectedTo("/login"));

  EXPECT_THAT(
      capture.Lines(),
      testing::Contains(HasSubstr(R"(msg="Successful Login" User=ann@example.org remote_addr=192.0.2.7)")).Times(1));
  // Covers all lines captured since before the login, for the password as well as the session
  // token.
  EXPECT_THAT(capture.Lines(), testing::Each(Not(testing::AnyOf(HasSubstr(ann.Password), HasSubstr(token)))));
}

TEST_P(LoginTest, EveryRefusalReadsTheSame) {
  // The disabled user gives the right password below, so only the state of the account can be the
  // reason for the refusal.
  const testkit::Account gone = console.NewUser("gone");
  MUST(console.Services().Users->Disable(ctx, {.UserId = gone.ID, .IsDisabled = true}));
  Caller browser = console.Stranger();
  EXPECT_THAT(browser.LogIn("ann", "wrong"), Answered(401, Refusal));
  EXPECT_THAT(browser.LogIn("gone", gone.Password), Answered(401, Refusal));
  // Names that no account has, among them one with a zero byte and one of 500 characters, must
  // neither fail differently nor cause an error of the server.
  for (const std::string& name : {std::string("nobody"), std::string("a\0b", 3), text::Repeat("x", 500)}) {
    EXPECT_THAT(browser.LogIn(name, "wrong"), Answered(401, Refusal));
  }
  // A missing password, an empty user, broken JSON and no body at all are mistakes in the request,
  // hence 400 and not the refusal.
  for (const char* body : {R"({"user":"ann"})", R"({"user":"","password":"x"})", "[", ""}) {
    EXPECT_THAT(browser.Post("/login", body), Answered(400, R"({"message":"bad login data"})"));
  }
  // The JSON is fine here; the content type alone gets it refused.
  EXPECT_THAT(browser.With("Content-Type", "text/plain").Post("/login", R"({"user":"admin","password":"admin"})"),
              Answered(400));
  EXPECT_THAT(browser.Cookies, IsEmpty());
}

// The guesses go to one server and the right password to the other, so the count must be shared
// between them.
TEST_P(LoginTest, FiveWrongPasswordsBlockTheNameOnASecondServerToo) {
  Console second({.Beside = &console});
  Caller guesser = console.Stranger();
  for (int guess = 0; guess < 5; ++guess) {
    guesser.LogIn("ann", "wrong");
  }
  Caller browser = second.Stranger();
  // While the name is blocked even the right password fails, with the usual refusal, so the
  // guesser cannot tell when a guess was right. Basic authentication is blocked along with the
  // form.
  EXPECT_THAT(browser.LogIn("ann", ann.Password), Answered(401, Refusal));
  EXPECT_THAT(browser.WithBasicAuth("ann", ann.Password).Get("/api/login/ping"), Answered(401));
  // One second past the five minutes the same password works again.
  console.Clock.Advance(5min + 1s);
  EXPECT_THAT(browser.LogIn("ann", ann.Password), Answered(200));
}

// Two kinds of old cookie could get in the way of the new one: a dead one, which the server would
// want to clear, and one that is due for rotation, which it would want to renew.
TEST_P(LoginTest, TheCookieThatALoginComesWithDoesNotReplaceTheNewOne) {
  Caller dead = console.Stranger();
  dead.Cookies[SessionCookie] = "made-up";
  Caller due = console.As(console.Admin());
  console.Clock.Advance(11min);
  for (Caller* browser : {&dead, &due}) {
    browser->LogIn("ann", ann.Password);
    const testkit::LogCapture capture;
    browser->Get("/logout");
    // The log line of the logout names the user whose session the browser held. It must be ann and
    // not the admin, whose cookie the second browser came with.
    EXPECT_EQ(capture.Find("Successful Logout").at(0).at("User"), "ann@example.org");
  }
}

TEST(Login, LeadsBackToWhereTheGuardStoppedTheVisitor) {
  Console console;
  Caller browser = console.Stranger();
  // The guard notes the address in the redirect_to cookie. The escaped plus sign has to survive
  // the whole way, or the page would open with another query.
  EXPECT_THAT(browser.Get("/d/abc?from=a%2Bb"), RedirectedTo("/login"));
  EXPECT_THAT(browser.Get("/login"), Answered(200));
  EXPECT_THAT(browser.LogIn("admin", console.Admin().Password),
              Answered(200, R"({"redirectUrl":"/d/abc?from=a%2Bb"})"));
  EXPECT_FALSE(browser.Cookies.contains("redirect_to"));

  // Decodes to /\host/invite/ followed by a code. The login succeeds without a redirectUrl, and
  // the log shows only the first four characters of the code.
  browser.Cookies["redirect_to"] = "%2F%5Chost%2Finvite%2F0123456789abcdefghij";
  const testkit::LogCapture log;
  EXPECT_EQ(browser.LogIn("admin", console.Admin().Password).Body, R"({"message":"Logged in"})");
  EXPECT_FALSE(browser.Cookies.contains("redirect_to"));
  EXPECT_EQ(log.Find("Ignored invalid redirect_to cookie value.").at(0).at("url"), R"(/\host/invite/0123...)");
}

// An anonymous visitor is not stopped by the guard, but the page is remembered all the same for a
// later login.
TEST(Login, LeadsBackToWhereAVisitorWithoutAnAccountWas) {
  Console console("[auth.anonymous]\nenabled = true");
  Caller browser = console.Stranger();
  EXPECT_THAT(browser.Get("/alerting/silence/new?matcher=a%3Db"), Answered(200));
  EXPECT_THAT(browser.LogIn("admin", console.Admin().Password),
              Answered(200, R"({"redirectUrl":"/alerting/silence/new?matcher=a%3Db"})"));
}

TEST(Login, HooksLearnOfEveryAttemptThatCouldBeRead) {
  for (const bool formDisabled : {false, true}) {
    Console console(text::Format("[auth]\ndisable_login_form = %v", formDisabled));
    std::vector<std::string> heard;
    // Each attempt is turned into text at once: name, module, status, user ID and error, with 0
    // and an empty string where there is nothing.
    console.Services().Hooks->AddLoginHook([&](models::LoginInfo& info, models::ReqContext&) {
      heard.push_back(text::Format("%s|%s|%d|%d|%s", info.LoginUsername, info.AuthModule, info.HTTPStatus,
                                   info.User ? info.User->ID : 0, info.Error ? info.Error->Text() : ""));
    });
    Caller browser = console.Stranger();
    // This body has no user, so the binding fails and no hook runs. Three requests therefore leave
    // two entries.
    browser.Post("/login", "{}");
    browser.LogIn("admin", "wrong");
    browser.LogIn("admin", console.Admin().Password);
    if (formDisabled) {
      // With the form disabled even the right password gives the same entry, since the
      // authenticator is not asked.
      EXPECT_THAT(heard, testing::ElementsAre("admin||401|0|Login is disabled", "admin||401|0|Login is disabled"));
    } else {
      // The hooks get the real error, in lower case, and not the text sent to the caller. The
      // module and the user appear only with the successful attempt.
      EXPECT_THAT(heard, testing::ElementsAre("admin||401|0|invalid username or password", "admin|zephrin|200|1|"));
    }
  }
}

TEST(Login, TheSessionQuotaStopsFurtherLogins) {
  Console console("[quota]\nenabled = true\nglobal_session = 1");
  // With a limit of 1 the first two logins pass and the third is refused.
  for (const int status : {200, 200, 403}) {
    Caller browser = console.Stranger();
    EXPECT_THAT(browser.LogIn("admin", console.Admin().Password), Answered(status));
  }
  // A stranger would normally get 401 here. The quota answers first, because it runs ahead of the
  // ping handler.
  EXPECT_THAT(console.Stranger().Get("/api/login/ping"), Answered(403, R"({"message":"session Quota reached"})"));
}

TEST(Logout, GoesWhereTheSettingsSay) {
  Console console(text::Concat(UnderSubPath, "[auth]\nsignout_redirect_url = https://example.org/bye\n",
                               "[auth.saml]\nenabled = true\nsingle_logout = true"));
  // Single logout is on, but the admin has no link to SAML, so the configured address is used as
  // it stands, without the sub-path.
  EXPECT_THAT(console.As(console.Admin()).Get("/logout"), RedirectedTo("https://example.org/bye"));

  const testkit::Account sam = console.NewUser("sam");
  // This link is what makes the same settings send sam to the SAML logout, ahead of the configured
  // address.
  MUST(console.Services().AuthInfo->SetAuthInfo({}, {"auth.saml", "sam", sam.ID}));
  Caller browser = console.As(sam);
  EXPECT_THAT(browser.Get("/logout"), RedirectedTo("/console/logout/saml"));
  // The session is still valid, since the console leaves it alone until the SAML logout has its
  // turn.
  EXPECT_THAT(browser.Get("/api/login/ping"), Answered(200));
}

TEST_P(LoginTest, SigningOutBehindAProxyEndsTheSessionOfTheCookie) {
  // Changes the settings of the running console, so the proxy counts from the next request on.
  setting::Cfg& cfg = *console.Services().Cfg;
  cfg.AuthProxyEnabled = true;
  cfg.AuthProxyEnableLoginToken = true;
  cfg.AuthProxyHeaderName = "X-User";
  cfg.AuthProxyHeaderProperty = "email";
  Caller browser = console.Stranger().With("X-User", "bob@example.org");
  // The copy is a second browser of the same user; each of the two gets its own session from its
  // visit to the login page.
  Caller elsewhere = browser;
  EXPECT_THAT(elsewhere.Get("/login"), RedirectedTo("/"));
  EXPECT_THAT(browser.Get("/login"), RedirectedTo("/"));
  Caller thief = console.Stranger();
  // Takes the cookie but not the proxy header, so its requests depend on the session alone.
  thief.Cookies = browser.Cookies;
  // Asks with a temporary copy, so cookies set by the answer do not change those of `thief`.
  EXPECT_THAT(Caller(thief).Get("/api/login/ping"), Answered(200));

  const testkit::LogCapture capture;
  EXPECT_THAT(browser.Get("/logout"), RedirectedTo("/login"));
  EXPECT_THAT(browser.Cookies, IsEmpty());
  EXPECT_THAT(Caller(thief).Get("/api/login/ping"), Answered(401));
  // Without the header, only the cookie can identify this browser. That it still gets in shows
  // that the logout ended one session and not all of the user's.
  elsewhere.Header = {};
  EXPECT_THAT(elsewhere.Get("/api/login/ping"), Answered(200));

  // A session already revoked and a token that never existed are both treated as signed out: the
  // cookie goes away, and no failure is logged.
  for (const std::string& stale : {thief.Cookies.at("zephrin_session"), std::string("made-up")}) {
    browser.Cookies["zephrin_session"] = stale;
    EXPECT_THAT(browser.Get("/logout"), RedirectedTo("/login"));
    EXPECT_THAT(browser.Cookies, IsEmpty());
  }
  EXPECT_THAT(capture.Find("failed to revoke auth token"), IsEmpty());
}

/// What the login page adds to the settings of its boot data.
json::Value LoginSettings(const testkit::Answer& page) {
  EXPECT_THAT(page, Answered(200));
  const json::Value settings = page.BootData()["settings"];
  json::Value added = json::Value::Object();
  for (const char* name : {"loginError", "oauth", "samlEnabled", "samlName"}) {
    // Absent names are left out, so an empty object means that the page added none of the login
    // settings.
    if (const json::Value* value = settings.Find(name)) {
      added.Set(name, *value);
    }
  }
  return added;
}

// Exactly one provider, as automatic login requires; tests that add a second one switch it off.
constexpr const char* AutoLoginThroughOkta =
    "[auth]\noauth_auto_login = true\n[auth.okta]\nenabled = true\nname = Work\nicon = key\n";

TEST(LoginView, LogsInAutomaticallyUnlessThatHasJustFailed) {
  Console console(text::Concat(UnderSubPath, AutoLoginThroughOkta));
  // Stands in for a provider's callback that fails, and leaves the same cookie and redirect
  // behind.
  console.Services().RouteRegister->Get("/fail", [&signIn = *console.Services().SignIn](models::ReqContext& c) {
    signIn.RedirectWithError(c, login::ErrNoEmail, {"provider", "okta"});
  });
  Caller browser = console.Stranger();
  const auto expectAutoLogin = [&] {
    const testkit::Answer answer = browser.Get("/login");
    EXPECT_THAT(answer, Answered(307));
    EXPECT_EQ(answer.Header.Get("Location"), "/console/login/okta");
  };
  expectAutoLogin();
  // The parameter stops the redirect, and the page comes without the login settings.
  EXPECT_EQ(LoginSettings(browser.Get("/login?disableAutoLogin")), json::Value::Object());

  const testkit::Answer failed = browser.Get("/fail");
  EXPECT_THAT(failed, RedirectedTo("/console/login"));
  // The message is stored encrypted and lasts a minute, enough for the redirect back to the login
  // page.
  EXPECT_THAT(failed.Header.Get("Set-Cookie"),
              testing::MatchesRegex("login_error=[0-9a-f]+; Path=/console; Max-Age=60; HttpOnly; SameSite=Lax"));
  EXPECT_EQ(LoginSettings(browser.Get("/login")),
            MUST(json::Parse(R"({"loginError":"login provider didn't return an email address",
                                 "oauth":{"okta":{"name":"Work","icon":"key"}},"samlEnabled":false,"samlName":"SAML"})")));
  // Showing the error has used up the cookie, so the next visit logs in automatically again.
  expectAutoLogin();
  // One value is not hexadecimal, the other is but was not encrypted by this server. Both count as
  // no error at all, so a made-up cookie neither shows a text nor holds up the automatic login.
  for (const char* forged : {"not hexadecimal", "2301"}) {
    browser.Cookies["login_error"] = forged;
    expectAutoLogin();
  }
}

TEST(LoginView, OffersTheWaysThatAreOpen) {
  for (const bool formDisabled : {false, true}) {
    Console console(
        text::Format("[auth]\ndisable_login_form = %v\n[auth.github]\nenabled = true\nname = R&D", formDisabled));
    const auto hasPassword = [](const std::string& page) { return page.contains(R"(type="password")"); };
    for (const char* target : {"/login", "/swagger-ui"}) {
      const std::string page = console.Stranger().Get(target).Body;
      // The ampersand in the name has to be escaped in the page. Disabling the form removes the
      // password field only; the link to the provider stays.
      EXPECT_THAT(page, HasSubstr(R"(<a href="login/github">Sign in with R&amp;D</a>)")) << target;
      EXPECT_EQ(hasPassword(page), !formDisabled) << target;
    }
    // Who is invited has no password yet.
    const std::string invitation = console.Stranger().Get("/invite/code").Body;
    EXPECT_THAT(invitation, HasSubstr(R"(<a href="login">)"));
    EXPECT_FALSE(hasPassword(invitation));

    Caller refused = console.Stranger();
    // The provider reports that the user declined. The message shows up on the next visit to the
    // login page, carried there by the cookie.
    refused.Get("/login/github?error=access_denied");
    EXPECT_THAT(refused.Get("/login").Body, HasSubstr("<output>login provider denied login request</output>"));
  }
}

TEST(LoginView, SendsOnWhoIsSignedIn) {
  // The second provider matters: with okta alone the automatic login would come first and the
  // signed-in user would never be sent on.
  Console console(text::Concat(UnderSubPath, AutoLoginThroughOkta, "[auth.github]\nenabled = true"));
  EXPECT_EQ(LoginSettings(console.Stranger().Get("/login"))["oauth"].Size(), 2U);

  Caller browser = console.As(console.Admin());
  const testkit::LogCapture log;
  // The cookies are escaped once more than the address, so %252B comes out as %2B. The second
  // target lies outside /console and the third names another host, so both lead to the start page.
  for (const auto& [cookie, target] :
       {std::pair("%2Fconsole%2Fd%3Fa%3Db%252B", "/console/d?a=b%2B"),
        std::pair("%2Finvite%2F0123456789abcdefghij", "/console/"), std::pair("%2F%2Fhost", "/console/")}) {
    browser.Cookies["redirect_to"] = cookie;
    EXPECT_THAT(browser.Get("/login"), RedirectedTo(target));
    EXPECT_FALSE(browser.Cookies.contains("redirect_to"));
  }
  // The first refused target is the invitation, and its code is shortened in the log.
  EXPECT_EQ(log.Find("Ignored invalid redirect_to cookie value").at(0).at("redirect_to"), "/invite/0123...");
  const testkit::Answer plain = browser.Get("/login");
  EXPECT_THAT(plain, RedirectedTo("/console/"));
  // With no redirect_to cookie there is nothing to delete, and a user with a session gets no new
  // one.
  EXPECT_FALSE(plain.Header.Has("Set-Cookie"));
}

TEST(LoginView, GivesASessionToWhomTheProxyHasSignedIn) {
  Console console("[auth.proxy]\nenabled = true\nenable_login_token = true");
  // Basic authentication identifies the user without a session, which is the case in which the
  // login page opens one.
  const testkit::Answer answer = console.Stranger().WithBasicAuth("admin", console.Admin().Password).Get("/login");
  Caller browser = console.Stranger();
  // Only the cookie is handed to a fresh browser, so the ping succeeds through the session and not
  // through the password.
  browser.Cookies[SessionCookie] = answer.Cookie(SessionCookie).value().Value;
  EXPECT_THAT(browser.Get("/api/login/ping"), Answered(200));
}

TEST(LoginView, GivesNoSecondSession) {
  Console console("[auth.proxy]\nenabled = true\nenable_login_token = true");
  // This caller already comes with a session, so the page sends it on without opening another.
  EXPECT_FALSE(console.As(console.Admin()).Get("/login").Header.Has("Set-Cookie"));
}

TEST(LoginView, GivesNoSessionThatWouldOutliveAKeyOrAToken) {
  Console console("[auth.proxy]\nenabled = true\nenable_login_token = true");
  const int64_t robot = testkit::NewServiceAccount(console, "robot");
  // Tries a service account's token and a plain API key. Both callers count as signed in and are
  // sent on, but neither may leave with a cookie.
  for (const auto& key : {testkit::NewToken(console, robot, "token"), testkit::NewPlainKey(console, "key")}) {
    const testkit::Answer answer = console.Stranger().WithBearer(key.Secret).Get("/login");
    EXPECT_THAT(answer, RedirectedTo("/"));
    EXPECT_FALSE(answer.Header.Has("Set-Cookie"));
  }
}

TEST_P(LoginTest, ASessionThatOpensAfterItsPasswordHasEndedEndsToo) {
  // Read before the password changes, so this copy holds the old hash, like a login that was
  // checked just before the change.
  const user::User before = MUST(console.Services().Users->GetByID(ctx, {ann.ID}));
  MUST(console.Services().Users->ChangePassword(ctx, {.NewPassword = "hash", .UserId = ann.ID}));
  console.Services().RouteRegister->Get("/late", [&](models::ReqContext& c) {
    EXPECT_FAILS(console.Services().SignIn->LoginUserWithUser(before, c), login::ErrInvalidCredentials);
  });
  EXPECT_FALSE(console.Stranger().Get("/late").Header.Has("Set-Cookie"));
  // It is not enough that the browser gets no cookie: no session may be left in the store either.
  EXPECT_THAT(MUST(console.Services().AuthTokens->GetUserTokens(ctx, ann.ID)), IsEmpty());
}

TEST(SignIn, OpensNoSessionForACallerWhoIsNoUser) {
  Console console;
  console.Services().RouteRegister->Get("/key", [&](models::ReqContext& c) {
    // The empty user has the ID 0 and belongs to no account. The service account below has a valid
    // ID, so the flag alone must lead to the refusal.
    EXPECT_FAILS(console.Services().SignIn->LoginUserWithUser({}, c), "could not login user");
    EXPECT_FAILS(console.Services().SignIn->LoginUserWithUser({.ID = 1, .IsServiceAccount = true}, c),
                 "could not login user");
  });
  EXPECT_FALSE(console.Stranger().Get("/key").Header.Has("Set-Cookie"));
}

}  // namespace
}  // namespace lumeris::api
