#include "pkg/services/user/user.h"

#include "base/text/strings.h"
#include "pkg/models/org.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/org/org.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/team/team.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testing::Not;
using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

std::string Path(int64_t id, std::string_view rest = "") {
  return text::Format("/api/users/%d%s", id, rest);
}

class UserAPITest : public testkit::ConsoleTest {
 protected:
  explicit UserAPITest(std::string settings = "") : ConsoleTest(std::move(settings)) {}

  void Link(const Account& account, std::string_view authModule) {
    console.Clock.Advance(1s);
    sqlstore::testkit::InsertRow(
        dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore), "user_auth",
        {{"user_id", account.ID}, {"auth_module", authModule}, {"created", console.Clock.Now()}});
  }

  wiring::Graph& graph = console.Services();
  const Account ann = console.NewUser("ann");
  Caller browser = console.As(ann);
  Caller admin = console.As(console.Admin());
};
ON_ALL_DATABASES(UserAPITest);

TEST_P(UserAPITest, ShowsProfiles) {
  const std::string profile = text::Format(
      R"({"id":%d,"login":"ann","email":"ann@example.org","orgId":1,"isZephrinAdmin":false,"isDisabled":false,)"
      R"("isExternal":false,"authLabels":[],"avatarUrl":"/public/img/user_profile.png"})",
      ann.ID);
  EXPECT_THAT(browser.Get("/api/user/"), Answered(200, profile));
  EXPECT_THAT(admin.Get(Path(ann.ID)), Answered(200, profile));
  EXPECT_THAT(admin.Get(Path(ann.ID)).Body, Not(HasSubstr("accessControl")));
  EXPECT_THAT(admin.Get(Path(ann.ID, "?accesscontrol=true")),
              Answered(200, R"({"accessControl":{"users:read":true,"users:write":true}})"));

  for (const auto& [authModule, label] : {std::pair("ldap", "LDAP"), std::pair("oauth_catalog_portal", "")}) {
    Link(ann, authModule);
    EXPECT_THAT(browser.Get("/api/user/"),
                Answered(200, text::Format(R"({"isExternal":true,"authLabels":[%q]})", label)));
  }

  // The look-up tells only what is in the account itself.
  ASSERT_OK(graph.Users->Disable(ctx, {.UserId = ann.ID, .IsDisabled = true}));
  EXPECT_THAT(admin.Get(Path(ann.ID)), Answered(200, R"({"isDisabled":true})"));
  for (const char* name : {"ann", "ann@example.org"}) {
    EXPECT_THAT(admin.Get(text::Concat("/api/users/lookup?loginOrEmail=", name)),
                Answered(200, R"({"login":"ann","isDisabled":false,"isExternal":false,"authLabels":null,
                                  "avatarUrl":""})"));
  }
  EXPECT_THAT(admin.Get("/api/users/lookup"), Says(404, "user not found"));
  EXPECT_THAT(admin.Get(Path(999)), Says(404, "user not found"));
  EXPECT_THAT(admin.Get("/api/users/x"), Says(400, "id is invalid"));
}

TEST_P(UserAPITest, FindsUsers) {
  EXPECT_THAT(admin.Get("/api/users?query=an"), Answered(200, R"([{"login":"ann"}])"));
  EXPECT_THAT(admin.Get("/api/users/search?perpage=1&page=2"),
              Answered(200, R"({"totalCount":2,"page":2,"perPage":1,"users":[{"login":"ann"}]})"));
}

TEST_P(UserAPITest, ChangesAnAccount) {
  const struct {
    const char* body;
    int status;
    const char* message;
    const char* profile;
  } cases[] = {
      {R"({"name":"Ann","login":" annie "})", 200, "User updated",
       R"({"name":"Ann","login":"annie","email":"ann@example.org"})"},
      {R"({"email":" ann@example.net ","theme":"dark"})", 200, "User updated",
       R"({"name":"Ann","login":"ann@example.net","email":"ann@example.net","theme":"dark"})"},
      {R"({"name":"Bea","login":" "})", 400, "Validation error, need to specify either username or email",
       R"({"name":"Ann"})"},
      {R"({"name":5})", 400, "bad request data", R"({"name":"Ann"})"},
      {R"({"name":"Bea","login":"admin"})", 500, "Failed to update user", R"({"name":"Ann"})"},
  };
  for (const auto& [body, status, message, profile] : cases) {
    EXPECT_THAT(browser.Put("/api/user/", body), Says(status, message)) << body;
    EXPECT_THAT(admin.Get(Path(ann.ID)), Answered(200, profile)) << body;
  }
  EXPECT_THAT(admin.Put(Path(ann.ID), R"({"login":"ann"})"), Says(200, "User updated"));

  Link(ann, "jwt");
  for (const auto& answer : {browser.Put("/api/user/", R"({"login":"ann","theme":"light"})"),
                             admin.Put(Path(ann.ID), R"({"login":"ann","theme":"light"})")}) {
    EXPECT_THAT(answer, Says(403, "User info cannot be updated for external Users"));
  }
  EXPECT_THAT(admin.Get(Path(ann.ID)), Answered(200, R"({"login":"ann","theme":"dark"})"));
}

