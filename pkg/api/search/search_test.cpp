/*
 * Runs searches against a whole server, with and without access control. The fixture creates one
 * folder and three dashboards through the API, and the tests compare the uids found, including
 * their order.
 */
#include "base/text/strings.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testkit::Answered;
using testkit::Caller;

/// The folder "shop" with the dashboards "sales" and "stock", and "zoo" at the root.
class SearchAPITest : public testkit::BothAccessesTest {
 protected:
  SearchAPITest() {
    shop = admin.Post("/api/folders", R"({"uid":"shop","title":"Shop"})").Json()["id"].AsInt64().value();
    // "zoo" has to stay the final entry: `last` is overwritten in each round, and the tests use it
    // as the id of "zoo".
    for (const char* body : {R"({"dashboard":{"uid":"sales","title":"Sales","tags":["eu","b"]},"folderUid":"shop"})",
                             R"({"dashboard":{"uid":"stock","title":"Stock","tags":["eu"]},"folderUid":"shop"})",
                             R"({"dashboard":{"uid":"zoo","title":"Zoo"}})"}) {
      last = admin.Post("/api/dashboards/db", body).Json()["id"].AsInt64().value();
    }
  }

  // Joins the uids in the order of the answer, so a comparison checks sorting too.
  static std::string Found(Caller& caller, std::string_view parameters) {
    std::vector<std::string> uids;
    const json::Value hits = caller.Get(text::Concat("/api/search?", parameters)).Json();
    for (const json::Value& hit : hits.Items()) {
      uids.push_back(hit["uid"].String());
    }
    return text::Join(uids, " ");
  }

  Caller admin = console.As(console.Admin());
  int64_t shop = 0;
  int64_t last = 0;
};
WITH_AND_WITHOUT_ACCESS_CONTROL(SearchAPITest);

TEST_P(SearchAPITest, FindsByEveryParameter) {
  // Stars "zoo" for the admin, which the `starred=true` search relies on.
  ASSERT_THAT(admin.Post(text::Format("/api/user/stars/dashboard/%d", last)), Answered(200));
  Caller viewer = console.As(console.NewUser("vera"));
  // Several tags must all match, so "eu" and "b" leave only "sales". With two dashboards a page,
  // page 2 of "sales", "stock" and "zoo" holds just "zoo". An id of "x" is dropped, so it does not
  // conflict with a uid. The largest page number must find nothing rather than wrap round.
  const std::pair<std::string, const char*> searches[] = {
      {"", "shop sales stock zoo"},
      {"query=st", "stock"},
      {"tag=eu&tag=b", "sales"},
      {"type=dash-folder", "shop"},
      {"type=dash-db&limit=2&page=2", "zoo"},
      {"limit=-1&page=-7", "shop sales stock zoo"},
      {"page=9223372036854775807", ""},
      {"starred=true", "zoo"},
      {"starred=True", "shop sales stock zoo"},
      {"dashboardUIDs=zoo&dashboardUID=sales", "zoo"},
      {"dashboardUID=sales&dashboardIds=x", "sales"},
      {text::Format("dashboardIds=x&dashboardIds=%d", last), "zoo"},
      {text::Format("folderIds=%d", shop), "sales stock"},
      {"sort=alpha-desc", "zoo stock shop sales"},
  };
  for (const auto& [parameters, uids] : searches) {
    EXPECT_EQ(Found(admin, parameters), uids) << parameters;
  }
  // In lower case the value counts as `View`, so the viewer finds everything; with "Edit" nothing
  // is left that she may edit.
  EXPECT_EQ(Found(viewer, "permission=edit"), "shop sales stock zoo");
  EXPECT_EQ(Found(viewer, "permission=Edit"), "");

  // One above the highest limit allowed.
  EXPECT_THAT(admin.Get("/api/search?limit=5001"), Answered(422));
  EXPECT_THAT(admin.Get("/api/search?dashboardIds=1&dashboardUIDs=a"),
              Answered(400, R"({"message":"search supports UIDs or IDs, not both"})"));
  EXPECT_THAT(admin.Get("/api/search/sorting"),
              Answered(200, R"x({"sortOptions":[{"name":"alpha-asc","displayName":"Alphabetically (A–Z)","meta":""},
                                                {"name":"alpha-desc"}]})x"));
}

TEST_P(SearchAPITest, ADashboardInheritsWhatItsFolderAllowsForDashboards) {
  const testkit::Account edna = console.NewUser("edna");
  // Both actions are granted on the folder, none on the dashboard itself.
  accesscontrol::testkit::Grant(*graph.SQLStore, {.UserID = edna.ID},
                                accesscontrol::Allow({"dashboards:write", "folders:write"}, "folders:uid:shop"));
  const json::Value hits = console.As(edna).Get("/api/search?accesscontrol=true&dashboardUIDs=sales").Json();
  ASSERT_EQ(hits.Size(), 1U);
  const json::Value& allowed = hits.At(0)["accessControl"];
  // The dashboard action passes from the folder to "sales". Without access control there is no
  // metadata, so null is expected.
  EXPECT_EQ(allowed["dashboards:write"], json::Value(hasAccessControl ? json::Value(true) : json::Value()));
  // A folder action must not show up on a dashboard, even though the folder allows it.
  EXPECT_TRUE(allowed["folders:write"].IsNull());
}

}  // namespace
}  // namespace lumeris::api
