#include "pkg/middleware/guards.h"

#include "base/testkit/expect.h"
#include "pkg/models/user_token.h"
#include "pkg/services/dashboards/testkit/idle.h"
#include "pkg/services/quota/quota.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/team/teamimpl/team.h"
#include "pkg/setting/process.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::middleware {
namespace {

using models::ReqContext;
using web::testkit::Identify;
using web::testkit::Recorder;
using web::testkit::SignedInAs;

Recorder Guarded(const web::Handler& guard, const Identify& caller, std::string_view target = "/api/x") {
  return web::testkit::ServeThrough({web::testkit::WithReqContext(caller), guard, web::testkit::Says("passed")},
                                    target);
}

void Nobody(ReqContext& /*context*/) {}

void Anonymous(ReqContext& context) {
  context.AllowAnonymous = true;
  context.OrgID = 1;
  context.OrgRole = roletype::RoleViewer;
}

/// The look-up of the session has failed.
void Somebody(ReqContext& context) {
  context.IdentityFailure = errors::New("database is down");
}

void ServerAdmin(ReqContext& context) {
  SignedInAs(roletype::RoleViewer)(context);
  context.IsZephrinAdmin = true;
}

/// Answers every question of the guards alike.
class Services final : public dashboards::testkit::IdleDashboards, public quota::Service {
 public:
  explicit Services(Result<bool> answer) : answer(std::move(answer)) {}

  Result<bool> HasAdminPermissionInDashboardsOrFolders(const Context&, const user::SignedInUser&) override {
    return answer;
  }
  Result<bool> QuotaReached(const ReqContext&, std::string_view) override { return answer; }
  Result<bool> CheckQuotaReached(const Context&, std::string_view,
                                 const std::optional<quota::ScopeParameters>&) override {
    return answer;
  }
  Result<bool> CheckQuotaExceeded(const Context&, std::string_view,
                                  const std::optional<quota::ScopeParameters>&) override {
    return answer;
  }

 private:
  Result<bool> answer;
};

TEST(Guards, DecideByWhoIsCalling) {
  const testkit::ScopedProcessSettings settings;
  const setting::Cfg closed = testkit::LoadCfg();
  const setting::Cfg open = testkit::LoadCfg("[snapshots]\npublic_mode = true");
  const Identify callers[] = {Nobody,
                              Somebody,
                              Anonymous,
                              SignedInAs(roletype::RoleViewer),
                              SignedInAs(roletype::RoleEditor),
                              SignedInAs(roletype::RoleAdmin),
                              ServerAdmin};
  const std::tuple<const char*, web::Handler, std::vector<int>> cases[] = {
      {"signed in", RequireSignedIn, {401, 500, 200, 200, 200, 200, 200}},
      {"not anonymous", RequireSignedInNoAnonymous, {401, 500, 401, 200, 200, 200, 200}},
      {"server admin", RequireServerAdmin, {401, 500, 403, 403, 403, 403, 200}},
      {"admin flag alone", Auth({.ReqZephrinAdmin = true}), {403, 500, 403, 403, 403, 403, 200}},
      {"editor", RequireEditorRole, {403, 500, 403, 403, 200, 200, 403}},
      {"org admin", RequireOrgAdmin, {403, 500, 403, 403, 403, 200, 403}},
      {"exact role", RoleAuth({roletype::RoleEditor}), {403, 500, 403, 403, 200, 403, 403}},
      {"can edit", EnsureEditorOrViewerCanEdit, {403, 500, 403, 403, 200, 200, 200}},
      {"feature on", AdminOrEditorAndFeatureEnabled(true), {403, 500, 403, 403, 200, 200, 403}},
      {"feature off", AdminOrEditorAndFeatureEnabled(false), {403, 500, 403, 403, 403, 200, 403}},
      {"closed snapshots", SnapshotPublicModeOrSignedIn(closed), {401, 500, 401, 200, 200, 200, 200}},
      {"open snapshots", SnapshotPublicModeOrSignedIn(open), {200, 200, 200, 200, 200, 200, 200}},
      {"visitors only", ReqNotSignedIn, {200, 200, 200, 302, 302, 302, 302}},
  };
  for (const auto& [name, guard, expected] : cases) {
    std::vector<int> statuses;
    for (const Identify& caller : callers) {
      statuses.push_back(Guarded(guard, caller).Status);
    }
    EXPECT_EQ(statuses, expected) << name;
  }

  settings->ViewersCanEdit = true;
  EXPECT_EQ(Guarded(EnsureEditorOrViewerCanEdit, SignedInAs(roletype::RoleViewer)).Status, 200);
}

TEST(Guards, TheURLCanForceAnAnonymousVisitorToSignIn) {
  for (const std::string query : {"forceLogin=True", "orgId=2"}) {
    EXPECT_EQ(Guarded(RequireSignedIn, Anonymous, "/api?" + query).Status, 401) << query;
  }
  for (const std::string query :
       {"forceLogin=yes", "orgId=1", "orgId=0", "orgId=-3", "orgId=abc", "orgId=99999999999999999999"}) {
    EXPECT_EQ(Guarded(RequireSignedIn, Anonymous, "/api?" + query).Status, 200) << query;
  }
  EXPECT_EQ(Guarded(NoAuth(), Nobody, "/api?forceLogin=1").Status, 401);
  EXPECT_EQ(Guarded(NoAuth(), Nobody, "/api?orgId=2").Status, 200);
}

TEST(Guards, RefusePagesWithRedirects) {
  const testkit::ScopedProcessSettings settings(testkit::LoadCfg("[server]\nroot_url = http://h/console/"));
  for (const char* target : {"/console/d/abc?forceLogin=true&x=1", "/d/abc?&x=1&forceLogin=true"}) {
    for (const auto& caller : {Nobody, Somebody}) {
      const Recorder answer = Guarded(RequireSignedIn, caller, target);
      EXPECT_EQ(answer.Status, 302);
      EXPECT_EQ(answer.Sent.Get("Location"), "/console/login");
      EXPECT_EQ(answer.Sent.Get("Set-Cookie"),
                "redirect_to=%2Fconsole%2Fd%2Fabc%3F%26x%3D1; Path=/console; HttpOnly; SameSite=Lax");
    }
  }
  EXPECT_EQ(Guarded(RequireOrgAdmin, Anonymous, "/org").Sent.Get("Location"), "/console/");
  EXPECT_EQ(Guarded(RequireOrgAdmin, Anonymous, "/apikeys").Body, "{\"message\":\"Permission denied\"}\n");
}

TEST(Guards, KeepAJWTOutOfTheRedirectCookie) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"/d?z=1&auth_token=secret&a=x%20y&auth_token=again", "/d?a=x+y&z=1"},
      {"/d?auth%5Ftoken=secret", "/d"},
      {"/d?z=1&a=x%20y&my_auth_token=1", "/d?z=1&a=x%20y&my_auth_token=1"},
  };
  for (const auto& [target, remembered] : cases) {
    EXPECT_THAT(std::string(Guarded(RequireSignedIn, Nobody, target).Sent.Get("Set-Cookie")),
                testing::StartsWith("redirect_to=" + url::QueryEscape(remembered) + ";"));
  }
}

