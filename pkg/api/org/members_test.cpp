/*
 * Drives the member routes through a test console, so that routing, guards, handlers and store are
 * checked together by their answers. The parameterised tests run on each database and repeat their
 * steps with access control on and off, because different guards decide in the two cases. The
 * plain tests cover narrower rules: who may look members up, which roles may be given, who is
 * hidden and what metadata is sent. Accounts and permissions are set up first, and the clock is
 * moved on where cached permissions have to expire.
 */
#include "pkg/api/org/members.h"

#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/user.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testing::Not;
using testkit::Account;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

// With this setting the role guards passed as fallbacks decide, instead of the permissions.
constexpr const char* AccessControlOff = "[rbac]\nenabled = false\n";

// Takes the path of the organisation without a trailing slash: `/api/org` and ID 12 give
// `/api/org/users/12`, and `/api/orgs/7` works in the same way.
std::string Member(std::string_view organisation, const Account& account) {
  return text::Format("%s/users/%d", organisation, account.ID);
}

// The parameter is the name of the database driver, which each test hands to its console.
class OrgMembersAPITest : public testing::TestWithParam<std::string_view> {};
ON_ALL_DATABASES(OrgMembersAPITest);

TEST_P(OrgMembersAPITest, AnAdministratorManagesTheMembers) {
  // The answers expected below are the same for both settings, so the steps are shared and the
  // trace tells which one failed.
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    Console console({.Driver = GetParam(), .Settings = settings});
    const int64_t labID = console.NewOrg("Lab");
    const Account vera = console.NewUser("vera");
    // He starts in Lab alone. That is why he can still be added to the main organisation below,
    // and why his account outlives his removal from it.
    const Account lars = console.NewUser("lars", "Viewer", labID);
    Caller chief = console.As(console.NewUser("adam", "Admin"));

    // Success and conflict must both name the account's ID, so the two expected bodies are built
    // from it.
    const std::string added = text::Format(R"({"message":"User added to organization","userId":%d})", lars.ID);
    const std::string isMember =
        text::Format(R"({"message":"User is already member of this organization","userId":%d})", lars.ID);
    // Names the member by email and writes the role in lower case; the listing further down shows
    // it as `Editor`.
    EXPECT_THAT(chief.Post("/api/org/users", R"({"loginOrEmail":"lars@example.org","role":"editor"})"),
                Answered(200, added));
    // This time the login is used. The refused request asks for Viewer, yet the role listed
    // afterwards is still Editor, so a conflict changes nothing.
    EXPECT_THAT(chief.Post("/api/org/users", R"({"loginOrEmail":"lars","role":"Viewer"})"), Answered(409, isMember));
    EXPECT_THAT(chief.Post("/api/org/users", R"({"loginOrEmail":"nobody","role":"Viewer"})"),
                Answered(404, R"({"message":"User not found"})"));
    // Of the logins adam, admin, lars and vera, only lars contains `ar`, which shows that the
    // filter is applied.
    EXPECT_THAT(chief.Get("/api/org/users?query=ar"), Answered(200, R"([{"login":"lars","role":"Editor"}])"));

    EXPECT_THAT(chief.Patch(Member("/api/org", vera), R"({"role":"Admin"})"),
                Answered(200, R"({"message":"Organization user updated"})"));
    // A page of 0 and a negative size are out of range; the answer must report the corrected 1 and
    // 1000.
    EXPECT_THAT(
        chief.Get("/api/org/users/search?query=vera&page=0&perpage=-1"),
        Answered(200, R"({"totalCount":1,"page":1,"perPage":1000,"OrgUsers":[{"login":"vera","role":"Admin"}]})"));
    // In order the members are adam, admin, lars and vera. With one per page the second page holds
    // admin, while the total still counts all four.
    EXPECT_THAT(chief.Get("/api/org/users/search?perpage=1&page=2"),
                Answered(200, R"({"totalCount":4,"page":2,"perPage":1,"OrgUsers":[{"login":"admin"}]})"));
    // The lookup obeys `limit` as the listing does, and adam is first in order.
    EXPECT_THAT(chief.Get("/api/org/users/lookup?limit=1"), Answered(200, R"([{"login":"adam"}])"));

    // Whoever belongs to another organisation only leaves this one.
    EXPECT_THAT(chief.Delete(Member("/api/org", lars)),
                Answered(200, R"({"message":"User removed from organization"})"));
    // She has no other organisation, so leaving this one deletes the account. The last check of
    // the loop asks the user service directly to confirm it.
    EXPECT_THAT(chief.Delete(Member("/api/org", vera)), Answered(200, R"({"message":"User deleted"})"));
    // His account still works, and Lab is now his current organisation.
    EXPECT_THAT(console.As(lars).Get("/api/org"), Answered(200, R"({"name":"Lab"})"));
    EXPECT_FAILS(console.Services().Users->GetByID({}, {.Id = vera.ID}), user::ErrUserNotFound);
  }
}

