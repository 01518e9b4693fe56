/*
 * Runs the updater in a whole test server with an app "shop" in a temporary folder, once with and
 * once without access control. A test changes the app's files with Ship, then triggers a sync by
 * enabling the app or by a second start, and compares the organisation's dashboards as sorted
 * lines. Update first sets the noted version back, since a start leaves an app alone whose version
 * it has seen. Together the tests pin down what the app may replace and delete, and what belongs
 * to others.
 */
#include "pkg/services/plugindashboards/service/dashboard_updater.h"

#include "base/json/json.h"
#include "pkg/bus/bus.h"
#include "pkg/models/plugin_events.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboardimport/dashboardimport.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/libraryelements/libraryelements.h"
#include "pkg/services/plugindashboards/plugindashboards.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/publicdashboards/service.h"

namespace lumeris::plugindashboards::service {
namespace {

using testing::ElementsAre;
using testkit::MainOrgID;

// A base of its own, listed before the test server's, so that the app's files exist when the
// server starts and looks for plug-ins.
struct AppFolder {
  AppFolder() {
    // The page between the two dashboards is there to be skipped: a listing has two entries, not
    // three.
    apps.Write("shop/plugin.json", R"({"id":"shop","type":"app","name":"Shop","info":{"version":"2.0"},"includes":[
        {"type":"dashboard","name":"Sales","path":"sales.json"},{"type":"page","name":"Page"},
        {"type":"dashboard","name":"Stock","path":"stock.json"}]})");
    // Has neither uid nor revision, so it shows as revision 0 in the tests' lines, and brings a
    // library panel "load".
    apps.Write("shop/stock.json", R"({"title":"Stock","__elements":{"load":{"model":{"type":"graph"}}},
        "panels":[{"libraryPanel":{"uid":"load","name":"Load"}}]})");
  }

  std::string Settings() const {
    return text::Format("[paths]\nplugins = %s\n[plugins]\nallow_loading_unsigned_plugins = shop\n", apps.Path());
  }

  testkit::TempFolder apps;
};

class PluginDashboardsTest : protected AppFolder, public testkit::BothAccessesTest {
 protected:
  // Settings() can be called here since AppFolder is already built. Ship needs the id of own,
  // which is set before this body runs.
  PluginDashboardsTest() : BothAccessesTest(Settings()) { Ship(1); }

  /// The first of the app's files. Its id is that of somebody else's dashboard.
  void Ship(int revision, const std::string& title = "Sales") {
    // The foreign id must be dropped on loading, or the import would aim at the dashboard "Own".
    apps.Write("shop/sales.json", text::Format(R"({"id":%d,"version":1,"uid":"sales","title":"%s","revision":%d})",
                                               own.Id, title, revision));
  }

  void Enable(bool enabled, int64_t orgID = MainOrgID) {
    // No version is passed, so the one that was noted last is kept. An event follows only if the
    // state changes.
    MUST(graph.PluginSettings->UpdatePluginSetting(ctx, {.Enabled = enabled, .PluginID = "shop", .OrgID = orgID}));
  }

  /// As far as a start goes before anybody is served.
  void Restart() {
    // Building the second server is the start itself; it is gone again when the function returns.
    const testkit::Console next(
        {.Settings = text::Format("%s[rbac]\nenabled = %t", Settings(), hasAccessControl), .Beside = &console});
  }

  /// With another version of the app than was there before.
  void Update() {
    // The manifest says 2.0, so with 1.0 noted the next start finds a difference and syncs.
    MUST(graph.PluginSettings->UpdatePluginSettingPluginVersion(ctx, MainOrgID, "shop", "1.0"));
    Restart();
  }

  std::string VersionSeen(int64_t orgID = MainOrgID) {
    return MUST(graph.PluginSettings->GetPluginSettingByPluginID(ctx, orgID, "shop")).PluginVersion;
  }

  models::Dashboard Save(models::Dashboard dashboard) {
    dashboards::SaveDashboardDTO dto{
        .OrgId = MainOrgID, .User = &admin, .Overwrite = true, .Dashboard = std::move(dashboard)};
    return MUST(graph.Dashboards->SaveDashboard(ctx, dto, true));
  }

  models::Dashboard Get(const std::string& uid) {
    return MUST(graph.Dashboards->GetDashboard(ctx, {.Uid = uid, .OrgId = MainOrgID}));
  }

