/*
 * Drives the permission routes of a folder and of a dashboard inside it over HTTP. A test writes a
 * list with Set and reads it back with Own, which boils the answer down to one short string.
 * Writer and reader are often different callers, since a list shows each of them only what they
 * may see: root finds the hidden vera on it, admin does not. Where access control changes the
 * outcome, hasAccessControl picks the expectation.
 */
#include "pkg/api/dashboard_permissions/dashboard_permissions.h"

#include "base/text/strings.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/team/team.h"

namespace lumeris::api {
namespace {

using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

const std::string OfFolder = "/api/folders/shop/permissions";
const std::string OfDashboard = "/api/dashboards/uid/sales/permissions";

/// The folder "shop" with the dashboard "sales". Everybody but server administrators is kept from seeing vera.
class DashboardPermissionsAPITest : public testkit::BothAccessesTest {
 protected:
  // The members below are initialised before this body runs, so root can post here already, and
  // id, first 0, gets its real value at the end.
  DashboardPermissionsAPITest() : BothAccessesTest("[users]\nhidden_users = vera") {
    EXPECT_THAT(root.Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));
    // Being saved into "shop", the dashboard also takes on what is granted on the folder. Tests
    // that set both rely on this.
    const Answer saved =
        root.Post("/api/dashboards/db", R"({"dashboard":{"uid":"sales","title":"Sales"},"folderUid":"shop"})");
    id = saved.Json()["id"].AsInt64().value();
  }

  // The levels used here are 1 for View, 2 for Edit and 4 for Admin.
  std::string User(const Account& account, int level) const {
    return text::Format(R"({"userId":%d,"permission":%d})", account.ID, level);
  }

  // The items are pasted between the brackets, so several need commas between them, and an empty
  // string sends an empty list.
  static Answer Set(Caller& caller, const std::string& path, std::string_view items) {
    return caller.Post(path, text::Format(R"({"items":[%s]})", items));
  }

  /// "bob Edit, Viewer View", in alphabetical order and without what is inherited.
  static std::string Own(Caller& caller, const std::string& path) {
    std::vector<std::string> entries;
    const json::Value list = caller.Get(path).Json();
    for (const json::Value& entry : list.Items()) {
      // Only a flag that is exactly false counts as the list's own entry.
      if (entry["inherited"] == json::Value(false)) {
        // Entries of users and teams have no role, so null is turned into an empty string before
        // the parts are joined.
        const std::string role = entry["role"].IsNull() ? "" : entry["role"].String();
        entries.push_back(text::Concat(entry["userLogin"].String(), entry["team"].String(), role, " ",
                                       entry["permissionName"].String()));
      }
    }
    // Capitals sort before small letters: "Viewer View" comes ahead of "crew Admin".
    std::ranges::sort(entries);
    return text::Join(entries, ", ");
  }