TEST_P(OrgMembersAPITest, AServerAdministratorManagesThoseOfAnyOrganisation) {
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    Console console({.Driver = GetParam(), .Settings = settings});
    // The server administrator becomes the first Admin of an organisation created this way, which
    // the next two refusals depend on.
    const std::string lab = text::Format("/api/orgs/%d", console.NewOrg("Lab"));
    const Account vera = console.NewUser("vera");
    Caller admin = console.As(console.Admin());

    constexpr const char* lastOne = R"({"message":"Cannot change role so that there is no organization admin left"})";
    // He is Lab's only Admin here, so neither a lower role nor removal may go through, even though
    // he is a server administrator.
    EXPECT_THAT(admin.Patch(Member(lab, console.Admin()), R"({"role":"Viewer"})"), Answered(400, lastOne));
    EXPECT_THAT(admin.Delete(Member(lab, console.Admin())),
                Answered(400, R"({"message":"Cannot remove last organization admin"})"));
    // A second Admin lifts that restriction, so the removal that was refused before now succeeds.
    EXPECT_THAT(admin.Post(lab + "/users", R"({"loginOrEmail":"vera","role":"Admin"})"), Answered(200));
    EXPECT_THAT(admin.Delete(Member(lab, console.Admin())), Answered(200));
    // The caller is no member any more, and after a minute no cache says otherwise.
    console.Clock.Advance(1min);
    // The caller has no membership in Lab at this point, so his permissions have to be found under
    // -1 for the listing to work.
    EXPECT_THAT(admin.Get(lab + "/users"), Answered(200, R"([{"login":"vera","role":"Admin"}])"));
    // Bringing him back as Admin has to come before the next request; otherwise vera would be the
    // last Admin and couldn't be made a Viewer.
    EXPECT_THAT(admin.Post(lab + "/users", R"({"loginOrEmail":"admin","role":"Admin"})"), Answered(200));
    EXPECT_THAT(admin.Patch(Member(lab, vera), R"({"role":"Viewer"})"), Answered(200));

    // Leaves her with Lab as her last organisation, which sets up the next step.
    EXPECT_THAT(admin.Delete(Member("/api/orgs/1", vera)), Answered(200));
    // Taken out of her last organisation by this route, she is reported as removed and not as
    // deleted, and the account must still be found.
    EXPECT_THAT(admin.Delete(Member(lab, vera)), Answered(200, R"({"message":"User removed from organization"})"));
    EXPECT_OK(console.Services().Users->GetByID({}, {.Id = vera.ID}));
  }
}

TEST_P(OrgMembersAPITest, OnlyAServerAdministratorTakesAnotherOutOfTheLastOrganisation) {
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    Console console({.Driver = GetParam(), .Settings = settings});
    const Account vera = console.NewUser("vera");
    // Makes her a server administrator, which is what protects her account from an ordinary Admin
    // below.
    MUST(console.Services().Users->UpdatePermissions(vera.ID, true));
    Caller chief = console.As(console.NewUser("adam", "Admin"));
    EXPECT_THAT(chief.Delete(Member("/api/org", vera)),
                Answered(403, R"({"message":"Only a server admin can remove this user"})"));
    // Naming the organisation by its ID must not get round the refusal.
    EXPECT_THAT(chief.Delete(Member("/api/orgs/1", vera)), Answered(403));
    // The refused requests must have left both her account and her membership untouched.
    EXPECT_THAT(console.As(vera).Get("/api/org"), Answered(200));

    // The same request passes for a server administrator, and since this was her last organisation
    // the account goes too.
    EXPECT_THAT(console.As(console.Admin()).Delete(Member("/api/org", vera)),
                Answered(200, R"({"message":"User deleted"})"));
  }
}

