#include "base/text/strings.h"
#include "pkg/services/dashboards/testkit/store.h"

namespace lumeris::dashboards::database {
namespace {

using sqlstore::testkit::InsertRow;
using testing::ElementsAre;
using testing::IsEmpty;

/// Each uid that is shared has a public link and a comment.
class SharingTest : public testkit::DashboardsTest {
 protected:
  SharingTest() {
    Delete(SaveAt("early"));  // Comments can also be switched on later, by another server.
    around.Cfg.IsFeatureToggleEnabled = [](std::string_view name) { return name == "dashboardComments"; };
    MUST(store.Migrate(/*locking=*/false));
    around.Clock.Advance(1s);
  }

  void Share(std::string_view uid, int64_t orgID = 1) {
    const std::string number = std::to_string(++shared);
    InsertRow(store, "dashboard_public",
              {{"uid", number}, {"org_id", orgID}, {"dashboard_uid", uid}, {"access_token", number}});
    InsertRow(store, "comment_group",
              {{"id", shared}, {"org_id", orgID}, {"object_type", "dashboard"}, {"object_id", uid}});
    InsertRow(store, "comment", {{"group_id", shared}});
  }

  int64_t SaveAt(std::string_view uid, models::SaveDashboardCommand command = {}, bool isFromFile = false) {
    command.Dashboard = simplejson::NewFromAny(json::Value::Object({{"uid", uid}, {"title", uid}}));
    command.OrgId = command.OrgId != 0 ? command.OrgId : 1;
    return MUST(isFromFile ? dashboards->SaveProvisionedDashboard(ctx, command, {.Name = "files"})
                           : dashboards->SaveDashboard(ctx, command))
        .Id;
  }

  void Delete(int64_t id) { MUST(dashboards->DeleteDashboard(ctx, {.Id = id})); }

  /// The uids at which something is shared, with their organisations.
  std::vector<std::string> Shared() {
    const auto rows = [&](std::string_view query) {
      std::vector<std::string> found;
      for (const std::vector<std::string>& row : MUST(store.NewSession(ctx).QuerySliceString(query))) {
        found.push_back(text::Join(row, " "));
      }
      return found;
    };
    const std::vector<std::string> links = rows("SELECT org_id, dashboard_uid FROM dashboard_public ORDER BY 1, 2");
    EXPECT_EQ(links, rows("SELECT org_id, object_id FROM comment_group ORDER BY 1, 2"));
    EXPECT_EQ(links, rows("SELECT org_id, object_id FROM comment LEFT JOIN comment_group ON comment_group.id=group_id "
                          "ORDER BY 1, 2"));
    return links;
  }

 private:
  int64_t shared = 0;
};
ON_ALL_DATABASES(SharingTest);

TEST_P(SharingTest, GoesWithADashboardUnlessThatComesFromAFile) {
  const int64_t folder = SaveAt("folder", {.IsFolder = true});
  const int64_t top = SaveAt("top");
  SaveAt("in", {.FolderId = folder});
  SaveAt("file", {.FolderId = folder}, /*isFromFile=*/true);
  for (const std::string_view uid : {"top", "in", "file", "folder"}) {
    SaveAt(uid, {.OrgId = 2});
    Share(uid);
    Share(uid, 2);
  }
  Delete(top);
  EXPECT_THAT(Shared(), ElementsAre("1 file", "1 folder", "1 in", "2 file", "2 folder", "2 in", "2 top"));
  Delete(folder);
  EXPECT_THAT(Shared(), ElementsAre("1 file", "2 file", "2 folder", "2 in", "2 top"));

  const int64_t again = SaveAt("file", {}, /*isFromFile=*/true);
  EXPECT_THAT(Shared(), testing::Contains("1 file"));
  MUST(dashboards->DeleteOrphanedProvisionedDashboards(ctx, {}));
  EXPECT_FALSE(dashboards->DeleteDashboard(ctx, {.Id = again}).Ok());
  EXPECT_THAT(Shared(), testing::Contains("1 file"));
  SaveAt("file");
  EXPECT_THAT(Shared(), ElementsAre("2 file", "2 folder", "2 in", "2 top"));
}

TEST_P(SharingTest, FollowsAFolderToItsNewUID) {
  const int64_t id = SaveAt("folder", {.IsFolder = true});
  Share("folder");
  Share("left");
  const json::Value moved = json::Value::Object({{"id", id}, {"uid", "left"}, {"title", "folder"}});
  MUST(dashboards->SaveDashboard(
      ctx, {.Dashboard = simplejson::NewFromAny(moved), .Overwrite = true, .OrgId = 1, .IsFolder = true}));
  EXPECT_THAT(Shared(), ElementsAre("1 left"));
  Delete(id);
  EXPECT_THAT(Shared(), IsEmpty());
}

}  // namespace
}  // namespace lumeris::dashboards::database
