/*
 * Tests the import over HTTP, with and without access control, on a server whose quota is five
 * dashboards, and the size limit of the template evaluator by a direct call. Requests go out as an
 * editor, a viewer, an admin or a stranger, and the checks look at the status, parts of the JSON
 * answer and what is stored afterwards. Within a test the stored state carries over from one
 * request to the next, so their order matters.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboardimport/template_evaluator.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/libraryelements/libraryelements.h"

namespace lumeris::dashboardimport::api {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

class ImportDashboardAPITest : public testkit::BothAccessesTest {
 protected:
  ImportDashboardAPITest() : BothAccessesTest("[quota]\nenabled = true\norg_dashboard = 5") {}

  // `more` is pasted in as raw JSON behind the dashboard, so it has to start with a comma, as in
  // `,"overwrite":true`.
  static Answer Import(Caller& caller, const std::string& dashboard, const std::string& more = "") {
    return caller.Post("/api/dashboards/import", text::Concat(R"({"dashboard":)", dashboard, more, "}"));
  }

  // Reads the model from the service and not over HTTP, to compare exactly what was saved.
  json::Value Stored(const std::string& uid) {
    return MUST(graph.Dashboards->GetDashboard(ctx, {.Uid = uid, .OrgId = testkit::MainOrgID})).Data;
  }

  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller viewer = console.As(console.NewUser("vera"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(ImportDashboardAPITest);

TEST_P(ImportDashboardAPITest, PutsTheInputsIntoATemplate) {
  // The elements come as a list here, and only "load" is used by a panel.
  const std::string model = R"({"uid":"sales","title":"Sales of ${SHOP}","revision":3,"__requires":[],
      "__inputs":[{"name":"DS","type":"datasource"},{"name":"SHOP","type":"constant"},
                  {"name":"EXPR","type":"datasource","pluginId":"__expr__"}],
      "__elements":[{"uid":"old","model":{"type":"x"}},{"uid":"load","model":{"type":"graph","title":"${SHOP}"}}],
      "list":["${DS}","x-${DS}-${DS}","${EXPR}","${OTHER} ${}",1.50,true,null,{"__inputs":1,"${DS}":"$${DS}"}],
      "panels":[{"id":2,"libraryPanel":{"uid":"load","name":"Load"}}]})";
  // Without inputs the declared DS has no value, and the evaluation fails before anything is
  // saved.
  EXPECT_THAT(Import(editor, model), Answered(500, R"({"message":"Failed to save dashboard"})"));
  // The first input has the wrong type, so DS gets its value from the second. The value of SHOP
  // looks like a placeholder itself and must come out unchanged, because inserted text isn't
  // evaluated again.
  const std::string inputs = R"(,"inputs":[{"type":"x","name":"*","value":"wrong"},
      {"type":"datasource","name":"*","value":"prom"},{"type":"constant","name":"SHOP","value":"${DS}"}])";
  EXPECT_THAT(Import(editor, model, inputs),
              Answered(200, R"({"uid":"sales","pluginId":"","title":"Sales of ${DS}","imported":true,
                  "importedUri":"db/sales-of-ds","importedUrl":"/d/sales/sales-of-ds","slug":"sales-of-ds","folderId":0,
                  "importedRevision":3,"revision":3,"description":"","path":"","removed":false})"));
  const json::Value stored = Stored("sales");
  // EXPR takes its fixed value although the "*" input would fit its type. `${OTHER}` isn't
  // declared and `${}` has no name, so both stay. 1.50 keeps its spelling, the nested "__inputs"
  // is dropped, and the key `${DS}` stays since only values are evaluated.
  EXPECT_EQ(MUST(json::Marshal(stored["list"])),
            R"(["prom","x-prom-prom","__expr__","${OTHER} ${}",1.50,true,null,{"${DS}":"$prom"}])");
  for (const std::string_view key : {"__inputs", "__elements", "__requires"}) {
    EXPECT_EQ(stored.Find(key), nullptr) << key;
  }

  // The importer may go on with the dashboard at once, and finds its library panel.
  EXPECT_THAT(Import(editor, R"({"uid":"sales","title":"Other"})", R"(,"overwrite":true)"),
              Answered(200, R"({"title":"Other","revision":1})"));
  // The title shows that the elements are evaluated together with the rest of the template before
  // a panel is made of them.
  EXPECT_THAT(viewer.Get("/api/library-elements/load"),
              Answered(200, R"({"result":{"name":"Load","model":{"type":"graph","title":"${DS}"}}})"));
}

// Each row imports a file titled "New" while Sales and Stock exist. With {Stock, "sales", 2,
// false} the id and the uid belong to different dashboards, so the id is dropped, the uid still
// finds Sales, and without `overwrite` that is a conflict: 412. With {Sales, "sales", 1, false}
// both fit, but version 1 is behind the stored 2, which is a 412 as well.
TEST_P(ImportDashboardAPITest, AFileReplacesOnlyTheDashboardWithItsUID) {
  // The values are indexes into `ids` below, so the two must keep the same order.
  enum ID : uint8_t { None, Sales, Stock, Unknown };
  const struct {
    ID FileID;
    std::string UID;
    int Version;
    bool Overwrite;
    int Status;
    std::string Titles;  ///< Afterwards, where "Sales" in version 2 and "Stock" were before.
  } cases[] = {
      // Files from other servers.
      {Sales, "", 2, false, 200, "New Sales Stock"},
      {Sales, "", 7, true, 200, "New Sales Stock"},
      {Sales, "new", 2, false, 200, "New Sales Stock"},
      {Sales, "new", 7, true, 200, "New Sales Stock"},
      {Unknown, "new", 2, false, 200, "New Sales Stock"},
      {Stock, "sales", 2, false, 412, "Sales Stock"},
      {Stock, "sales", 2, true, 200, "New Stock"},
      {Unknown, "sales", 2, false, 412, "Sales Stock"},
      {Unknown, "sales", 2, true, 200, "New Stock"},
      // Files that were exported here, and those without an id.
      {Sales, "sales", 2, false, 200, "New Stock"},
      {Sales, "sales", 1, false, 412, "Sales Stock"},
      {Sales, "sales", 1, true, 200, "New Stock"},
      {None, "sales", 2, false, 200, "New Stock"},
      {None, "sales", 1, false, 412, "Sales Stock"},
      {None, "sales", 1, true, 200, "New Stock"},
  };
  for (const auto& [fileID, uid, version, overwrite, status, titles] : cases) {
    SCOPED_TRACE(
        text::Format("id %d, uid %q, version %d, overwrite %t", static_cast<int>(fileID), uid, version, overwrite));
    const auto add = [&](const std::string& model) {
      return Import(editor, model).Json()["dashboardId"].AsInt64().value();
    };
    add(R"({"uid":"sales","title":"Sales"})");
    // The second import of Sales names version 1, the current one, and so replaces it without
    // `overwrite` and leaves it at version 2. The last id is meant to belong to no dashboard.
    const int64_t ids[] = {0, add(R"({"uid":"sales","title":"Sales","version":1})"),
                           add(R"({"uid":"stock","title":"Stock"})"), 1'000'000};
    EXPECT_THAT(
        Import(editor, text::Format(R"({"id":%d,"uid":"%s","version":%d,"title":"New"})", ids[fileID], uid, version),
               text::Format(R"(,"overwrite":%t)", overwrite)),
        Answered(status));
    // The titles are compared in the order in which the search returns them. Deleting each hit
    // lets the next row start from nothing, and keeps the rows from adding up to the quota.
    std::vector<std::string> found;
    const json::Value hits = editor.Get("/api/search").Json();
    for (const json::Value& hit : hits.Items()) {
      found.emplace_back(hit["title"].AsString().value());
      EXPECT_THAT(editor.Delete(text::Concat("/api/dashboards/uid/", hit["uid"].AsString().value())), Answered(200));
    }
    EXPECT_EQ(text::Join(found, " "), titles);
  }
}

TEST_P(ImportDashboardAPITest, Refuses) {
  // Takes the title with which a case below collides, and the first of the five places in the
  // quota.
  ASSERT_THAT(Import(editor, R"({"uid":"a","title":"A"})"), Answered(200));
  Caller stranger = console.Stranger();
  EXPECT_THAT(Import(stranger, R"({"title":"B"})"), Answered(401));
  EXPECT_THAT(Import(viewer, R"({"title":"B"})"), Answered(403));
  // None of these may leave a dashboard behind, since the count at the end of the test relies on
  // it. The object given for "inputs" fails while the request is parsed, whereas an empty list as
  // the dashboard gets as far as the check of the title.
  const struct {
    std::string dashboard;
    std::string more;
    int status;
    std::string message;
  } cases[] = {
      {"null", "", 422, "Dashboard must be set"},
      {"5", R"(,"inputs":{})", 400, "bad request data"},
      {"[]", "", 400, "Dashboard title cannot be empty"},
      {R"({"title":"A"})", "", 412, "A dashboard with the same name in the folder already exists"},
      {R"({"title":"B"})", R"(,"folderId":999)", 404, "Folder not found"},
      {R"({"title":"B"})", R"(,"pluginId":"none","path":"a.json")", 500, "Failed to save dashboard"},
      {R"({"title":"B","panels":[{"libraryPanel":{}}]})", "", 500, "Failed to save dashboard"},
  };
  for (const auto& request : cases) {
    EXPECT_THAT(Import(editor, request.dashboard, request.more),
                Answered(request.status, text::Format(R"({"message":"%s"})", request.message)))
        << request.dashboard;
  }
  // Together with "A" these make five. All four must still pass, and "G" is the first to meet the
  // quota.
  for (const std::string title : {"C", "D", "E", "F"}) {
    EXPECT_THAT(Import(editor, R"({"title":")" + title + "\"}"), Answered(200));
  }
  EXPECT_THAT(Import(editor, R"({"title":"G"})"), Answered(403, R"({"message":"Quota reached"})"));
}

TEST_P(ImportDashboardAPITest, ATemplateIsImportedWithItsPanelsOrNotAtAll) {
  Caller admin = console.As(console.Admin());
  // The name serves as the uid too, so an element can collide by either.
  const auto add = [&](const std::string& name, const std::string& folder) {
    ASSERT_THAT(admin.Post("/api/library-elements",
                           text::Format(R"({"name":"%s","uid":"%s","kind":1,"folderUid":"%s","model":{}})", name, name,
                                        folder)),
                Answered(200));
  };
  ASSERT_THAT(admin.Post("/api/folders", R"({"uid":"vault","title":"Vault"})"), Answered(200));
  // Without any permission entries the folder is closed to the editor, but not to the admin.
  ASSERT_THAT(admin.Post("/api/folders/vault/permissions", R"({"items":[]})"), Answered(200));
  add("taken", "");
  add("closed", "vault");
  // Two library panels that bring their elements along. "new" is listed first and could be
  // created, so a failure at the second one shows whether the first is undone.
  const auto model = [](const std::string& uid, const std::string& second, const std::string& name) {
    return text::Format(R"({"uid":"%s","title":"%s","__elements":{"new":{"model":{}},"%s":{"model":{}}},"panels":[
                            {"libraryPanel":{"uid":"new","name":"New"}},{"libraryPanel":{"uid":"%s","name":"%s"}}]})",
                        uid, uid, second, second, name);
  };
  const std::string taken = R"({"message":"library element with that name or UID already exists"})";
  // The uid "other" is free, but the name "taken" isn't.
  EXPECT_THAT(Import(editor, model("a", "other", "taken")), Answered(400, taken));
  // The template brings a model for "closed", which the editor can't reach, and gets the answer
  // for a taken uid. The next request brings none and is refused because of the folder.
  EXPECT_THAT(Import(editor, model("a", "closed", "closed")), Answered(400, taken));
  EXPECT_THAT(Import(editor, R"({"uid":"a","title":"A","panels":[{"libraryPanel":{"uid":"closed"}}]})"),
              Answered(403, R"({"message":"access denied to folder"})"));
  // Asked as the admin, from whom no permission could hide a dashboard or an element that was left
  // behind.
  EXPECT_THAT(admin.Get("/api/dashboards/uid/a"), Answered(404));
  EXPECT_THAT(admin.Get("/api/library-elements/new"), Answered(404));

  // A library panel that the dashboard uses already may stay.
  ASSERT_THAT(Import(admin, model("a", "closed", "closed")), Answered(200));
  console.Clock.Advance(11s);  // Permissions are remembered for ten seconds.
  EXPECT_THAT(Import(editor, model("a", "closed", "closed"), R"(,"overwrite":true)"), Answered(200));
  // Importing the dashboard again replaces its connection and doesn't count it twice.
  EXPECT_THAT(admin.Get("/api/library-elements/closed"),
              Answered(200, R"({"result":{"meta":{"connectedDashboards":1}}})"));
  // A library panel that neither exists nor comes along is passed over.
  EXPECT_THAT(Import(editor, R"({"uid":"b","title":"B","panels":[{"libraryPanel":{"uid":"gone"}}]})"), Answered(200));
}

// A hundred values of 1 MiB would exceed the limit of 64 MiB. After 64 insertions the total equals
// the limit, which is still allowed, the 65th goes beyond it, and the other 35 placeholders are
// left alone. The definition has no type and so matches the input, whose type is empty.
TEST(TemplateEvaluator, InputsCannotFillTheMemory) {
  std::string title;
  for (int i = 0; i < 100; ++i) {
    title += "${A}";
  }
  const json::Value inputs = json::Value::Array({json::Value::Object({{"name", "A"}})});
  const simplejson::Json dashboard(json::Value::Object({{"title", title}, {"__inputs", inputs}}));
  EXPECT_FAILS(EvaluateTemplate(dashboard, {{.Name = "A", .Value = std::string(1 << 20, 'x')}}),
               std::string("the inputs make the dashboard too large"));
}

}  // namespace
}  // namespace lumeris::dashboardimport::api
