/*
 * Drives the dashboard routes with requests from users of different roles and organisations and
 * checks status and body. The fixture's tests run with and without access control; the last two
 * tests build a console of their own, one of them for its quota settings. Requests within a test
 * build on each other: versions rise with each save, and permissions are remembered until the test
 * clock is moved on. Expected bodies mostly name only the fields that matter.
 */
#include "pkg/api/dashboards/dashboards.h"

#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::api {
namespace {

using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

// Provides one caller for each role, all in the same organisation. Its data is made by Fill or by
// the test itself, so a test that needs other contents simply doesn't call Fill.
class DashboardAPITest : public testkit::BothAccessesTest {
 protected:
  explicit DashboardAPITest(std::string_view settings = "") : BothAccessesTest(settings) {}

  /// The id of a new dashboard or folder.
  static int64_t Save(Caller& caller, std::string_view body) {
    // Uses EXPECT because ASSERT can't be used in a function that returns a value. If the answer
    // has no usable id, the result is 0 and the test goes on.
    const Answer saved = caller.Post("/api/dashboards/db", std::string(body));
    EXPECT_THAT(saved, Answered(200, R"({"status":"success"})")) << body;
    return saved.Json()["id"].AsInt64().value_or(0);
  }

  /// Makes the folder "shop" with the dashboard "sales", and the empty folder "park".
  void Fill(Caller& caller) {
    // A failing ASSERT leaves only Fill, not the test that called it.
    ASSERT_THAT(caller.Post("/api/folders", R"({"uid":"park","title":"Park"})"), Answered(200));
    ASSERT_THAT(caller.Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));
    Save(caller, R"({"dashboard":{"uid":"sales","title":"Sales"},"folderUid":"shop"})");
  }

  // Must stay above "editor", which is built from it: members are initialised in the order of
  // their declaration.
  const Account edna = console.NewUser("edna", "Editor");
  Caller admin = console.As(console.NewUser("adam", "Admin"));
  Caller editor = console.As(edna);
  Caller viewer = console.As(console.NewUser("vera"));
};
// Runs each TEST_P of the fixture in both modes; hasAccessControl tells a test which one it is in.
WITH_AND_WITHOUT_ACCESS_CONTROL(DashboardAPITest);