TEST_P(UserAPITest, NobodyGetsWhatIsMeantForAnothersLogin) {
  const Account carl = console.NewUser("carl@example.org");
  const std::string taking = R"({"login":"ann","email":"carl@example.org"})";
  EXPECT_THAT(browser.Put("/api/user/", taking), Says(409, "Update would result in user login conflict"));
  EXPECT_THAT(console.Stranger().WithBasicAuth(carl.Login, carl.Password).Get("/api/user/"), Answered(200));
  EXPECT_THAT(admin.Get("/api/users/lookup?loginOrEmail=carl@example.org"),
              Answered(200, text::Format(R"({"id":%d})", carl.ID)));

  EXPECT_THAT(admin.Put(Path(console.Admin().ID), R"({"login":"admin","email":"carl@example.org"})"), Answered(409));
  EXPECT_THAT(admin.Put(Path(ann.ID), taking), Says(200, "User updated"));
}

TEST_P(UserAPITest, APasswordIsChangedByWhoKnowsTheOldOne) {
  const auto change = [&](std::string_view from, std::string_view to) {
    return browser.Put("/api/user/password", text::Format(R"({"oldPassword":%q,"newPassword":%q})", from, to));
  };
  const auto signIn = [&](std::string_view password) {
    return console.Stranger().WithBasicAuth("ann", password).Get("/api/user/").Status;
  };
  EXPECT_THAT(change("wrong", "1"), Says(401, "Invalid old password"));
  EXPECT_THAT(change(ann.Password, "1234"), Says(400, "New password is too short"));
  EXPECT_EQ(signIn(ann.Password), 200);
  EXPECT_THAT(change(ann.Password, "12345"), Says(200, "User password changed"));
  EXPECT_EQ(signIn("12345"), 200);
  EXPECT_EQ(signIn(ann.Password), 401);

  Link(ann, "oauth_github");
  EXPECT_THAT(change("12345", "123456"), Says(200, "User password changed"));
  Link(ann, "ldap");
  EXPECT_THAT(change("wrong", "1234567"), Says(400, "Not allowed to reset password for LDAP or Auth Proxy user"));
}

TEST_P(UserAPITest, SwitchesOnlyToOwnOrganisations) {
  const int64_t own = console.NewOrg("Own");
  const int64_t foreign = console.NewOrg("Foreign");
  ASSERT_OK(graph.Orgs->AddOrgUser(ctx, {.Role = roletype::RoleEditor, .OrgId = own, .UserId = ann.ID}));
  const std::string orgs = text::Format(
      R"([{"orgId":1,"name":"Main Org.","role":"Viewer"},{"orgId":%d,"name":"Own","role":"Editor"}])", own);
  EXPECT_THAT(browser.Get("/api/user/orgs"), Answered(200, orgs));
  EXPECT_THAT(admin.Get(Path(ann.ID, "/orgs")), Answered(200, orgs));
  EXPECT_EQ(admin.Get(Path(999, "/orgs")).Body, "[]");

  const auto current = [&] { return MUST(graph.Users->GetByID(ctx, {ann.ID})).OrgID; };
  const std::string changed = "Active organization changed";
  EXPECT_THAT(browser.Post(text::Format("/api/user/using/%d", own)), Says(200, changed));
  EXPECT_THAT(browser.Get("/api/user/"), Answered(200, text::Format(R"({"orgId":%d})", own)));
  EXPECT_THAT(admin.Post(Path(ann.ID, "/using/1")), Says(200, changed));
  EXPECT_EQ(current(), 1);
  EXPECT_THAT(browser.Get(text::Format("/profile/switch-org/%d", own)), testkit::RedirectedTo("/"));
  EXPECT_EQ(current(), own);

  EXPECT_THAT(browser.Post(text::Format("/api/user/using/%d", foreign)), Says(401, "Not a valid organization"));
  EXPECT_THAT(admin.Post(Path(ann.ID, text::Format("/using/%d", foreign))), Says(401, "Not a valid organization"));
  EXPECT_THAT(browser.Get(text::Format("/profile/switch-org/%d", foreign)), Answered(404));
  EXPECT_THAT(browser.Get("/profile/switch-org/x"), Says(400, "id is invalid"));
  EXPECT_EQ(current(), own);
}

