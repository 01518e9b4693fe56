/*
 * Sends requests through a whole console and looks at the answers, the log and the permissions
 * that the request ends up with. AddRoutes gives each kind of guard a route, and the tests grant
 * permissions straight in the store. Permissions are cached once a user has made a request, so it
 * matters whether a grant comes before or after the first one. The tests in GuardsTest share a
 * fixture with the user vera; those that need other settings build a console of their own.
 */
#include "pkg/services/accesscontrol/middleware.h"

#include "base/http/testkit/recorder.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/org_user.h"
#include "pkg/models/user_token.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/checks.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/contexthandler/context_handler.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/team/team.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::accesscontrol {
namespace {

using lumeris::testkit::Account;
using lumeris::testkit::Answer;
using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using lumeris::testkit::Console;
using lumeris::testkit::LogCapture;
using lumeris::testkit::MainOrgID;
using lumeris::testkit::RedirectedTo;
using middleware::RequireOrgAdmin;
using middleware::RequireServerAdmin;
using models::ReqContext;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testkit::Grant;
using web::testkit::Says;

/// Routes for each guard and check.
void AddRoutes(const Console& console) {
  const wiring::Graph& graph = console.Services();
  const Middleware authorize(*graph.AccessControl);
  const AuthorizeInOrgMiddleware authorizeInOrg(*graph.AccessControl, *graph.AccessService, *graph.Users);
  // Makes the evaluation itself fail, not just come out negative, for scopes such as
  // "crews:name:x".
  graph.AccessControl->RegisterScopeAttributeResolver(
      "crews:name:", [](const Context&, int64_t, const std::string&) { return errors::New("no such crew"); });

  const web::Handler passed = Says("passed");
  routing::RouteRegister& routes = *graph.RouteRegister;
  routes.Get("/api/crews/:teamId", authorize(RequireOrgAdmin, {ActionTeamsRead, TeamByURLParamScope}), passed);
  routes.Get("/crews", authorize(RequireOrgAdmin, ActionTeamsRead), passed);
  // The path has no ":teamId", so the scope is filled to "teams:id:" with an empty id.
  routes.Get("/api/no-parameter", authorize(RequireOrgAdmin, {ActionTeamsRead, TeamByURLParamScope}), passed);
  routes.Get("/api/unresolved", authorize(RequireOrgAdmin, {ActionTeamsRead, "crews:name:x"}), passed);
  // The template is never closed. The route can still be registered; its requests fail.
  routes.Get("/api/misspelt", authorize(RequireOrgAdmin, {ActionTeamsRead, "crews:id:{{ index"}), passed);
  routes.Get("/api/in/:orgId", authorizeInOrg(RequireServerAdmin, UseOrgFromContextParams, ActionOrgUsersRead), passed);
  routes.Get("/api/global", authorizeInOrg(RequireServerAdmin, UseGlobalOrg, ActionOrgUsersRead), passed);
  // Has no guard in front, so the answer shows the results of the checks themselves. "failing"
  // runs into the resolver above and must come out as false.
  routes.Get("/api/checks", [&graph](ReqContext& c) {
    const AccessCheck globally = HasGlobalAccess(*graph.AccessControl, *graph.AccessService, c);
    const AccessCheck here = HasAccess(*graph.AccessControl, c);
    c.JSON(200, json::Value::Object({{"global", globally(FallbackServerAdmin, ActionOrgUsersRead)},
                                     {"here", here(FallbackOrgAdminOrEditor, ActionOrgUsersRead)},
                                     {"failing", here(FallbackOrgAdmin, {ActionTeamsRead, "crews:name:x"})}}));
  });
}

class GuardsTest : public lumeris::testkit::ConsoleTest {
 protected:
  GuardsTest() { AddRoutes(console); }

  // Puts the account into a new team, so that a grant to the team reaches the account only by its
  // membership.
  int64_t NewTeamOf(const Account& member, int64_t orgID) const {
    team::Service& teams = *console.Services().Teams;
    const int64_t teamID = MUST(teams.CreateTeam(ctx, "crew", "", orgID)).Id;
    MUST(teams.AddTeamMember(member.ID, orgID, teamID, false, models::PermissionType::None));
    return teamID;
  }

