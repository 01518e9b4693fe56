#include "pkg/services/contexthandler/context_handler.h"

#include "base/ldapclient/testkit/slapd.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/models/org_user.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user_token_service.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/services/contexthandler/render_key.h"
#include "pkg/services/contexthandler/session.h"
#include "pkg/services/ldap/testkit/config.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/org/org.h"
#include "pkg/services/rendering/testkit/service.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::contexthandler {
namespace {

using testkit::Answered;
using testkit::Caller;

const std::string SessionCookie = "zephrin_session";

/// Answers with what the context handler has found.
void WhoAmI(models::ReqContext& c) {
  const AuthHTTPHeaderList* headers = AuthHTTPHeaderListFromContext(c.Ctx());
  c.JSON(http::StatusOK, json::Value::Object({{"login", c.Login},
                                              {"org", c.OrgID},
                                              {"role", text::Format("%s", c.OrgRole)},
                                              {"signedIn", c.IsSignedIn},
                                              {"anonymous", c.IsAnonymous && c.AllowAnonymous},
                                              {"render", c.IsRenderCall},
                                              {"credentials", headers ? text::Join(headers->Items, ",") : ""}}));
}

class ContextHandlerTest : public testkit::ConsoleTest {
 protected:
  ContextHandlerTest() : ConsoleTest("[feature_toggles]\nenable = returnUnameHeader") {
    graph.RouteRegister->Get("/who", WhoAmI);
  }

  Time LastSeen() { return MUST(graph.Users->GetByID(ctx, {ann.ID})).LastSeenAt; }

  void Exec(const std::string& statement) {
    MUST(graph.SQLStore->FromSession(ctx, [&](db::DBSession& session) { return session.Exec(statement); }));
  }