TEST_P(UserAPITest, ListsTheTeamsOfTheCurrentOrganisation) {
  const int64_t other = console.NewOrg("Other");
  for (const auto& [name, orgID] : {std::pair<const char*, int64_t>("crew", 1), {"foreign", other}}) {
    const int64_t team = MUST(graph.Teams->CreateTeam(ctx, name, "", orgID)).Id;
    ASSERT_OK(graph.Teams->AddTeamMember(ann.ID, orgID, team, false, models::PermissionType::None));
  }
  EXPECT_THAT(admin.Get(Path(ann.ID, "/teams")),
              Answered(200, R"([{"name":"crew","memberCount":1,"avatarUrl":"/public/img/user_profile.png"}])"));
  EXPECT_EQ(browser.Get("/api/user/teams").Body, "[]");  // Nobody has allowed her to read the team.
}

TEST_P(UserAPITest, HelpFlagsAddUpUntilTheyAreCleared) {
  // The front end names the organisation, for which the caller's record comes from a cache.
  Caller frontEnd = browser.With("X-Zephrin-Org-Id", "1");
  const std::pair<const char*, const char*> steps[] = {
      {"4", "4"}, {"1", "5"}, {"-9223372036854775808", "9223372036854775813"}};
  for (const auto& [flag, all] : steps) {
    EXPECT_THAT(frontEnd.Put(text::Concat("/api/user/helpflags/", flag)),
                Answered(200, text::Format(R"({"message":"Help flag set","helpFlags1":%s})", all)));
  }
  EXPECT_EQ(MUST(graph.Users->GetByID(ctx, {ann.ID})).HelpFlags1.Bits, 9223372036854775813U);
  EXPECT_THAT(frontEnd.Get("/api/user/helpflags/clear"),
              Answered(200, R"({"message":"Help flag set","helpFlags1":0})"));
  EXPECT_EQ(MUST(graph.Users->GetByID(ctx, {ann.ID})).HelpFlags1.Bits, 0U);
}

/// The routes to other users' accounts, with the action that each needs.
const struct {
  const char* method;
  const char* path;
  const char* action;
} Routes[] = {
    {"GET", "", "users:read"},       {"GET", "/search", "users:read"},         {"GET", "/lookup", "users:read"},
    {"GET", "/{id}", "users:read"},  {"GET", "/{id}/teams", "users:read"},     {"GET", "/{id}/orgs", "users:read"},
    {"PUT", "/{id}", "users:write"}, {"POST", "/{id}/using/1", "users:write"},
};

TEST_P(UserAPITest, OtherAccountsNeedPermissions) {
  Caller chief = console.As(console.NewUser("chief", "Admin"));
  for (const auto& [method, path, action] : Routes) {
    const std::string target = "/api/users" + text::ReplaceAll(path, "{id}", std::to_string(ann.ID));
    const Answer denied = chief.Do(method, target, "{}");
    EXPECT_THAT(denied, Answered(403)) << method << target;
    EXPECT_THAT(denied.Body, HasSubstr(action));
    EXPECT_THAT(console.Stranger().Do(method, target, "{}"), Answered(401)) << method << target;
  }
}

TEST_P(UserAPITest, PasswordManagersAreLedToThePage) {
  EXPECT_THAT(console.Stranger().Get("/.well-known/change-password"), testkit::RedirectedTo("/profile/password"));
}

class LegacyUserTest : public UserAPITest {
 protected:
  LegacyUserTest() : UserAPITest("[rbac]\nenabled = false\n[auth.anonymous]\nenabled = true") {}
};
ON_ALL_DATABASES(LegacyUserTest);

TEST_P(LegacyUserTest, OtherAccountsAreForTheServersAdministrators) {
  Caller chief = console.As(console.NewUser("chief", "Admin"));
  for (const auto& [method, path, action] : Routes) {
    const std::string target = "/api/users" + text::ReplaceAll(path, "{id}", std::to_string(ann.ID));
    EXPECT_THAT(chief.Do(method, target, "{}"), Answered(403)) << method << target;
  }
  EXPECT_THAT(admin.Get(Path(ann.ID, "?accesscontrol=true")), Answered(200, R"({"login":"ann"})"));
  EXPECT_THAT(console.Stranger().Get("/api/user/"), Answered(401));
}

class AuthProxyUserTest : public UserAPITest {
 protected:
  AuthProxyUserTest() : UserAPITest("[auth.proxy]\nenabled = true\nheader_property = email") {}
};
ON_ALL_DATABASES(AuthProxyUserTest);

TEST_P(AuthProxyUserTest, UsersKeepThePropertyByWhichTheProxyKnowsThem) {
  EXPECT_THAT(browser.Put("/api/user/", R"({"login":"annie","email":" ann@example.org "})"), Says(200, "User updated"));
  EXPECT_THAT(browser.Put("/api/user/", R"({"login":"annie","email":"ann@example.net"})"),
              Says(400, "Not allowed to change email when auth proxy is using email property"));
  EXPECT_THAT(admin.Put(Path(ann.ID), R"({"login":"ann","email":"ann@example.net"})"), Says(200, "User updated"));
}

}  // namespace
}  // namespace lumeris::api
