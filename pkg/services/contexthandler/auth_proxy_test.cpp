#include "pkg/services/contexthandler/auth_proxy.h"

#include "base/http/testkit/nginx.h"
#include "base/ldapclient/testkit/slapd.h"
#include "base/memcached/testkit/server.h"
#include "base/redis/testkit/server.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/services/ldap/testkit/config.h"
#include "pkg/services/login/login.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::contexthandler {
namespace {

using testing::HasSubstr;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

const Context ctx;
const std::string Enabled =
    "app_mode = development\n"
    "[auth.proxy]\nenabled = true\nheaders = Name:X-Name Email:X-Email Login:X-Login Groups:X-Groups Role:X-Role\n";

/// The cache's key for the header "ann".
constexpr std::string_view KeyOfAnn = "auth-proxy-sync-ttl:a68d6236f78b5822836dbc7977b5cc60";

testing::Matcher<Answer> ErrorPage(int status, const std::string& title, const std::string& details = "") {
  return testing::AllOf(Answered(status), testing::Field(&Answer::Body, HasSubstr("<h1>" + title + "</h1>")),
                        testing::Field(&Answer::Body, HasSubstr(details)));
}

void WhoAmI(models::ReqContext& c) {
  const AuthHTTPHeaderList* headers = AuthHTTPHeaderListFromContext(c.Ctx());
  c.JSON(http::StatusOK, json::Value::Object({{"id", c.UserID},
                                              {"login", c.Login},
                                              {"email", c.Email},
                                              {"name", c.Name},
                                              {"org", c.OrgID},
                                              {"role", c.OrgRole.String()},
                                              {"signedIn", c.IsSignedIn},
                                              {"credentials", headers ? text::Join(headers->Items, ",") : ""}}));
}

/// A server that trusts the proxy's headers, and tells at /who whom it takes the caller for.
struct ProxiedConsole : testkit::Console {
  explicit ProxiedConsole(std::string_view settings = "", std::string_view driver = "sqlite3")
      : Console({.Driver = driver, .Settings = text::Concat(Enabled, settings)}) {
    Services().RouteRegister->Get("/who", WhoAmI);
  }

  Answer Who(std::string_view name, http::Header more = {}) {
    Caller proxy = Stranger();
    proxy.Header = std::move(more);
    return proxy.With("X-Remote-User", name).Get("/who");
  }

  int64_t IDOf(const std::string& login) const { return MUST(Services().Users->GetByLogin(ctx, {login})).ID; }
};

/// nginx, which asks for the password of ann or bob, and gives each a role.
class Nginx {
 public:
  explicit Nginx(const std::string& upstream) {
    folder.Write("passwords", "ann:{PLAIN}ann-secret\nbob:{PLAIN}bob-secret\n");
    server.emplace(folder, text::Format(Configuration, port, upstream));
  }

  Caller As(std::string_view name, std::string_view password) const {
    return Caller(text::Format("http://127.0.0.1:%d", port)).WithBasicAuth(name, password);
  }

 private:
  static constexpr std::string_view Configuration = R"(
map $remote_user $role { ann Admin; bob Editor; }
server {
  listen 127.0.0.1:%d;
  auth_basic console;
  auth_basic_user_file passwords;
  location / {
    proxy_pass http://%s;
    proxy_bind 127.0.0.2;
    proxy_set_header Authorization "";
    proxy_set_header X-Remote-User $remote_user;
    proxy_set_header X-Role $role;
  }
})";

  const int port = testkit::FreePort();
  const testkit::TempFolder folder;
  std::optional<http::testkit::Nginx> server;
};

class AuthProxyTest : public testing::TestWithParam<std::string_view> {};
ON_ALL_DATABASES(AuthProxyTest);

