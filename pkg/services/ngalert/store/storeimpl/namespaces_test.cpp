/*
 * Checks which folders count as namespaces for a user and when finding one demands the right to
 * save. The fixture creates its folders and rules as an administrator, and the tests then ask as
 * that administrator and as a viewer, once with access control and once without.
 */
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/ngalert/store/testkit/stores.h"

namespace lumeris::ngalert::store {
namespace {

using testing::ElementsAre;

class NamespacesTest : public lumeris::testkit::BothAccessesTest {
 protected:
  // The body runs after all members are initialised, so maker and store can be used here although
  // they are declared further down.
  NamespacesTest() {
    for (const char* title : {"Rules", "Empty", "Hidden"}) {
      // The title serves as UID too, so the tests can name a folder by either.
      MUST(graph.Folders->CreateFolder(ctx, maker, 1, title, title));
    }
    // "Empty" gets no rule and must therefore appear in no listing, not even the administrator's.
    for (const char* folder : {"Rules", "Hidden"}) {
      models::AlertRule rule = testkit::NewRule(folder);
      rule.NamespaceUID = folder;
      MUST(store.InsertAlertRules(ctx, {rule}));
    }
  }

  const lumeris::testkit::Account vic = console.NewUser("vic", "Viewer");
  const user::SignedInUser maker = console.Identity(console.Admin());
  DBstore store{testkit::DependenciesOf(graph)};
};
WITH_AND_WITHOUT_ACCESS_CONTROL(NamespacesTest);

TEST_P(NamespacesTest, AreFoldersWithRulesThatTheUserMaySee) {
  // Leaves the administrator as the only one with a permission on "Hidden", which takes it from
  // the viewer's listing.
  dashboards::testkit::SetPermissions(
      graph, MUST(graph.Dashboards->GetDashboard(ctx, {.Uid = "Hidden", .OrgId = 1})),
      {{.UserID = console.Admin().ID, .Permission = lumeris::models::PermissionType::Admin}});
  const user::SignedInUser admin = console.Identity(console.Admin());
  const user::SignedInUser viewer = console.Identity(vic);
  // The result is a map sorted by UID, so the order is fixed and "Hidden" comes before "Rules".
  EXPECT_THAT(MUST(store.GetUserVisibleNamespaces(ctx, 1, admin)),
              ElementsAre(testing::Key("Hidden"), testing::Key("Rules")));
  const auto visible = MUST(store.GetUserVisibleNamespaces(ctx, 1, viewer));
  EXPECT_THAT(visible, ElementsAre(testing::Pair("Rules", testing::Field(&lumeris::models::Folder::Title, "Rules"))));
  EXPECT_FAILS(store.GetNamespaceByUID(ctx, "none", 1, admin), dashboards::ErrFolderNotFound);
}

TEST_P(NamespacesTest, FindingOneCanRequireTheRightToSaveThere) {
  const user::SignedInUser admin = console.Identity(console.Admin());
  const user::SignedInUser viewer = console.Identity(vic);
  EXPECT_EQ(MUST(store.GetNamespaceByTitle(ctx, "Rules", 1, admin, /*withCanSave=*/true)).Uid, "Rules");
  EXPECT_FAILS(store.GetNamespaceByTitle(ctx, "none", 1, admin, /*withCanSave=*/true), dashboards::ErrFolderNotFound);
  // The viewer may see the folder, so a refusal in the next call can come only from the demand to
  // save.
  EXPECT_OK(store.GetNamespaceByTitle(ctx, "Rules", 1, viewer, /*withCanSave=*/false));
  const auto asked = store.GetNamespaceByTitle(ctx, "Rules", 1, viewer, /*withCanSave=*/true);
  if (hasAccessControl) {
    // With access control the store does not check the right to save, so even a viewer gets the
    // folder.
    EXPECT_OK(asked);
  } else {
    EXPECT_FAILS(asked, models::ErrNamespaceEditDenied);
  }
}

}  // namespace
}  // namespace lumeris::ngalert::store
