#include "pkg/services/dashboards/database/store.h"

#include "base/json/json.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::dashboards::database {
namespace {

using sqlstore::testkit::InsertRow;

class DashboardStoreTest : public sqlstore::testkit::StoreTest {
 protected:
  const std::unique_ptr<Store> dashboards = ProvideDashboardStore(store);
};
ON_ALL_DATABASES(DashboardStoreTest);

TEST_P(DashboardStoreTest, FindsTheRowThatMeetsAllConditions) {
  for (const int64_t orgID : {1, 2}) {
    InsertRow(store, "dashboard",
              {{"id", orgID * 10}, {"org_id", orgID}, {"uid", "abc"}, {"slug", "sales"}, {"data", R"({"id":3})"}});
  }
  const models::GetDashboardQuery hits[] = {{.Id = 20}, {.Uid = "abc", .OrgId = 2}, {.Slug = "sales", .OrgId = 2}};
  for (const auto& query : hits) {
    EXPECT_EQ(MUST(json::Marshal(MUST(dashboards->GetDashboard(ctx, query)).Data)), R"({"id":20,"uid":"abc"})");
  }
  const models::GetDashboardQuery misses[] = {
      {.Id = 20, .OrgId = 1}, {.Uid = "abc", .OrgId = 3}, {.Id = 20, .Uid = "other", .OrgId = 2}};
  for (const auto& query : misses) {
    EXPECT_FAILS(dashboards->GetDashboard(ctx, query), ErrDashboardNotFound);
  }
  EXPECT_FAILS(dashboards->GetDashboard(ctx, {.OrgId = 1}), ErrDashboardIdentifierMissing);
}

}  // namespace
}  // namespace lumeris::dashboards::database