TEST_P(AuthProxyTest, SignsTheSameUserInTwiceThroughNginx) {
  ProxiedConsole console("whitelist = 127.0.0.2\nenable_login_token = true", GetParam());
  const Nginx nginx(console.Address());
  const testkit::LogCapture capture;

  const Answer first = nginx.As("bob", "bob-secret").Get("/who");
  const auto isBob =
      Answered(200, text::Format(R"({"id":%d,"login":"bob","role":"Editor","signedIn":true})", console.IDOf("bob")));
  EXPECT_THAT(first, isBob);
  console.Clock.Advance(2h);
  EXPECT_THAT(nginx.As("bob", "bob-secret").With("X-Remote-User", "admin").Get("/who"), isBob);
  EXPECT_THAT(nginx.As("ann", "ann-secret").Get("/who"), Answered(200, R"({"login":"ann","role":"Admin"})"));
  EXPECT_THAT(nginx.As("bob", "wrong-secret").Get("/who"), Answered(401));

  // The login page turns the proxy's word into a session, which needs no proxy.
  Caller throughProxy = nginx.As("bob", "bob-secret");
  EXPECT_THAT(throughProxy.Get("/login"), Answered(302));
  Caller direct = console.Stranger();
  direct.Cookies = throughProxy.Cookies;
  EXPECT_THAT(direct.Get("/who"), isBob);
  EXPECT_THAT(direct.With("X-Remote-User", "admin").With("X-Real-IP", "127.0.0.2").Get("/who"),
              ErrorPage(407, "proxy authentication required",
                        "request for user from 127.0.0.1 is not from the authentication proxy"));
  testkit::ExpectKeptSecret({"ann-secret", "bob-secret", direct.Cookies.at("zephrin_session")}, console, capture);
}

TEST_P(AuthProxyTest, SignsInAllFirstRequestsOfAUserAtOnce) {
  ProxiedConsole console("", GetParam());
  for (const char* name : {"ann", "bob", "eve"}) {
    const Caller browser = console.Stranger().With("X-Remote-User", name).With("X-Role", "Editor");
    tasks::Group requests;
    for (int count = 0; count < 6; ++count) {
      requests.Start([&, own = browser](const Context&) mutable -> Result<> {
        EXPECT_THAT(own.Get("/who"), Answered(200, text::Format(R"({"login":%q,"role":"Editor"})", name)));
        return {};
      });
    }
    EXPECT_OK(requests.Wait());
  }
}

TEST_P(AuthProxyTest, WhereLoginsIgnoreCaseAllSpellingsAreOneUser) {
  for (const auto& [property, first, second] : {std::tuple("username", "Ann", "aNN"), {"email", "ann@x", "ANN@X"}}) {
    ProxiedConsole console(text::Format("header_property = %s\n[users]\ncase_insensitive_login = true", property),
                           GetParam());
    // Each role counts at once, also one that another spelling had before.
    for (const char* role : {"Admin", "Viewer", "Editor"}) {
      for (const char* name : {first, second, first}) {
        EXPECT_THAT(console.Who(name, {{"X-Role", role}}),
                    Answered(200, text::Format(R"({"login":%q,"role":%q})", text::AsciiLower(first), role)));
      }
    }
    for (const char* name : {first, second}) {
      EXPECT_THAT(console.Who(name, {{"X-Role", "Admin"}}), Answered(200, R"({"role":"Admin"})"));
      EXPECT_THAT(console.Who(first, {{"X-Role", "Viewer"}}), Answered(200, R"({"role":"Viewer"})"));
    }
  }
}

// MySQL's unique indexes ignore case, so accounts can't differ in it alone there.
class SpellingsTest : public AuthProxyTest {};
INSTANTIATE_TEST_SUITE_P(, SpellingsTest, testing::Values("sqlite3", "postgres"), sql::testkit::NameOfDriver);

TEST_P(SpellingsTest, AccountsFromWhenCaseCountedAreNeverMixedUp) {
  ProxiedConsole console("", GetParam());
  std::map<std::string, int64_t> ids;
  for (const char* name : {"ΕΛΕΝΗ", "ελενη", "Bob", "bob"}) {
    ASSERT_THAT(console.Who(name), Answered(200));
    ids[name] = console.IDOf(name);
  }
  EXPECT_EQ(std::set({ids["ΕΛΕΝΗ"], ids["ελενη"], ids["Bob"], ids["bob"]}).size(), 4);

  console.Services().Cfg->CaseInsensitiveLogin = true;
  for (int visit = 0; visit < 2; ++visit) {
    for (const char* name : {"ΕΛΕΝΗ", "ελενη"}) {
      EXPECT_THAT(console.Who(name), Answered(200, text::Format(R"({"id":%d})", ids[name])));
    }
  }
  for (const char* name : {"Ελενη", "Bob", "bob", "BOB"}) {
    EXPECT_THAT(console.Who(name), Answered(407)) << name;
  }
}

