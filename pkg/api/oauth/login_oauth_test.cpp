/*
 * Runs whole logins against a started console and a test provider, and judges them by the answers,
 * the cookies left in the caller and the line the login hook reports. `Site` joins the two; the
 * settings a test passes are appended to the provider's own, so bare keys belong to the provider's
 * section until a new `[section]` header. A login that needs the provider calls `StartProvider`
 * first, then gets a callback address from `Authorize` and requests it. Outcomes queue up in
 * `heard` and the `Expect...` helpers take one each, so a test must drain the outcome of a login
 * it does not check.
 */
#include "base/crypto/hash.h"
#include "base/http/testkit/raw_client.h"
#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/login/social/testkit/openid_provider.h"
#include "pkg/models/login_info.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/server/testkit/stop.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using social::testkit::OpenIDProvider;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;
using testkit::RedirectedTo;

const std::string SessionCookie = "zephrin_session";
// Without a query this address starts a login; with `code` or `error` it is the provider's return.
const std::string Route = "/login/generic_oauth";
// There is no `name` claim here, so the user made from it has an empty name.
constexpr std::string_view Ann = R"({"email":"ann@example.org","preferred_username":"ann","groups":["ops"]})";
// Alternatives are tried from the left: groups `["ops"]` fail the first and give 'Editor',
// `["root"]` gives 'ZephrinAdmin'. The closing newline lets tests append more settings.
const std::string RoleFromGroups =
    "role_attribute_path = contains(groups[*], 'root') && 'ZephrinAdmin' || contains(groups[*], 'ops') && 'Editor'\n";

/// A console with its provider, and what its login hook hears.
class Site {
 public:
  // The provider has to exist before the console, whose settings it supplies; the order of the
  // members below sees to that.
  explicit Site(const std::string& settings, std::string_view driver = "sqlite3")
      : console({.Driver = driver, .Settings = provider.Settings() + settings}) {
    // One attempt becomes one line of module, HTTP status and login or error, such as
    // "generic_oauth 200 ann". The hook captures `this`, so a `Site` must stay where it was built.
    graph.Hooks->AddLoginHook([this](const models::LoginInfo& attempt, models::ReqContext&) {
      heard
          .Send({}, text::Format("%s %d %s", attempt.AuthModule, attempt.HTTPStatus,
                                 attempt.Error ? attempt.Error->Text() : attempt.User->Login))
          .Ignore();
    });
    provider.SetAccount("id-ann", Ann);
  }

  // Separate from the constructor because the provider needs the address of the console, which is
  // itself built from the provider's settings. `authMethod` is how the token endpoint wants the
  // client to identify itself: in the header or in the form.
  void StartProvider(std::string_view authMethod = "client_secret_basic") {
    provider.Start(graph.Cfg->AppURL, authMethod);
  }

  // `Authorize` makes the first request with this browser, which leaves the state and verifier
  // cookies in it, and returns the callback address; the `Get` here is the second request. Both
  // must use the same caller.
  Answer LogIn(Caller& browser, std::string_view subject = "id-ann") {
    return browser.Get(provider.Authorize(browser, subject));
  }

  /// The hook runs after a failure has been answered, so this waits for it.
  std::string Heard() { return MUST(heard.Receive(Context().WithTimeout(1min))); }

  /// The browser is sent to the login page, which is given this reason, and has no session.
  void ExpectTurnedAway(const Answer& answer, const std::string& reason, std::string_view key = "generic_oauth") {
    EXPECT_THAT(answer, RedirectedTo("/login"));
    EXPECT_TRUE(answer.Cookie("login_error"));
    EXPECT_FALSE(answer.Cookie(SessionCookie));
    // A refusal is reported with status 0, for instance "github 0 OAuth not enabled", while
    // failures that get an error page are reported with 500.
    EXPECT_EQ(Heard(), text::Concat(key, " 0 ", reason));
  }

  // `title` is looked for in the page the user sees and `cause` in the error given to the hook,
  // which can hold details the page lacks. Takes one outcome from the queue.
  void ExpectErrorPage(const Answer& answer, const std::string& title, const std::string& cause) {
    EXPECT_THAT(answer, Answered(500));
    EXPECT_THAT(answer.Body, HasSubstr(title));
    EXPECT_FALSE(answer.Cookie(SessionCookie));
    EXPECT_THAT(Heard(), testing::AllOf(StartsWith("generic_oauth 500 "), HasSubstr(cause)));
  }

