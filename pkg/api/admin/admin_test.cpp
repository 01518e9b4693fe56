/*
 * Sends requests to the admin routes and compares the answers, with access control and without it.
 * The fixture mounts the reload routes over a recorder, so that a test can choose what a reload
 * returns and see which kinds were asked for. Tests about permissions create accounts with a
 * single grant and branch on hasAccessControl, since such a grant opens nothing without access
 * control. The test of the feature list starts servers of its own, as it needs other settings.
 */
#include "pkg/api/admin/admin.h"

#include "pkg/api/admin/provisioning.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/provisioning/reloading.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testkit::Answered;
using testkit::Caller;

/// Records what is reloaded.
class Provisioning final : public provisioning::Reloading {
 public:
  // The words equal the kinds in the paths of the routes, so one loop can build a path and check
  // the record with the same string.
  Result<> ProvisionDashboards(const Context&) override { return Reload("dashboards"); }
  Result<> ProvisionDatasources(const Context&) override { return Reload("datasources"); }
  Result<> ProvisionPlugins(const Context&) override { return Reload("plugins"); }
  Result<> ProvisionNotifications(const Context&) override { return Reload("notifications"); }
  Result<> ProvisionAlerting(const Context&) override { return Reload("alerting"); }

  // Holds the kinds in the order of the calls, failed ones included. It grows until a test clears
  // it.
  std::vector<std::string> Reloaded;
  // While this is set, every reload returns it. A call does not use it up, so a test must reset it
  // before it expects success again.
  std::optional<Error> Failure;

 private:
  Result<> Reload(std::string kind) {
    Reloaded.push_back(std::move(kind));
    return Failure ? Result<>(*Failure) : Result<>();
  }
};

class AdminAPITest : public testkit::BothAccessesTest {
 protected:
  // The reload routes bring their own /api/admin path, so below this prefix they answer at
  // /api/full/api/admin/provisioning/dashboards/reload and the like. The members are already built
  // when this body runs, so reloads can be used here.
  AdminAPITest() : BothAccessesTest("[auth.ldap]\nsync_cron = hourly\n[server]\ndomain = wind.example.org") {
    graph.RouteRegister->Group("/api/full", [&](routing::RouteRegister& routes) { reloads.RegisterRoutes(routes); });
  }

  // Gives a caller whose new account is granted just this action on this scope. Each call creates
  // an account, so the tests pass a different login every time.
  Caller Holding(const std::string& login, std::string_view action, const std::string& scope) {
    const testkit::Account account = console.NewUser(login);
    accesscontrol::testkit::Grant(*graph.SQLStore, {.UserID = account.ID},
                                  {{.Action = std::string(action), .Scope = scope}});
    return console.As(account);
  }

  // Stands before reloads, which refers to it: members are destroyed in reverse order, so the
  // recorder outlives its user.
  Provisioning provisioning;
  const AdminProvisioningAPI reloads{{.AccessControl = *graph.AccessControl, .Provisioning = provisioning}};
};
WITH_AND_WITHOUT_ACCESS_CONTROL(AdminAPITest);

TEST_P(AdminAPITest, ShowsTheSettingsThatTheCallerMayRead) {
  // The expected body names only part of the answer, since the server section alone has more than
  // ten keys. The secret key must come out masked, even for the administrator.
  EXPECT_THAT(console.As(console.Admin()).Get("/api/admin/settings"), Answered(200, R"({
      "auth.ldap": {"sync_cron": "hourly"}, "server": {"domain": "wind.example.org"},
      "security": {"secret_key": "*********"}})"));

  // Each scope serves as the login too, which keeps the accounts distinct. The last one names a
  // key that does not exist: it passes the route but matches no setting.
  const std::pair<const char*, const char*> cases[] = {
      {"settings:server:domain", R"({"server":{"domain":"wind.example.org"}})"},
      {"settings:auth.ldap:sync_cron", R"({"auth.ldap":{"sync_cron":"hourly"}})"},
      {"settings:server:nothing", "{}"},
  };
  for (const auto& [scope, body] : cases) {
    const testkit::Answer answer = Holding(scope, "settings:read", scope).Get("/api/admin/settings");
    if (hasAccessControl) {
      // Compares the whole body as text, so a single key too many fails the test.
      EXPECT_EQ(answer.Body, body);
    } else {
      EXPECT_THAT(answer, Answered(403));
    }
  }
  if (hasAccessControl) {
    const json::Value section = Holding("x", "settings:read", "settings:server:*").Get("/api/admin/settings").Json();
    EXPECT_EQ(section.Members().size(), 1);
    // The configuration of the fixture sets only the domain, so the other keys show that the
    // section scope covers those that were not set there too.
    EXPECT_GT(section["server"].Members().size(), 10);
  }
}

