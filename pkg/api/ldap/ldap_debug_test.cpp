// Signing in through a directory and administering that, on the whole server.

#include "base/ldapclient/testkit/slapd.h"
#include "base/net/listener.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/user.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/secrecy.h"
#include "pkg/services/ldap/testkit/config.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/user/user.h"

namespace lumeris::api {
namespace {

using ldap::testkit::Mappings;
using ldap::testkit::TableFor;
using testing::HasSubstr;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

// Each test gets a server of its own with LDAP switched on, a directory to change through slapd,
// and an ldap.toml that Configure replaces. Tests change the directory or the file first, then
// sign in or call the admin API, and read the outcome from the API or from the stored account.
class LDAPTest : public testkit::ConsoleTest {
 protected:
  // The base starts before slapd exists, so its settings can only switch LDAP on. The file with
  // the port has to wait for the body, when the members are ready.
  LDAPTest() : ConsoleTest(text::Concat("app_mode = development\n", ldap::testkit::Enabled)) {
    Configure(text::Concat(table, Mappings));
  }

  // Replaces the whole file. Logins take up the new text without a reload, whereas the admin API
  // keeps to the last reload once there has been one.
  void Configure(std::string_view text) const { console.Folder.Write("ldap.toml", text); }

  // Relies on the directory's passwords being the name plus "-secret". The browser returned holds
  // the session, so a test can later check whether that has ended.
  Caller SignedIn(const std::string& name) {
    Caller browser = console.Stranger();
    EXPECT_THAT(browser.LogIn(name, name + "-secret"), Answered(200));
    return browser;
  }

  // Takes a new browser for each try, so no earlier session can influence the status.
  int StatusOfLogin(std::string_view name, std::string_view password) {
    Caller browser = console.Stranger();
    return browser.LogIn(name, password).Status;
  }

  // Asks the user service rather than the API, which lets a test see an account that is disabled
  // or missing.
  Result<user::SignedInUser> Stored(const std::string& login) const {
    return console.Services().Users->GetSignedInUser(ctx, {.Login = login});
  }

  testkit::Answer Sync(int64_t id) { return admin.Post(text::Format("/api/admin/ldap/sync/%d", id)); }

  // Changes the directory only; the account follows at the next login or sync. Bob stays in
  // cn=editors too, so his later Admin role also shows which of two matching groups counts.
  void MakeBobAnAdmin() const {
    slapd.Modify(
        "dn: uid=bob,ou=people,dc=example,dc=org\nchangetype: modify\nreplace: mail\nmail: robert@example.org\n\n"
        "dn: cn=Admins,ou=groups,dc=example,dc=org\nchangetype: modify\n"
        "add: member\nmember: uid=bob,ou=people,dc=example,dc=org\n");
  }