  const Account vera = console.NewUser("vera");
  const Account bob = console.NewUser("bob", "Editor");
  Caller root = console.As(console.Admin());
  Caller admin = console.As(console.NewUser("adam", "Admin"));
  int64_t id = 0;
};
WITH_AND_WITHOUT_ACCESS_CONTROL(DashboardPermissionsAPITest);

TEST_P(DashboardPermissionsAPITest, AListReplacesAllButHiddenUsers) {
  const int64_t crew = MUST(graph.Teams->CreateTeam(ctx, "crew", "", testkit::MainOrgID)).Id;
  for (const std::string& path : {OfFolder, OfDashboard}) {
    EXPECT_THAT(Set(root, path, User(vera, 2) + "," + User(bob, 4)), Answered(200));
    EXPECT_EQ(Own(root, path), "bob Admin, vera Edit") << path;
    EXPECT_EQ(Own(admin, path), "bob Admin") << path;

    // The new list names neither bob nor vera. He is dropped because admin could see him, while
    // her entry is carried over.
    EXPECT_THAT(
        Set(admin, path, text::Format(R"({"teamId":%d,"permission":4},{"role":"Viewer","permission":1})", crew)),
        Answered(200));
    EXPECT_EQ(Own(admin, path), "Viewer View, crew Admin") << path;
    EXPECT_EQ(Own(root, path), "Viewer View, crew Admin, vera Edit") << path;

    // The same empty list has two effects: from admin it leaves vera in place, from root, who sees
    // her, it removes her as well. That also leaves the path with no entries of its own.
    EXPECT_THAT(Set(admin, path, ""), Answered(200));
    EXPECT_EQ(Own(root, path), "vera Edit") << path;
    EXPECT_THAT(Set(root, path, ""), Answered(200));
    EXPECT_EQ(Own(root, path), "") << path;
  }
}

TEST_P(DashboardPermissionsAPITest, BothRoutesOfADashboardLeadToOneList) {
  const std::string byID = text::Format("/api/dashboards/id/%d/permissions", id);
  EXPECT_THAT(Set(admin, byID, User(bob, 2)), Answered(200, R"({"message":"Dashboard permissions updated"})"));
  EXPECT_EQ(Own(admin, OfDashboard), "bob Edit");
  // The bodies are compared whole, so the two routes may not differ in any field.
  EXPECT_EQ(admin.Get(byID).Body, admin.Get(OfDashboard).Body);
  // An id that is no number is a bad request, while 999 is a proper id that belongs to no
  // dashboard.
  EXPECT_THAT(admin.Get("/api/dashboards/id/x/permissions"), Answered(400, R"({"message":"dashboardId is invalid"})"));
  EXPECT_THAT(admin.Get("/api/dashboards/id/999/permissions"), Answered(404, R"({"message":"Dashboard not found"})"));

  EXPECT_THAT(Set(admin, OfFolder, User(bob, 4)), Answered(200));
  const Answer ofFolder = admin.Get(OfFolder);
  EXPECT_THAT(ofFolder, Answered(200, R"([{"userLogin":"bob","userEmail":"bob@example.org","permission":4,"uid":"shop",
                                          "userAvatarUrl":"/public/img/user_profile.png","teamAvatarUrl":"",
                                          "title":"Shop","isFolder":true,"url":"/dashboards/f/shop/shop"}])"));
  // The expected JSON above names neither of these fields, so they are checked apart: an entry of
  // a folder carries the folder's id and no dashboard id.
  EXPECT_TRUE(ofFolder.Json().At(0)["folderId"].IsNumber());
  EXPECT_TRUE(ofFolder.Json().At(0)["dashboardId"].IsNull());
}

TEST_P(DashboardPermissionsAPITest, ABadListChangesNothing) {
  // This grant reaches the dashboard by inheritance. The last refusal below, bob with 2, is too
  // low because of the 4 given here.
  ASSERT_THAT(Set(admin, OfFolder, User(bob, 4)), Answered(200));
  // This is the state that has to survive each refusal.
  ASSERT_THAT(Set(admin, OfDashboard, R"({"role":"Viewer","permission":1})"), Answered(200));
  struct Refusal {
    std::string items;
    int status;
    const char* message;
  };
  // These items contradict themselves or cannot be read, and are refused alike with and without
  // access control.
  std::vector<Refusal> refusals{
      {R"({"userId":3,"teamId":4,"permission":1})", 400, "permissions cannot have both a user and team"},
      {R"({"teamId":4,"role":"Editor","permission":1})", 400,
       "team and user permissions cannot have an associated role"},
      {R"({"role":"None","permission":1})", 400, "bad request data"},
      {R"({"userId":"x"})", 400, "bad request data"},
  };
  // The stranger exists, but in another organisation. User 999 below does not exist at all, and
  // both fail with the same answer.
  const Account stranger = console.NewUser("stranger", "Viewer", console.NewOrg("Other"));
  const char* failed = hasAccessControl ? "Failed to update permissions" : "Failed to create permission";
  refusals.push_back({User(stranger, 1), 500, failed});
  refusals.push_back({R"({"userId":999,"permission":1})", 500, failed});
  // These three are expected to fail only without access control: an entry for nobody, a role
  // entry that is there already, and a level below the inherited one.
  if (!hasAccessControl) {
    refusals.push_back(
        {R"({"permission":1})", 409, "user id and team id cannot both be empty for a dashboard permission"});
    refusals.push_back({R"({"role":"Admin","permission":4})", 400, "permission already exists"});
    refusals.push_back({User(bob, 2), 400, "you can only override a permission to be higher"});
  }
  // The refusals run one after another on the same dashboard. Reading the list after each shows
  // which one changed something.
  for (const auto& [items, status, message] : refusals) {
    EXPECT_THAT(Set(admin, OfDashboard, items), Answered(status, text::Format(R"({"message":%q})", message))) << items;
    EXPECT_EQ(Own(admin, OfDashboard), "Viewer View") << items;
  }
}