  sqlstore::Store& store = *console.Services().SQLStore;
  const Account vera = console.NewUser("vera");
};
ON_ALL_DATABASES(GuardsTest);

TEST_P(GuardsTest, ADenialNamesTheActionAndAnIDThatTheLogShows) {
  // Team 5 alone is granted. "/api/crews/5" passes and "/api/crews/6" doesn't, while "/crews"
  // names no scope and is content with the action on one team.
  Grant(store, {.UserID = vera.ID}, Allow({ActionTeamsRead}, "teams:id:5"));
  Caller browser = console.As(vera);
  const LogCapture log;
  EXPECT_EQ(browser.Get("/api/crews/5").Body, "passed");
  EXPECT_EQ(browser.Get("/crews").Body, "passed");

  const Answer denied = browser.Get("/api/crews/6");
  EXPECT_THAT(denied, Answered(403, R"({"title":"Access denied","message":"You'll need additional permissions to )"
                                    R"(perform this action. Permissions needed: teams:read"})"));
  const auto records = log.Find("Access denied");
  ASSERT_EQ(records.size(), 1U);
  const std::string id = records[0].at("accessErrorID");
  EXPECT_THAT(id, testing::MatchesRegex("ACE[0-9]{10}"));
  // The id is random, so it is read from the log first and then looked for in the answer.
  EXPECT_THAT(denied, Answered(403, R"({"accessErrorId":")" + id + R"("})"));
  EXPECT_EQ(records[0].at("permissions"), "action:teams:read scopes:teams:id:6");

  // The log shows the scope as it was evaluated, here with nothing after "teams:id:".
  EXPECT_THAT(browser.Get("/api/no-parameter"), Answered(403));
  EXPECT_EQ(log.Find("Access denied").back().at("permissions"), "action:teams:read scopes:teams:id:");

  // A parameter is a value: neither a wildcard nor a template.
  for (const std::string teamID : {"*", "50", "%7B%7B5%7D%7D"}) {
    // The last value decodes to "{{5}}": were it rendered as a template, team 5 could come out,
    // which vera may read. In the same way "*" must not reach team 5, nor "50" pass because it
    // begins with a 5.
    const Answer answer = browser.Get("/api/crews/" + teamID);
    EXPECT_THAT(answer, Answered(403));
    // A denial has an id of its own; the first one's must not come back.
    EXPECT_THAT(answer.Body, testing::Not(HasSubstr(id)));
  }
  EXPECT_THAT(console.Stranger().Get("/api/crews/5"), Answered(403));
  EXPECT_THAT(console.Stranger().Get("/crews"), RedirectedTo("/"));
}

TEST_P(GuardsTest, AFailureLetsNobodyIn) {
  Grant(store, {.UserID = vera.ID}, Allow({ActionTeamsRead}, "teams:*"));
  Caller browser = console.As(vera);
  const LogCapture log;
  EXPECT_THAT(browser.Get("/api/misspelt"), Answered(500, R"({"message":"Internal server error"})"));
  EXPECT_THAT(browser.Get("/api/unresolved"), Answered(403, R"({"title":"Access denied"})"));
  // One record for two failed requests: the misspelt template is answered with 500 before anything
  // is evaluated, and doesn't pass through DenyAfterFailure.
  EXPECT_THAT(log.Find("Error from access control system"),
              ElementsAre(Contains(Pair("error", "could not resolve crews:name:x: no such crew"))));

  // From here on permissions can't be read from the database, and only those already cached are
  // left.
  MUST(store.NewSession(ctx).DropTable("team_role"));
  MUST(store.NewSession(ctx).DropTable("user_role"));
  EXPECT_THAT(browser.Get("/api/access-control/user/permissions?reloadcache=true"), Answered(500));
  // The permissions of the global organisation haven't been loaded before, so the guard must read
  // them, fails and denies.
  EXPECT_THAT(browser.Get("/api/global"), Answered(403));
  // Still 200, since the permissions of the current organisation come from the cache. The global
  // check has to read and becomes false.
  EXPECT_THAT(browser.Get("/api/checks"), Answered(200, R"({"global":false,"failing":false})"));
  // After eleven seconds the cached permissions have lapsed. LoadPermissionsMiddleware now fails
  // itself and answers 403, so the checks don't get to report anything.
  console.Clock.Advance(11s);
  EXPECT_THAT(browser.Get("/api/checks"), Answered(403));
}

TEST_P(GuardsTest, AClientThatLeavesMeanwhileIsNoFailure) {
  const wiring::Graph& graph = console.Services();
  // The request below gets this context; cancelling it has the effect of a client that closes the
  // connection.
  const CancelScope connection = ctx.WithCancel();
  graph.AccessControl->RegisterScopeAttributeResolver("crews:late:",
                                                      [&](const Context& asking, int64_t, const std::string&) {
                                                        // The client leaves in the middle of an evaluation:
                                                        // the resolver cancels the request and then returns
                                                        // the error of the context it was asked with.
                                                        connection.Cancel();
                                                        return asking.Check().Err();
                                                      });
  Grant(store, {.UserID = vera.ID}, Allow({ActionTeamsRead}, "teams:id:5"));
  const Evaluator late(ActionTeamsRead, "crews:late:x");
  // The checks can only say yes or no. Both must say no, the second on a request that is already
  // cancelled.
  const web::Handler check = [&](ReqContext& c) {
    EXPECT_FALSE(HasAccess(*graph.AccessControl, c)(FallbackOrgAdmin, late));
    EXPECT_FALSE(HasGlobalAccess(*graph.AccessControl, *graph.AccessService, c)(FallbackOrgAdmin, late));
  };
  // An app put together by hand takes a request whose context the test has set. The order matters:
  // the context handler finds the user by the cookie, then the permissions are loaded, and only
  // then can the checks and the guard evaluate.
  web::testkit::App app;
  app.Use(graph.ContextHandler->Middleware());
  app.NotFound({LoadPermissionsMiddleware(*graph.AccessService), check,
                Middleware(*graph.AccessControl)(RequireOrgAdmin, late), Says("passed")});
  http::Request request = http::testkit::IncomingRequest(
      "GET", "/api/x", {{"Cookie", "zephrin_session=" + console.As(vera).Cookies["zephrin_session"]}});
  request.Context = connection;

  const LogCapture log;
  // Neither 403 nor "passed": a request that its client gave up isn't a denial, and the next
  // expectation wants no error in the log for it.
  EXPECT_EQ(app.Serve(std::move(request)).Status, 499);
  EXPECT_THAT(log.Lines(), testing::Not(Contains(testing::ContainsRegex("level=error.* canceled"))));
}

TEST_P(GuardsTest, AnotherOrganisationCountsWithItsOwnRoleAndTeams) {
  const int64_t second = console.NewOrg("second");
  const int64_t third = console.NewOrg("third");
  const Account adam = console.NewUser("adam", "Admin");
  MUST(store.AddOrgUser(ctx, {.Role = roletype::RoleViewer, .OrgId = second, .UserId = adam.ID}));
  MUST(store.AddOrgUser(ctx, {.Role = roletype::RoleViewer, .OrgId = second, .UserId = vera.ID}));
  MUST(store.AddOrgUser(ctx, {.Role = roletype::RoleAdmin, .OrgId = third, .UserId = vera.ID}));
  // In the second organisation vera is only a Viewer and gets the permission by a team there, so
  // she passes only if the teams of the target are loaded. In the third her Admin role does it.
  Grant(store, {.OrgID = second, .TeamID = NewTeamOf(vera, second)}, Allow({ActionOrgUsersRead}, ScopeUsersAll));
  const Account gil = console.NewUser("gil");
  // A grant in the global organisation holds in the others too, so gil passes in the second and
  // third without having been added to them.
  Grant(store, {.OrgID = GlobalOrgID, .UserID = gil.ID}, Allow({ActionOrgUsersRead}, ScopeUsersAll));

  // The expected statuses follow this order: main, second and third organisation, the global one,
  // then two ids that UseOrgFromContextParams refuses.
  const std::string targets[] = {
      "/api/in/1", text::Format("/api/in/%d", second), text::Format("/api/in/%d", third), "/api/global", "/api/in/0",
      "/api/in/-2"};
  // Adam's row begins with 200, 403: he is Admin in the main organisation but Viewer in the
  // second, and his role at home must not count there. Vera's begins with 403, 200, 200, by her
  // team and then her role. The last two are 403 even for the server admin: 0 is the global
  // organisation, which can't be reached by the parameter.
  const std::tuple<Account, std::vector<int>, std::string_view> cases[] = {
      {adam, {200, 403, 403, 403, 403, 403}, R"({"global":false,"here":true})"},
      {vera, {403, 200, 200, 403, 403, 403}, R"({"global":false,"here":false})"},
      {gil, {200, 200, 200, 200, 403, 403}, R"({"global":true,"here":true})"},
      {console.Admin(), {200, 200, 200, 200, 403, 403}, R"({"global":true,"here":true})"},
  };
  for (const auto& [account, expected, checks] : cases) {
    Caller browser = console.As(account);
    std::vector<int> statuses;
    for (const std::string& target : targets) {
      statuses.push_back(browser.Get(target).Status);
    }
    EXPECT_EQ(statuses, expected) << account.Login;
    // Asked after the visits to other organisations, which must not change what the account may do
    // in its own.
    EXPECT_THAT(browser.Get("/api/checks"), Answered(200, checks)) << account.Login;
  }

  const LogCapture log;
  // The two requests fail at different steps. "x" isn't a number, so there is no target; "1" is a
  // target, but a stranger has no user to look up in it.
  EXPECT_THAT(console.Stranger().Get("/api/in/x"), Answered(403));
  EXPECT_THAT(console.Stranger().Get("/api/in/1"), Answered(403));
  EXPECT_THAT(log.Find("Error from access control system"),
              ElementsAre(Contains(Pair("error", "failed to get target org: organization not found")),
                          Contains(Pair("error", "failed to authenticate user in target org: user not found"))));
}

TEST_P(GuardsTest, WhatAnotherServerHasJustGrantedCountsInTheWholeRequest) {
  const int64_t second = console.NewOrg("second");
  MUST(store.AddOrgUser(ctx, {.Role = roletype::RoleViewer, .OrgId = second, .UserId = vera.ID}));
  const wiring::Graph& graph = console.Services();
  const Middleware authorize(*graph.AccessControl);
  const AuthorizeInOrgMiddleware authorizeInOrg(*graph.AccessControl, *graph.AccessService, *graph.Users);
  // The query's 2 only marks the second organisation, whatever its real id. Without it the result
  // is 0, the global organisation.
  const auto orgOf = [second](const ReqContext& c) -> Result<int64_t> { return c.QueryInt64("org") == 2 ? second : 0; };
  // Runs only behind a guard that let the request pass, and lists the organisations for which the
  // request holds the action, in ascending order.
  const web::Handler tell = [](ReqContext& c) {
    std::vector<int64_t> allowedIn;
    for (const auto& [orgID, permissions] : c.Permissions) {
      if (permissions.Find(ActionOrgUsersRead) != nullptr) {
        allowedIn.push_back(orgID);
      }
    }
    c.JSON(200, allowedIn);
  };
  graph.RouteRegister->Get("/api/here", authorize(RequireOrgAdmin, ActionOrgUsersRead), tell);
  graph.RouteRegister->Get("/api/there", authorizeInOrg(RequireServerAdmin, orgOf, ActionOrgUsersRead), tell);

  Caller browser = console.As(vera);
  // The cases build on each other. The grant in the main organisation stays, hence the 1 in the
  // later lists. The global case comes last, because its grant would let vera in everywhere and
  // spoil the 403 that each case begins with. Its list is "[0,1]" without the second organisation,
  // since a request holds only its current organisation and the target.
  const std::tuple<const char*, int64_t, std::string> cases[] = {
      {"/api/here", MainOrgID, "[1]"},
      {"/api/there?org=2", second, text::Format("[1,%d]", second)},
      {"/api/there", GlobalOrgID, "[0,1]"},
  };
  for (const auto& [target, orgID, allowedIn] : cases) {
    // The denied request leaves permissions without the grant in the cache. The next one passes
    // only if the guard reads them anew before it denies, and the list shows that the handler sees
    // the new ones too.
    EXPECT_THAT(browser.Get(target), Answered(403)) << target;
    Grant(store, {.OrgID = orgID, .UserID = vera.ID}, Allow({ActionOrgUsersRead}, ScopeUsersAll));
    EXPECT_THAT(browser.Get(target), Answered(200, allowedIn)) << target;
  }
}

TEST_P(GuardsTest, TheFrontEndLearnsTheActionsOfItsUser) {
  const std::string route = "/api/access-control/user/permissions";
  EXPECT_THAT(console.Stranger().Get(route), Answered(401));
  EXPECT_THAT(console.As(console.Admin()).Get(route), Answered(200, R"({"users:create":true,"org.users:add":true})"));

  Caller browser = console.As(vera);
  EXPECT_THAT(browser.Get(route).Body, testing::Not(HasSubstr("users")));
  // Comes after the first request has filled the cache, so the plain call doesn't show it yet.
  // Unlike a guard, this route reads anew only when asked to with "reloadcache=true".
  Grant(store, {.UserID = vera.ID}, Allow({"crews:read"}, "crews:id:1"));
  EXPECT_THAT(browser.Get(route).Body, testing::Not(HasSubstr("crews")));
  EXPECT_THAT(browser.Get(route + "?reloadcache=true"), Answered(200, R"({"crews:read":true})"));
}

TEST(GuardsWithSettingsTest, AskForALoginWhenTheURLForcesOneOrTheSessionIsRevoked) {
  // Visitors who aren't signed in count as Viewers of the main organisation, so the grant to that
  // role below reaches them.
  Console console("[auth.anonymous]\nenabled = true\norg_name = Main Org.\norg_role = Viewer");
  AddRoutes(console);
  sqlstore::Store& store = *console.Services().SQLStore;
  Grant(store, {.BuiltInRole = "Viewer"}, Allow({ActionTeamsRead}, ScopeTeamsAll));

  Caller visitor = console.Stranger();
  // Organisation 1 is the one that visitors are in anyway, so naming it forces no login.
  // Organisation 2 does, and so does "forceLogin=true".
  EXPECT_EQ(visitor.Get("/api/crews/5?orgId=1").Body, "passed");
  EXPECT_THAT(visitor.Get("/api/crews/5?forceLogin=true"), Answered(401, R"({"message":"Unauthorized"})"));
  EXPECT_THAT(visitor.Get("/api/crews/5?orgId=2"), Answered(401));
  EXPECT_THAT(visitor.Get("/crews?x=1&forceLogin=true"), RedirectedTo("/login"));
  // Keeps the page for after the login: "/crews?x=1", encoded, with "forceLogin" taken out.
  EXPECT_EQ(visitor.Cookies["redirect_to"], "%2Fcrews%3Fx%3D1");

  Caller browser = console.As(console.NewUser("vera"));
  // Forcing a login concerns anonymous visitors; a signed-in user passes with the same URL.
  EXPECT_EQ(browser.Get("/api/crews/5?forceLogin=true").Body, "passed");
  // Revokes the session behind the browser's back. As an anonymous Viewer the request would pass,
  // so the 401 shows that a revoked session doesn't turn its user into a visitor.
  MUST(store.NewSession({}).Exec("UPDATE user_auth_token SET revoked_at = 1"));
  EXPECT_THAT(browser.Get("/api/crews/5"), Answered(401, R"({"error":{"id":"ERR_TOKEN_REVOKED"}})"));
}

TEST(GuardsWithSettingsTest, TheFallbacksDecideWhenAccessControlIsOff) {
  Console console("[rbac]\nenabled = false");
  AddRoutes(console);
  const Account edna = console.NewUser("edna", "Editor");
  // Would open "/api/crews/5" to edna if access control were on. With it off, only RequireOrgAdmin
  // counts, and an Editor fails it.
  Grant(*console.Services().SQLStore, {.UserID = edna.ID}, Allow({ActionTeamsRead}, ScopeTeamsAll));

  Caller editor = console.As(edna);
  EXPECT_THAT(editor.Get("/api/crews/5"), Answered(403, R"({"message":"Permission denied"})"));
  // The three results now come from the fallbacks alone: an Editor satisfies
  // FallbackOrgAdminOrEditor, but neither FallbackServerAdmin nor FallbackOrgAdmin.
  EXPECT_THAT(editor.Get("/api/checks"), Answered(200, R"({"global":false,"here":true,"failing":false})"));
  EXPECT_THAT(editor.Get("/api/access-control/user/permissions"), Answered(404));

  Caller orgAdmin = console.As(console.NewUser("adam", "Admin"));
  EXPECT_EQ(orgAdmin.Get("/api/crews/5").Body, "passed");
  // The fallback of this route is RequireServerAdmin, so being Admin of the organisation isn't
  // enough.
  EXPECT_THAT(orgAdmin.Get("/api/in/1"), Answered(403));
  EXPECT_EQ(console.As(console.Admin()).Get("/api/in/1").Body, "passed");

  // Even an Admin finds nothing at the routes of access control itself: 404 with an empty body.
  const Answer hidden = orgAdmin.Get("/api/access-control/teams/description");
  EXPECT_THAT(hidden, Answered(404));
  EXPECT_EQ(hidden.Body, "");
}

}  // namespace
}  // namespace lumeris::accesscontrol