// Follows one dashboard from creation through starring, conflicting saves and a change of folder
// to its deletion. The steps depend on each other, above all on the version that the previous save
// left behind.
TEST_P(DashboardAPITest, AnEditorKeepsDashboardsInFolders) {
  EXPECT_THAT(editor.Post("/api/folders", R"({"uid":"shop","title":"Shop"})"),
              Answered(200, R"({"uid":"shop","title":"Shop","url":"/dashboards/f/shop/shop"})"));
  const Answer made = editor.Post(
      "/api/dashboards/db",
      R"({"dashboard":{"uid":"sales","title":"Sales","tags":["eu"],"panels":[{"id":1.50}]},"folderUid":"shop"})");
  ASSERT_THAT(made, Answered(200, R"({"status":"success","slug":"sales","version":1,"uid":"sales",
                                      "url":"/d/sales/sales"})"));
  const int64_t id = made.Json()["id"].AsInt64().value();
  const std::string star = text::Format("/api/user/stars/dashboard/%d", id);
  EXPECT_THAT(editor.Post(star), Answered(200, R"({"message":"Dashboard starred!"})"));
  // The annotation flags are true only with access control. Without it the handler doesn't
  // evaluate them, and they are expected to be false.
  EXPECT_THAT(editor.Get("/api/dashboards/uid/sales"),
              Answered(200, text::Format(R"({"meta":{"type":"db","isStarred":true,"canSave":true,"canEdit":true,
                  "canStar":true,"canDelete":true,"slug":"sales","url":"/d/sales/sales","updatedBy":"edna",
                  "createdBy":"edna","version":1,"isFolder":false,"folderUid":"shop","folderTitle":"Shop",
                  "folderUrl":"/dashboards/f/shop/shop","provisioned":false,"provisionedExternalId":"",
                  "annotationsPermissions":{"dashboard":{"canAdd":%t,"canEdit":%t,"canDelete":%t},
                                            "organization":{"canAdd":%t}}},
                  "dashboard":{"id":%d,"uid":"sales","version":1,"tags":["eu"],"panels":[{"id":1.50}]}})",
                                         hasAccessControl, hasAccessControl, hasAccessControl, hasAccessControl, id)));

  // Each row holds the version sent, further members of the body and the expected answer. The
  // dashboard starts at version 1: the first save makes it 2, the second still sends 1 and is
  // refused, and the third sends 1 as well but overwrites and makes it 3. The last sends the
  // current version 3, so the unknown folder is the only thing wrong with it.
  const char* saves[][3] = {
      {R"("version":1)", "", R"({"version":2})"},
      {R"("version":1)", "",
       R"({"status":"version-mismatch","message":"The dashboard has been changed by someone else"})"},
      {R"("version":1)", R"(,"overwrite":true)", R"({"version":3})"},
      {R"("version":3)", R"(,"folderUid":"none")", R"({"message":"Folder not found"})"},
  };
  // Belongs to the rows above by index, so both must be changed together.
  const int statuses[] = {200, 412, 200, 400};
  for (size_t i = 0; i < std::size(saves); ++i) {
    const auto& [version, rest, answer] = saves[i];
    const std::string body = text::Format(R"({"dashboard":{"uid":"sales","title":"Sales",%s}%s})", version, rest);
    EXPECT_THAT(editor.Post("/api/dashboards/db", body), Answered(statuses[i], answer)) << body;
  }
  // The saves that succeeded named no folder, which moved the dashboard out of "shop".
  EXPECT_THAT(editor.Get("/api/dashboards/uid/sales"), Answered(200, R"({"meta":{"folderId":0,"folderUid":"",
                                                                          "folderTitle":"General","folderUrl":""}})"));

  // The star was given before the saves and has to outlast them.
  EXPECT_THAT(editor.Get("/api/search?starred=true"), Answered(200, R"([{"uid":"sales","isStarred":true}])"));
  EXPECT_THAT(editor.Get("/api/user/stars"), Answered(200, R"(["sales"])"));
  EXPECT_THAT(editor.Delete(star), Answered(200, R"({"message":"Dashboard unstarred"})"));
  EXPECT_THAT(editor.Get("/api/user/stars"), Answered(200, "[]"));
  // One entry isn't a number and one id has no dashboard; both are left out without an error.
  EXPECT_THAT(editor.Get(text::Format("/api/dashboards/ids/x,%d,99999", id)), Answered(200, R"(["sales"])"));

  EXPECT_THAT(editor.Delete("/api/dashboards/uid/sales"),
              Answered(200, text::Format(R"({"title":"Sales","message":"Dashboard Sales deleted","id":%d})", id)));
  EXPECT_THAT(editor.Get("/api/dashboards/uid/sales"), Answered(404, R"({"message":"Dashboard not found"})"));
}

