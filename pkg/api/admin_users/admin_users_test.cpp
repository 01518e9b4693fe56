#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/user_token_service.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/user/user.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

const std::string Root = "/api/admin/users";

std::string Path(int64_t id, std::string_view rest = "") {
  return text::Format("%s/%d%s", Root, id, rest);
}

class AdminUsersAPITest : public testkit::ConsoleTest {
 protected:
  explicit AdminUsersAPITest(std::string settings = "") : ConsoleTest(std::move(settings)) {}

  int SignInAs(std::string_view login, std::string_view password) {
    return console.Stranger().WithBasicAuth(login, password).Get("/api/user/").Status;
  }

  int64_t SessionOf(const Caller& browser) {
    return MUST(graph.AuthTokens->LookupToken(ctx, browser.Cookies.at("zephrin_session"))).Id;
  }

  wiring::Graph& graph = console.Services();
  const Account root = console.Admin();
  const Account ann = console.NewUser("ann");
  Caller admin = console.As(root);
};
ON_ALL_DATABASES(AdminUsersAPITest);

TEST_P(AdminUsersAPITest, CreatesUsersWhoCanSignIn) {
  const int64_t other = console.NewOrg("Other");
  const struct {
    std::string body;
    int status;
    const char* message;
  } cases[] = {
      {R"({"email":" bea@example.org ","password":"abcd"})", 200, "User created"},
      {text::Format(R"({"login":"cem","name":"Cem","password":"abcd","orgId":%d})", other), 200, "User created"},
      {R"({"login":" ","email":"","password":"abcd"})", 400, "Validation error, need specify either username or email"},
      {R"({"login":"dan","password":"abc"})", 400, "Password is missing or too short"},
      {R"({"login":"dan"})", 400, "bad request data"},
      {R"({"login":"dan","password":"abcd","orgId":99})", 400, "organization not found"},
      {R"({"email":" ann@example.org","password":"abcd"})", 412,
       "User with email 'ann@example.org' or username '' already exists"},
  };
  for (const auto& [body, status, message] : cases) {
    EXPECT_THAT(admin.Post(Root, body), Says(status, message)) << body;
  }
  EXPECT_EQ(graph.Metrics->ApiAdminUserCreated.Value(), 2);
  EXPECT_EQ(SignInAs("bea@example.org", "abcd"), 200);
  EXPECT_THAT(admin.Get("/api/users/lookup?loginOrEmail=bea@example.org"),
              Answered(200, R"({"login":"bea@example.org","email":"bea@example.org","orgId":1})"));
  EXPECT_THAT(admin.Get("/api/users/lookup?loginOrEmail=cem"),
              Answered(200, text::Format(R"({"name":"Cem","orgId":%d})", other)));
}

TEST_P(AdminUsersAPITest, ManagesAnAccountUntilItsEnd) {
  Caller browser = console.As(ann);
  const auto isSignedIn = [&] { return browser.Get("/api/user/").Status == 200; };

  EXPECT_THAT(admin.Put(Path(ann.ID, "/password"), R"({"password":"new!"})"), Says(200, "User password updated"));
  EXPECT_EQ(SignInAs("ann", "new!"), 200);
  EXPECT_EQ(SignInAs("ann", ann.Password), 401);

  EXPECT_THAT(admin.Put(Path(ann.ID, "/permissions"), R"({"isZephrinAdmin":true})"),
              Says(200, "User permissions updated"));
  EXPECT_TRUE(MUST(graph.Users->GetByID(ctx, {ann.ID})).IsAdmin);
  EXPECT_THAT(admin.Put(Path(ann.ID, "/permissions"), "{}"), Says(200, "User permissions updated"));
  EXPECT_FALSE(MUST(graph.Users->GetByID(ctx, {ann.ID})).IsAdmin);

  EXPECT_THAT(admin.Get(Path(ann.ID, "/auth-tokens")),
              Answered(200, text::Format(R"([{"id":%d,"isActive":false}])", SessionOf(browser))));
  const std::string session = text::Format(R"({"authTokenId":%d})", SessionOf(browser));
  EXPECT_THAT(admin.Post(Path(root.ID, "/revoke-auth-token"), session), Says(404, "User auth token not found"));
  EXPECT_TRUE(isSignedIn());
  EXPECT_THAT(admin.Post(Path(ann.ID, "/revoke-auth-token"), session), Says(200, "User auth token revoked"));
  EXPECT_FALSE(isSignedIn());

  browser = console.As(ann);
  EXPECT_THAT(admin.Post(Path(ann.ID, "/logout")), Says(200, "User logged out"));
  EXPECT_FALSE(isSignedIn());

  browser = console.As(ann);
  EXPECT_THAT(admin.Post(Path(ann.ID, "/disable")), Says(200, "User disabled"));
  EXPECT_EQ(SignInAs("ann", "new!"), 401);
  browser = console.As(ann);  // Its login was under way.
  EXPECT_THAT(admin.Post(Path(ann.ID, "/enable")), Says(200, "User enabled"));
  EXPECT_EQ(SignInAs("ann", "new!"), 200);
  EXPECT_FALSE(isSignedIn());  // The sessions stay ended.
  browser = console.As(ann);
  EXPECT_THAT(admin.Post(Path(ann.ID, "/enable")), Says(200, "User enabled"));
  EXPECT_TRUE(isSignedIn());

  EXPECT_THAT(admin.Delete(Path(ann.ID)), Says(200, "User deleted"));
  EXPECT_EQ(SignInAs("ann", "new!"), 401);
}