TEST_P(AuthProxyTest, RetriesWhenTheRememberedUserIsGoneOrDisabled) {
  ProxiedConsole console("", GetParam());
  const wiring::Graph& graph = console.Services();
  ASSERT_THAT(console.Who("ann"), Answered(200));
  const int64_t deleted = console.IDOf("ann");
  console.NewUser("later");
  MUST(graph.Users->Delete(ctx, {.UserId = deleted}));

  EXPECT_THAT(console.Who("ann"), Answered(200, R"({"login":"ann"})"));
  EXPECT_NE(console.IDOf("ann"), deleted);
  EXPECT_EQ(MUST(graph.RemoteCache->Get<authproxy::CacheEntry>(ctx, KeyOfAnn)).UserID, console.IDOf("ann"));

  MUST(graph.Users->Disable(ctx, {.UserId = console.IDOf("ann"), .IsDisabled = true}));
  EXPECT_THAT(console.Who("ann"), ErrorPage(407, "proxy authentication required"));
  EXPECT_EQ(MUST(graph.RemoteCache->Get<authproxy::CacheEntry>(ctx, KeyOfAnn)).UserID, 0);
}

TEST_P(AuthProxyTest, TakesTheUserFromTheDirectoryWhileLDAPIsOn) {
  ldapclient::testkit::Slapd slapd;
  ProxiedConsole console(ldap::testkit::Enabled, GetParam());
  const wiring::Graph& graph = console.Services();
  EXPECT_THAT(console.Who("bob"), ErrorPage(407, "failed to get the user", "failed to get LDAP config"));

  console.Folder.Write("ldap.toml", text::Concat(ldap::testkit::TableFor(slapd.Port), ldap::testkit::Mappings));
  const auto isBob = Answered(200, R"({"login":"bob","name":"Bob Ray","role":"Editor"})");
  EXPECT_THAT(console.Who("bob", {{"X-Role", "Admin"}}), isBob);
  EXPECT_THAT(console.Who("bob", {{"X-Role", "Admin"}}), isBob);
  EXPECT_EQ(slapd.TakeBinds().size(), 1);
  EXPECT_THAT(console.Who("nobody"), ErrorPage(407, "failed to get the user", "did not find a user"));
  EXPECT_THAT(console.Who("eve"), ErrorPage(407, "proxy authentication required"));
  EXPECT_FAILS(graph.Users->GetByLogin(ctx, {"eve"}), user::ErrUserNotFound);

  // The directory brings a disabled user back, but only one whom a mapping admits.
  const int64_t bob = console.IDOf("bob");
  MUST(graph.Users->Disable(ctx, {.UserId = bob, .IsDisabled = true}));
  EXPECT_THAT(console.Who("bob", {{"X-Role", "Admin"}}), isBob);
  MUST(graph.Users->Disable(ctx, {.UserId = bob, .IsDisabled = true}));
  slapd.Modify("dn: cn=editors,ou=groups,dc=example,dc=org\nchangetype: delete\n");
  EXPECT_THAT(console.Who("bob"), ErrorPage(407, "proxy authentication required"));
  EXPECT_TRUE(MUST(graph.Users->GetByID(ctx, {bob})).IsDisabled);
}

TEST_P(AuthProxyTest, ADirectoryThatIsAwayKeepsOutNoSpellingThatItHasSeen) {
  ProxiedConsole console(text::Concat(ldap::testkit::Enabled, "[users]\ncase_insensitive_login = true"), GetParam());
  const ldapclient::testkit::Slapd slapd;
  console.Folder.Write("ldap.toml", ldap::testkit::TableFor(slapd.Port));
  for (const char* name : {"bob", "Bob"}) {
    EXPECT_THAT(console.Who(name), Answered(200));
  }
  console.Folder.Write("ldap.toml", ldap::testkit::TableFor(testkit::FreePort()));
  for (const auto& [name, status] : {std::pair("bob", 200), {"Bob", 200}, {"BOB", 407}, {"Bob", 200}, {"bob", 200}}) {
    EXPECT_THAT(console.Who(name), Answered(status)) << name;
  }
}