// Checks the viewer before and after the folder is closed, so that the refusals in the second half
// can be put down to the changed permissions.
TEST_P(DashboardAPITest, AViewerSeesNothingOfAClosedFolder) {
  Fill(admin);
  EXPECT_THAT(viewer.Get("/api/dashboards/uid/sales"), Answered(200, R"({"meta":{"canSave":false}})"));
  // The version is the current one, so the refusal can't be a version conflict.
  EXPECT_THAT(viewer.Post("/api/dashboards/db", R"({"dashboard":{"uid":"sales","title":"Mine","version":1}})"),
              Answered(403));
  EXPECT_THAT(viewer.Delete("/api/dashboards/uid/sales"), Answered(403));

  // The new list replaces the old one and doesn't mention viewers, who thereby lose the folder and
  // the dashboard in it.
  const std::string onlyEditors = R"({"items":[{"role":"Editor","permission":2}]})";
  EXPECT_THAT(admin.Post("/api/folders/shop/permissions", onlyEditors), Answered(200));
  console.Clock.Advance(11s);  // Permissions are remembered for ten seconds.
  EXPECT_THAT(viewer.Get("/api/dashboards/uid/sales"), Answered(403));
  EXPECT_THAT(viewer.Get("/api/folders/shop"), Answered(403));
  EXPECT_THAT(viewer.Get("/api/folders"), Answered(200, R"([{"uid":"park"}])"));
  EXPECT_THAT(viewer.Get("/api/search"), Answered(200, R"([{"uid":"park"}])"));
  // Asking for the hidden dashboard by its uid must find no more than the open search does.
  EXPECT_THAT(viewer.Get("/api/search?dashboardUIDs=sales"), Answered(200, "[]"));
  // The editor still sees everything, which shows that the entries were hidden from the viewer and
  // not lost.
  EXPECT_THAT(editor.Get("/api/search"), Answered(200, R"([{"uid":"park"},{"uid":"shop"},{"uid":"sales"}])"));
  EXPECT_THAT(editor.Get("/api/dashboards/uid/sales"), Answered(200, R"({"meta":{"canSave":true}})"));
}

// The editor's first request comes after the folder has been closed, so no remembered permission
// gets in the way and the clock needn't move.
TEST_P(DashboardAPITest, AnEditorSavesNothingIntoAClosedFolder) {
  Fill(admin);
  ASSERT_THAT(admin.Post("/api/folders/shop/permissions", R"({"items":[]})"), Answered(200));
  const int64_t id = admin.Get("/api/folders/shop").Json()["id"].AsInt64().value();
  // A folder can be named by id or by uid, and both ways must lead to the same refusal.
  for (const std::string& folder : {text::Format(R"("folderId":%d)", id), std::string(R"("folderUid":"shop")")}) {
    EXPECT_THAT(editor.Post("/api/dashboards/db", text::Format(R"({"dashboard":{"title":"New"},%s})", folder)),
                Answered(403, R"({"message":"Access denied to save dashboard"})"))
        << folder;
  }
}

// The folder is closed to editors, but the dashboard has a permission of its own. Saving it where
// it already lies must work, while moving it needs rights in the target folder.
TEST_P(DashboardAPITest, WhoMayEditADashboardSavesItWithoutSeeingItsFolder) {
  Fill(admin);
  ASSERT_THAT(admin.Post("/api/folders/shop/permissions", R"({"items":[]})"), Answered(200));
  ASSERT_THAT(admin.Post("/api/dashboards/uid/sales/permissions", R"({"items":[{"role":"Editor","permission":2}]})"),
              Answered(200));
  ASSERT_THAT(editor.Get("/api/folders/shop"), Answered(403));
  // Reads the dashboard before each save and sends that model back, so it carries the current
  // version. Reusing the first model would fail with a version mismatch once a save had gone
  // through.
  const auto save = [&](std::string_view folderUID) {
    const Answer read = editor.Get("/api/dashboards/uid/sales");
    EXPECT_THAT(read, Answered(200, R"({"meta":{"canSave":true,"folderUid":"shop"}})"));
    return editor.Post("/api/dashboards/db", text::Format(R"({"dashboard":%s,"folderUid":%q})",
                                                          MUST(json::Marshal(read.Json()["dashboard"])), folderUID));
  };
  EXPECT_THAT(save("shop"), Answered(200));
  // "sales" is the uid of a dashboard and not of a folder, so it must not be accepted as a target.
  EXPECT_THAT(save("sales"), Answered(400, R"({"message":"Folder not found"})"));

  ASSERT_THAT(admin.Post("/api/folders/park/permissions", R"({"items":[]})"), Answered(200));
  // The editor has made requests before this change, so older permissions may still be remembered.
  console.Clock.Advance(11s);  // Permissions are remembered for ten seconds.
  EXPECT_THAT(save("park"), Answered(403, R"({"message":"Access denied to save dashboard"})"));
}

