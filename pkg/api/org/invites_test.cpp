/*
 * Exercises the invitation routes through a started console, with callers signed in as users of
 * different organisations. Most checks run with access control on and off, since the two modes
 * guard the routes by different rules. Invitations are made by one caller and then looked at
 * through others, such as an administrator elsewhere or a visitor without a session, to show who
 * can see, use or revoke them.
 */
#include "pkg/api/org/invites.h"

#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testkit::Account;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

// Begins with its own section header, so it can follow other settings.
constexpr const char* AccessControlOff = "[rbac]\nenabled = false\n";

// The parameter is the database driver the console runs on.
class OrgInvitesAPITest : public testing::TestWithParam<std::string_view> {};
ON_ALL_DATABASES(OrgInvitesAPITest);

// The login form is off throughout, which must not hinder adding people who have an account but
// must stop invitations to new ones.
TEST_P(OrgInvitesAPITest, WhoHasAnAccountJoinsAtOnce) {
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    Console console({.Driver = GetParam(), .Settings = std::string("[auth]\ndisable_login_form = true\n") + settings});
    // Lars belongs to another organisation: he has an account but is not yet a member where adam
    // is the administrator.
    const Account lars = console.NewUser("lars", "Viewer", console.NewOrg("Lab"));
    Caller chief = console.As(console.NewUser("adam", "Admin"));

    constexpr const char* invitation = R"({"loginOrEmail":"lars@example.org","role":"Editor"})";
    EXPECT_THAT(
        chief.Post("/api/org/invites", invitation),
        Answered(200, text::Format(R"({"message":"Existing Ardentix lumeris Tessaly user lars added to org Main Org.",
                                               "userId":%d})",
                                   lars.ID)));
    EXPECT_THAT(chief.Post("/api/org/invites", invitation),
                Answered(412, R"({"message":"User lars@example.org is already added to organization"})"));
    // Blanks around the address are trimmed, so this is the same person again, and the message
    // shows the trimmed text.
    EXPECT_THAT(chief.Post("/api/org/invites", R"({"loginOrEmail":" lars@example.org\n","role":"Editor"})"),
                Answered(412, R"({"message":"User lars@example.org is already added to organization"})"));
    EXPECT_THAT(chief.Post("/api/org/invites", R"({"loginOrEmail":" \n","role":"Editor"})"),
                Answered(400, R"({"message":"bad request data"})"));
    // He has the role from the first invitation, not the Viewer role he holds in his own
    // organisation.
    EXPECT_THAT(chief.Get("/api/org/users?query=lars"), Answered(200, R"([{"role":"Editor"}])"));

    EXPECT_THAT(chief.Post("/api/org/invites", R"({"loginOrEmail":"new","role":"Viewer"})"),
                Answered(400, R"({"message":"Cannot invite when login is disabled."})"));
    // The refused invitation must not have been stored.
    EXPECT_THAT(chief.Get("/api/org/invites"), Answered(200, "[]"));
  }
}

TEST_P(OrgInvitesAPITest, OnlyTheInvitingOrganisationSeesAndRevokesAnInvitation) {
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    Console console({.Driver = GetParam(), .Settings = settings});
    Caller chief = console.As(console.NewUser("adam", "Admin"));
    Caller stranger = console.As(console.NewUser("lars", "Admin", console.NewOrg("Lab")));

    // Mail is asked for, but "new" is no address: the answer says "Created" and `emailSent` stays
    // false.
    EXPECT_THAT(
        chief.Post("/api/org/invites", R"({"loginOrEmail":"new","name":"Ann","role":"Viewer","sendEmail":true})"),
        Answered(200, R"({"message":"Created invite for new"})"));
    const testkit::Answer pending = chief.Get("/api/org/invites");
    ASSERT_THAT(pending, Answered(200, R"([{"name":"Ann","email":"new","role":"Viewer","invitedByLogin":"adam",
                                            "status":"InvitePending","emailSent":false}])"));
    // The code is random, so it is read from the listing and the link is checked against it.
    const std::string code = pending.Json().At(0)["code"].String();
    EXPECT_EQ(code.size(), 30);
    EXPECT_EQ(pending.Json().At(0)["url"].String(), console.Services().Cfg->AppURL + "invite/" + code);

    EXPECT_THAT(stranger.Get("/api/org/invites"), Answered(200, "[]"));
    // The stranger goes first: he gets the same answer as the chief, yet the code still opens for
    // a visitor with 200. After the chief's turn it gives 404. In the other order the stranger's
    // attempt would prove nothing.
    for (const auto& [caller, status] : {std::pair(&stranger, 200), std::pair(&chief, 404)}) {
      EXPECT_THAT(caller->Patch("/api/org/invites/" + code + "/revoke"),
                  Answered(200, R"({"message":"Invite revoked"})"));
      EXPECT_THAT(console.Stranger().Get("/api/user/invite/" + code), Answered(status));
    }
    EXPECT_THAT(chief.Get("/api/org/invites"), Answered(200, "[]"));
    // A code that never existed gets the same status as a real one.
    EXPECT_THAT(chief.Patch("/api/org/invites/nothing/revoke"), Answered(200));
  }
}

// An editor is refused in both modes; the second half then grants the permission and looks for its
// limits.
TEST(OrgInvitesAPI, WhoMayInvite) {
  for (const char* settings : {"", AccessControlOff}) {
    Console console(settings);
    Caller editor = console.As(console.NewUser("edna", "Editor"));
    EXPECT_THAT(editor.Get("/api/org/invites"), Answered(403));
    EXPECT_THAT(editor.Post("/api/org/invites", R"({"loginOrEmail":"new","role":"Viewer"})"), Answered(403));
    EXPECT_THAT(editor.Patch("/api/org/invites/code/revoke"), Answered(403));
  }

  Console console;
  // Vera has an account in another organisation, so inviting her takes the path for existing
  // users.
  const Account vera = console.NewUser("vera", "Viewer", console.NewOrg("Lab"));
  const Account edna = console.NewUser("edna", "Editor");
  // The grant opens the routes, but its scope names user 99, who is not vera.
  accesscontrol::testkit::Grant(*console.Services().SQLStore, {.UserID = edna.ID},
                                accesscontrol::Allow({"org.users:add"}, "users:id:99"));
  Caller editor = console.As(edna);
  // The permission to add does not lift the limit on roles: an editor may hand out Editor but not
  // Admin.
  EXPECT_THAT(editor.Post("/api/org/invites", R"({"loginOrEmail":"new","role":"Admin"})"),
              Answered(403, R"({"message":"Cannot assign a role higher than user's role"})"));
  EXPECT_THAT(editor.Post("/api/org/invites", R"({"loginOrEmail":"new","role":"Editor"})"), Answered(200));
  // Adding vera needs a scope that covers her own id, whereas the new person above has no id to
  // check.
  EXPECT_THAT(
      editor.Post("/api/org/invites", R"({"loginOrEmail":"vera","role":"Viewer"})"),
      Answered(403, R"({"message":"Permission denied: not permitted to add an existing user to this organisation"})"));
}

}  // namespace
}  // namespace lumeris::api