TEST_P(AuthProxyTest, RemembersTheUserInEachKindOfCache) {
  const redis::testkit::Server redis;
  const memcached::testkit::Server memcached;
  for (const std::string& cache : {std::string("type = database"), "type = redis\nconnstr = addr=" + redis.Address(),
                                   "type = memcached\nconnstr = " + memcached.Address()}) {
    SCOPED_TRACE(cache);
    ProxiedConsole console("[remote_cache]\n" + cache, GetParam());
    const wiring::Graph& graph = console.Services();
    ASSERT_THAT(console.Who("ann"), Answered(200));
    const int64_t id = console.IDOf("ann");
    EXPECT_EQ(MUST(graph.RemoteCache->Get<authproxy::CacheEntry>(ctx, KeyOfAnn)).UserID, id);

    // A synchronisation would take the new login back.
    MUST(graph.Users->Update(ctx, {.Login = "renamed", .UserId = id}));
    EXPECT_THAT(console.Who("ann"), Answered(200, R"({"login":"renamed"})"));
    EXPECT_THAT(console.Who("ann", {{"X-Groups", "new"}}), Answered(200, R"({"login":"ann"})"));
  }
  EXPECT_THAT(memcached.SecondsLeft(KeyOfAnn), testing::AllOf(testing::Gt(0), testing::Le(3600)));
}

TEST(AuthProxy, SynchronisesABusyUserAgainInTime) {
  for (const auto& [setting, lifetime] :
       {std::pair<const char*, Duration>{"sync_ttl = 10", 10min}, {"sync_ttl = 0", 24h}}) {
    ProxiedConsole console(setting);
    ASSERT_THAT(console.Who("ann"), Answered(200));
    MUST(console.Services().Users->Update(ctx, {.Login = "renamed", .UserId = console.IDOf("ann")}));
    console.Clock.Advance(lifetime - 1s);
    EXPECT_THAT(console.Who("ann"), Answered(200, R"({"login":"renamed"})")) << setting;
    console.Clock.Advance(2s);
    EXPECT_THAT(console.Who("ann"), Answered(200, R"({"login":"ann"})")) << setting;
  }
}

TEST(AuthProxy, NeverTakesOneUserForAnother) {
  ProxiedConsole console("headers_encoded = true");
  EXPECT_THAT(console.Who("ann", {{"X-Name", "smith"}}), Answered(200, R"({"login":"ann"})"));
  EXPECT_THAT(console.Who("ann-smith"), Answered(200, R"({"login":"ann-smith"})"));
  EXPECT_THAT(console.Who("ann", {{"X-Login", "smith"}}), Answered(200, R"({"login":"smith"})"));
  EXPECT_THAT(console.Who("ann"), Answered(200, R"({"login":"ann"})"));
}

TEST(AuthProxy, ADemotionCountsAtOnceAlsoAfterAPromotion) {
  ProxiedConsole console;
  for (const char* role : {"Viewer", "Admin", "Viewer", "Admin"}) {
    EXPECT_THAT(console.Who("ann", {{"X-Role", role}}), Answered(200, text::Format(R"({"role":%q})", role)));
  }
}

TEST(AuthProxy, BuildsTheUserFromTheHeaders) {
  const std::string failed = "failed to log in as user, specified in auth proxy header";
  const struct {
    const char* settings;
    const char* name;
    http::Header headers;
    testing::Matcher<Answer> expected;
  } cases[] = {
      {"", "ann", {{"X-Role", "editor"}}, Answered(200, R"({"login":"ann","role":"Viewer",
                         "credentials":"X-Remote-User,X-Email,X-Groups,X-Login,X-Name,X-Role"})")},
      {"",
       "Ann <ann@example.org>",
       {},
       Answered(200, R"({"login":"Ann <ann@example.org>","email":"ann@example.org"})")},
      {"header_property = email", "a@b", {}, Answered(200, R"({"login":"a@b","email":"a@b"})")},
      {"",
       "a@b",
       {{"X-Name", "Zo=C3=AB"}, {"X-Email", "z@b"}, {"X-Login", "zoe"}},
       Answered(200, R"({"login":"zoe","email":"z@b","name":"Zo=C3=AB"})")},
      {"headers_encoded = true",
       "zo=C3=AB",
       {{"X-Name", "=20Zo=C3=AB"}},
       Answered(200, R"({"login":"zoë","name":"Zoë"})")},
      {"", "ann", {{"X-Zephrin-Org-Id", "2"}}, Answered(200, R"({"org":-1,"role":""})")},
      {"", "", {{"X-Login", "admin"}}, Answered(200, R"({"signedIn":false,"credentials":""})")},
      {"enabled = false", "ann", {}, Answered(200, R"({"signedIn":false})")},
      {"header_property = uid", "ann", {}, ErrorPage(407, failed, "auth proxy header property invalid")},
      {"auto_sign_up = false", "ann", {}, ErrorPage(407, failed, "system administrator has disabled signup")},
  };
  for (const auto& test : cases) {
    ProxiedConsole console(test.settings);
    ASSERT_EQ(console.NewOrg("Second"), 2);
    EXPECT_THAT(console.Who(test.name, test.headers), test.expected) << test.settings << " " << test.name;
  }
}

