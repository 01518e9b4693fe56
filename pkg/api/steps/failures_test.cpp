#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testkit::Answered;

// Scripts take 404 for "gone", and then delete what belongs to it or make it anew.
TEST(FailingDatabase, IsNotTakenForWhatIsMissing) {
  const std::pair<const char*, std::vector<const char*>> cases[] = {
      {"dashboard_version", {"/api/dashboards/uid/board/versions"}},
      {"playlist_item", {"/api/playlists/list", "/api/playlists/list/items", "/api/playlists/list/dashboards"}},
      {"playlist", {"/api/playlists/list"}},
      {"dashboard",
       {"/api/dashboards/uid/board", "/api/dashboards/uid/board/versions", "/api/playlists/list/dashboards",
        "/api/playlists/tagged/dashboards"}},
      {"data_source", {"/api/datasources/uid/logs/correlations"}},
  };
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  const testkit::Answer board = admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"board","title":"Board"}})");
  EXPECT_THAT(board, Answered(200));
  EXPECT_THAT(admin.Post("/api/datasources", R"({"uid":"logs","name":"Logs","type":"prometheus","access":"proxy"})"),
              Answered(200));
  const auto listOf = [&admin](std::string_view type, std::string_view value) {
    return admin
        .Post("/api/playlists",
              text::Format(R"({"name":"All","interval":"5m","items":[{"type":"%s","value":"%s"}]})", type, value))
        .Json()["uid"]
        .String();
  };
  const std::string list = listOf("dashboard_by_id", board.Json()["id"].NumberText());
  const std::string tagged = listOf("dashboard_by_tag", "night");

  for (const auto& [table, paths] : cases) {
    for (const bool fails : {false, true}) {
      for (const std::string path : paths) {
        const std::string asked =
            text::ReplaceAll(text::ReplaceAll(path, "/list", "/" + list), "/tagged", "/" + tagged);
        EXPECT_THAT(admin.Get(asked), Answered(fails ? 500 : 200)) << path;
      }
      const auto [from, to] = fails ? std::pair("out_of_reach", table) : std::pair(table, "out_of_reach");
      MUST(console.Services().SQLStore->NewSession({}).Exec(text::Format("ALTER TABLE %s RENAME TO %s", from, to)));
    }
  }
}

}  // namespace
}  // namespace lumeris::api