  // Has to stay above table, which needs its port: members are initialised in the order of
  // declaration.
  ldapclient::testkit::Slapd slapd;
  // The settings of one server without group mappings. In TOML a key belongs to the table opened
  // last, so mappings appended to several servers apply to the last one only.
  const std::string table = TableFor(slapd.Port);
  Caller admin = console.As(console.Admin());
};
// TEST_P bodies run only for an instantiated suite. LDAPRoutes below is a plain TEST and starts
// its own consoles.
ON_ALL_DATABASES(LDAPTest);

TEST_P(LDAPTest, SignsTheSameUserInTwiceWithTheRoleOfTheDirectory) {
  // Has to precede the first login, so that the search for passwords at the end covers the log of
  // them all.
  const testkit::LogCapture capture;
  EXPECT_THAT(SignedIn("bob").Get("/api/login/ping"), Answered(200));
  const user::SignedInUser first = MUST(Stored("bob"));
  EXPECT_EQ(first.OrgRole, roletype::RoleEditor);
  EXPECT_EQ(first.Name, "Bob Ray");
  EXPECT_THAT(SignedIn("bob").Get("/api/admin/ldap/status"), Answered(403));

  MakeBobAnAdmin();
  // The capitals must lead to the account stored as "bob": the same UserID proves that no second
  // one was made, while role and address follow the directory.
  EXPECT_EQ(StatusOfLogin("BOB", "bob-secret"), 200);
  const user::SignedInUser second = MUST(Stored("bob"));
  EXPECT_EQ(second.UserID, first.UserID);
  EXPECT_EQ(second.OrgRole, roletype::RoleAdmin);
  EXPECT_EQ(second.Email, "robert@example.org");
  // Ann has not signed in before in this test, so basic authentication alone must take her through
  // the directory and give her the rights of a server administrator.
  EXPECT_THAT(console.Stranger().WithBasicAuth("ann", "ann-secret").Get("/api/admin/ldap/status"), Answered(200));

  // A wrong password and a user without any mapped role get the same 401, and eve's attempt must
  // leave no account behind.
  EXPECT_EQ(StatusOfLogin("bob", "wrong-secret"), 401);
  EXPECT_EQ(StatusOfLogin("eve", "eve-secret"), 401);
  EXPECT_FAILS(Stored("eve"), user::ErrUserNotFound);

  EXPECT_THAT(admin.Get("/api/admin/ldap/bob"), Answered(200));
  // Spoils the password the server itself binds with. Bob's own is right, yet he sees a plain 401;
  // only the log tells the reason.
  Configure(text::ReplaceAll(table, "reader-secret", "stale-secret"));
  EXPECT_EQ(StatusOfLogin("bob", "bob-secret"), 401);
  EXPECT_EQ(capture.Find("Cannot authenticate admin user in LDAP. Verify bind configuration").size(), 1);
  // Makes sure that lines about users found are captured at all, or the check for secrets could
  // pass on an empty log.
  EXPECT_THAT(capture.Lines(), testing::Contains(HasSubstr("LDAP users found")));
  testkit::ExpectKeptSecret({"ann-secret", "bob-secret", "eve-secret", "wrong-secret", "reader-secret", "stale-secret"},
                            console, capture);
}

TEST_P(LDAPTest, ABrokenFileOrServerFailsThatLoginOnly) {
  const testkit::Account local = console.NewUser("local");
  // Not valid TOML, so logins that need the directory fail with 500 while a local account still
  // gets in.
  Configure("[[[");
  EXPECT_EQ(StatusOfLogin("bob", "bob-secret"), 500);
  EXPECT_EQ(StatusOfLogin(local.Login, local.Password), 200);

  // Five tries block the name even while no LDAP server answers, or local passwords could be guessed without end.
  Configure(TableFor(testkit::FreePort()));
  // The failure with the broken file counts as the first try: 1 + 4 makes five, and the sixth is
  // turned away with 401 before any server matters.
  for (const int status : {500, 500, 500, 500, 401}) {
    EXPECT_EQ(StatusOfLogin("bob", "bob-secret"), status);
  }
  // Takes the clock past the block, or bob's login below would still be refused.
  console.Clock.Advance(6min);

  // Accepts connections but says nothing, which leaves a login hanging instead of failing at once.
  const auto listener = MUST(net::Listen(ctx, net::Network::TCP, "127.0.0.1:0"));
  Configure(TableFor(listener->Addr().Port));
  tasks::Group waiting;
  // Runs apart because this login can't finish until the connection is closed below.
  waiting.Start([browser = console.Stranger()](const Context&) mutable -> Result<> {
    EXPECT_EQ(browser.LogIn("ann", "ann-secret").Status, 500);
    return {};
  });
  // Returns once ann's login has connected, so it is surely under way with the old file when the
  // next line replaces that.
  const std::unique_ptr<net::Conn> hanging = MUST(listener->Accept(ctx));
  Configure(TableFor(testkit::FreePort()) + table);
  // Succeeds past a server that refuses connections, and while ann's login still hangs: one login
  // must not hold up another.
  EXPECT_EQ(StatusOfLogin("bob", "bob-secret"), 200);
  // Has to come before Wait, which would otherwise wait for a login that nothing ends.
  hanging->Close();
  EXPECT_OK(waiting.Wait());
}

TEST_P(LDAPTest, ReportsTheServersOfTheFileOrOfTheLastReload) {
  const int down = testkit::FreePort();
  Configure(TableFor(down) + table);
  const std::string both = text::Format(
      R"([{"host":"127.0.0.1","port":%d,"available":false,"error":"dial tcp 127.0.0.1:%d: connect: connection refused"},
          {"host":"127.0.0.1","port":%d,"available":true,"error":""}])",
      down, down, slapd.Port);
  // Before any reload the status comes from the file as it is now. Both servers are listed in file
  // order, the one that is down with its error.
  EXPECT_THAT(admin.Get("/api/admin/ldap/status"), Answered(200, both));
  EXPECT_THAT(admin.Post("/api/admin/ldap/reload"), Says(200, "LDAP config reloaded"));