  wiring::Graph& graph = console.Services();
  const testkit::Account ann = console.NewUser("ann", "Editor");
};
ON_ALL_DATABASES(ContextHandlerTest);

TEST_P(ContextHandlerTest, SelectsTheOrganizationThatTheRequestAsksFor) {
  const int64_t second = console.NewOrg("Second");
  ASSERT_EQ(second, 2);
  ASSERT_EQ(console.NewOrg("Foreign"), 3);
  MUST(graph.SQLStore->AddOrgUser(ctx, {.Role = roletype::RoleViewer, .OrgId = second, .UserId = ann.ID}));

  const struct {
    const char* header;
    const char* query;
    const char* expected;
  } cases[] = {
      {"", "", R"({"org":1,"role":"Editor"})"},
      {"2", "", R"({"org":2,"role":"Viewer"})"},
      {"two", "", R"({"org":1})"},
      {"3", "?targetOrgId=2", R"({"org":2})"},
      {"2", "?targetOrgId=one", R"({"org":2})"},
      {"", "?bad=%zz&targetOrgId=2", R"({"org":2})"},
      {"3", "", R"({"org":-1,"role":"","signedIn":true})"},
      {"9223372036854775807", "", R"({"org":-1,"role":"","signedIn":true})"},
  };
  for (const Caller& caller : {console.As(ann), console.Stranger().WithBasicAuth(ann.Login, ann.Password)}) {
    for (const auto& [header, query, expected] : cases) {
      EXPECT_THAT(caller.With("X-Zephrin-Org-Id", header).Get(text::Concat("/who", query)), Answered(200, expected))
          << header << query;
    }
  }
}

TEST_P(ContextHandlerTest, BasicAuthenticationComesBeforeTheSessionAndRefusesAlike) {
  const Caller admin = console.As(console.Admin());
  const testkit::Answer answer = admin.WithBasicAuth(ann.Login, ann.Password).Get("/who");
  EXPECT_THAT(answer, Answered(200, R"({"login":"ann","signedIn":true,"credentials":"Authorization"})"));
  EXPECT_EQ(answer.Header.Get("Zephrin-Uname"), "ann");

  const testkit::Account gone = console.NewUser("gone");
  MUST(graph.Users->Disable(ctx, {.UserId = gone.ID, .IsDisabled = true}));
  for (const auto& [login, password] : std::vector<std::pair<std::string, std::string>>{
           {"ann", "wrong"}, {"ann", ""}, {"nobody", "x"}, {"\xFF", "x"}, {"gone", gone.Password}}) {
    EXPECT_THAT(admin.WithBasicAuth(login, password).Get("/who"),
                Answered(401, R"({"message":"invalid username or password"})"));
  }
  for (const char* header : {"Basic", "Basic !!!", "Basic YW5u", "bearer abc"}) {
    EXPECT_THAT(admin.With("Authorization", header).Get("/who"),
                Answered(401, R"({"message":"Invalid Basic Auth Header"})"));
  }
}

/// On PostgreSQL alone a lock can hold up the reading of the caller's rights, but not that of the password or session.
TEST(ContextHandler, WhoLosesAnAccountOnTheWayGetsNoneOfItsNewRights) {
  testkit::Console console(
      testkit::Console::Options{.Driver = "postgres", .Settings = "[feature_toggles]\nenable = sessionRemoteCache"});
  wiring::Graph& graph = console.Services();
  for (const char* login : {"session", "password"}) {
    SCOPED_TRACE(login);
    const testkit::Account account = console.NewUser(login);
    const auto takeOver = [&](const Context& inside) -> Result<> {
      TRY(db::CarriedTransaction(inside)->Exec("LOCK TABLE org_user"));
      TRY(graph.Users->ChangePassword(inside, {.UserId = account.ID}));
      TRY(graph.AuthTokens->RevokeAllUserTokens(inside, account.ID));
      TRY(graph.AuthInfo->SetAuthInfo(inside, {.AuthModule = "ldap", .AuthId = login, .UserId = account.ID}));
      return graph.Orgs->UpdateOrgUser(inside, {.Role = roletype::RoleEditor, .OrgId = 1, .UserId = account.ID});
    };
    Caller caller = login == std::string_view("session")
                        ? console.As(account)
                        : console.Stranger().WithBasicAuth(account.Login, account.Password);
    EXPECT_THAT(caller.Get("/api/user/"), Answered(200));
    const auto call = [&]() -> Result<> {
      EXPECT_THAT(caller.Get("/api/user/"), Answered(401));
      return {};
    };
    EXPECT_OK(sqlstore::testkit::Race(*graph.SQLStore, takeOver, call));
  }
}

TEST_P(ContextHandlerTest, WithBasicAuthenticationOffTheSearchGoesOn) {
  graph.Cfg->BasicAuthEnabled = false;
  EXPECT_THAT(console.As(console.Admin()).WithBasicAuth(ann.Login, ann.Password).Get("/who"),
              Answered(200, R"({"login":"admin","credentials":""})"));
}

TEST_P(ContextHandlerTest, ParallelRequestsRotateADueSessionOnce) {
  Caller browser = console.As(ann);
  for (int round = 0; round < 5; ++round) {
    console.Clock.Advance(11min);
    std::vector<testkit::Answer> answers(12);
    tasks::Group requests;
    for (testkit::Answer& answer : answers) {
      requests.Start([&answer, tab = browser](const Context&) mutable -> Result<> {
        answer = tab.Get("/who");
        return {};
      });
    }
    ASSERT_OK(requests.Wait());
    EXPECT_THAT(answers, testing::Each(Answered(200, R"({"login":"ann"})")));
    std::erase_if(answers, [](const testkit::Answer& answer) { return !answer.Cookie(SessionCookie); });
    ASSERT_THAT(answers, testing::SizeIs(1));
    const http::Cookie rotated = *answers[0].Cookie(SessionCookie);
    EXPECT_EQ(rotated.MaxAge, 30 * 24 * 3600);
    EXPECT_NE(rotated.Value, std::exchange(browser.Cookies[SessionCookie], rotated.Value));
  }
}

TEST_P(ContextHandlerTest, DeletesACookieThatLeadsToNoSession) {
  Caller expired = console.As(ann);
  console.Clock.Advance(7 * 24h);
  Caller revoked = console.As(ann);
  MUST(graph.AuthTokens->RevokeToken(ctx, MUST(graph.AuthTokens->GetUserTokens(ctx, ann.ID)).at(0), /*soft=*/true));
  Caller unknown = console.Stranger();
  unknown.Cookies[SessionCookie] = "made-up";
  const testkit::Account gone = console.NewUser("gone");
  Caller disabled = console.As(gone);
  MUST(graph.Users->Disable(ctx, {.UserId = gone.ID, .IsDisabled = true}));

  for (const auto& [caller, message] : {std::pair(&expired, "Unauthorized"), std::pair(&revoked, "Token revoked"),
                                        std::pair(&unknown, "Unauthorized"), std::pair(&disabled, "Unauthorized")}) {
    EXPECT_THAT(caller->Get("/api/user/auth-tokens"), Answered(401, text::Format(R"({"message":"%s"})", message)));
    EXPECT_THAT(caller->Cookies, testing::IsEmpty());
  }
}

TEST_P(ContextHandlerTest, WhoIsEnabledIsSignedInThoughTheCachesStillSayDisabled) {
  const auto ask = [&] { return console.As(ann).With("X-Zephrin-Org-Id", "1").Get("/who"); };
  MUST(graph.Users->Disable(ctx, {.UserId = ann.ID, .IsDisabled = true}));
  EXPECT_THAT(ask(), Answered(200, R"({"signedIn":false,"login":""})"));
  MUST(graph.Users->Disable(ctx, {.UserId = ann.ID, .IsDisabled = false}));
  EXPECT_THAT(ask(), Answered(200, R"({"signedIn":true,"login":"ann"})"));
}

TEST_P(ContextHandlerTest, SignsNobodyOutWhileTheDatabaseFails) {
  Caller browser = console.As(ann);
  // The look-up of the session needs the first table, that of its user the second.
  for (const std::string table : {"user_auth_token", "team_member"}) {
    SCOPED_TRACE(table);
    // Each has a name of its own, since a connection of SQLite may still know the previous one as taken.
    Exec(text::Format("ALTER TABLE %s RENAME TO %s_away", table, table));
    const auto failed = Answered(500, R"({"message":"Internal Server Error"})");
    for (const char* target :
         {"/api/user/auth-tokens", "/api/login/ping", "/api/serviceaccounts/search", "/api/orgs/1"}) {
      EXPECT_THAT(browser.Get(target), failed) << target;
    }
    EXPECT_THAT(browser.Get("/profile"), testkit::RedirectedTo("/login"));
    EXPECT_THAT(browser.Get("/who"), Answered(200, R"({"signedIn":false})"));
    EXPECT_THAT(console.Stranger().Get("/api/login/ping"), Answered(401));

    graph.Cfg->AnonymousEnabled = true;
    graph.Cfg->AnonymousOrgName = "Main Org.";
    EXPECT_THAT(browser.Get("/api/login/ping"), Answered(200));
    graph.Cfg->AnonymousEnabled = false;
    Exec(text::Format("ALTER TABLE %s_away RENAME TO %s", table, table));
    EXPECT_THAT(browser.Get("/api/login/ping"), Answered(200));
    console.Clock.Advance(6s);  // The cache has forgotten the user.
  }

  Exec(text::Format("DELETE FROM %s WHERE id = %d", graph.SQLStore->GetDialect().Quote("user"), ann.ID));
  EXPECT_THAT(browser.Get("/api/user/auth-tokens"), Answered(401, R"({"message":"Unauthorized"})"));
  EXPECT_THAT(browser.Get("/api/login/ping"), Answered(401));
}

TEST_P(ContextHandlerTest, APasswordIsNotWrongBecauseTheDatabaseFails) {
  Caller program = console.Stranger().WithBasicAuth(ann.Login, ann.Password);
  // The check of the password needs the first table, the look-up of the user's rights the second.
  for (const std::string table : {"login_attempt", "team_member"}) {
    SCOPED_TRACE(table);
    Exec(text::Format("ALTER TABLE %s RENAME TO %s_away", table, table));
    EXPECT_THAT(program.Get("/api/org"), Answered(500, R"({"message":"Internal Server Error"})"));
    Exec(text::Format("ALTER TABLE %s_away RENAME TO %s", table, table));
  }
  EXPECT_THAT(program.Get("/api/org"), Answered(200));
}

TEST(ContextHandler, WhomTheDirectoryMayNotBringIsRefused) {
  const ldapclient::testkit::Slapd slapd;
  testkit::Console console(text::Concat(ldap::testkit::Enabled, "allow_sign_up = false"));
  console.Folder.Write("ldap.toml", ldap::testkit::TableFor(slapd.Port));
  EXPECT_THAT(console.Stranger().WithBasicAuth("bob", "bob-secret").Get("/api/org"),
              Answered(401, R"({"message":"invalid username or password"})"));
}

TEST_P(ContextHandlerTest, AnonymousAccessTakesWhoeverIsLeft) {
  graph.Cfg->AnonymousEnabled = true;
  graph.Cfg->AnonymousOrgName = "Public";
  graph.Cfg->AnonymousOrgRole = "Editor";
  Caller visitor = console.Stranger();
  EXPECT_THAT(visitor.Get("/who"), Answered(200, R"({"anonymous":false,"signedIn":false,"org":0})"));

  console.NewOrg("Public");
  visitor.Cookies[SessionCookie] = "made-up";
  EXPECT_THAT(visitor.Get("/who?targetOrgId=1"),
              Answered(200, R"({"anonymous":true,"signedIn":false,"org":2,"role":"Editor"})"));
  EXPECT_THAT(visitor.Get("/api/login/ping"), Answered(200));
  EXPECT_THAT(visitor.Get("/api/user/auth-tokens"), Answered(401));
  EXPECT_THAT(console.As(ann).Get("/who"), Answered(200, R"({"anonymous":false,"login":"ann"})"));
}

TEST_P(ContextHandlerTest, NotesAVisitOnceInFiveMinutes) {
  Caller browser = console.As(ann);
  const Time first = console.Clock.Now();
  for (const auto& [later, seen] : {std::pair(0s, 0s), std::pair(300s, 0s), std::pair(1s, 301s)}) {
    console.Clock.Advance(later);
    browser.Get("/who");
    EXPECT_EQ(LastSeen(), first + seen);
  }
}

class FakeRenderer final : public rendering::testkit::UnusedService {
 public:
  std::optional<rendering::RenderUser> GetRenderUser(const Context&, std::string_view key) override {
    const auto found = Keys.find(std::string(key));
    return found != Keys.end() ? std::optional(found->second) : std::nullopt;
  }