  /// "folder/title revision" of the organisation's dashboards; an app's are marked.
  std::vector<std::string> Dashboards(int64_t orgID = MainOrgID) {
    // The search shows only what its user may see, hence an admin of the very organisation.
    const user::SignedInUser user = console.Identity(console.Admin(), orgID);
    std::vector<std::string> found;
    for (const auto& hit : MUST(graph.Dashboards->FindDashboards(ctx, {.SignedInUser = &user, .Type = "dash-db"}))) {
      const auto row = MUST(graph.Dashboards->GetDashboard(ctx, {.Id = hit.ID, .OrgId = orgID}));
      // A missing revision gives 0 here, unlike the service, which takes it as 1. The General
      // folder has no title, so its lines begin with a slash: "/Own 0".
      found.push_back(text::Format("%s/%s %d%s", hit.FolderTitle, hit.Title, row.Data.Get("revision").MustInt64(),
                                   row.PluginId.empty() ? "" : " " + row.PluginId));
    }
    // The order of the search doesn't matter to the tests; they expect the lines in byte order.
    std::ranges::sort(found);
    return found;
  }

  const user::SignedInUser admin = console.Identity(console.Admin());
  // Saving needs admin, so this member has to stay below it.
  const models::Dashboard own = Save(models::NewDashboard("Own"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(PluginDashboardsTest);

TEST_P(PluginDashboardsTest, ComeAndGoWithTheirApp) {
  const int64_t other = console.NewOrg("Other");
  Enable(true);
  Enable(true, other);
  EXPECT_THAT(Dashboards(), ElementsAre("/Own 0", "/Sales 1 shop", "/Stock 0 shop"));
  EXPECT_THAT(Dashboards(other), ElementsAre("/Sales 1 shop", "/Stock 0 shop"));
  EXPECT_EQ(VersionSeen(), "2.0");
  // The import has also created the library panel of stock.json and connected it with the
  // dashboard.
  EXPECT_EQ(MUST(graph.LibraryElements->GetElement(ctx, admin, "load")).Meta.ConnectedDashboards, 1);
  // A user without any grant of her own can view an imported dashboard, so it got the default
  // permissions.
  const user::SignedInUser vera = console.Identity(console.NewUser("vera"));
  EXPECT_TRUE(MUST(graph.Guardians->New(ctx, Get("sales").Id, MainOrgID, vera)->CanView()));

  const auto listed = MUST(graph.PluginDashboards->ListPluginDashboards(ctx, MainOrgID, "shop"));
  ASSERT_EQ(listed.size(), 2);
  // The slug is empty because it is filled in only for removed entries, and folderId is 0 because
  // the listing doesn't set it.
  EXPECT_EQ(MUST(json::Marshal(listed[0])),
            text::Format(R"({"uid":"sales","pluginId":"shop","title":"Sales","imported":true,"importedUri":"db/sales",)"
                         R"("importedUrl":"/d/sales/sales","slug":"","dashboardId":%d,"folderId":0,)"
                         R"("importedRevision":1,"revision":1,"description":"","path":"sales.json","removed":false})",
                         Get("sales").Id));

  Enable(false);
  EXPECT_THAT(Dashboards(), ElementsAre("/Own 0"));
  EXPECT_THAT(Dashboards(other), ElementsAre("/Sales 1 shop", "/Stock 0 shop"));
  // A new revision and another version together bring nothing back as long as the app is disabled.
  Ship(2);
  Update();
  EXPECT_THAT(Dashboards(), ElementsAre("/Own 0"));
  EXPECT_FAILS(graph.Bus->Publish(ctx, models::PluginStateChangedEvent{"none", MainOrgID, true}),
               std::string("plugin none not found. Could not sync plugin dashboards"));
}

TEST_P(PluginDashboardsTest, AnUpdateReplacesOnlyWhatTheAppHasBrought) {
  Enable(true);
  const models::Folder folder = MUST(graph.Folders->CreateFolder(ctx, admin, MainOrgID, "Folder", "folder"));
  models::Dashboard moved = Get("sales");
  moved.FolderId = folder.Id;
  Save(moved);
  // The name is free in the General folder since the app's own dashboard has moved to "Folder".
  Save(models::NewDashboard("Sales"));
  // Without grants on the folder and the dashboard vera can't view it, and the update must not
  // restore the defaults.
  dashboards::testkit::SetPermissions(graph, Get("folder"), {});
  dashboards::testkit::SetPermissions(graph, moved, {});

  Ship(2);
  // Revision 2 is on disk, but 2.0 is already noted, so the start doesn't compare revisions at
  // all.
  Restart();
  EXPECT_THAT(Dashboards(), testing::Contains("Folder/Sales 1 shop")) << "The app has the version that was seen.";
  Update();
  EXPECT_THAT(Dashboards(), ElementsAre("/Own 0", "/Sales 0", "/Stock 0 shop", "Folder/Sales 2 shop"));
  EXPECT_EQ(Get("sales").Id, moved.Id);
  const user::SignedInUser vera = console.Identity(console.NewUser("vera"));
  EXPECT_FALSE(MUST(graph.Guardians->New(ctx, moved.Id, MainOrgID, vera)->CanView()));
  EXPECT_EQ(VersionSeen(), "2.0");

  // Neither title nor slug fits the stored "Sales" now, so that one is deleted and "Turnover"
  // comes as new, in the General folder rather than in "Folder".
  Ship(3, "Turnover");
  Update();
  EXPECT_THAT(Dashboards(), ElementsAre("/Own 0", "/Sales 0", "/Stock 0 shop", "/Turnover 3 shop"));
  Enable(false);
  EXPECT_THAT(Dashboards(), ElementsAre("/Own 0", "/Sales 0"));
}

TEST_P(PluginDashboardsTest, KeepTheirPublicLinksUnlessSomebodyDeletesThem) {
  const auto share = [&] {
    MUST(graph.PublicDashboards->SavePublicDashboardConfig(ctx, admin, "sales", {.IsEnabled = true}));
  };
  Enable(true);
  share();
  const auto isPublic = [&] { return MUST(graph.PublicDashboards->PublicDashboardEnabled(ctx, MainOrgID, "sales")); };
  const int64_t before = Get("sales").Id;
  // The old dashboard goes and a new one comes under the same uid, to which the public link
  // belongs.
  Ship(2, "Turnover");
  Update();
  EXPECT_NE(Get("sales").Id, before) << "A file with another title brings another dashboard.";
  EXPECT_TRUE(isPublic());
  Enable(false);
  Enable(true);
  EXPECT_TRUE(isPublic());

  // An ordinary deletion takes the link along, unlike the updater's, so the dashboard that comes
  // back is not public.
  MUST(graph.Dashboards->DeleteDashboard(ctx, Get("sales").Id, MainOrgID));
  Enable(false);
  Enable(true);
  EXPECT_EQ(Get("sales").Title, "Turnover");
  EXPECT_FALSE(isPublic());
  share();
  Enable(false);
  // An import by hand doesn't ask for TakeOverSharing, so the link left from before is dropped.
  MUST(graph.DashboardImport->ImportDashboard(ctx, admin, {.PluginId = "shop", .Path = "sales.json"}));
  EXPECT_FALSE(isPublic()) << "It may now be where strangers have no business.";
}

TEST_P(PluginDashboardsTest, AreKnownByTheirTitlesAndThenByTheirSlugs) {
  // The file starts with a byte order mark, which loading has to skip. Its title differs from
  // "Sales" but gives the same slug.
  apps.Write("shop/stock.json", "\xEF\xBB\xBF{\"title\":\"Sales++\"}");
  Enable(true);
  const int64_t sales = Get("sales").Id;
  for (const std::string title : {"Sales", "Sales #"}) {
    // The revision follows from the title's length: 2 + 5 = 7 for "Sales" and 2 + 7 = 9 for "Sales
    // #".
    Ship(2 + static_cast<int>(title.size()), title);
    Update();
    EXPECT_THAT(Dashboards(),
                ElementsAre("/Own 0", text::Format("/%s %d shop", title, 2 + title.size()), "/Sales++ 0 shop"));
    // "Sales #" was found by its slug, so the row was renamed and not replaced. "Sales++" had its
    // own by title and wasn't taken for it.
    EXPECT_EQ(Get("sales").Id, sales);
  }
  // The slug leads to the app's "Sales #", but its new title is taken in that folder. The update
  // fails and revision 9 stays.
  Save(models::NewDashboard("Sales +"));
  Ship(10, "Sales +");
  Update();
  EXPECT_THAT(Dashboards(), ElementsAre("/Own 0", "/Sales # 9 shop", "/Sales + 0", "/Sales++ 0 shop"));
}

TEST_P(PluginDashboardsTest, LeaveADashboardOfTheirNameOrUIDAlone) {
  models::Dashboard sales = models::NewDashboard("Other");
  sales.SetUid("sales");
  // The first obstacle has the uid of sales.json under another title, the second its title under
  // another uid.
  for (const models::Dashboard& obstacle : {sales, models::NewDashboard("Sales")}) {
    const models::Dashboard saved = Save(obstacle);
    const std::vector<std::string> before = Dashboards();
    Enable(true);
    std::vector<std::string> after = before;
    // "/Stock" sorts behind both obstacles and "/Own", so appending it keeps the order that
    // Dashboards() returns.
    after.emplace_back("/Stock 0 shop");
    EXPECT_EQ(Dashboards(), after) << "The app's others come all the same.";
    EXPECT_EQ(VersionSeen(), "") << "The next start tries again.";
    Enable(false);
    EXPECT_EQ(Dashboards(), before);
    // The next round needs the uid and the title free again, so that it meets its own obstacle
    // only.
    MUST(graph.Dashboards->DeleteDashboard(ctx, saved.Id, MainOrgID));
  }
}

}  // namespace
}  // namespace lumeris::plugindashboards::service