TEST_P(AdminUsersAPITest, RefusesWhatCannotBe) {
  const Account eve = console.NewUser("eve");
  sqlstore::testkit::InsertRow(dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore), "user_auth",
                               {{"user_id", eve.ID}, {"auth_module", "ldap"}, {"created", console.Clock.Now()}});
  const struct {
    const char* method;
    std::string path;
    const char* body;
    int status;
    const char* message;
  } cases[] = {
      {"PUT", Path(ann.ID, "/password"), R"({"password":"abc"})", 400, "New password too short"},
      {"PUT", Path(999, "/password"), R"({"password":"abcd"})", 500, "Could not read user from database"},
      {"PUT", Path(root.ID, "/permissions"), R"({"isZephrinAdmin":false})", 400, "cannot remove last Lumeris admin"},
      {"DELETE", Path(root.ID), "", 400, "cannot remove last Lumeris admin"},
      {"DELETE", Path(999), "", 404, "user not found"},
      {"POST", Path(999, "/disable"), "", 404, "user not found"},
      {"POST", Path(999, "/enable"), "", 404, "user not found"},
      {"POST", Path(eve.ID, "/disable"), "", 500, "Could not disable external user"},
      {"POST", Path(eve.ID, "/enable"), "", 500, "Could not enable external user"},
      {"POST", Path(root.ID, "/logout"), "", 400, "You cannot logout yourself"},
      {"POST", Path(999, "/logout"), "", 404, "User not found"},
      {"GET", Path(999, "/auth-tokens"), "", 404, "User not found"},
      {"DELETE", Root + "/x", "", 400, "id is invalid"},
      {"DELETE", Root + "/9223372036854775808", "", 400, "id is invalid"},
  };
  for (const auto& [method, path, body, status, message] : cases) {
    EXPECT_THAT(admin.Do(method, path, body), Says(status, message)) << method << " " << path;
  }
  EXPECT_TRUE(MUST(graph.Users->GetByID(ctx, {root.ID})).IsAdmin);
  EXPECT_FALSE(MUST(graph.Users->GetByID(ctx, {eve.ID})).IsDisabled);
}

const struct {
  const char* method;
  const char* path;
  const char* action;
} Routes[] = {
    {"POST", "", "users:create"},
    {"PUT", "/password", "users.password:write"},
    {"PUT", "/permissions", "users.permissions:write"},
    {"DELETE", "", "users:delete"},
    {"POST", "/disable", "users:disable"},
    {"POST", "/enable", "users:enable"},
    {"POST", "/logout", "users:logout"},
    {"GET", "/auth-tokens", "users.authtoken:read"},
    {"POST", "/revoke-auth-token", "users.authtoken:write"},
};

TEST_P(AdminUsersAPITest, EachRouteNeedsItsAction) {
  Caller chief = console.As(console.NewUser("chief", "Admin"));
  for (const auto& [method, path, action] : Routes) {
    const bool isCreation = std::string_view(action) == "users:create";
    const Answer denied = chief.Do(method, isCreation ? Root : Path(ann.ID, path), "{}");
    EXPECT_THAT(denied, Answered(403)) << action;
    EXPECT_THAT(denied.Body, HasSubstr(action));
  }
}

class LegacyAdminUsersTest : public AdminUsersAPITest {
 protected:
  LegacyAdminUsersTest() : AdminUsersAPITest("[rbac]\nenabled = false") {}
};
ON_ALL_DATABASES(LegacyAdminUsersTest);

TEST_P(LegacyAdminUsersTest, OnlyTheServersAdministratorsManageAccounts) {
  Caller chief = console.As(console.NewUser("chief", "Admin"));
  for (const auto& [method, path, action] : Routes) {
    const std::string target = std::string_view(action) == "users:create" ? Root : Path(ann.ID, path);
    EXPECT_THAT(chief.Do(method, target, "{}"), Says(403, "Permission denied")) << action;
    EXPECT_THAT(console.Stranger().Do(method, target, "{}"), Says(401, "Unauthorized")) << action;
  }
  EXPECT_THAT(admin.Post(Root, R"({"login":"bea","password":"abcd"})"), Says(200, "User created"));
  EXPECT_THAT(admin.Delete(Path(ann.ID)), Says(200, "User deleted"));
}

}  // namespace
}  // namespace lumeris::api
