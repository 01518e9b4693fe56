#include "pkg/services/search/search.h"

#include "base/testkit/expect.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/star/star.h"

namespace lumeris::search {
namespace {

using testing::ElementsAre;
using testkit::MainOrgID;

class DashboardSearchTest : public testkit::BothAccessesTest {
 protected:
  int64_t NewRow(const std::string& title, int64_t folderID, const std::vector<std::string>& tags = {}) {
    const user::SignedInUser edna = Edna();
    dashboards::SaveDashboardDTO dto{.OrgId = MainOrgID, .User = &edna, .Dashboard = models::NewDashboard(title)};
    dto.Dashboard.IsFolder = title.starts_with("Folder");
    dto.Dashboard.FolderId = folderID;
    dto.Dashboard.Data.Set("tags", tags);
    return MUST(graph.Dashboards->SaveDashboard(ctx, dto, true)).Id;
  }

  std::vector<std::string> Titles(Query query) {
    const user::SignedInUser edna = Edna();
    query.SignedInUser = &edna;
    std::vector<std::string> titles;
    for (const models::Hit& hit : MUST(search.SearchHandler(ctx, query))) {
      titles.push_back(hit.Title);
    }
    return titles;
  }

  /// An Editor, with her present permissions.
  user::SignedInUser Edna() const { return console.Identity(editor); }

  Service& search = *graph.DashboardSearch;
  const testkit::Account editor = console.NewUser("edna", "Editor");
};
WITH_AND_WITHOUT_ACCESS_CONTROL(DashboardSearchTest);

TEST_P(DashboardSearchTest, HitsComeInTheOrderThatIsAskedFor) {
  NewRow("Beta", 0, {"x"});
  NewRow("alpine", 0);
  NewRow("Alpha", 0, {"x"});
  NewRow("Folder", 0, {"x"});
  EXPECT_THAT(Titles({}), ElementsAre("Folder", "Alpha", "alpine", "Beta"));
  EXPECT_THAT(Titles({.Tags = {"x"}, .Sort = "alpha-asc"}), ElementsAre("Alpha", "Beta", "Folder"));
  EXPECT_THAT(Titles({.Tags = {"x"}, .Sort = "alpha-desc"}), ElementsAre("Folder", "Beta", "Alpha"));
}

TEST_P(DashboardSearchTest, AHitTellsWhereItLiesAndWhatIsOnIt) {
  const int64_t folder = NewRow("Folder", 0);
  const int64_t sales = NewRow("Sales", folder, {"b", "a"});
  MUST(graph.Stars->Add(ctx, {.UserID = editor.ID, .DashboardID = sales}));
  const user::SignedInUser edna = Edna();
  const models::HitList hits = MUST(search.SearchHandler(ctx, {.SignedInUser = &edna}));
  ASSERT_EQ(hits.size(), 2U);
  EXPECT_EQ(hits[0].URI, "db/folder");
  EXPECT_EQ(hits[0].URL, "/dashboards/f/" + hits[0].UID + "/folder");
  EXPECT_EQ(hits[0].FolderURL, "");
  EXPECT_FALSE(hits[0].IsStarred);
  EXPECT_EQ(hits[1].Type, models::HitTypeDashboard);
  EXPECT_EQ(hits[1].URL, "/d/" + hits[1].UID + "/sales");
  EXPECT_EQ(hits[1].FolderURL, hits[0].URL);
  EXPECT_EQ(hits[1].FolderTitle, "Folder");
  EXPECT_THAT(hits[1].Tags, ElementsAre("a", "b"));
  EXPECT_TRUE(hits[1].IsStarred);
}

}  // namespace
}  // namespace lumeris::search
