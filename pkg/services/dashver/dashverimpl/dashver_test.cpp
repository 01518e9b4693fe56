#include "pkg/models/dashboard.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/cleanup/cleanup.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/dashver/service.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/setting/cfg.h"

namespace lumeris::dashver {
namespace {

using sqlstore::testkit::InsertRow;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;

class DashboardVersionsTest : public testkit::ConsoleTest {
 protected:
  /// A new dashboard, saved so many times.
  int64_t Save(const std::string& title, int times = 1, int64_t userID = 0, bool isFolder = false) {
    models::SaveDashboardCommand command{.Dashboard = simplejson::New(),
                                         .UserId = userID,
                                         .Overwrite = true,
                                         .OrgId = testkit::MainOrgID,
                                         .IsFolder = isFolder};
    command.Dashboard.Set("title", title);
    for (int time = 1; time <= times; ++time) {
      command.Message = text::Format("save %d", time);
      command.Dashboard = MUST(graph.DashboardStore->SaveDashboard(ctx, command)).Data;
    }
    return command.Dashboard.Get("id").MustInt64();
  }

  std::vector<int64_t> Kept(int64_t dashboardID) {
    return Pluck(MUST(versions.List(ctx, {.DashboardID = dashboardID, .OrgID = testkit::MainOrgID})),
                 &DashboardVersionDTO::Version);
  }

  wiring::Graph& graph = console.Services();
  Service& versions = *graph.DashboardVersions;
};
ON_ALL_DATABASES(DashboardVersionsTest);

TEST_P(DashboardVersionsTest, AreReadAndListedInTheirOrganisation) {
  const int64_t ann = console.NewUser("ann").ID;
  const int64_t id = Save("Sales", 3, ann);
  Save("Other", 1, ann);
  auto& store = dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore);
  InsertRow(store, "dashboard_version",
            {{"dashboard_id", id},
             {"version", 4},
             {"created_by", 999},
             {"created", console.Clock.Now()},
             {"parent_version", 3},
             {"restored_from", 1},
             {"message", "by hand"},
             {"data", R"({"id":5,"n":1.50})"}});

  const auto listed = MUST(versions.List(ctx, {.DashboardID = id, .OrgID = testkit::MainOrgID}));
  EXPECT_THAT(Pluck(listed, &DashboardVersionDTO::Version), ElementsAre(4, 3, 2, 1));
  EXPECT_EQ(listed[0].CreatedBy, std::nullopt);
  EXPECT_EQ(listed[0].Message, "by hand");
  EXPECT_EQ(std::tie(listed[0].ParentVersion, listed[0].RestoredFrom), std::tuple(3, 1));
  EXPECT_EQ(listed[1].CreatedBy, "ann");
  EXPECT_EQ(std::tie(listed[1].DashboardID, listed[1].Created), std::tuple(id, console.Clock.Now()));
  const auto page = MUST(versions.List(ctx, {.DashboardID = id, .OrgID = testkit::MainOrgID, .Limit = 2, .Start = 1}));
  EXPECT_THAT(Pluck(page, &DashboardVersionDTO::Version), ElementsAre(3, 2));

  const DashboardVersion found = MUST(versions.Get(ctx, {id, testkit::MainOrgID, 4}));
  EXPECT_EQ(MUST(found.Data.Encode()), text::Format(R"({"id":%d,"n":1.50})", id));
  EXPECT_EQ(std::tie(found.CreatedBy, found.Message), std::tuple(999, "by hand"));

  const int64_t elsewhere = console.NewOrg("Elsewhere");
  EXPECT_FAILS(versions.Get(ctx, {id, elsewhere, 4}), ErrDashboardVersionNotFound);
  EXPECT_FAILS(versions.Get(ctx, {id, testkit::MainOrgID, 5}), ErrDashboardVersionNotFound);
  EXPECT_FAILS(versions.List(ctx, {.DashboardID = id, .OrgID = elsewhere}), ErrNoVersionsForDashboardID);
}

TEST_P(DashboardVersionsTest, TheNewestOutliveTheCleanUp) {
  const int64_t busy = Save("Busy", 25);
  const int64_t quiet = Save("Quiet", 3);
  graph.CleanUp->Clean(ctx);
  EXPECT_EQ(Kept(busy).size(), 20);
  EXPECT_EQ(Kept(busy).back(), 6);
  EXPECT_THAT(Kept(quiet), ElementsAre(3, 2, 1));

  Save("Long", 105);  // More than one batch.
  for (const int64_t keep : {0, -3}) {
    graph.Cfg->DashboardVersionsToKeep = keep;
    EXPECT_EQ(MUST(versions.DeleteExpired(ctx)), keep == 0 ? 19 + 2 + 104 : 0);
    EXPECT_THAT(Kept(busy), ElementsAre(25));
    EXPECT_THAT(Kept(quiet), ElementsAre(3));
  }

  // A folder's versions tell what it was called.
  const int64_t renamed = Save("Folder", 3, 0, /*isFolder=*/true);
  EXPECT_EQ(MUST(versions.DeleteExpired(ctx)), 0);
  std::vector<DashboardVersion> more;
  for (int version = 4; version <= 1002; ++version) {
    more.push_back({.DashboardID = renamed, .Version = version, .Created = console.Clock.Now()});
  }
  MUST(graph.SQLStore->NewSession(ctx).InsertMulti(more));
  EXPECT_EQ(MUST(versions.DeleteExpired(ctx)), 2);
  EXPECT_EQ(Kept(renamed).back(), 3);
}

TEST_P(DashboardVersionsTest, TheCleanUpLeavesNoBacklogUnlessItsTimeIsOver) {
  const int64_t id = Save("Saved by a script");
  auto& store = dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore);
  for (int saves = 1; saves < 12'000; saves *= 2) {
    MUST(store.NewSession(ctx).Exec(
        "INSERT INTO dashboard_version "
        "(dashboard_id, version, created_by, created, parent_version, restored_from, message, data) "
        "SELECT dashboard_id, version + ?, created_by, created, parent_version, restored_from, message, data "
        "FROM dashboard_version WHERE dashboard_id = ?",
        saves, id));
  }
  EXPECT_EQ(MUST(versions.DeleteExpired(ctx.WithTimeout(0s))), 0);
  EXPECT_EQ(MUST(versions.DeleteExpired(ctx)), 16'384 - 20);
  EXPECT_EQ(Kept(id).size(), 20);
}

}  // namespace
}  // namespace lumeris::dashver