TEST_P(AdminAPITest, CountsWhatThereIs) {
  console.NewUser("ann", "Editor");
  Caller admin = console.As(console.Admin());
  // The two users are the server's administrator and ann.
  EXPECT_THAT(admin.Get("/api/admin/stats"),
              Answered(200, R"({"orgs":1,"users":2,"admins":1,"editors":1,"viewers":0,"datasources":0})"));
  // Makes the query for the statistics fail by taking a table away. It comes last, as the store
  // stays broken afterwards.
  MUST(graph.SQLStore->NewSession(ctx).Exec("ALTER TABLE playlist RENAME TO out_of_reach"));
  EXPECT_THAT(admin.Get("/api/admin/stats"), Answered(500, R"({"message":"Failed to get admin stats from database"})"));
}

TEST_P(AdminAPITest, ReloadsWhatIsProvisioned) {
  // The third text is the message expected when the reload fails; only plugins has one of its own.
  const std::tuple<std::string, const char*, const char*> kinds[] = {
      {"dashboards", "Dashboards config reloaded", "Internal Server Error"},
      {"plugins", "Plugins config reloaded", "Failed to reload plugins config"},
      {"datasources", "Datasources config reloaded", "Internal Server Error"},
      {"notifications", "Notifications config reloaded", "Internal Server Error"},
      {"alerting", "Alerting config reloaded", "Internal Server Error"},
  };
  Caller admin = console.As(console.Admin());
  for (const auto& [kind, done, failed] : kinds) {
    const std::string path = text::Format("/api/full/api/admin/provisioning/%s/reload", kind);
    provisioning.Reloaded.clear();
    provisioning.Failure.reset();
    EXPECT_THAT(admin.Post(path), Answered(200, text::Format(R"({"message":%q})", done)));
    EXPECT_THAT(provisioning.Reloaded, ElementsAre(kind));
    provisioning.Failure = errors::New("no such folder");
    EXPECT_THAT(admin.Post(path), Answered(500, text::Format(R"({"message":%q})", failed)));
    // A cancelled reload counts as success for dashboards only; the other kinds answer 500.
    provisioning.Failure = ErrCanceled;
    EXPECT_THAT(admin.Post(path), Answered(kind == "dashboards" ? 200 : 500));

    // The failure would turn the permitted request below into a 500, and the three requests above
    // have each left an entry in the record.
    provisioning.Failure.reset();
    provisioning.Reloaded.clear();
    EXPECT_THAT(Holding("one-" + kind, "provisioning:reload", "provisioners:" + kind).Post(path),
                Answered(hasAccessControl ? 200 : 403));
    // A refused request must not reach the recorder, so without access control the count is 0.
    EXPECT_EQ(provisioning.Reloaded.size(), hasAccessControl ? 1 : 0);
    provisioning.Reloaded.clear();
    // A grant for another provisioner is refused in both variants, and the empty record shows that
    // nothing was reloaded before the refusal.
    EXPECT_THAT(Holding("not-" + kind, "provisioning:reload", "provisioners:other").Post(path), Answered(403));
    EXPECT_THAT(provisioning.Reloaded, IsEmpty());
  }
}

TEST_P(AdminAPITest, IsClosedToOtherThanServerAdministrators) {
  const std::pair<const char*, const char*> routes[] = {
      {"GET", "settings"},
      {"GET", "stats"},
      {"POST", "encryption/rotate-data-keys"},
      {"POST", "encryption/reencrypt-data-keys"},
      {"POST", "encryption/reencrypt-secrets"},
      {"POST", "encryption/rollback-secrets"},
      {"POST", "encryption/migrate-secrets/to-plugin"},
      {"POST", "encryption/migrate-secrets/from-plugin"},
      {"POST", "encryption/delete-secretsmanagerplugin-secrets"},
  };
  Caller stranger = console.Stranger();
  // An administrator of an organization, not of the server, so each route must answer 403.
  Caller orgAdmin = console.As(console.NewUser("ada", "Admin"));
  for (const auto& [method, path] : routes) {
    // With access control, the GET routes ask for a permission, and a stranger who lacks it gets
    // 403. The POST routes keep the plain administrator guard in both variants, which answers a
    // stranger with 401.
    const bool needsPermission = hasAccessControl && std::string_view(method) == "GET";
    EXPECT_THAT(stranger.Do(method, std::string("/api/admin/") + path), Answered(needsPermission ? 403 : 401)) << path;
    EXPECT_THAT(orgAdmin.Do(method, std::string("/api/admin/") + path), Answered(403)) << path;
  }
}

TEST(AdminFeatures, AreListedWhereTheToggleSaysSo) {
  const std::string path = "/api/admin/settings/features";
  // Ends inside the list of toggles, so that the first case can append another one to it.
  const std::string toggles = "app_mode = development\n[feature_toggles]\nenable = topnav";
  {
    // The toggles belong to the configuration that a server starts with, so each case has its own.
    // The block ends the first server before the second one starts.
    testkit::Console console(toggles + ",showFeatureFlagsInUI");
    EXPECT_THAT(console.As(console.Admin()).Get(path), Answered(200, R"({"enabled":{"topnav":true}})"));
    EXPECT_THAT(console.As(console.NewUser("ada", "Admin")).Get(path), Answered(403));
  }
  testkit::Console console(toggles);
  // Without the toggle even the server's administrator gets 404, not 403.
  EXPECT_THAT(console.As(console.Admin()).Get(path), Answered(404));
}

}  // namespace
}  // namespace lumeris::api