TEST_P(OrgMembersAPITest, OthersManageNobody) {
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    Console console({.Driver = GetParam(), .Settings = settings});
    const std::string lab = text::Format("/api/orgs/%d", console.NewOrg("Lab"));
    const Account adam = console.NewUser("adam", "Admin");
    const Account edna = console.NewUser("edna", "Editor");
    // Three ways to lack the right: an Editor in her own organisation, the same Editor in a
    // foreign one, and an Admin whose role counts only in his own.
    for (const auto& [organisation, account] :
         {std::pair(std::string("/api/org"), edna), std::pair(lab, edna), std::pair(lab, adam)}) {
      SCOPED_TRACE(organisation + " " + account.Login);
      Caller caller = console.As(account);
      EXPECT_THAT(caller.Get(organisation + "/users"), Answered(403));
      EXPECT_THAT(caller.Post(organisation + "/users", R"({"loginOrEmail":"edna","role":"Viewer"})"), Answered(403));
      EXPECT_THAT(caller.Patch(Member(organisation, edna), R"({"role":"Viewer"})"), Answered(403));
      // The target is a member of both organisations, so the 403 can't come from a missing member.
      EXPECT_THAT(caller.Delete(Member(organisation, console.Admin())), Answered(403));
    }
    // These two exist only for the current organisation, so they are checked outside the loop and
    // for the Editor alone; adam would be admitted as its Admin.
    EXPECT_THAT(console.As(edna).Get("/api/org/users/search"), Answered(403));
    EXPECT_THAT(console.As(edna).Get("/api/org/users/lookup"), Answered(403));
  }
}

TEST(OrgMembersAPI, WhoAdministersATeamLooksMembersUp) {
  // Access control is off so that the fallback guard of the lookup is the one under test.
  Console console(AccessControlOff);
  const Account edna = console.NewUser("edna", "Editor");
  team::Service& teams = *console.Services().Teams;
  const int64_t crew = MUST(teams.CreateTeam({}, "crew", "", testkit::MainOrgID)).Id;
  // Refused as a plain Editor first, which proves that the team role added next makes the
  // difference.
  EXPECT_THAT(console.As(edna).Get("/api/org/users/lookup"), Answered(403));
  MUST(teams.AddTeamMember(edna.ID, testkit::MainOrgID, crew, false, models::PermissionType::Admin));
  EXPECT_THAT(console.As(edna).Get("/api/org/users/lookup"), Answered(200, R"([{"login":"admin"},{"login":"edna"}])"));
}

TEST(OrgMembersAPI, WhoAdministersADashboardLooksMembersUp) {
  Console console;
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  // Saving a dashboard gives its creator the right to manage its permissions, one of the four that
  // open the lookup.
  ASSERT_THAT(editor.Post("/api/dashboards/db", R"({"dashboard":{"title":"Sales"}})"), Answered(200));
  console.Clock.Advance(1min);  // By then her new permissions are known.
  EXPECT_THAT(editor.Get("/api/org/users/lookup"), Answered(200, R"([{"login":"admin"},{"login":"edna"}])"));
  // That right opens the short lookup but not the full listing, which needs permission to read the
  // organisation's users.
  EXPECT_THAT(editor.Get("/api/org/users"), Answered(403));
}

