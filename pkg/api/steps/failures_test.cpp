/*
 * Breaks the database under a running server and checks what the API makes of it. A table that
 * can't be read must give 500, never 404 or a shortened list, while a row that is truly gone must
 * not be reported as a failure. The tables are renamed or emptied by SQL past the services, after
 * the data has been made through the API.
 */
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testkit::Answered;

// Scripts take 404 for "gone", and then delete what belongs to it or make it anew.
TEST(FailingDatabase, IsNotTakenForWhatIsMissing) {
  // Each table is paired with the paths that must fail without it. "list" and "tagged" stand for
  // playlists whose UIDs are known only at run time.
  const std::pair<const char*, std::vector<const char*>> cases[] = {
      {"dashboard_version", {"/api/dashboards/uid/board/versions"}},
      {"playlist_item", {"/api/playlists/list", "/api/playlists/list/items", "/api/playlists/list/dashboards"}},
      {"playlist", {"/api/playlists/list"}},
      {"dashboard",
       {"/api/dashboards/uid/board", "/api/dashboards/uid/board/versions", "/api/dashboards/ids/1", "/api/user/stars",
        "/api/annotations?dashboardUID=board", "/api/playlists/list/dashboards", "/api/playlists/tagged/dashboards"}},
      {"data_source", {"/api/datasources/uid/logs/correlations"}},
  };
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  const testkit::Answer board = admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"board","title":"Board"}})");
  EXPECT_THAT(board, Answered(200));
  // The star and the path `/api/dashboards/ids/1` both count on the board being the first
  // dashboard and so having ID 1.
  EXPECT_THAT(admin.Post("/api/user/stars/dashboard/1"), Answered(200));
  EXPECT_THAT(admin.Post("/api/datasources", R"({"uid":"logs","name":"Logs","type":"prometheus","access":"proxy"})"),
              Answered(200));
  const auto listOf = [&admin](std::string_view type, std::string_view value) {
    return admin
        .Post("/api/playlists",
              text::Format(R"({"name":"All","interval":"5m","items":[{"type":"%s","value":"%s"}]})", type, value))
        .Json()["uid"]
        .String();
  };
  // The two playlists find their dashboards by ID and by tag, so that both kinds of lookup meet
  // the missing table.
  const std::string list = listOf("dashboard_by_id", board.Json()["id"].NumberText());
  const std::string tagged = listOf("dashboard_by_tag", "night");

  for (const auto& [table, paths] : cases) {
    for (const bool fails : {false, true}) {
      for (const std::string path : paths) {
        // The slash in "/list" keeps "/api/playlists" itself from being changed:
        // "/api/playlists/list/items" becomes "/api/playlists/", the UID and "/items".
        const std::string asked =
            text::ReplaceAll(text::ReplaceAll(path, "/list", "/" + list), "/tagged", "/" + tagged);
        EXPECT_THAT(admin.Get(asked), Answered(fails ? 500 : 200)) << path;
      }
      // The first round asks while the table is in place, then renames it to `out_of_reach`. The
      // second expects 500 and renames it back, so the next table starts from a whole database.
      const auto [from, to] = fails ? std::pair("out_of_reach", table) : std::pair(table, "out_of_reach");
      MUST(console.Services().SQLStore->NewSession({}).Exec(text::Format("ALTER TABLE %s RENAME TO %s", from, to)));
    }
  }
}

TEST(FailingDatabase, HidesNoDashboardOfAPlaylist) {
  testkit::Console console("[rbac]\nenabled = false");
  testkit::Caller admin = console.As(console.Admin());
  testkit::Caller viewer = console.As(console.NewUser("ann", "Viewer"));
  const std::string board =
      admin.Post("/api/dashboards/db", R"({"dashboard":{"title":"Board"}})").Json()["id"].NumberText();
  const std::string items = text::Format(R"({"type":"dashboard_by_id","value":"%s"})", board);
  const testkit::Answer made =
      admin.Post("/api/playlists", text::Concat(R"({"name":"All","interval":"5m","items":[)", items, "]}"));
  const std::string dashboards = text::Format("/api/playlists/%s/dashboards", made.Json()["uid"].String());
  // This must succeed first, or the 500 below could have another cause than the missing
  // permissions table. A viewer asks, whose rights have to be looked up.
  EXPECT_THAT(viewer.Get(dashboards), Answered(200, R"([{"title":"Board"}])"));
  MUST(console.Services().SQLStore->NewSession({}).Exec("ALTER TABLE dashboard_acl RENAME TO out_of_reach"));
  EXPECT_THAT(viewer.Get(dashboards), Answered(500));
}

TEST(FailingDatabase, IsNotBlamedForADashboardWhoseFolderIsGone) {
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/folders", R"({"uid":"f","title":"F"})"), Answered(200));
  const std::string board =
      admin.Post("/api/dashboards/db", R"({"folderUid":"f","dashboard":{"title":"A"}})").Json()["id"].NumberText();
  const std::string playlist =
      text::Format(R"({"name":"All","interval":"5m","items":[{"type":"dashboard_by_id","value":"%s"}]})", board);
  const std::string uid(admin.Post("/api/playlists", playlist).Json()["uid"].String());
  // Takes all permissions off the folder while it still exists, as the API needs the folder for
  // this.
  EXPECT_THAT(admin.Post("/api/folders/f/permissions", R"({"items":[]})"), Answered(200));
  // Folders lie in the same table as dashboards, so this removes the folder only and leaves the
  // board pointing to nothing. The viewer then gets an empty list: the board counts as one they
  // may not see, not as an error.
  MUST(console.Services().SQLStore->NewSession({}).Exec("DELETE FROM dashboard WHERE uid = 'f'"));
  testkit::Caller viewer = console.As(console.NewUser("ann", "Viewer"));
  EXPECT_THAT(viewer.Get(text::Format("/api/playlists/%s/dashboards", uid)), Answered(200, "[]"));
}

}  // namespace
}  // namespace lumeris::api
