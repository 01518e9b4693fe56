/*
 * Drives the routes for a dashboard's versions over HTTP, as an Editor unless a refusal is wanted.
 * The fixture holds no dashboard, so tests make their own with Save, and saving the same uid again
 * adds the next version: the numbers 1, 2 and so on in the expectations follow from the order of
 * these calls. Diff writes the body for a comparison. The same tests run with and without access
 * control.
 */
#include "pkg/server/testkit/both_accesses.h"

namespace lumeris::api {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

const std::string Sales = "/api/dashboards/uid/sales";
const std::string Compare = "/api/dashboards/calculate-diff";

class DashboardVersionAPITest : public testkit::BothAccessesTest {
 protected:
  /// Returns the id.
  static int64_t Save(Caller& caller, const std::string& model, const std::string& rest = "") {
    // The rest is pasted behind the model inside the same object, so it has to start with a comma.
    // A repeated save sends no version number, which is why overwrite is set.
    const Answer saved =
        caller.Post("/api/dashboards/db", text::Format(R"({"overwrite":true,"dashboard":%s%s})", model, rest));
    EXPECT_THAT(saved, Answered(200));
    // A failed save has been reported by the line above. The test then goes on with id 0 instead
    // of stopping.
    return saved.Json()["id"].AsInt64().value_or(0);
  }

  static std::string Diff(int64_t base, int version, int64_t changed, int newVersion, const std::string& type) {
    // The type stands between the two targets in the body but comes last among the parameters, so
    // the arguments are in a different order here.
    return text::Format(R"({"base":{"dashboardId":%d,"version":%d},"diffType":"%s",)"
                        R"("new":{"dashboardId":%d,"version":%d,"unsavedDashboard":{}}})",
                        base, version, type, changed, newVersion);
  }

  Caller editor = console.As(console.NewUser("edna", "Editor"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(DashboardVersionAPITest);

TEST_P(DashboardVersionAPITest, AnEditorGoesBackToAnOldVersion) {
  ASSERT_THAT(editor.Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));
  // The message "mine" never shows in the list: a first version is listed as "Initial save".
  const int64_t id = Save(editor, R"({"uid":"sales","title":"Sales","panels":[{"id":1.50}]})", R"(,"message":"mine")");
  // The second version changes the title and also moves the dashboard, so that a restore can show
  // which of the two it takes back.
  Save(editor, R"({"uid":"sales","title":"Sold"})", R"(,"message":"Sold","folderUid":"shop")");
  const std::string byID = text::Format("/api/dashboards/id/%d", id);

  // Each round restores version 1 and thereby adds a version: 3 through the uid, then 4 through
  // the id.
  for (const auto& [path, version] : {std::pair(Sales, 3), {byID, 4}}) {
    EXPECT_THAT(editor.Post(path + "/restore", R"({"version":1})"),
                Answered(200, text::Format(R"({"status":"success","id":%d,"uid":"sales","slug":"sales","version":%d})",
                                           id, version)));
    // Title and panels are those of version 1 again, but the folder remains "shop", where the
    // dashboard was moved later.
    EXPECT_THAT(editor.Get(Sales), Answered(200, text::Format(R"({"meta":{"folderUid":"shop"},"dashboard":
                                       {"version":%d,"title":"Sales","panels":[{"id":1.50}]}})",
                                                              version)));
    // The newest version comes first, so a limit of 1 gives the one just made. Its parent is the
    // version before it, not the one restored.
    EXPECT_THAT(editor.Get(path + "/versions?limit=1"),
                Answered(200, text::Format(R"([{"dashboardId":%d,"dashboardUid":"","version":%d,"parentVersion":%d,
                                                "createdBy":"edna","message":"Restored from version 1"}])",
                                           id, version, version - 1)));
  }
  // Of the four versions, newest first, a start of 2 skips 4 and 3.
  EXPECT_THAT(editor.Get(byID + "/versions?start=2"),
              Answered(200, R"([{"version":2,"message":"Sold"},{"version":1,"message":"Initial save"}])"));
  EXPECT_THAT(editor.Get(Sales + "/versions/2"),
              Answered(200, text::Format(R"({"dashboardId":%d,"uid":"sales","version":2,"message":"Sold",
                                             "createdBy":"edna","data":{"id":%d,"title":"Sold"}})",
                                         id, id)));
  // Asked for by id, the same kind of answer has an empty uid, as the handler takes it from the
  // path.
  EXPECT_THAT(editor.Get(byID + "/versions/1"), Answered(200, R"({"uid":"","data":{"title":"Sales"}})"));
}

