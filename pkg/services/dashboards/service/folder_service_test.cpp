#include "pkg/services/dashboards/service/folder_service.h"

#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/testkit/idle.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::dashboards::service {
namespace {

using lumeris::testkit::Account;
using lumeris::testkit::MainOrgID;
using models::PermissionType;
using testing::ElementsAre;
using testing::IsEmpty;

class FolderServiceTest : public lumeris::testkit::BothAccessesTest {
 protected:
  FolderServiceTest() {
    graph.Bus->AddEventListener<events::FolderTitleUpdated>(
        [this](const Context&, const events::FolderTitleUpdated& event) -> Result<> {
          renamed.push_back(event.UID + " " + event.Title);
          return {};
        });
  }

  Result<models::Folder> Create(std::string_view title, std::string_view uid = "") {
    return folders.CreateFolder(ctx, Edna(), MainOrgID, title, uid);
  }

  Result<models::Folder> Update(std::string_view uid, const models::UpdateFolderCommand& command) {
    return folders.UpdateFolder(ctx, Edna(), MainOrgID, uid, command);
  }

  /// An Editor, with her present permissions.
  user::SignedInUser Edna() const { return console.Identity(editor); }

  FolderService& folders = *graph.Folders;
  const Account editor = console.NewUser("edna", "Editor");
  std::vector<std::string> renamed;
};
WITH_AND_WITHOUT_ACCESS_CONTROL(FolderServiceTest);

TEST_P(FolderServiceTest, AClosedFolderIsClosedOnEveryWay) {
  const models::Folder open = MUST(Create("Open", "open"));
  const models::Folder closed = MUST(Create("Closed", "closed"));
  testkit::SetPermissions(graph, MUST(graph.Dashboards->GetDashboard(ctx, {.Id = closed.Id})),
                          {{.UserID = editor.ID, .Permission = PermissionType::Admin}});
  const user::SignedInUser vera = console.Identity(console.NewUser("vera"));
  EXPECT_EQ(MUST(folders.GetFolderByID(ctx, vera, open.Id, MainOrgID)).Uid, "open");
  EXPECT_FAILS(folders.GetFolderByID(ctx, vera, closed.Id, MainOrgID), ErrAccessDeniedToFolder);
  EXPECT_FAILS(folders.GetFolderByUID(ctx, vera, MainOrgID, "closed"), ErrAccessDeniedToFolder);
  EXPECT_FAILS(folders.GetFolderByTitle(ctx, vera, MainOrgID, "Closed"), ErrAccessDeniedToFolder);
  EXPECT_EQ(MUST(folders.GetFolderByID(ctx, vera, 0, MainOrgID)).Title, "General");

  const std::vector<models::Folder> listed = MUST(folders.GetFolders(ctx, vera, MainOrgID, 0, 0));
  ASSERT_EQ(listed.size(), 1U);
  EXPECT_EQ(listed[0].Uid, "open");

  EXPECT_FAILS(folders.CreateFolder(ctx, vera, MainOrgID, "Mine", ""), ErrAccessDeniedToFolder);
  EXPECT_FAILS(folders.UpdateFolder(ctx, vera, MainOrgID, "open", {.Title = "Mine", .Version = 1}),
               ErrAccessDeniedToFolder);
  EXPECT_FAILS(folders.DeleteFolder(ctx, vera, MainOrgID, "open", false), ErrAccessDeniedToFolder);
  const user::SignedInUser edna = Edna();
  EXPECT_EQ(MUST(folders.DeleteFolder(ctx, edna, MainOrgID, "open", false)).Title, "Open");
  EXPECT_FAILS(folders.GetFolderByUID(ctx, edna, MainOrgID, "open"), ErrFolderNotFound);
}

TEST_P(FolderServiceTest, FailuresSpeakOfFolders) {
  const user::SignedInUser edna = Edna();
  SaveDashboardDTO dashboard{.OrgId = MainOrgID, .User = &edna, .Dashboard = models::NewDashboard("Sales")};
  dashboard.Dashboard.SetUid("sales");
  MUST(graph.Dashboards->SaveDashboard(ctx, dashboard, true));
  MUST(Create("Shop", "shop"));

  EXPECT_FAILS(Create("  "), ErrEmptyFolderTitle);
  EXPECT_FAILS(Create("general"), ErrFolderNameExists);
  EXPECT_FAILS(Create("a", " general "), ErrInvalidFolderUid);
  EXPECT_FAILS(Create("Shop"), ErrNameExistsInGeneralFolder);
  EXPECT_FAILS(Update("shop", {.Uid = "general", .Title = "Shop", .Version = 1}), ErrInvalidFolderUid);
  EXPECT_FAILS(Update("shop", {.Uid = "sales", .Title = "Shop", .Version = 1}), ErrFolderUidExists);
  EXPECT_FAILS(Update("shop", {.Title = "Shop", .Version = 7}), ErrFolderChangedElsewhere);
  MUST(Create("Market"));
  EXPECT_FAILS(Update("shop", {.Title = "Market", .Version = 1, .Overwrite = true}), ErrNameExistsInGeneralFolder);
  EXPECT_FAILS(Update("sales", {.Title = "Sales", .Version = 1}), ErrFolderNotFound);
  EXPECT_FAILS(Update("none", {.Title = "None"}), ErrFolderNotFound);
  EXPECT_FAILS(folders.GetFolderByUID(ctx, edna, MainOrgID, "general"), ErrFolderNotFound);
  EXPECT_FAILS(folders.DeleteFolder(ctx, edna, MainOrgID, "sales", false), ErrFolderNotFound);
}

TEST_P(FolderServiceTest, ANewTitleIsAnnouncedOnce) {
  const models::Folder shop = MUST(Create("Shop", "shop"));
  EXPECT_EQ(MUST(Update("shop", {.Title = " Shop ", .Version = 1})).Version, 2);
  EXPECT_THAT(renamed, IsEmpty());
  const models::Folder market = MUST(Update("shop", {.Uid = "market", .Title = "Market", .Version = 2}));
  EXPECT_EQ(market.Id, shop.Id);
  EXPECT_THAT(renamed, ElementsAre("market Market"));
}

TEST_P(FolderServiceTest, ANewTitleIsAnnouncedAlsoWhenItsAuthorLeaves) {
  /// Cancels the caller's request right after each save.
  class Impatient final : public testkit::IdleDashboards {
   public:
    Impatient(DashboardService& dashboards, const CancelScope& request) : dashboards(dashboards), request(request) {}

    Result<models::Dashboard> SaveDashboard(const Context& ctx, SaveDashboardDTO& dto, bool allowUiUpdate) override {
      Result<models::Dashboard> saved = dashboards.SaveDashboard(ctx, dto, allowUiUpdate);
      request.Cancel();
      return saved;
    }

   private:
    DashboardService& dashboards;
    const CancelScope& request;
  };
  MUST(Create("Shop", "shop"));
  const CancelScope request = ctx.WithCancel();
  Impatient dashboards(*graph.Dashboards, request);
  const auto service = ProvideFolderService({.Store = *graph.DashboardStore,
                                             .Dashboards = dashboards,
                                             .Search = *graph.DashboardSearch,
                                             .Guardians = *graph.Guardians});
  EXPECT_FAILS(service->UpdateFolder(request, Edna(), MainOrgID, "shop", {.Title = "Market", .Version = 1}),
               ErrCanceled);
  EXPECT_THAT(renamed, ElementsAre("shop Market"));
}

TEST_P(FolderServiceTest, EveryCallJoinsTheTransactionOfItsContext) {
  MUST(Create("Shop", "shop"));
  const user::SignedInUser admin = console.Identity(console.Admin());
  const Error undone = errors::New("undone");
  EXPECT_FAILS(graph.SQLStore->InTransaction(
                   ctx,
                   [&](const Context& inside) -> Result<> {
                     MUST(folders.CreateFolder(inside, admin, MainOrgID, "New", "new"));
                     MUST(folders.UpdateFolder(inside, admin, MainOrgID, "new", {.Title = "Newer", .Version = 1}));
                     EXPECT_EQ(MUST(folders.GetFolderByTitle(inside, admin, MainOrgID, "Newer")).Uid, "new");
                     EXPECT_EQ(MUST(folders.GetFolders(inside, admin, MainOrgID, 0, 0)).size(), 2U);
                     MUST(folders.DeleteFolder(inside, admin, MainOrgID, "shop", false));
                     return undone;
                   }),
               undone);
  EXPECT_OK(folders.GetFolderByUID(ctx, admin, MainOrgID, "shop"));
  EXPECT_FAILS(folders.GetFolderByUID(ctx, admin, MainOrgID, "new"), ErrFolderNotFound);
  EXPECT_THAT(renamed, IsEmpty());
}

}  // namespace
}  // namespace lumeris::dashboards::service
