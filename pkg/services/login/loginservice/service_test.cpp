/*
 * Tests the login service against a real store, through the services that a test console wires
 * together. Each test shapes the identity `ann` as a source would report it, calls UpsertUser, and
 * then reads users, roles and links back to see what was written. Some tests change the tables or
 * the configuration first, to force a race, a refusal or a failure halfway. The steps within a
 * test build on each other, so their order matters.
 */
#include "base/http/testkit/recorder.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/org.h"
#include "pkg/models/org_user.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/login/login.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::loginservice {
namespace {

using models::ExternalUserInfo;
using roletype::RoleAdmin;
using roletype::RoleEditor;
using roletype::RoleViewer;
using testing::ElementsAre;
using testing::Pair;
using testkit::MainOrgID;

// Names an organisation that the source lists and the store doesn't have; GrantRoles has to skip
// it.
constexpr int64_t MissingOrgID = -5;

class LoginServiceTest : public testkit::ConsoleTest {
 protected:
  // Passes no lookup parameters, so an existing user can be found by the link alone, and no
  // ReqContext, so the quota isn't checked.
  Result<user::User> Upsert() { return logins.UpsertUser(ctx, {.ExternalUser = ann, .SignupAllowed = true}); }

  // Reads the user afresh, because the one that UpsertUser returns was changed in memory and
  // doesn't prove what was stored.
  user::User Stored(int64_t id) { return MUST(graph.Users->GetByID(ctx, {id})); }

  // The map sorts by organisation id, so ElementsAre must list its pairs in that order.
  std::map<int64_t, roletype::RoleType> RolesOf(int64_t userID) {
    std::map<int64_t, roletype::RoleType> roles;
    for (const models::UserOrgDTO& membership : MUST(graph.SQLStore->GetUserOrgList(ctx, {userID}))) {
      roles[membership.OrgId] = membership.Role;
    }
    return roles;
  }

  template <class... Args>
  int64_t Exec(std::string_view statement, const Args&... args) {
    return MUST(graph.SQLStore->FromSession(ctx,
                                            [&](db::DBSession& session) { return session.Exec(statement, args...); }))
        .RowsAffected;
  }