  Result<user::SignedInUser> User(const std::string& login) const {
    return graph.Users->GetSignedInUser({}, {.Login = login});
  }

  // Declared before the console and so destroyed after it, since the hook inside the console
  // writes here.
  tasks::Queue<std::string> heard{100};
  OpenIDProvider provider;
  Console console;
  // Refers into `console` and therefore has to follow it.
  wiring::Graph& graph = console.Services();
};

// The parameter is the database driver handed to `Site`; tests outside this fixture use the
// default one.
class OAuthLoginTest : public testing::TestWithParam<std::string_view> {};
ON_ALL_DATABASES(OAuthLoginTest);

// The provider's subject, not the login or address, identifies a user: the second login changes
// both and still has to reach the first account.
TEST_P(OAuthLoginTest, OneUserSignsInTwiceAndNoSecretIsLeftLyingAround) {
  // Opened before the site, so that messages from its start are captured too.
  const testkit::LogCapture log;
  Site site(RoleFromGroups + "allow_assign_zephrin_admin = true", GetParam());
  site.StartProvider();
  std::vector<std::string> secrets{std::string(OpenIDProvider::ClientSecret)};
  const auto logIn = [&](const std::string& login) {
    Caller browser = site.console.Stranger();
    const std::string callback = site.provider.Authorize(browser, "id-ann");
    // Read before the callback is requested, because a finished login removes the verifier cookie.
    secrets.insert(secrets.end(), {browser.Cookies.at("oauth_code_verifier"),
                                   std::string(MUST(url::Parse(callback)).Query().Get("code"))});
    EXPECT_THAT(browser.Get(callback), RedirectedTo("/"));
    EXPECT_EQ(site.Heard(), "generic_oauth 200 " + login);
    // The state and verifier cookies must be gone, leaving the session alone in the jar.
    EXPECT_THAT(browser.Cookies, testing::ElementsAre(testing::Key(SessionCookie)));
    EXPECT_THAT(browser.Get("/api/login/ping"), Answered(200));

    user::SignedInUser user = MUST(site.User(login));
    const models::UserAuth link = MUST(site.graph.AuthInfo->GetAuthInfo({}, {.UserId = user.UserID}));
    // The stored link prefixes the module with "oauth_", unlike the name the hook hears.
    EXPECT_EQ(link.AuthModule + " " + link.AuthId + " " + link.OAuthTokenType, "oauth_generic_oauth id-ann Bearer");
    secrets.insert(secrets.end(), {browser.Cookies.at(SessionCookie), link.OAuthAccessToken, link.OAuthRefreshToken,
                                   link.OAuthIdToken});
    return user;
  };
  const auto describe = [](const user::SignedInUser& user) {
    return text::Format("%s|%s|%s|%v", user.Email, user.Name, user.OrgRole, user.IsZephrinAdmin);
  };

  const user::SignedInUser first = logIn("ann");
  EXPECT_EQ(describe(first), "ann@example.org||Editor|false");

  // The same subject now has other claims. Group "root" maps to 'ZephrinAdmin', which becomes role
  // Admin plus the server-wide flag, as `allow_assign_zephrin_admin` is on.
  site.provider.SetAccount(
      "id-ann", R"({"email":"lee@example.org","preferred_username":"lee","name":"A. Lee","groups":["root"]})");
  const user::SignedInUser second = logIn("lee");
  EXPECT_EQ(second.UserID, first.UserID);
  EXPECT_EQ(describe(second), "lee@example.org|A. Lee|Admin|true");

  // Two logins took four requests to the route, so the counter goes up per login and not per
  // request.
  EXPECT_EQ(site.graph.Metrics->ApiLoginOauth.Value(), 2);
  testkit::ExpectKeptSecret(secrets, site.console, log);
}

