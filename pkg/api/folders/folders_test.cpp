#include "pkg/api/folders/folders.h"

#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/libraryelements/testkit/idle.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::api {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;
using testkit::Answered;
using testkit::Caller;

/// Treats all library elements as those of the folder that is asked about.
class Library : public libraryelements::testkit::IdleElements {
 public:
  explicit Library(db::DB& db) : db(db) {}

  Result<> DeleteLibraryElementsInFolder(const Context& ctx, const user::SignedInUser&, std::string_view) override {
    if (IsInUse) {
      return libraryelements::ErrFolderHasElementsInUse;
    }
    return db.WithTransactionalDbSession(
        ctx, [](sqlstore::DBSession& session) { return session.Exec("DELETE FROM library_element").Status(); });
  }

  bool IsInUse = true;

 private:
  db::DB& db;
};

class FolderAPITest : public testkit::BothAccessesTest {
 protected:
  /// Also the routes of `api`, which have to be there before the server starts.
  Caller Serve() {
    graph.RouteRegister->Group("/full", [&](routing::RouteRegister& routes) { api.RegisterRoutes(routes); });
    return console.As(console.Admin());
  }

  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore);
  Library library{store};
  const FolderAPI api{{.DB = store,
                       .AccessControl = *graph.AccessControl,
                       .AccessService = *graph.AccessService,
                       .Guardians = *graph.Guardians,
                       .Folders = *graph.Folders,
                       .Users = *graph.Users,
                       .LibraryElements = &library}};
  Caller admin = Serve();
};
WITH_AND_WITHOUT_ACCESS_CONTROL(FolderAPITest);

TEST(FolderAPIOnItsDatabase, ReadsAFolderAndItsAuthorOnce) {
  testkit::Console console("[database]\nlog_queries = true");
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));

  const testkit::LogCapture log;
  EXPECT_THAT(admin.Get("/api/folders/shop"), Answered(200, R"({"canAdmin":true,"createdBy":"admin"})"));
  EXPECT_EQ(log.CountLinesWith("`uid`, `slug`"), 1);
  EXPECT_EQ(log.CountLinesWith("FROM `user` WHERE (`user`.is_service_account"), 1) << text::Join(log.Lines(), "\n");
}

TEST(FolderAPIOnItsDatabase, AViewerOpensAFolderByThePermissionsInMemory) {
  testkit::Console console("[database]\nlog_queries = true");
  EXPECT_THAT(console.As(console.Admin()).Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));
  Caller viewer = console.As(console.NewUser("vera"));
  EXPECT_THAT(viewer.Get("/api/folders/shop"), Answered(200));

  const testkit::LogCapture log;
  EXPECT_THAT(viewer.Get("/api/folders/shop"), Answered(200, R"({"canSave":false,"canAdmin":false})"));
  EXPECT_EQ(log.CountLinesWith("FROM permission"), 0) << text::Join(log.Lines(), "\n");
}

TEST_P(FolderAPITest, AFolderIsMadeFoundRenamedAndDeleted) {
  EXPECT_THAT(admin.Get("/api/folders"), Answered(200, "[]"));
  const testkit::Answer made = admin.Post("/api/folders", R"({"uid":"shop","title":"Shop"})");
  const int64_t id = made.Json()["id"].AsInt64().value();
  const struct {
    const char* method;
    std::string path;
    const char* body;
    int status;
    const char* answer;
  } steps[] = {
      {"POST", "", R"({"title":"general"})", 400, R"({"message":"A folder with that name already exists"})"},
      {"POST", "", R"({"title":"Shop"})", 409, "{}"},
      {"POST", "", R"({"title":"New","uid":"a/b"})", 400, R"({"message":"uid contains illegal characters"})"},
      {"POST", "", R"({"title":1})", 400, R"({"message":"bad request data"})"},
      {"GET", text::Format("/id/%d", id), "", 200, R"({"uid":"shop","createdBy":"admin","canAdmin":true})"},
      {"GET", "/id/0", "", 200, R"({"id":0,"uid":"","title":"General","createdBy":"Anonymous"})"},
      {"GET", "/id/x", "", 400, R"({"message":"id is invalid"})"},
      {"GET", "/none", "", 404, R"({"status":"not-found","message":"folder not found"})"},
      {"PUT", "/shop", R"({"title":"Store","version":7})", 412, R"({"status":"version-mismatch"})"},
      {"PUT", "/shop", R"({"title":" ","version":1})", 400, R"({"message":"folder title cannot be empty"})"},
      {"PUT", "/shop", R"({"title":"Store","version":7,"overwrite":true})", 200, R"({"uid":"shop","title":"Store"})"},
      {"GET", "", "", 200, R"([{"uid":"shop","title":"Store"}])"},
      {"DELETE", "/shop", "", 200, R"({"title":"Store","message":"Folder Store deleted"})"},
      {"DELETE", "/shop", "", 404, R"({"status":"not-found"})"},
  };
  for (const auto& [method, path, body, status, answer] : steps) {
    EXPECT_THAT(admin.Do(method, "/api/folders" + path, body), Answered(status, answer)) << method << path << body;
  }
}