/// Its requests come from an address that the whitelist has.
TEST(AuthProxy, ADataSourceThatIsThisServerTakesNobodyForAColleague) {
  ProxiedConsole console("whitelist = 127.0.0.1");
  ASSERT_THAT(console.Who("chief"), Answered(200, R"({"login":"chief"})"));
  const testkit::Account vera = console.NewUser("vera");
  ASSERT_THAT(console.As(console.Admin())
                  .Post("/api/datasources",
                        text::Format(R"({"name":"g","uid":"g","type":"graphite","access":"proxy","url":"http://%s"})",
                                     console.Address())),
              Answered(200));
  Caller viewer = console.Stranger().WithBasicAuth(vera.Login, vera.Password).With("X-Remote-User", "chief");
  EXPECT_THAT(viewer.Get("/who"), Answered(200, R"({"login":"vera"})"));
  EXPECT_THAT(viewer.Get("/api/datasources/proxy/uid/g/who"), Answered(200, R"({"login":"","signedIn":false})"));
}

TEST(AuthProxy, GivesTheRoleInTheOrganizationOfNewUsers) {
  ProxiedConsole console;
  setting::Cfg& cfg = *console.Services().Cfg;
  cfg.AutoAssignOrgId = console.NewOrg("Second");
  EXPECT_THAT(console.Who("ann", {{"X-Role", "Editor"}}), Answered(200, R"({"org":2,"role":"Editor"})"));
}

TEST(AuthProxy, HandsOnTheGroups) {
  ProxiedConsole console;
  console.Services().LoginService->SetTeamSyncFunc([](const user::User&, const models::ExternalUserInfo& external) {
    return Result<>(errors::Format("%s says %s", external.AuthModule, text::Join(external.Groups, "|")));
  });
  EXPECT_THAT(console.Who("ann", {{"X-Groups", "a, b c"}}).Body, HasSubstr("authproxy says a|b|c"));
}

TEST(AuthProxy, AnswersWithAnErrorWhenItCannotRemember) {
  redis::testkit::Server redis;
  ProxiedConsole console("[remote_cache]\ntype = redis\nconnstr = addr=" + redis.Address());
  redis.Stop();
  EXPECT_THAT(console.Who("ann"), testing::AllOf(Answered(500), testing::Field(&Answer::Body, HasSubstr("refused"))));
}

TEST(AuthProxy, AdmitsOnlyTheWhitelist) {
  const testkit::Console console;
  const wiring::Graph& graph = console.Services();
  const authproxy::AuthProxy proxy(
      {*graph.Cfg, *graph.RemoteCache, *graph.LoginService, *graph.SQLStore, *graph.LDAPConfig});
  const char* const admitted = "(no error)";
  const char* const refused = "proxy authentication required";
  const struct {
    const char* whitelist;
    const char* address;
    const char* outcome;
  } cases[] = {
      {" ", "@", admitted},
      {"10.0.0.0/8, 192.168.1.5", "10.1.2.3:1", admitted},
      {"10.0.0.0/8, 192.168.1.5", "192.168.1.5:1", admitted},
      {"10.0.0.0/8, 192.168.1.5", "192.168.1.6:1", refused},
      {"2001:db8::1", "[2001:db8::1]:1", admitted},
      {"2001:db8::1", "[2001:db8::2]:1", refused},
      {"2001:db8::/32", "[2001:db8::2]:1", admitted},
      {"0.0.0.0/0", "proxy:1", refused},
      {"10.0.0.0/8,", "10.1.2.3:1", "could not get the network"},
      {"10.0.0.0/8", "@", "could not parse address"},
  };
  for (const auto& [whitelist, address, outcome] : cases) {
    graph.Cfg->AuthProxyWhitelist = whitelist;
    EXPECT_EQ(testkit::ErrorText(proxy.IsAllowedIP(address)), outcome) << whitelist << " " << address;
  }
}

}  // namespace
}  // namespace lumeris::contexthandler