TEST_P(DashboardVersionAPITest, AnEditorComparesVersions) {
  const int64_t sales = Save(editor, R"({"uid":"sales","title":"Sales","tags":["a","b"]})");
  Save(editor, R"({"uid":"sales","title":"Sold","tags":["a","b"]})");
  // The tags are the same in reverse order, so comparing with this dashboard gives a difference
  // within an array, which the delta marks with "_t": "a".
  const int64_t other = Save(editor, R"({"uid":"other","title":"Other","tags":["b","a"]})");
  // The cases cover the three types of output, then failures: equal documents, a version 3 that
  // was never saved on either side, an empty type and a target without id and version. Failures
  // come as JSON even where HTML was asked for.
  const struct {
    std::string Body;
    int Status;
    std::string Type, Part;
  } cases[] = {
      {Diff(sales, 1, sales, 2, "delta"), 200, "application/json", "\n  \"title\": [\n    \"Sales\",\n    \"Sold\"\n"},
      {Diff(sales, 1, sales, 2, "json"), 200, "text/html", R"(class="diff-line diff-json-old")"},
      {Diff(sales, 2, sales, 1, "html"), 200, "text/html", R"(<div class="diff-group">)"},
      {Diff(sales, 1, other, 1, "delta"), 200, "application/json", R"("_t": "a")"},
      {Diff(sales, 1, other, 1, "json"), 200, "text/html", R"(class="diff-line diff-json-added")"},
      {Diff(sales, 1, sales, 1, "json"), 500, "application/json", "Unable to compute diff"},
      {Diff(sales, 3, sales, 1, "json"), 404, "application/json", "Dashboard version not found"},
      {Diff(sales, 1, sales, 3, "json"), 404, "application/json", "Dashboard version not found"},
      {Diff(sales, 1, sales, 2, ""), 400, "application/json", "bad request data"},
      {Diff(sales, 1, 0, 0, "json"), 400, "application/json", "bad request data"},
  };
  for (const auto& [body, status, type, part] : cases) {
    const Answer answer = editor.Post(Compare, body);
    EXPECT_EQ(answer.Status, status) << body;
    // Only the start is compared, so a charset may follow the type.
    EXPECT_THAT(answer.Header.Get("Content-Type"), testing::StartsWith(type)) << body;
    EXPECT_THAT(answer.Body, testing::HasSubstr(part)) << body;
  }
}

TEST_P(DashboardVersionAPITest, SaysWhatIsWrong) {
  const int64_t id = Save(editor, R"({"uid":"sales","title":"Sales"})");
  // An unknown uid gives 400 when listing and 404 when restoring. A start of 1 skips the only
  // version, which counts as none found. "abc" is looked up as version 0, and 3000000000 as the
  // highest 32-bit number.
  const struct {
    std::string Method, Path, Body;
    int Status;
    std::string Message;
  } cases[] = {
      {"GET", "/api/dashboards/uid/none/versions", "", 400, "failed to get dashboard by UID"},
      {"GET", "/api/dashboards/id/x/versions/1", "", 400, "dashboardId is invalid"},
      {"GET", Sales + "/versions?start=1", "", 404, text::Format("No versions found for dashboardId %d", id)},
      {"GET", Sales + "/versions/abc", "", 500, text::Format("Dashboard version 0 not found for dashboardId %d", id)},
      {"GET", Sales + "/versions/3000000000", "", 500,
       text::Format("Dashboard version 2147483647 not found for dashboardId %d", id)},
      {"POST", Sales + "/restore", R"({"version":0})", 400, "bad request data"},
      {"POST", Sales + "/restore", R"({"version":2})", 404, "Dashboard version not found"},
      {"POST", "/api/dashboards/id/x/restore", R"({"version":1})", 400, "dashboardId is invalid"},
      {"POST", "/api/dashboards/uid/none/restore", R"({"version":1})", 404, "Dashboard not found"},
  };
  for (const auto& [method, path, body, status, message] : cases) {
    EXPECT_THAT(editor.Do(method, path, body), Answered(status, text::Format(R"({"message":"%s"})", message))) << path;
  }
}

TEST_P(DashboardVersionAPITest, OthersSeeNoVersion) {
  const int64_t id = Save(editor, R"({"uid":"sales","title":"Sales"})");
  // The title marks version 2, so its text in an answer to fred would give away content.
  Save(editor, R"({"uid":"sales","title":"Secret"})");
  // fred is an Admin, but of another organisation, so his role must not help him with this
  // dashboard.
  Caller foreigner = console.As(console.NewUser("fred", "Admin", console.NewOrg("Other")));
  // With a dashboard that he may save, fred passes the check of the base in the last request
  // below. Only the check of the second dashboard can then stop him.
  const int64_t own = Save(foreigner, R"({"uid":"own","title":"Own"})");
  Caller viewer = console.As(console.NewUser("vera"));
  const std::string byID = text::Format("/api/dashboards/id/%d", id);
  const std::tuple<std::string, std::string, std::string> requests[] = {
      {"GET", Sales + "/versions", ""},
      {"GET", Sales + "/versions/2", ""},
      {"POST", Sales + "/restore", R"({"version":1})"},
      {"GET", byID + "/versions", ""},
      {"GET", byID + "/versions/2", ""},
      {"POST", byID + "/restore", R"({"version":1})"},
      {"POST", Compare, Diff(id, 1, id, 2, "delta")},
      {"POST", Compare, Diff(own, 1, id, 2, "delta")},
  };
  for (const auto& [method, path, body] : requests) {
    EXPECT_THAT(viewer.Do(method, path, body), Answered(403)) << path;
    const Answer refused = foreigner.Do(method, path, body);
    // The status for fred depends on the route, for instance 400 for a uid that his organisation
    // does not have, so any failure will do. What counts is that the content stays out of the
    // answer.
    EXPECT_GE(refused.Status, 400) << path;
    EXPECT_THAT(refused.Body, testing::Not(testing::HasSubstr("Secret"))) << path;
  }
  // The requests above included restores of version 1. Title and version are unchanged, so none of
  // them was carried out.
  EXPECT_THAT(editor.Get(Sales), Answered(200, R"({"dashboard":{"title":"Secret","version":2}})"));
}

}  // namespace
}  // namespace lumeris::api