TEST_P(FolderAPITest, TellsWhatMayBeDone) {
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  const std::string rights =
      text::Format(R"({"canSave":true,"canEdit":true,"canAdmin":%t,"canDelete":true})", hasAccessControl);
  ASSERT_THAT(editor.Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200, rights));
  for (const char* path : {"/api/folders", "/api/folders/shop"}) {
    EXPECT_THAT(editor.Get(path).Body, Not(testing::HasSubstr("accessControl"))) << path;
    const std::string asked = editor.Get(text::Concat(path, "?accesscontrol=true")).Body;
    EXPECT_EQ(asked.contains(R"("folders:write":true)"), hasAccessControl) << path;
  }
}

TEST_P(FolderAPITest, AFolderWithANewUIDStaysWhatItWas) {
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller viewer = console.As(console.NewUser("vera"));
  ASSERT_THAT(admin.Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));
  ASSERT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"sales","title":"Sales"},"folderUid":"shop"})"),
              Answered(200));
  InsertRow(store, "alert_rule", {{"org_id", testkit::MainOrgID}, {"namespace_uid", "shop"}});
  EXPECT_THAT(viewer.Get("/api/dashboards/uid/sales"), Answered(200));

  EXPECT_THAT(editor.Put("/api/folders/shop", R"({"uid":"store","title":"Shop","version":1})"),
              Answered(200, R"({"uid":"store","canSave":true,"canDelete":true})"));
  EXPECT_THAT(editor.Get("/api/folders/store"), Answered(200, R"({"canSave":true})"));
  console.Clock.Advance(31s);  // Permissions are remembered for ten seconds, and folders of dashboards for thirty.
  EXPECT_THAT(viewer.Get("/api/folders/store"), Answered(200));
  EXPECT_THAT(viewer.Get("/api/dashboards/uid/sales"), Answered(200));
  EXPECT_THAT(admin.Delete("/api/folders/store"), Answered(400));
}

TEST_P(FolderAPITest, AFolderThatHasToStayKeepsItsLibraryElements) {
  ASSERT_THAT(admin.Post("/full/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));
  InsertRow(store, "library_element", {{"org_id", testkit::MainOrgID}});
  InsertRow(store, "alert_rule", {{"org_id", testkit::MainOrgID}, {"namespace_uid", "shop"}});

  const std::string path = "/full/api/folders/shop";
  EXPECT_THAT(
      admin.Delete(path),
      Answered(403, R"({"message":"Folder could not be deleted because it contains library elements in use"})"));
  library.IsInUse = false;
  EXPECT_THAT(admin.Delete(path),
              Answered(400, R"({"message":"folder cannot be deleted: folder contains alert rules"})"));
  EXPECT_EQ(CountRows(store, "library_element"), 1);
  EXPECT_THAT(admin.Delete(path + "?forceDeleteRules=true"), Answered(200));
  EXPECT_EQ(CountRows(store, "library_element"), 0);
  EXPECT_EQ(CountRows(store, "alert_rule"), 0);
}

}  // namespace
}  // namespace lumeris::api
