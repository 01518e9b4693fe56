#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/ngalert/store/testkit/stores.h"

namespace lumeris::ngalert::store {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class NamespacesTest : public lumeris::testkit::BothAccessesTest {
 protected:
  NamespacesTest() {
    for (const char* title : {"Rules", "Empty", "Hidden"}) {
      MUST(graph.Folders->CreateFolder(ctx, admin, 1, title, title));
    }
    for (const char* folder : {"Rules", "Hidden"}) {
      models::AlertRule rule = testkit::NewRule(folder);
      rule.NamespaceUID = folder;
      MUST(store.InsertAlertRules(ctx, {rule}));
    }
  }

  user::SignedInUser admin = console.Identity(console.Admin());
  user::SignedInUser viewer = console.Identity(console.NewUser("vic", "Viewer"));
  DBstore store{testkit::DependenciesOf(graph)};
};
WITH_AND_WITHOUT_ACCESS_CONTROL(NamespacesTest);

TEST_P(NamespacesTest, AreFoldersWithRulesThatTheUserMaySee) {
  const int64_t hidden = MUST(store.GetNamespaceByUID(ctx, "Hidden", 1, admin)).Id;
  MUST(graph.Folders->MakeUserAdmin(ctx, 1, admin.UserID, hidden, /*setViewAndEditPermissions=*/false));
  EXPECT_THAT(MUST(store.GetUserVisibleNamespaces(ctx, 1, admin)),
              ElementsAre(testing::Key("Hidden"), testing::Key("Rules")));
  const auto visible = MUST(store.GetUserVisibleNamespaces(ctx, 1, viewer));
  EXPECT_EQ(visible.at("Rules").Title, "Rules");
  EXPECT_FAILS(store.GetNamespaceByUID(ctx, "none", 1, admin), dashboards::ErrFolderNotFound);
}

TEST_P(NamespacesTest, MayBeAskedForByThoseWhoSaveThere) {
  EXPECT_EQ(MUST(store.GetNamespaceByTitle(ctx, "Rules", 1, admin, /*withCanSave=*/true)).Uid, "Rules");
  EXPECT_FAILS(store.GetNamespaceByTitle(ctx, "none", 1, admin, /*withCanSave=*/true), dashboards::ErrFolderNotFound);
  EXPECT_OK(store.GetNamespaceByTitle(ctx, "Rules", 1, viewer, /*withCanSave=*/false));
  const auto asked = store.GetNamespaceByTitle(ctx, "Rules", 1, viewer, /*withCanSave=*/true);
  if (hasAccessControl) {
    EXPECT_OK(asked);
  } else {
    EXPECT_FAILS(asked, models::ErrNamespaceEditDenied);
  }
}

}  // namespace
}  // namespace lumeris::ngalert::store