  // A file without servers goes unnoticed as long as the last good reload holds. The reload that
  // fails on it ends that, and from then on the other requests fail too.
  Configure("");
  EXPECT_THAT(admin.Get("/api/admin/ldap/status"), Answered(200, both));
  EXPECT_THAT(admin.Post("/api/admin/ldap/reload"), Says(500, "Failed to reload LDAP config"));
  const auto broken =
      Says(400, "Failed to obtain the LDAP configuration. Please verify the configuration and try again");
  EXPECT_THAT(admin.Get("/api/admin/ldap/status"), broken);
  EXPECT_THAT(Sync(1), broken);
  EXPECT_THAT(admin.Get("/api/admin/ldap/ann"), Says(400, "Failed to obtain the LDAP configuration"));
}

TEST_P(LDAPTest, ShowsWhatTheMappingsMakeOfAUser) {
  // The attributes and mappings are those of the server that knows the user.
  const std::string stranger = text::ReplaceAll(text::ReplaceAll(table, "ou=people", "ou=groups"), "givenName", "cn");
  // The first server looks in ou=groups, where ann isn't, and reads the first name from cn. Were
  // its settings used for the answer, cfgAttrValue would be "cn" rather than "givenName".
  Configure(text::Concat(stranger, table, Mappings));
  // Ann is in both groups. The admins mapping gives her role in organisation 1, so the editors
  // group, which makes bob an Editor, is listed with orgId 0 and no role.
  EXPECT_THAT(admin.Get("/api/admin/ldap/ann"), Answered(200, R"({
    "name": {"cfgAttrValue":"givenName","ldapValue":"Ann"}, "surname": {"cfgAttrValue":"sn","ldapValue":"Marie"},
    "email": {"cfgAttrValue":"mail","ldapValue":"ann@example.org"}, "login": {"cfgAttrValue":"uid","ldapValue":"ann"},
    "isZephrinAdmin": true, "isDisabled": false, "teams": null,
    "roles": [{"orgId":1,"orgName":"Main Org.","orgRole":"Admin","groupDN":"cn=admins,ou=groups,dc=example,dc=org"},
              {"orgId":0,"orgName":"","orgRole":"","groupDN":"cn=editors,ou=groups,dc=example,dc=org"}]})"));
  // Eve is known but has no role, which shows as isDisabled; isZephrinAdmin is null rather than
  // false, as no mapping decides it.
  EXPECT_THAT(admin.Get("/api/admin/ldap/eve"), Answered(200, R"({
    "name": {"ldapValue":"Eve"}, "surname": {"ldapValue":""}, "isZephrinAdmin": null, "isDisabled": true, "roles": []})"));
  EXPECT_THAT(admin.Get("/api/admin/ldap/nobody"),
              Says(404, "No user was found in the LDAP server(s) with that username"));

  // Both mappings match everyone and name organisation 2, which doesn't exist yet, so the lookup
  // fails until it is created.
  Configure(table +
            "group_mappings = [{group_dn = '*', org_id = 2, zephrin_admin = false},"
            "{group_dn = '*', org_id = 2, org_role = 'Viewer'}]");
  EXPECT_THAT(admin.Get("/api/admin/ldap/ann"), Answered(400, R"({
    "message": "An organization was not found - Please verify your LDAP configuration",
    "error": "unable to find organization with ID '2'"})"));
  // Stops the test on another ID, since the mappings above have 2 written into them.
  ASSERT_EQ(console.NewOrg("Second"), 2);
  EXPECT_THAT(admin.Get("/api/admin/ldap/ann"), Answered(200, R"({"roles": [
    {"orgName":"Second","orgRole":"","groupDN":"*"}, {"orgName":"Second","orgRole":"Viewer","groupDN":"*"},
    {"groupDN":"cn=admins,ou=groups,dc=example,dc=org"}, {"groupDN":"cn=editors,ou=groups,dc=example,dc=org"}]})"));
}