// Looks at the first request alone, so the provider need not be started.
TEST(OAuthLogin, StartsWithAStateOfWhichTheCookieHoldsOnlyAHash) {
  Site site("hosted_domain = example.org\n[auth.github]\nenabled = true\n[security]\nsecret_key = key");
  const Answer answer = site.console.Stranger().Get(Route);
  ASSERT_THAT(answer, Answered(302));
  const url::Values query = MUST(url::Parse(answer.Header.Get("Location"))).Query();
  const std::string state(query.Get("state"));
  // 32 bytes in padded base64 make 44 characters: 43 and one "=".
  EXPECT_THAT(state, MatchesRegex("[-_A-Za-z0-9]{43}="));
  EXPECT_EQ(text::Join({query.Get("access_type"), query.Get("hd"), query.Get("code_challenge_method")}, " "),
            "online example.org S256");
  const std::vector<http::Cookie> cookies = http::ReadSetCookies(answer.Header);
  ASSERT_EQ(cookies.size(), 2U);
  // `Lax` still lets the cookies come along when the provider's site redirects the browser back;
  // `Strict` would hold them back and no login could finish.
  const std::string attributes = "; Path=/; Max-Age=600; HttpOnly; SameSite=Lax";
  EXPECT_THAT(cookies[0].String(), MatchesRegex("oauth_code_verifier=[-_A-Za-z0-9]{128}" + attributes));
  // The hash covers the state, the configured `secret_key` and the client secret, in that order,
  // so the cookie alone does not give away the state.
  EXPECT_EQ(cookies[1].String(),
            "oauth_state=" + crypto::Sha256Hex(text::Concat(state, "key", OpenIDProvider::ClientSecret)) + attributes);

  // This connector sends no code challenge, hence no verifier cookie, and without `hosted_domain`
  // no `hd` stands between the first two parameters.
  const Answer plain = site.console.Stranger().Get("/login/github");
  EXPECT_THAT(std::string(plain.Header.Get("Location")),
              MatchesRegex("https://github.com/[^?]*[?]access_type=online&client_id=&redirect_uri=.*"));
  EXPECT_FALSE(plain.Cookie("oauth_code_verifier"));
}

// The cases are a known provider left disabled, an enabled section without a connector, and a
// refusal by the provider, where `error` wins over the `code` beside it.
TEST(OAuthLogin, TurnsAwayWhatNoProviderStandsBehind) {
  Site site("[auth.catalog_net]\nenabled = true");
  Caller browser = site.console.Stranger();
  site.ExpectTurnedAway(browser.Get("/login/github"), "OAuth not enabled", "github");
  site.ExpectTurnedAway(browser.Get("/login/catalog_net"), "no OAuth with name catalog_net configured", "catalog_net");
  site.ExpectTurnedAway(browser.Get(Route + "?error=access_denied&code=c"), "login provider denied login request");
}

// One callback address is tried by several browsers in turn. The attempts that must fail come
// first, as the successful one uses up the state cookie.
TEST(OAuthLogin, TakesACodeOnceAndOnlyFromTheBrowserThatAskedForIt) {
  Site site("");
  site.StartProvider();
  Caller browser = site.console.Stranger();
  const std::string callback = site.provider.Authorize(browser, "id-ann");
  const auto expectPage = [&](const Answer& answer, const std::string& title) {
    site.ExpectErrorPage(answer, title, title);
  };

  Caller victim = site.console.Stranger();
  expectPage(victim.Get(callback), "login.OAuthLogin(missing saved state)");
  // Starting a login of its own gives this browser a state cookie, but its hash belongs to another
  // state than the one in the callback.
  victim.Get(Route);
  expectPage(victim.Get(callback), "login.OAuthLogin(state mismatch)");
  // A mismatch also removes the state cookie. The verifier cookie stays, and the next step borrows
  // it.
  EXPECT_FALSE(victim.Cookies.contains("oauth_state"));

  // Works on a copy, so that the first browser keeps its cookies for the login that succeeds.
  Caller withOtherVerifier = browser;
  withOtherVerifier.Cookies["oauth_code_verifier"] = victim.Cookies.at("oauth_code_verifier");
  site.ExpectErrorPage(withOtherVerifier.Get(callback),
                       "Failed to access to Nexmoor Vestrane.\nCheck the following:", "invalid_grant");

  EXPECT_THAT(browser.Get(callback), RedirectedTo("/"));
  // Drains the success, which the next check would otherwise read as its own outcome.
  site.Heard();
  expectPage(browser.Get(callback), "login.OAuthLogin(missing saved state)");
}