TEST(OrgMembersAPI, NobodyGivesARoleAboveTheirOwn) {
  Console console;
  const int64_t labID = console.NewOrg("Lab");
  const Account edna = console.NewUser("edna", "Editor");
  // She is an Admin in Lab but an Editor in the main organisation, so she passes Lab's guard while
  // the roles she may give are measured by the other.
  MUST(console.Services().SQLStore->AddOrgUser({}, {.Role = roletype::RoleAdmin, .OrgId = labID, .UserId = edna.ID}));
  console.NewUser("vera");
  const std::string lab = text::Format("/api/orgs/%d", labID);

  // Her role is that of the organisation in which she works at present.
  Caller editor = console.As(edna);
  EXPECT_THAT(editor.Post(lab + "/users", R"({"loginOrEmail":"vera","role":"Admin"})"),
              Answered(403, R"({"message":"Cannot assign a role higher than user's role"})"));
  // A role equal to her own is allowed; the limit applies only to higher ones.
  EXPECT_THAT(editor.Post(lab + "/users", R"({"loginOrEmail":"vera","role":"Editor"})"), Answered(200));
  EXPECT_THAT(editor.Get(lab + "/users"), Answered(200, R"([{"login":"admin"},{"login":"edna"},{"login":"vera"}])"));
  // Refused although she already is an Admin in Lab, because the role asked for is compared with
  // her current one.
  EXPECT_THAT(editor.Patch(Member(lab, edna), R"({"role":"Admin"})"), Answered(403));
  // A missing role, an unknown one and a number all fail while the body is read, so the answer is
  // 400 and not the 403 of the role check.
  for (const char* body : {"{}", R"({"role":"None"})", R"({"role":7})"}) {
    EXPECT_THAT(editor.Patch(Member(lab, edna), body), Answered(400, R"({"message":"bad request data"})"));
  }
}

TEST(OrgMembersAPI, HiddenUsersAreSeenByServerAdministratorsAndThemselves) {
  Console console("[users]\nhidden_users = ghost");
  console.NewUser("vera");
  const Account ghost = console.NewUser("ghost", "Admin");
  const Account adam = console.NewUser("adam", "Admin");
  // All three may list members, the hidden account included since it is an Admin, so the results
  // differ by visibility alone.
  for (const auto& [account, sees] :
       {std::pair(console.Admin(), true), std::pair(ghost, true), std::pair(adam, false)}) {
    SCOPED_TRACE(account.Login);
    Caller caller = console.As(account);
    // The two listings and the search filter hidden members on separate paths through the code, so
    // each is tried.
    for (const char* path : {"/api/org/users", "/api/org/users/lookup", "/api/org/users/search"}) {
      EXPECT_EQ(caller.Get(path).Body.contains("ghost"), sees) << path;
    }
    // The total stays at 4 even for the caller who sees three members, because the store counts
    // before the filter runs.
    EXPECT_THAT(caller.Get("/api/org/users/search"), Answered(200, R"({"totalCount":4})"));
  }
}

TEST(OrgMembersAPI, TellsWhatTheCallerMayDoWithEachMember) {
  for (const bool accessControl : {true, false}) {
    Console console(accessControl ? "" : AccessControlOff);
    const int64_t labID = console.NewOrg("Lab");
    // As an Admin of Lab he makes it possible to remove the server administrator from there
    // without leaving it without one.
    const Account lars = console.NewUser("lars", "Admin", labID);
    Caller admin = console.As(console.Admin());
    const std::string lab = text::Format("/api/orgs/%d", labID);
    // From here on the caller is no member of Lab, so its listing must draw the metadata from his
    // permissions under -1.
    ASSERT_THAT(admin.Delete(Member(lab, console.Admin())), Answered(200));

    // The metadata is sent only when the request asks for it with `accesscontrol=true`.
    EXPECT_THAT(admin.Get("/api/org/users").Body, Not(HasSubstr("accessControl")));
    for (const std::string& path : {std::string("/api/org/users"), lab + "/users"}) {
      const testkit::Answer answer = admin.Get(path + "?accesscontrol=true");
      if (accessControl) {
        // Each of the two organisations has a single member now, so one entry is expected for
        // either path.
        EXPECT_THAT(answer, Answered(200, R"([{"accessControl":{"org.users:remove":true,"org.users:write":true}}])"));
      } else {
        // With access control off there are no permissions to report, and the field must be absent
        // even when asked for.
        EXPECT_THAT(answer.Body, Not(HasSubstr("accessControl")));
      }
    }
  }
}

}  // namespace
}  // namespace lumeris::api