  wiring::Graph& graph = console.Services();
  Service& logins = *graph.LoginService;
  // Has no Login, so a sign-up uses the address. The fixture is made anew for each test, so
  // changes to it don't carry over.
  ExternalUserInfo ann{.AuthModule = "oauth_okta", .AuthId = "42", .Email = "ann@example.org", .Name = "Ann"};
};
ON_ALL_DATABASES(LoginServiceTest);

TEST_P(LoginServiceTest, SignsUpOnceAndThenFollowsTheSource) {
  // An unknown user is refused here because SignupAllowed is left at false.
  EXPECT_FAILS(logins.UpsertUser(ctx, {.ExternalUser = ann}), ErrSignupNotAllowed);
  ann.OAuthToken = {.AccessToken = "first"};
  const user::User made = MUST(Upsert());
  EXPECT_EQ(made.Login, "ann@example.org");
  EXPECT_THAT(RolesOf(made.ID), ElementsAre(Pair(MainOrgID, RoleViewer)));
  EXPECT_EQ(MUST(graph.AuthInfo->GetAuthInfo(ctx, {.UserId = made.ID})).OAuthAccessToken, "first");

  ann.OAuthToken = {.AccessToken = "second"};
  ann.Login = "ann";
  ann.Email = "Ann@example.org";
  // An empty name means that the source says nothing, so "Ann" must survive, while the login and
  // the address change.
  ann.Name = "";
  // Signup isn't allowed in this call, which shows that a known user doesn't need it. The returned
  // user and the stored one must agree.
  for (const user::User& user : {MUST(logins.UpsertUser(ctx, {.ExternalUser = ann})), Stored(made.ID)}) {
    EXPECT_EQ(std::tie(user.ID, user.Login, user.Email, user.Name),
              std::tuple(made.ID, "ann", "Ann@example.org", "Ann"));
  }
  EXPECT_EQ(MUST(graph.AuthInfo->GetAuthInfo(ctx, {.UserId = made.ID})).OAuthAccessToken, "second");

  // No link has the id 43, so this goes to a sign-up, which meets the login and address already
  // taken. Without a login in the lookup parameters HasAppeared says no, and the error isn't
  // retried.
  ann.AuthId = "43";
  EXPECT_FAILS(Upsert(), user::ErrUserAlreadyExists) << "another identity gets no account that exists";
  // The hook fails with the user's login as its text. Getting "ann" back shows that it ran, saw
  // the refreshed user and decided the result of the call.
  logins.SetTeamSyncFunc([](const user::User& user, const ExternalUserInfo&) { return errors::New(user.Login); });
  ann.AuthId = "42";
  EXPECT_FAILS(Upsert(), "ann");
}

TEST_P(LoginServiceTest, AnAccountThatWasMadeBeforehandIsTakenOverWhateverTheCaseOfItsLogin) {
  graph.Cfg->CaseInsensitiveLogin = true;
  const int64_t id = console.NewUser("ann").ID;
  for (const char* module : {"ldap", "oauth_okta"}) {
    ann = {.AuthModule = module, .AuthId = "cn=Ann", .Email = "Ann@example.org", .Login = "Ann"};
    const models::UserLookupParams known{.Email = ann.Email, .Login = ann.Login};
    // Signup isn't allowed, so a login that missed the existing account would fail instead of
    // making another one.
    EXPECT_EQ(MUST(logins.UpsertUser(ctx, {.ExternalUser = ann, .UserLookupParams = known})).ID, id);
    // Adopt compares by byte and passes "Ann" on as new, yet the stored login must remain "ann".
    EXPECT_EQ(Stored(id).Login, "ann");
  }
}

TEST_P(LoginServiceTest, TheFirstRequestsOfAUserMayComeAtOnce) {
  graph.Cfg->CaseInsensitiveLogin = true;
  ann = {.AuthModule = "jwt", .AuthId = "42", .Email = "ann@x", .Login = "Ann", .OrgRoles = {{MainOrgID, RoleEditor}}};
  const auto upsert = [&] {
    const models::UserLookupParams known{.Email = ann.Email, .Login = ann.Login};
    return logins.UpsertUser(ctx, {.ExternalUser = ann, .UserLookupParams = known, .SignupAllowed = true}).Status();
  };
  int64_t id = 0;
  // Plays the other request. It writes no link, so `upsert` can recognise the account only by its
  // address and login, and it skips the organisation setup, so the role checked below can only
  // come from `upsert`.
  const auto signUp = [&](const Context& inside) -> Result<> {
    id = TRY(graph.SQLStore->CreateUser(inside, {.Email = ann.Email, .Login = ann.Login, .SkipOrgSetup = true})).ID;
    return {};
  };
  EXPECT_OK(sqlstore::testkit::Race(*graph.SQLStore, signUp, upsert));
  EXPECT_THAT(RolesOf(id), ElementsAre(Pair(MainOrgID, RoleEditor)));

  const int64_t second = console.NewOrg("Second");
  ann.OrgRoles[second] = RoleViewer;
  // Adds the same membership that `upsert` is about to add, which must then accept
  // ErrUserAlreadyInOrganization as success.
  const auto add = [&](const Context& inside) {
    return graph.SQLStore->AddOrgUser(inside, {.Role = RoleViewer, .OrgId = second, .UserId = id});
  };
  EXPECT_OK(sqlstore::testkit::Race(*graph.SQLStore, add, upsert));
  EXPECT_THAT(RolesOf(id), testing::SizeIs(2));
}

TEST_P(LoginServiceTest, NoAccountIsMadeWithoutItsLink) {
  // For a while, the table takes no second link of this source.
  MUST(graph.AuthInfo->SetAuthInfo(ctx, {"oauth_okta", "1", console.Admin().ID}));
  // With one link of this module in the table, the unique index makes the next insert fail after
  // the account has been created in the same transaction.
  Exec("CREATE UNIQUE INDEX one_link ON user_auth (auth_module)");
  ann = {.OAuthToken = {{.AccessToken = "first"}}, .AuthModule = "oauth_okta", .AuthId = "42", .Login = "ann"};
  EXPECT_FALSE(Upsert());
  Exec("DELETE FROM user_auth");
  // This works only if the failed attempt left no account behind, since the login "ann" would be
  // taken. The call after it has no address to go by and must find the same user through the link.
  const int64_t id = MUST(Upsert()).ID;
  EXPECT_EQ(MUST(Upsert()).ID, id);
}

TEST_P(LoginServiceTest, ReportsATakenAddressOnce) {
  console.NewUser("bob");
  const testkit::LogCapture log;
  // The address is that of "bob" but the lookup's login is "rob", so HasAppeared takes him for
  // somebody else. A second attempt would run into the same conflict and could log the message
  // twice.
  EXPECT_FAILS(logins.UpsertUser(ctx, {.ExternalUser = {.AuthModule = "jwt", .AuthId = "7", .Email = "bob@example.org"},
                                       .UserLookupParams = {.Email = "bob@example.org", .Login = "rob"},
                                       .SignupAllowed = true}),
               user::ErrUserAlreadyExists);
  EXPECT_EQ(log.Find("Login failed. Login user's Email is already used with another user. Please change this user's "
                     "Email, change another user's Email or delete another user in Lumeris.")
                .size(),
            1);
}

TEST_P(LoginServiceTest, TheUserQuotaStopsOnlyNewUsers) {
  const int64_t known = MUST(Upsert()).ID;
  graph.Cfg->Quota.Enabled = true;
  // The console's administrator and Ann make two accounts, so a limit of 2 leaves no room for a
  // third.
  graph.Cfg->Quota.Global.User = 2;

  http::Request request;
  http::testkit::Recorder writer;
  // The quota is checked only when the command has a ReqContext, so the tests' usual Upsert
  // wouldn't reach it.
  const models::ReqContext c({}, log::New("context"));
  const web::Context::Binding binding(c, writer, request);
  const auto upsert = [&] {
    return logins.UpsertUser(ctx, {.ReqContext = &c, .ExternalUser = ann, .SignupAllowed = true});
  };
  // Ann's account exists, so the call goes through Refresh and doesn't ask for the quota.
  EXPECT_EQ(MUST(upsert()).ID, known);
  ann = {.AuthModule = "jwt", .AuthId = "bob", .Email = "bob@example.org"};
  EXPECT_FAILS(upsert(), ErrUsersQuotaReached);
}

TEST_P(LoginServiceTest, MembershipsFollowTheSource) {
  const int64_t second = console.NewOrg("Second");
  const int64_t third = console.NewOrg("Third");
  ann.OrgRoles = {{MissingOrgID, RoleAdmin}, {second, RoleViewer}, {third, RoleAdmin}};
  const int64_t id = MUST(Upsert()).ID;
  EXPECT_THAT(RolesOf(id), ElementsAre(Pair(second, RoleViewer), Pair(third, RoleAdmin)));
  // The account starts outside the listed organisations, so it gets the lowest id of those
  // granted, and the missing one doesn't count.
  EXPECT_EQ(Stored(id).OrgID, second);

  ann.OrgRoles.clear();
  MUST(Upsert());
  EXPECT_THAT(RolesOf(id), testing::SizeIs(2)) << "a source without roles has no say";

  // Ann becomes the last Admin of the third organisation, and holds a role in the second and the third.
  MUST(graph.SQLStore->RemoveOrgUser(ctx, {.UserId = console.Admin().ID, .OrgId = third}));
  for (const int64_t orgID : {second, third}) {
    Exec("INSERT INTO user_role (org_id, user_id, role_id, created) VALUES (?, ?, 77, ?)", orgID, id,
         console.Clock.Now());
  }
  // Now only the main organisation is listed. The second is removed, but the third stays because
  // Ann is its last Admin.
  ann.OrgRoles = {{MainOrgID, RoleViewer}};
  EXPECT_EQ(MUST(Upsert()).OrgID, MainOrgID);
  EXPECT_EQ(Stored(id).OrgID, MainOrgID);
  // The deleted rows are counted to see what was left: 0 in the second organisation, because the
  // role went with the membership, and 1 in the third, where the removal was refused.
  EXPECT_EQ(Exec("DELETE FROM user_role WHERE user_id = ? AND org_id = ?", id, second), 0);
  EXPECT_EQ(Exec("DELETE FROM user_role WHERE user_id = ? AND org_id = ?", id, third), 1);

  // The role in the main organisation changes in place. Leaving the third is tried and refused
  // again, without failing the login.
  ann.OrgRoles = {{MainOrgID, RoleEditor}};
  MUST(Upsert());
  EXPECT_THAT(RolesOf(id), ElementsAre(Pair(MainOrgID, RoleEditor), Pair(third, RoleAdmin)));

  // No listed organisation exists, so nothing is granted and 999 itself is handed to SetUsingOrg,
  // whose refusal ends the login.
  ann = {.AuthModule = "jwt", .AuthId = "bob", .Login = "bob", .OrgRoles = {{999, RoleViewer}}};
  EXPECT_FAILS(Upsert(), "user does not belong to org");

  ann = {.AuthModule = "jwt", .AuthId = "eve", .Login = "eve", .IsZephrinAdmin = true};
  const int64_t serverAdmin = MUST(Upsert()).ID;
  // Eve has a membership from her sign-up without roles. It is removed before SetUsingOrg refuses,
  // and the failure doesn't bring it back.
  ann.OrgRoles = {{999, RoleViewer}};
  EXPECT_FAILS(Upsert(), "user does not belong to org");
  EXPECT_THAT(RolesOf(serverAdmin), testing::IsEmpty());
}

TEST_P(LoginServiceTest, WhoseGrantsCannotGoStaysAMember) {
  ann.OrgRoles = {{MainOrgID, RoleViewer}, {console.NewOrg("Second"), RoleViewer}};
  const int64_t id = MUST(Upsert()).ID;
  ann.OrgRoles = {{MainOrgID, RoleViewer}};
  // Without its table the role can't be deleted. RemoveMembership lets only the last Admin's
  // refusal pass, so this error fails the login and the membership must still be there.
  Exec("ALTER TABLE user_role RENAME TO away");
  EXPECT_FALSE(Upsert().Ok());
  EXPECT_THAT(RolesOf(id), testing::SizeIs(2));
  Exec("ALTER TABLE away RENAME TO user_role");
  // With the table back, the same login completes the removal that failed before.
  MUST(Upsert());
  EXPECT_THAT(RolesOf(id), testing::SizeIs(1));
}

TEST_P(LoginServiceTest, TheAdministratorsFlagFollowsWhereTheSourceHasASay) {
  ann.IsZephrinAdmin = true;
  const int64_t id = MUST(Upsert()).ID;
  // Unset and false are different: unset keeps the flag that was granted, false takes it away.
  ann.IsZephrinAdmin.reset();
  MUST(Upsert());
  EXPECT_TRUE(Stored(id).IsAdmin);
  ann.IsZephrinAdmin = false;
  MUST(Upsert());
  EXPECT_FALSE(Stored(id).IsAdmin);

  // Ann becomes the only server administrator while the source still says false. Unlike the last
  // Admin of an organisation, this refusal fails the login.
  MUST(graph.SQLStore->UpdateUserPermissions(id, true));
  MUST(graph.SQLStore->UpdateUserPermissions(console.Admin().ID, false));
  EXPECT_FAILS(Upsert(), user::ErrLastServerAdmin);
}

TEST_P(LoginServiceTest, OnlyADirectoryThatAdmitsAUserEnablesThemAgain) {
  // The console's administrator has no external identity, so there is nobody to disable.
  EXPECT_FAILS(logins.DisableExternalUser(ctx, "admin"), user::ErrUserNotFound);
  const struct {
    const char* module;
    bool disabledAtSource;
    // Only the last case is enabled again: the module must be "ldap" and the source must not
    // report the user as disabled.
    bool staysDisabled;
  } cases[] = {{"oauth_okta", false, true}, {"ldap", true, true}, {"ldap", false, false}};
  for (const auto& [module, disabledAtSource, staysDisabled] : cases) {
    // "ldap" occurs twice, so the flag is part of the login to give each case its own account.
    const std::string login = text::Format("%s-%v", module, disabledAtSource);
    ann = {.AuthModule = module, .AuthId = login, .Login = login, .IsDisabled = disabledAtSource};
    const int64_t id = MUST(Upsert()).ID;
    MUST(logins.DisableExternalUser(ctx, login));
    // The first Upsert signed the user up. This one finds the account disabled and goes through
    // Refresh, where the decision is made.
    MUST(Upsert());
    EXPECT_EQ(Stored(id).IsDisabled, staysDisabled) << login;
  }
}

}  // namespace
}  // namespace lumeris::loginservice