TEST(OAuthLogin, ReachesTheProviderAsTheSettingsSay) {
  const std::string exchangeFailed = "Failed to access to Nexmoor Vestrane.";
  // An empty `Title` means the login succeeds. README.md as CA file vouches for nobody, so that
  // login works only with verification skipped. Emptying both client certificate and key lets the
  // failure surface at the token request; emptying just the key already fails in the TLS setup.
  const struct {
    std::string Settings, AuthMethod;
    std::string Title{}, Cause{};
  } cases[] = {
      {"auth_style = inheader", "client_secret_basic"},
      {"auth_style = inparams", "client_secret_post"},
      {"auth_style = autodetect", "client_secret_post"},
      {"auth_style = inheader", "client_secret_post", exchangeFailed, "invalid_client"},
      {"tls_client_ca = README.md\ntls_skip_verify_insecure = true", "client_secret_basic"},
      {"tls_client_ca = README.md", "client_secret_basic", exchangeFailed, "certificate"},
      {"tls_client_cert =\ntls_client_key =", "client_secret_basic", exchangeFailed, "/token"},
      {"tls_client_key =", "client_secret_basic", "login.OAuthLogin(failed to setup TlsClientCert: "},
      {"team_ids = 1", "client_secret_basic", "login.OAuthLogin(get info from generic_oauth)", "required teams"},
  };
  for (const auto& [settings, authMethod, title, cause] : cases) {
    SCOPED_TRACE(settings + " " + authMethod);
    Site site(settings);
    site.StartProvider(authMethod);
    Caller browser = site.console.Stranger();
    if (title.empty()) {
      EXPECT_THAT(site.LogIn(browser), RedirectedTo("/"));
    } else {
      site.ExpectErrorPage(site.LogIn(browser), title, cause);
    }
  }
}

// Covers a refusal before an account exists, which must not create one, and the refusal of an
// account disabled after its first login.
TEST(OAuthLogin, TurnsAwayUsersWhoMayNotEnter) {
  Site site("allowed_domains = example.org");
  site.StartProvider();
  Caller browser = site.console.Stranger();
  site.provider.SetAccount("id-eve", R"({"email":"eve@example.com","preferred_username":"eve"})");
  site.ExpectTurnedAway(site.LogIn(browser, "id-eve"), "required email domain not fulfilled");
  EXPECT_FAILS(site.User("eve"), user::ErrUserNotFound);

  // This first login creates the account that is disabled next.
  Caller earlier = site.console.Stranger();
  site.LogIn(earlier);
  site.Heard();
  MUST(site.graph.Users->Disable({}, {.UserId = MUST(site.User("ann")).UserID, .IsDisabled = true}));
  site.ExpectTurnedAway(site.LogIn(browser), "invalid username or password");
}

TEST(OAuthLogin, ShowsTheUserWhatAConnectorRefuses) {
  // One server plays both endpoints: a POST is the token exchange, anything else asks for the
  // profile, which has no address. The token must be sent as "Bearer" even though its type reads
  // "odd".
  const http::testkit::TestServer google([](http::ResponseWriter& writer, http::Request& request) {
    writer.Write(request.Method == "POST" ? R"({"access_token":"a","token_type":"odd"})" : R"({"id":"1"})").Ignore();
    EXPECT_TRUE(request.Method == "POST" || request.Header.Get("Authorization") == "Bearer a");
  });
  // With a hosted domain the domain check refuses first; without one the missing address is the
  // reason.
  for (const auto& [setting, reason] : {std::pair("hosted_domain = example.org", "required email domain not fulfilled"),
                                        {"", "login provider didn't return an email address"}}) {
    Site site(text::Format("[auth.google]\nenabled = true\ntoken_url = %s\napi_url = %s\n%s", google.URL(),
                           google.URL(), setting));
    Caller browser = site.console.Stranger();
    // The state is taken from the redirect and handed back by hand, escaped because it ends in
    // "=". Any code will do, as the server above accepts every POST.
    const url::Values asked = MUST(url::Parse(browser.Get("/login/google").Header.Get("Location"))).Query();
    site.ExpectTurnedAway(browser.Get("/login/google?code=c&state=" + url::QueryEscape(asked.Get("state"))), reason,
                          "google");
  }
}

// A local account with the same login exists and sign-up is off. Without the lookup the login
// counts as a new user and is refused; with it the existing account is found.
TEST(OAuthLogin, TakesOverALocalAccountOnlyWhenToldTo) {
  for (const bool lookup : {false, true}) {
    Site site(text::Format("allow_sign_up = false\n[auth]\noauth_allow_insecure_email_lookup = %v", lookup));
    site.StartProvider();
    site.console.NewUser("ann");
    Caller browser = site.console.Stranger();
    if (lookup) {
      EXPECT_THAT(site.LogIn(browser), RedirectedTo("/"));
    } else {
      site.ExpectTurnedAway(site.LogIn(browser), "system administrator has disabled signup");
    }
  }
}