TEST_P(DashboardAPITest, AFolderThatIsDeletedHereTakesItsLibraryElementsAlong) {
  // The cast to a reference throws if the graph holds another kind of store, which ends the test
  // here instead of further down.
  auto& store = dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore);
  Fill(admin);
  const std::string clock = R"({"uid":"clock","name":"Clock","kind":1,"model":{"type":"text"},"folderUid":"park"})";
  ASSERT_THAT(admin.Post("/api/library-elements", clock), Answered(200));
  // A rule in the folder makes the deletion of the folder fail, after its library elements have
  // already been deleted in the same transaction.
  sqlstore::testkit::InsertRow(store, "alert_rule", {{"org_id", testkit::MainOrgID}, {"namespace_uid", "park"}});
  EXPECT_THAT(admin.Delete("/api/dashboards/uid/park"), Answered(500, R"({"message":"Failed to delete dashboard"})"));
  // The element is still there, so its deletion was rolled back together with the failed one.
  EXPECT_THAT(admin.Get("/api/library-elements/clock"), Answered(200));

  // With the rule gone nothing holds the folder any more, and the same request now removes it and
  // the element.
  MUST(store.NewSession(ctx).Exec("DELETE FROM alert_rule"));
  EXPECT_THAT(admin.Delete("/api/dashboards/uid/park"), Answered(200));
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "library_element"), 0);
}

// Sends requests from another organisation at a dashboard and a folder, by uid and by id, and then
// compares what the owner sees with a copy taken before.
TEST_P(DashboardAPITest, AnotherOrganisationIsOutOfReach) {
  Fill(admin);
  const int64_t id = admin.Get("/api/dashboards/uid/sales").Json()["dashboard"]["id"].AsInt64().value();
  const int64_t folder = admin.Get("/api/folders/shop").Json()["id"].AsInt64().value();
  const std::string before = admin.Get("/api/search").Body;
  const std::string permissions = admin.Get("/api/dashboards/uid/sales/permissions").Body;

  // An admin on purpose: the highest role used in these tests must count for nothing outside its
  // own organisation.
  Caller foreigner = console.As(console.NewUser("fred", "Admin", console.NewOrg("Other")));
  const std::string all = R"({"items":[{"role":"Viewer","permission":4}]})";
  const struct {
    const char* method;
    std::string path;
    std::string body;
  } requests[] = {
      {"GET", "/api/dashboards/uid/sales", ""},
      {"DELETE", "/api/dashboards/uid/sales", ""},
      {"POST", "/api/dashboards/db", text::Format(R"({"dashboard":{"id":%d,"title":"Mine","version":1}})", id)},
      {"POST", "/api/dashboards/db", R"({"dashboard":{"title":"Mine"},"folderUid":"shop"})"},
      {"GET", "/api/dashboards/uid/sales/permissions", ""},
      {"POST", "/api/dashboards/uid/sales/permissions", all},
      {"GET", text::Format("/api/dashboards/id/%d/permissions", id), ""},
      {"POST", text::Format("/api/dashboards/id/%d/permissions", id), all},
      {"GET", "/api/folders/shop", ""},
      {"GET", text::Format("/api/folders/id/%d", folder), ""},
      {"PUT", "/api/folders/shop", R"({"title":"Mine","overwrite":true})"},
      {"DELETE", "/api/folders/shop", ""},
      {"GET", "/api/folders/shop/permissions", ""},
      {"POST", "/api/folders/shop/permissions", all},
  };
  // The exact status differs between routes, so a range is checked: neither a success nor a server
  // error, which would mean that the request got further than it should.
  for (const auto& [method, path, body] : requests) {
    EXPECT_THAT(foreigner.Do(method, path, body).Status, testing::AllOf(testing::Ge(400), testing::Lt(500)))
        << method << " " << path;
  }
  EXPECT_THAT(foreigner.Get("/api/search"), Answered(200, "[]"));
  EXPECT_THAT(foreigner.Get("/api/dashboards/tags"), Answered(200, "[]"));
  // The bodies are compared as text with those from before, so even a small change made by one of
  // the requests would show.
  EXPECT_EQ(admin.Get("/api/search").Body, before);
  EXPECT_EQ(admin.Get("/api/dashboards/uid/sales/permissions").Body, permissions);
}