TEST_P(LDAPTest, SynchronisesAUser) {
  Caller bob = SignedIn("bob");
  const int64_t id = MUST(Stored("bob")).UserID;
  EXPECT_THAT(admin.Post("/api/admin/ldap/sync/bob"), Says(400, "id is invalid"));
  EXPECT_THAT(Sync(999), Says(404, "user not found"));
  // This eve is a local account that has not signed in through LDAP. She is refused like an
  // unknown ID, although the directory has an eve as well.
  EXPECT_THAT(Sync(console.NewUser("eve").ID), Says(404, "user not found"));

  MakeBobAnAdmin();
  EXPECT_THAT(Sync(id), Says(200, "User synced successfully"));
  EXPECT_EQ(MUST(Stored("bob")).OrgRole, roletype::RoleAdmin);

  // A server that is down may be the one that knows him.
  slapd.Modify("dn: uid=bob,ou=people,dc=example,dc=org\nchangetype: modrdn\nnewrdn: uid=gone\ndeleteoldrdn: 1\n");
  const std::string down = TableFor(testkit::FreePort());
  // Tries both orders, since neither "not found" before a failure nor after it proves that he has
  // left. He keeps his account and his session.
  for (const std::string& servers : {table + down, down + table}) {
    Configure(servers);
    EXPECT_THAT(Sync(id), Says(400, "Something went wrong while finding the user in LDAP"));
    EXPECT_THAT(admin.Get("/api/admin/ldap/bob"), Says(500, "Something went wrong while finding the user in LDAP"));
    EXPECT_THAT(bob.Get("/api/login/ping"), Answered(200));
  }

  Configure(table);
  // Now every configured server has answered without him, so the account is disabled and its
  // session ends.
  EXPECT_THAT(Sync(id), Says(400, "User not found in LDAP. Disabled the user without updating information"));
  EXPECT_TRUE(MUST(Stored("bob")).IsDisabled);
  EXPECT_THAT(bob.Get("/api/login/ping"), Answered(401));

  slapd.Modify("dn: uid=gone,ou=people,dc=example,dc=org\nchangetype: modrdn\nnewrdn: uid=bob\ndeleteoldrdn: 1\n");
  // A login through the directory enables the account again, with no help from an administrator.
  EXPECT_THAT(SignedIn("bob").Get("/api/login/ping"), Answered(200));
  EXPECT_FALSE(MUST(Stored("bob")).IsDisabled);
}

TEST_P(LDAPTest, SynchronisesAUserWhoHasMoved) {
  // Only makes the account and its link to the entry in ou=people; the browser isn't needed.
  SignedIn("bob");
  const int64_t id = MUST(Stored("bob")).UserID;
  slapd.Modify(
      "dn: uid=bob,ou=people,dc=example,dc=org\nchangetype: modrdn\nnewrdn: uid=bob\ndeleteoldrdn: 1\n"
      "newsuperior: ou=guests,dc=example,dc=org\n");
  Configure(text::Concat(text::ReplaceAll(table, "ou=people", "ou=guests"),
                         "group_mappings = [{group_dn = '*', org_role = 'Viewer'}]"));
  // The stored link still names the old place, so the sync has to find him by login. Viewer in
  // place of Editor shows that the new server's mapping was applied.
  EXPECT_THAT(Sync(id), Says(200, "User synced successfully"));
  EXPECT_EQ(MUST(Stored("bob")).OrgRole, roletype::RoleViewer);
}