  std::map<std::string, rendering::RenderUser> Keys;
};

TEST_P(ContextHandlerTest, ARenderKeyDecidesAloneAndIsNoVisit) {
  FakeRenderer renderer;
  renderer.Keys = {{"of ann", {1, ann.ID, "Viewer"}}, {"alert", {4, 0, "Admin"}}, {"deleted", {1, 999, "Viewer"}}};
  tracing::testkit::RecordingTracer tracer;
  RenderKeyMethod renderKey({console.Clock, tracer, renderer, *graph.Users});
  SessionMethod session({*graph.Cfg, tracer, *graph.AuthTokens, *graph.Users});
  const ContextHandler handler({*graph.Cfg, console.Clock, tracer, *graph.Toggles, *graph.Users},
                               {&renderKey, &session});
  const std::string adminSession = MUST(graph.AuthTokens->CreateToken(ctx, {.ID = 1}, {}, "")).UnhashedToken;
  const Time neverSeen = LastSeen();

  const struct {
    const char* key;
    int status;
    const char* expected;
  } cases[] = {
      {"", 200, R"({"login":"admin","render":false})"},
      {"unknown", 401, R"({"message":"Invalid Render Key"})"},
      {"alert", 200, R"({"login":"","org":4,"role":"Admin","render":true,"signedIn":true})"},
      {"deleted", 200, R"({"login":"","org":1,"role":"Viewer","render":true,"signedIn":true})"},
      {"of+ann", 200, R"({"login":"ann","org":1,"role":"Editor","render":true,"signedIn":true})"},
  };
  for (const auto& [key, status, expected] : cases) {
    const web::testkit::Recorder answer =
        web::testkit::ServeThrough({handler.Middleware(), WhoAmI}, "/",
                                   {{"Cookie", text::Format("%s=%s; renderKey=%s", SessionCookie, adminSession, key)}});
    EXPECT_THAT((testkit::Answer{.Status = answer.Status, .Body = answer.Body}), Answered(status, expected));
  }
  EXPECT_EQ(LastSeen(), neverSeen);
  EXPECT_EQ(tracer.Ended().back().Name, "Auth - Middleware");
  EXPECT_THAT(tracer.Ended().back().Events, testing::Contains(testing::Pair("uname", tracing::EventValue{"ann"})));
}

}  // namespace
}  // namespace lumeris::contexthandler
