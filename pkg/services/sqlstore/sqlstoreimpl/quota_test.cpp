/*
 * Checks how the store counts what organisations, users and the whole server use, and which limit
 * it reports beside each count. The fixture fills the tables for each test, and Describe turns a
 * quota into a text such as "dashboard 1/5", so that one comparison covers target, use and limit.
 * Queries take the owner's id before the limit to fall back on; updates take the new limit before
 * the id.
 */
#include "pkg/models/quotas.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::sqlstore::testkit {
namespace {

using testing::ElementsAre;

template <class Quota>
std::string Describe(const Quota& quota) {
  return text::Format("%s %d/%d", quota.Target, quota.Used, quota.Limit);
}

template <class Quota>
std::vector<std::string> Describe(const std::vector<Quota>& quotas) {
  std::vector<std::string> texts;
  for (const Quota& quota : quotas) {
    texts.push_back(Describe(quota));
  }
  return texts;
}

class QuotaStoreTest : public AccountsTest {
 protected:
  QuotaStoreTest() {
    NewUser("robot", {.IsServiceAccount = true});
    InsertRow(store, "dashboard", {{"org_id", MainOrgID}, {"is_folder", false}});
    // Folders are rows of the same table. This one tells counts that leave folders out from counts
    // that take them in.
    InsertRow(store, "dashboard", {{"org_id", MainOrgID}, {"is_folder", true}});
    InsertRow(store, "dashboard", {{"org_id", otherOrg}, {"is_folder", false}});
    InsertRow(store, "alert_rule", {{"org_id", MainOrgID}});
  }

  std::string OfOrg(const models::GetOrgQuotaByTargetQuery& query) {
    return Describe(MUST(store.GetOrgQuotaByTarget(ctx, query)));
  }

  // Initialised before the constructor's body runs, which already uses the id.
  const int64_t otherOrg = NewOrg("Other");
};
ON_ALL_DATABASES(QuotaStoreTest);

TEST_P(QuotaStoreTest, CountsForAnOrganisation) {
  EXPECT_EQ(OfOrg({"dashboard", MainOrgID, 5}), "dashboard 1/5");
  EXPECT_EQ(OfOrg({"org_user", MainOrgID, 5}), "org_user 1/5");
  EXPECT_EQ(OfOrg({"alert_rule", MainOrgID, 5, true}), "alert_rule 1/5");
  EXPECT_EQ(OfOrg({"alert_rule", MainOrgID, 5, false}), "alert_rule 0/5");
  EXPECT_FALSE(store.GetOrgQuotaByTarget(ctx, {"no_such_table", MainOrgID}).Ok());

  ASSERT_OK(store.UpdateOrgQuota(ctx, {"org_user", 3, MainOrgID}));
  // The list takes the folder in, so it says 2 dashboards where the query by target said 1. The
  // stored limit comes first, the defaults follow by name.
  EXPECT_THAT(Describe(MUST(store.GetOrgQuotas(ctx, {MainOrgID, true}))),
              ElementsAre("org_user 1/3", "alert_rule 1/100", "api_key 0/10", "dashboard 2/10", "data_source 0/10"));
}

TEST_P(QuotaStoreTest, CountsForTheServer) {
  InsertRow(store, "file", {{"path", "/folder/"}});
  InsertRow(store, "file", {{"path", "/folder/file"}});
  // Left out are the robot, the folder and the path that ends in a slash: three dashboard rows
  // give 2.
  const std::pair<std::string, int64_t> counts[] = {
      {"org", 2}, {"user", 1}, {"dashboard", 2}, {"file", 1}, {"alert_rule", 0}};
  for (const auto& [target, used] : counts) {
    EXPECT_EQ(Describe(MUST(store.GetGlobalQuotaByTarget(ctx, {target, -1}))), text::Format("%s %d/-1", target, used));
  }
}

// The first administrator and "Main Org." have the same id, and both have a quota called "org_user".
TEST_P(QuotaStoreTest, StoresEachLimitForItsOwnerOnly) {
  EXPECT_THAT(Describe(MUST(store.GetUserQuotas(ctx, {AdminID}))), ElementsAre("org_user 2/10"));
  // The first round stores 7 and 14, the second overwrites both with 0, which must come back as a
  // limit and not give way to the fallback 5.
  for (const int64_t limit : {7, 0}) {
    ASSERT_OK(store.UpdateUserQuota(ctx, {"org_user", limit, AdminID}));
    ASSERT_OK(store.UpdateOrgQuota(ctx, {"org_user", limit * 2, MainOrgID}));
    EXPECT_EQ(Describe(MUST(store.GetUserQuotaByTarget(ctx, {"org_user", AdminID, 5}))),
              text::Format("org_user 2/%d", limit));
    EXPECT_EQ(OfOrg({"org_user", MainOrgID, 5}), text::Format("org_user 1/%d", limit * 2));
  }
  EXPECT_EQ(CountRows(store, "quota"), 2);
  EXPECT_THAT(Describe(MUST(store.GetUserQuotas(ctx, {AdminID}))), ElementsAre("org_user 2/0"));
  EXPECT_EQ(OfOrg({"org_user", otherOrg, 5}), "org_user 1/5");
  // Both stored limits are 0 by now, so a 5 shows that id 0 picks up neither row.
  EXPECT_EQ(OfOrg({"org_user", 0, 5}), "org_user 0/5");
  EXPECT_EQ(MUST(store.GetUserQuotaByTarget(ctx, {"org_user", 0, 5})).Limit, 5);
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