// The default organisation is 1 and the one made below is 2. Skipping the role sync, or a role
// expression that yields "ops", which is no role, leaves the configured Viewer.
TEST(OAuthLogin, GivesAValidRoleInTheAssignedOrganization) {
  const std::pair<std::string, std::string> cases[] = {
      {RoleFromGroups, "Editor in 2"},
      {RoleFromGroups + "[users]\nauto_assign_org = false", "Editor in 1"},
      {RoleFromGroups + "[auth]\noauth_skip_org_role_update_sync = true", "Viewer in 2"},
      {"role_attribute_path = groups[0]", "Viewer in 2"},
  };
  for (const auto& [settings, expected] : cases) {
    // The provider's section is reopened after `[users]`, so that the case's first keys land in
    // it.
    Site site("[users]\nauto_assign_org_role = Viewer\n[auth.generic_oauth]\n" + settings);
    site.StartProvider();
    // The id is known only once the console runs, so it is put into the live configuration, before
    // the login creates the user.
    site.graph.Cfg->AutoAssignOrgId = site.console.NewOrg("Second");
    Caller browser = site.console.Stranger();
    site.LogIn(browser);
    const user::SignedInUser ann = MUST(site.User("ann"));
    EXPECT_EQ(text::Format("%s in %d", ann.OrgRole, ann.OrgID), expected) << settings;
  }
}

TEST(OAuthLogin, LeadsBackOnlyToAPlaceInTheConsole) {
  Site site("");
  site.StartProvider();
  const testkit::LogCapture log;
  // The first value shows that the cookie is unescaped exactly once: a second pass would turn
  // "%25" into "%". The second starts with a slash, but browsers read "//" as the start of another
  // host.
  for (const auto& [wanted, followed] :
       {std::pair("/d/a?q=50%25+x", true), {"//evil.org/invite/0123456789abcdefghij", false}}) {
    Caller browser = site.console.Stranger();
    browser.Cookies["redirect_to"] = url::QueryEscape(wanted);
    EXPECT_THAT(site.LogIn(browser), RedirectedTo(followed ? wanted : "/"));
    // A followed address is used up; an ignored one stays in the browser.
    EXPECT_EQ(browser.Cookies.contains("redirect_to"), !followed);
  }
  // The log keeps the first four characters of the invite code and cuts the rest.
  EXPECT_EQ(log.Find("Ignored invalid redirect_to cookie value").at(0).at("redirect_to"), "//evil.org/invite/0123...");
}

TEST(OAuthLogin, LeadsBackToTheReferenceOfTheAPI) {
  Site site("");
  site.StartProvider();
  Caller browser = site.console.Stranger();
  // Opened without a session, the page remembers itself for after the login; opened with one, it
  // sets no such cookie.
  browser.Get("/swagger-ui");
  EXPECT_THAT(site.LogIn(browser), RedirectedTo("/swagger-ui"));
  EXPECT_FALSE(browser.Get("/swagger-ui").Cookie("redirect_to"));
}

// With room for no session at all, the login is refused before the browser is sent to the
// provider.
TEST(OAuthLogin, StandsBehindTheSessionQuota) {
  Site site("[quota]\nenabled = true\nglobal_session = 0");
  EXPECT_THAT(site.console.Stranger().Get(Route), Answered(403));
}

// The token endpoint accepts the connection and never answers, so the login hangs in the exchange
// until the stop cancels it.
TEST(OAuthLogin, HoldsUpNoStop) {
  http::testkit::RawServer silent;
  Site site("token_url = " + silent.URL());
  site.StartProvider();
  Caller browser = site.console.Stranger();
  const url::URL callback = MUST(url::Parse(site.provider.Authorize(browser, "id-ann")));
  std::string cookies;
  for (const auto& [name, value] : browser.Cookies) {
    cookies += text::Concat(name, "=", value, "; ");
  }
  // A raw client sends without waiting for the answer, which leaves the test free to stop the
  // console meanwhile.
  http::testkit::RawClient client(site.console.Address());
  client.Send(text::Format("GET %s?%s HTTP/1.1\r\nHost: a\r\nCookie: %s\r\n\r\n", Route, callback.RawQuery, cookies));
  // Returns once the console has connected, so the exchange is under way before the stop; holding
  // `peer` keeps the connection open.
  const auto peer = silent.Accept();
  testkit::Stop(site.console);
  EXPECT_THAT(site.Heard(), HasSubstr("context canceled"));
}

}  // namespace
}  // namespace lumeris::api