TEST_P(LDAPTest, EndsTheSessionsOfWhomNoServerAdmitsAnyMore) {
  Caller bob = SignedIn("bob");
  const int64_t id = MUST(Stored("bob")).UserID;
  // Takes bob out of the only group that admits him and adds a second bob with another address
  // among the guests.
  slapd.Modify(
      "dn: cn=editors,ou=groups,dc=example,dc=org\nchangetype: modify\n"
      "delete: member\nmember: uid=bob,ou=people,dc=example,dc=org\n\n"
      "dn: uid=bob,ou=guests,dc=example,dc=org\nchangetype: add\nobjectClass: inetOrgPerson\n"
      "cn: Bob\nsn: Guest\nmail: guest@example.org\n");
  const std::string people = text::Concat(table, Mappings);
  Configure(people + TableFor(testkit::FreePort()));
  // The server that is down might admit him, so his session must survive.
  EXPECT_THAT(Sync(id), Says(400, "Something went wrong while finding the user in LDAP"));
  EXPECT_THAT(bob.Get("/api/login/ping"), Answered(200));

  // Somebody else, at first.
  Configure(text::Concat(people, text::ReplaceAll(table, "ou=people", "ou=guests"),
                         "group_mappings = [{group_dn = '*', org_role = 'Viewer'}]"));
  EXPECT_THAT(Sync(id), Says(400, "No LDAP group mapping admits the user. Ended the user's sessions"));
  EXPECT_THAT(bob.Get("/api/login/ping"), Answered(401));
  // He is still in the directory, merely without a role, so he loses his sessions but not the
  // account.
  EXPECT_FALSE(MUST(Stored("bob")).IsDisabled);

  // The address makes him the account's owner, and from then on the link does, though another may be newer.
  bob = console.As({.ID = id});
  // In the first round the address matches the account. In the second it is new, so only the link
  // made by the first sync can lead there.
  for (const std::string address : {"bob@example.org", "robert@example.org"}) {
    slapd.Modify("dn: uid=bob,ou=guests,dc=example,dc=org\nchangetype: modify\nreplace: mail\nmail: " + address + "\n");
    EXPECT_THAT(Sync(id), Says(200, "User synced successfully"));
    EXPECT_EQ(MUST(Stored("bob")).Email, address);
    // Adds a newer link to the entry in ou=people, which the next sync must not prefer.
    MUST(console.Services().AuthInfo->SetAuthInfo(ctx, {"ldap", "uid=bob,ou=people,dc=example,dc=org", id}));
  }
  EXPECT_EQ(MUST(Stored("bob")).OrgRole, roletype::RoleViewer);
  EXPECT_THAT(bob.Get("/api/login/ping"), Answered(200));
}

TEST_P(LDAPTest, NeverDisablesTheFirstAdministrator) {
  const int64_t id = console.Admin().ID;
  // Without this link the sync would stop at "user not found", as for a local account, and not
  // reach the refusal.
  MUST(console.Services().AuthInfo->SetAuthInfo(ctx, {.AuthModule = "ldap", .AuthId = "uid=admin", .UserId = id}));
  EXPECT_THAT(Sync(id), Says(400, R"(Refusing to sync Ardentix lumeris super admin "admin" - it would be disabled)"));
  EXPECT_FALSE(MUST(Stored("admin")).IsDisabled);
  EXPECT_THAT(admin.Get("/api/login/ping"), Answered(200));
}

TEST(LDAPRoutes, AreForServerAdministratorsAndNeedLDAP) {
  // Neither text enables LDAP; the second also switches RBAC off, so the routes are checked under
  // both kinds of access control.
  for (const char* settings : {"", "[rbac]\nenabled = false"}) {
    testkit::Console console(settings);
    Caller admin = console.As(console.Admin());
    Caller orgAdmin = console.As(console.NewUser("olga", "Admin"));
    for (const auto& [method, path] :
         {std::pair{"POST", "reload"}, {"POST", "sync/1"}, {"GET", "ann"}, {"GET", "status"}}) {
      const std::string target = text::Concat("/api/admin/ldap/", path);
      EXPECT_THAT(admin.Do(method, target), Says(400, "LDAP is not enabled")) << target;
      // An administrator of an organisation gets 403, not the 400 about LDAP: the rights are
      // checked first.
      EXPECT_THAT(orgAdmin.Do(method, target), Answered(403)) << target;
    }
  }
}

}  // namespace
}  // namespace lumeris::api