TEST_P(DashboardPermissionsAPITest, WhoHasLeftTheOrganisationCanBeTakenOffOneByOne) {
  const Account gone = console.NewUser("gone");
  const Account left = console.NewUser("left");
  ASSERT_THAT(Set(admin, OfDashboard, text::Concat(User(gone, 1), ",", User(left, 1))), Answered(200));
  // A removal through the API would have cleared the list, too.
  MUST(graph.SQLStore->NewSession({}).Exec("DELETE FROM org_user WHERE user_id IN (?, ?)", gone.ID, left.ID));
  // An entry for someone who is no longer a member is accepted here, as it was on the list before.
  // Only gone is revoked. The empty list then takes off left, so revoking has to work for former
  // members too.
  EXPECT_THAT(Set(admin, OfDashboard, User(left, 1)), Answered(200));
  EXPECT_EQ(Own(admin, OfDashboard), "left View");
  EXPECT_THAT(Set(admin, OfDashboard, ""), Answered(200));
  EXPECT_EQ(Own(admin, OfDashboard), "");
}

TEST_P(DashboardPermissionsAPITest, WhoAdministersTheFolderAlonePassesItOn) {
  ASSERT_THAT(Set(admin, OfFolder, User(bob, 4)), Answered(200));
  Caller editor = console.As(bob);
  Caller viewer = console.As(vera);
  // vera has no grant on the folder, so she can neither read its list nor make herself an
  // administrator, there or on the dashboard inside.
  EXPECT_THAT(viewer.Get(OfFolder), Answered(403));
  EXPECT_THAT(Set(viewer, OfFolder, User(vera, 4)), Answered(403));
  EXPECT_THAT(Set(viewer, OfDashboard, User(vera, 4)), Answered(403));
  EXPECT_THAT(editor.Get(OfFolder), Answered(200));
  EXPECT_THAT(Set(editor, OfDashboard, User(vera, 1)), Answered(200));
  // Only the entry for vera is looked for, which leaves open what else is on the list.
  EXPECT_THAT(Own(root, OfDashboard), testing::HasSubstr("vera View"));
  if (!hasAccessControl) {
    // Going from 4 to 2 would cost bob his own Admin on the folder, which is refused without
    // access control.
    EXPECT_THAT(Set(editor, OfFolder, User(bob, 2)),
                Answered(403, R"({"message":"Cannot remove own admin permission for a folder"})"));
  }
}

TEST_P(DashboardPermissionsAPITest, WhoeverAdministersAFolderSavesTheListThatHeReads) {
  const Account ann = console.NewUser("ann");
  const int64_t crew = MUST(graph.Teams->CreateTeam(ctx, "crew", "crew@example.org", testkit::MainOrgID)).Id;
  const std::string ofCrew = text::Format(R"({"teamId":%d,"permission":2})", crew);
  // The entries are chosen to differ in visibility: vera is hidden from all but root, and bob is
  // the editor who later reads the list himself.
  ASSERT_THAT(Set(root, OfFolder, text::Join({User(bob, 4), User(ann, 2), User(vera, 1), ofCrew}, ",")), Answered(200));
  Caller editor = console.As(bob);
  for (Caller* reader : {&root, &admin, &editor}) {
    const Answer list = reader->Get(OfFolder);
    // The body is posted back just as it was read, with display fields such as titles and avatars,
    // so these must not disturb the update. Root checks afterwards that entries the reader could
    // not see are still there.
    EXPECT_THAT(reader->Post(OfFolder, text::Format(R"({"items":%s})", list.Body)), Answered(200));
    EXPECT_EQ(Own(root, OfFolder), "ann Edit, bob Admin, crew Edit, vera View") << list.Body;
  }

  // Access control keeps addresses from Editors. Then they are not on the list themselves, or it could lock them out.
  EXPECT_EQ(Own(editor, OfFolder), hasAccessControl ? "ann Edit, crew Edit" : "ann Edit, bob Admin, crew Edit");
  EXPECT_EQ(editor.Get(OfFolder).Body.contains("@example.org"), !hasAccessControl);
  // Both lists leave out ann, who is thereby removed. Without access control bob has to name
  // himself, or he would lose his own Admin. With it he is not shown to himself, so leaving
  // himself out does him no harm.
  EXPECT_THAT(Set(editor, OfFolder, hasAccessControl ? ofCrew : text::Concat(User(bob, 4), ",", ofCrew)),
              Answered(200));
  EXPECT_EQ(Own(root, OfFolder), "bob Admin, crew Edit, vera View");
  if (hasAccessControl) {
    const std::string permissions = "/api/access-control/folders/shop";
    // On this route admin does see vera, although the folder's own list hides her from him. The
    // editor still gets the team alone.
    EXPECT_THAT(admin.Get(permissions), Answered(200, R"([{"userLogin":"vera"},{"userLogin":"bob"},{"team":"crew"}])"));
    EXPECT_THAT(editor.Get(permissions), Answered(200, R"([{"team":"crew"}])"));
  }
}

}  // namespace
}  // namespace lumeris::api