// With room for a single dashboard, the first save uses up the quota. Later saves are refused if
// they would add one and accepted if they change the one that exists.
TEST(DashboardAPI, TheQuotaIsForNewDashboardsAlone) {
  testkit::Console console("[quota]\nenabled = true\norg_dashboard = 1");
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  const std::string path = "/api/dashboards/db";
  const testkit::Answer first = editor.Post(path, R"({"dashboard":{"uid":"one","title":"One"}})");
  ASSERT_THAT(first, Answered(200));
  // A new dashboard is recognised both without a uid and with one that isn't taken yet.
  for (const char* model : {R"({"title":"Two"})", R"({"uid":"two","title":"Two"})"}) {
    EXPECT_THAT(editor.Post(path, text::Format(R"({"dashboard":%s})", model)),
                Answered(403, R"({"message":"Quota reached"})"));
  }
  const int64_t id = first.Json()["id"].AsInt64().value();
  EXPECT_THAT(editor.Post(path, text::Format(R"({"dashboard":{"id":%d,"title":"Two","version":1}})", id)),
              Answered(200));
  // The save by id has raised the version from 1 to 2, so 2 must be sent here.
  EXPECT_THAT(editor.Post(path, R"({"dashboard":{"uid":"one","title":"Three","version":2}})"), Answered(200));

  // A dashboard of another organisation doesn't count.
  Caller foreigner = console.As(console.NewUser("fred", "Editor", console.NewOrg("Other")));
  ASSERT_THAT(foreigner.Post(path, R"({"dashboard":{"uid":"two","title":"Two"}})"), Answered(200));
  // The uid now exists, but only in the other organisation. For this editor it is still a new
  // dashboard and over the quota.
  EXPECT_THAT(editor.Post(path, R"({"dashboard":{"uid":"two","title":"Two"}})"), Answered(403));
}

TEST(DashboardAPI, ABadBodyWritesNothing) {
  testkit::Console console;
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  // Well-formed JSON, but with 2000 arrays inside each other. It has to be refused like a broken
  // body and must not exhaust the stack.
  const std::string deep =
      text::Format(R"({"dashboard":{"title":"A","x":%s%s}})", std::string(2000, '['), std::string(2000, ']'));
  for (const char* path : {"/api/dashboards/db", "/api/dashboards/trim"}) {
    for (const std::string& body : {std::string("{"), std::string("{}"), std::string(R"({"dashboard":null})"), deep}) {
      EXPECT_THAT(editor.Post(path, body), Answered(400, R"({"message":"bad request data"})")) << path << body;
    }
    // The body itself is fine here, so it is the content type that gets it refused.
    EXPECT_THAT(editor.With("Content-Type", "text/plain").Post(path, R"({"dashboard":{"title":"A"}})"), Answered(400));
  }
  EXPECT_THAT(editor.Get("/api/search"), Answered(200, "[]"));
  // Compared as text and not as JSON, because 2.50 must come back as written and not as 2.5.
  EXPECT_EQ(editor.Post("/api/dashboards/trim", R"({"meta":{"x":1},"dashboard":{"y":[2.50]}})").Body,
            R"({"meta":{"x":1},"dashboard":{"y":[2.50]}})");
}

}  // namespace
}  // namespace lumeris::api