TEST(Guards, TellOfARevokedSession) {
  const auto revoked = [](ReqContext& context) {
    context.LookupTokenErr =
        errors::Format("lookup: %w", errors::Of(models::TokenRevokedError{.MaxConcurrentSessions = 3}));
  };
  const Recorder answer = Guarded(RequireSignedIn, revoked);
  EXPECT_EQ(answer.Status, 401);
  EXPECT_EQ(answer.Body, R"({"error":{"id":"ERR_TOKEN_REVOKED","maxConcurrentSessions":3},"message":"Token revoked"})"
                         "\n");
  EXPECT_EQ(Guarded(RequireSignedIn, revoked, "/page").Sent.Get("Location"), "/login");
}

class GuardsWithTeams : public sqlstore::testkit::StoreTest {};
ON_ALL_DATABASES(GuardsWithTeams);

TEST_P(GuardsWithTeams, AskTheServices) {
  Services yes(true);
  Services no(false);
  Services broken(errors::New("database is down"));
  const auto teams = team::ProvideService(store, around.Cfg, around.Clock);
  const auto expect = [](const web::Handler& guard, int status, const std::string& text) {
    const Recorder answer = Guarded(guard, [](ReqContext& context) {
      SignedInAs(roletype::RoleEditor)(context);
      context.UserID = 7;
      context.OrgID = 1;
    });
    EXPECT_EQ(answer.Status, status) << text;
    EXPECT_THAT(answer.Body, testing::HasSubstr(text));
  };
  expect(Quota(no)("dashboard"), 200, "passed");
  expect(Quota(yes)("dashboard"), 403, "dashboard Quota reached");
  expect(Quota(broken)("dashboard"), 500, "Failed to get quota");

  expect(OrgAdminDashOrFolderAdminOrTeamAdmin(no, *teams), 403, "Permission denied");
  MUST(teams->AddTeamMember(7, 1, MUST(teams->CreateTeam(ctx, "ops", "", 1)).Id, false, models::PermissionType::Admin));
  expect(OrgAdminDashOrFolderAdminOrTeamAdmin(no, *teams), 200, "passed");
  expect(OrgAdminDashOrFolderAdminOrTeamAdmin(broken, *teams), 500, "Failed to check if user is a folder admin");

  MUST(store.NewSession(ctx).DropTable("team_member"));
  expect(OrgAdminDashOrFolderAdminOrTeamAdmin(yes, *teams), 200, "passed");
  expect(OrgAdminDashOrFolderAdminOrTeamAdmin(no, *teams), 500, "Failed to check if user is a team admin");
  EXPECT_EQ(Guarded(OrgAdminDashOrFolderAdminOrTeamAdmin(broken, *teams), SignedInAs(roletype::RoleAdmin)).Status, 200);
}

}  // namespace
}  // namespace lumeris::middleware
