/*
 * Fills a database by hand, exports it into a git repository and compares commits, paths and
 * contents with literal expectations. Rows go in first; the shared fixture then starts a job,
 * blocks on a queue until a status says it is no longer running, and only then asks the git
 * command line or reads files. A derived fixture drives jobs over HTTP instead and reads their
 * statuses from the live channel. The console's clock moves when a test advances it, so times and
 * folder names can be compared exactly.
 */
#include <future>

#include "base/os/file.h"
#include "base/tasks/queue.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/infra/filestorage/db_storage.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/live.h"
#include "pkg/services/export/exportimpl/git_job.h"
#include "pkg/services/export/exportimpl/service.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::exporting {
namespace {

using hub::testkit::LiveClient;
using sqlstore::testkit::InsertRow;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testkit::Answered;

/// The seconds of a day in 2020, so that commits are easy to tell apart.
Time At(int64_t second) {
  // 1'600'000'000 is 2020-09-13 12:26:40 UTC, so At(43) is the 12:27:23 expected in the plugin
  // settings.
  return Time::FromUnix(1'600'000'000 + second);
}

class ExportTest : public testkit::ConsoleTest {
 protected:
  // The settings reach the base class as text, so the toggles are in force before the members
  // below take anything from the console.
  ExportTest() : ConsoleTest("app_mode = development\n[feature_toggles]\nenable = export dashboardPreviews\n") {}

  /// Exports, waits for the end, and returns what was said of it.
  ExportStatus Export(const ExportConfig& config = {}) {
    // A new folder for each call, so that a second export in one test starts without the commits
    // of the first, and the helpers below look at the latest one.
    folder = std::make_unique<testkit::TempFolder>();
    // One place is enough, as only the status that ends the job is offered. The queue is declared
    // before the job so that it is destroyed after it: the callback refers to it.
    tasks::Queue<ExportStatus> ends(1);
    const std::unique_ptr<Job> job = Start(config, [&](const ExportStatus& status) {
      if (!status.Running) {
        ends.Offer(status);
      }
    });
    ExportStatus end = MUST(ends.Receive(ctx));
    EXPECT_EQ(end.Target, folder->Path());
    // With progress off, git has nothing to print about a sound repository, so any text here means
    // a malformed object.
    EXPECT_EQ(Git({"fsck", "--strict", "--no-progress"}), "");
    // The branch line alone, with no file after it, means that index and working tree agree with
    // the last commit. FileOf relies on this when it reads from disk.
    EXPECT_EQ(Git({"status", "--branch", "--porcelain"}), "## main\n");
    return end;
  }

  // Returns while the job may still be running. Both callers keep the pointer until the end status
  // has arrived.
  std::unique_ptr<Job> Start(const ExportConfig& config, StatusBroadcaster broadcaster) const {
    const wiring::Graph& graph = console.Services();
    return MUST(StartGitExportJob(
        config, {.DB = store, .Clock = console.Clock, .DataSources = *graph.DataSources, .Playlists = *graph.Playlists},
        *graph.Orgs, folder->Path(), std::move(broadcaster)));
  }

  std::string Git(std::vector<std::string> arguments) const {
    // These options belong to git itself and must stand before the subcommand. They let git open a
    // folder owned by another user, leave non-ASCII names unescaped and select the current export
    // folder.
    arguments.insert(arguments.begin(),
                     {"git", "-c", "safe.directory=*", "-c", "core.quotePath=off", "-C", folder->Path()});
    return testkit::Run({.Arguments = std::move(arguments)}).Output;
  }

  /// The commits from the first on: who, when (after `At(0)`, or "now"), why, and the files.
  std::vector<std::string> History(const std::string& path = ".") const {
    // A NUL before each commit separates them safely from file names and messages. The record
    // "edna|1600000021|Version: 3", a blank line and "root/cpu-dash.json" become "edna 21 Version:
    // 3: root/cpu-dash.json". With a path, only commits that touch it are listed, and only their
    // files below it.
    std::vector<std::string> commits;
    for (const std::string& commit : text::Split(
             Git({"log", "--reverse", "--name-only", "--format=%x00%an|%at|%s", "--", path}), std::string(1, '\0'))) {
      const std::vector<std::string> lines = text::FieldsBy(commit, "\n");
      // The text before the first NUL is empty and is no commit.
      if (lines.empty()) {
        continue;
      }
      // At most three parts, so that a "|" in the message stays in the message.
      const std::vector<std::string> head = text::SplitN(lines[0], "|", 3);
      const int64_t when = std::stoll(head[1]);
      // Rows carry their own second, while content without a usable time is committed at the
      // console's time. The clock must therefore not be advanced between the export and this call.
      const std::string time = when == console.Clock.Now().Unix() ? "now" : std::to_string(when - At(0).Unix());
      commits.push_back(text::Format("%s %s %s:", head[0], time, head[2]));
      for (size_t i = 1; i < lines.size(); ++i) {
        commits.back() += " " + lines[i];
      }
    }
    return commits;
  }

  std::string FileOf(const std::string& path) const { return MUST(os::ReadFile(*folder / path)); }

  void AddDashboard(int64_t id, const std::string& uid, const std::string& slug, brelko::ValueMap more = {}) {
    // Inserting leaves keys that are already in the map, so what the caller passes wins over these
    // defaults. The id doubles as the creation second: dashboard 21 is committed at 21. The data
    // has an id at the top and one nested in "a", to show that only the first is dropped.
    more.insert(
        {{"id", id},
         {"uid", uid},
         {"slug", slug},
         {"org_id", 1},
         {"version", 3},
         {"created", At(id)},
         {"created_by", edna.ID},
         {"is_folder", false},
         {"folder_id", 0},
         {"data", text::Format(R"({"version":3,"uid":"%s","id":%d,"a":[{"id":1}],"title":"<%s>"})", uid, id, slug)}});
    InsertRow(store, "dashboard", more);
  }

  void AddFolder(int64_t id, const std::string& uid, const std::string& title) {
    // The uid also serves as the slug; the exported directory is named after the title in the
    // data.
    AddDashboard(id, uid, uid, {{"is_folder", true}, {"data", text::Format(R"({"title":"%s"})", title)}});
  }

  // The console belongs to the base class and exists by now. The cast throws if the console runs
  // on another kind of store.
  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore);
  const testkit::Account edna = console.NewUser("edna", "Editor");
  // Present from the start, because a test may call Start without Export, which would otherwise
  // create it.
  std::unique_ptr<testkit::TempFolder> folder = std::make_unique<testkit::TempFolder>();
};
ON_ALL_DATABASES(ExportTest);

// Exports the same rows twice, first with a commit for each stored version, then with one for each
// dashboard.
TEST_P(ExportTest, DashboardsAreCommitsOfTheirVersions) {
  // The titles of 10 and 12 differ, but both turn into the directory "Ops-Team- A".
  AddFolder(10, "f", "Ops/Team: A");
  AddFolder(11, "odd", "Büro");
  AddFolder(12, "same", "Ops:Team/ A");
  // 21 and 22 share slug and directory, so the second file gets its uid: "cpu-two-dash.json". 23
  // has folder 0 and goes to the general folder. 24 names a folder that does not exist and lands
  // directly in the root.
  AddDashboard(21, "one", "cpu", {{"folder_id", 10}});
  AddDashboard(22, "two", "cpu", {{"folder_id", 10}});
  AddDashboard(23, "home", "home");
  AddDashboard(24, "lost", "lost", {{"folder_id", 99}});
  // The id is also the version number. Version 3 has no known creator, so its commit is expected
  // from admin.
  const auto addVersion = [&](int64_t id, int64_t dashboard, int64_t second, const std::string& message) {
    InsertRow(store, "dashboard_version",
              {{"id", id},
               {"dashboard_id", dashboard},
               {"version", id},
               {"created", At(second)},
               {"created_by", id == 3 ? 0 : edna.ID},
               {"message", message},
               {"data", text::Format(R"({"version":%d,"title":"%d"})", id, id)}});
  };
  // Inserted out of order on purpose. The commits are expected by time and, within second 50, by
  // id: 1, 3, 4. The empty message becomes "Version: 4", and row 5 yields no commit because 10 is
  // a folder.
  addVersion(4, 21, 50, "");
  addVersion(1, 21, 40, "made");
  addVersion(3, 22, 50, "copied");
  addVersion(5, 10, 45, "a folder's");

  const ExportStatus end = Export({.GeneralFolderPath = "general", .KeepHistory = true});
  EXPECT_EQ(end.Status, "done");
  // The folder commit takes the second of the earliest folder, 10. Dashboards 23 and 24 have no
  // version rows and so no commit here, though root-ids.json lists them.
  EXPECT_THAT(History("root"), ElementsAre(testing::StartsWith("admin 10 Exported folder structure: root/"),
                                           "edna 40 made: root/Ops-Team- A/cpu-dash.json",
                                           "admin 50 copied: root/Ops-Team- A/cpu-two-dash.json",
                                           "edna 50 Version: 4: root/Ops-Team- A/cpu-dash.json"));
  const json::Value aliases = MUST(json::Unmarshal<json::Value>(FileOf("root-alias.json")));
  // The alias is generated, so only its shape is checked: 36 hexadecimal digits and dashes, as in
  // a UUID.
  EXPECT_THAT(std::string(*aliases["odd"].AsString()), testing::MatchesRegex("[0-9a-f-]{36}"));
  EXPECT_EQ(FileOf("root-ids.json"),
            "{\n  \"21\": \"Ops-Team- A/cpu-dash.json\",\n  \"22\": \"Ops-Team- A/cpu-two-dash.json\",\n"
            "  \"23\": \"general/home-dash.json\",\n  \"24\": \"lost-dash.json\"\n}");
  // Folder 12 comes after 10 and writes the same file, so its title is the one that remains.
  EXPECT_EQ(FileOf("root/Ops-Team- A/__folder.json"), "{\n  \"title\": \"Ops:Team/ A\"\n}");

  // Without a general folder path, dashboard 23 moves from "general" to the root.
  Export();
  EXPECT_THAT(History("root"),
              ElementsAre(testing::StartsWith("admin 10 "), "edna 21 Version: 3: root/Ops-Team- A/cpu-dash.json",
                          "edna 22 Version: 3: root/Ops-Team- A/cpu-two-dash.json",
                          "edna 23 Version: 3: root/home-dash.json", "edna 24 Version: 3: root/lost-dash.json"));
  // The version, uid and id at the top are gone, the nested id stays, and the angle brackets are
  // escaped.
  EXPECT_EQ(FileOf("root/home-dash.json"),
            "{\n  \"a\": [\n    {\n      \"id\": 1\n    }\n  ],\n  \"title\": \"\\u003chome\\u003e\"\n}");
}

// Puts at least one row behind each exporter. Secret columns hold values starting with "covert",
// which makes them easy to search for in the whole history at the end.
TEST_P(ExportTest, AllOtherContentIsThereWithoutSecrets) {
  const auto add = [&](std::string_view table, brelko::ValueMap values) {
    // Fills in organisation 1 unless the row names another, as the kv_store row does with 0.
    // Tables without this column go to InsertRow directly.
    values.try_emplace("org_id", 1);
    InsertRow(store, table, std::move(values));
  };
  AddDashboard(21, "one", "cpu");
  InsertRow(
      store, "dashboard_thumbnail",
      {{"dashboard_id", 21}, {"image", ToBytes("\x89PNG")}, {"theme", "dark"}, {"kind", "thumb"}, {"updated", At(30)}});
  add("alert_rule", {{"uid", "rule"},
                     {"title", "Hot"},
                     {"namespace_uid", "f"},
                     {"rule_group", "g"},
                     {"dashboard_uid", "one"},
                     {"data", "[{\"a\":1}]"},
                     {"updated", At(31)}});
  add("data_source", {{"uid", "old"},
                      {"name", "Old"},
                      {"created", At(32)},
                      {"password", "covert-1"},
                      {"basic_auth_password", "covert-2"},
                      {"secure_json_data", "{\"a\":\"Y292ZXJ0\"}"}});
  add("data_source", {{"uid", "new"}, {"name", "New"}, {"created", At(33)}});
  // User 0 with team 0 is the default of the organisation, and its home dashboard 21 is exported
  // by uid, as "one". User 77 does not exist and becomes "__77__". Admin has no row but still gets
  // a file with blank values, which makes five files in all.
  add("preferences", {{"user_id", 0},
                      {"team_id", 0},
                      {"home_dashboard_id", 21},
                      {"theme", "light"},
                      {"timezone", "utc"},
                      {"updated", At(34)},
                      {"json_data", R"({"locale":"de","navbar":{"x":1}})"}});
  add("preferences", {{"user_id", edna.ID}, {"team_id", 0}, {"updated", At(35)}});
  add("preferences", {{"user_id", 77}, {"team_id", 0}, {"updated", At(36)}});
  add("preferences", {{"user_id", 0}, {"team_id", 5}, {"updated", At(37)}});
  InsertRow(store, "star", {{"user_id", 88}, {"dashboard_id", 21}});
  add("playlist", {{"uid", "list"}, {"name", "Morning"}, {"interval", "5m"}});
  // Empties the table so that the row added next is the only one; the expected count and history
  // would not hold otherwise.
  MUST(store.NewSession(ctx).Exec("DELETE FROM kv_store"));
  add("kv_store", {{"org_id", 0}, {"namespace", "space"}, {"key", "a/b"}, {"value", "v"}, {"updated", At(38)}});
  // Unlike the other tables, this one stores times as plain seconds. The row leads to two files:
  // the link itself at 39 by edna, and the list of last visits at 40 by admin.
  add("short_url", {{"uid", "short"},
                    {"path", "d/one"},
                    {"created_by", edna.ID},
                    {"created_at", At(39).Unix()},
                    {"last_seen_at", At(40).Unix()}});
  // Both times are in milliseconds and form the file name, 1600000041000-1600000042000.json.
  add("annotation", {{"id", 7},
                     {"alert_id", 0},
                     {"dashboard_id", 21},
                     {"panel_id", 2},
                     {"user_id", edna.ID},
                     {"text", "deploy"},
                     {"epoch", At(41).UnixMilli()},
                     {"epoch_end", At(42).UnixMilli()},
                     {"tags", R"(["a"])"}});
  // An annotation made by an alert, with no dashboard, gets no file of its own.
  add("annotation", {{"alert_id", 3}});
  add("plugin_setting", {{"plugin_id", "app"},
                         {"enabled", true},
                         {"pinned", false},
                         {"json_data", R"({"a":1})"},
                         {"secure_json_data", "covert-3"},
                         {"plugin_version", "1.0"},
                         {"updated", At(43)},
                         {"created", At(43)}});
  // These rows make their tables appear in the dump: the test of hostile names adds none and finds
  // only user.json there.
  add("api_key", {{"name", "key"}, {"key", "covert-4"}});
  add("temp_user", {{"email", "new@example.org"}, {"code", "covert-5"}});
  InsertRow(store, "user_auth_token",
            {{"user_id", edna.ID}, {"auth_token", "covert-6"}, {"prev_auth_token", "covert-7"}});
  const auto files = filestorage::NewDBStorage(log::New("test"), store, console.Clock, nullptr, "/1/");
  MUST(files->Upsert(ctx, {.Path = "/resources/img/Logo.png", .Contents = "\x89PNG"}));
  // The empty file is left out of the export, so the count of files stays at 1.
  MUST(files->Upsert(ctx, {.Path = "/resources/empty", .Contents = ""}));
  // Creating a table fails if it already exists, so this is for tables that the console's schema
  // lacks.
  const auto create = [&](std::string_view table, std::string_view columns) {
    MUST(store.NewSession(ctx).Exec(text::Format("CREATE TABLE %s (%s)", table, columns)));
  };
  create("live_message",
         "org_id BIGINT, channel VARCHAR(20), data VARCHAR(20), created_by BIGINT, created TIMESTAMP NULL");
  add("live_message", {{"channel", "x/y"}, {"data", "{}"}, {"created_by", edna.ID}, {"created", At(44)}});
  create("data_source_usage_by_day",
         "data_source_id BIGINT, day VARCHAR(10), queries BIGINT, errors BIGINT, load_duration_ms BIGINT");
  create("dashboard_usage_by_day",
         "dashboard_id BIGINT, day VARCHAR(10), views BIGINT, queries BIGINT, errors BIGINT, load_duration BIGINT");
  InsertRow(store, "dashboard_usage_by_day", {{"dashboard_id", 21}, {"day", "2020-09-13"}, {"views", 5}});
  // Three kinds times four spans give twelve columns, from views_last_1_days to errors_total.
  std::string sums = "dashboard_id BIGINT";
  for (const char* kind : {"views", "queries", "errors"}) {
    for (const char* span : {"last_1_days", "last_7_days", "last_30_days", "total"}) {
      sums += text::Format(", %s_%s BIGINT", kind, span);
    }
  }
  create("dashboard_usage_sums", sums);

  const ExportStatus end = Export();
  EXPECT_EQ(end.Status, "done");
  EXPECT_EQ(end.Last, "/usage/data_source_usage_by_day.json");
  // The counts are files, and a group includes its parts. For system that is 1 + 1 + 1 + 5 + 2 + 1
  // = 11; for dash it is root-alias.json, root-ids.json, the dashboard and its thumbnail, 4. The
  // three usage tables count although two of them are empty.
  EXPECT_EQ(MUST(json::Marshal(end.Count)),
            R"({"alerts":1,"anno":2,"auth":4,"dash":4,"dash_thumbs":1,"ds":2,"files":1,"plugins":1,"system":11,)"
            R"("system_kv_store":1,"system_live":1,"system_playlists":1,"system_preferences":5,"system_short_url":2,)"
            R"("system_stars":1,"usage":3})");
  // The commits follow the order of AllExporters, not their times: data source New at 33 precedes
  // Old at 32.
  EXPECT_THAT(
      History(),
      ElementsAre("admin now auth tables dump: auth/sql.dump/api_key.json auth/sql.dump/temp_user.json "
                  "auth/sql.dump/user.json auth/sql.dump/user_auth_token.json",
                  "admin now adding UID alias structure: root-alias.json root-ids.json",
                  "edna 21 Version: 3: root/cpu-dash.json", "admin 30 Thumbnail: thumbs/cpu.thumb-dark.png",
                  "admin 31 Alert: Hot: alerts/rule.json", "admin 33 Add datasource: New: datasources/new-ds.json",
                  "admin 32 Add datasource: Old: datasources/old-ds.json",
                  "admin 34 Default preferences: system/preferences/default.json",
                  "edna 35 User preferences: edna: system/preferences/user/edna.json",
                  "admin 36 User preferences: __77__: system/preferences/user/__77__.json",
                  "admin 37 Team preferences: 5: system/preferences/team/5.json",
                  "admin now user preferences: system/preferences/user/admin.json",
                  "admin now user preferences: system/stars/__unknown_88.json",
                  "admin now Export playlists: system/playlists/list-playlist.json",
                  "admin 38 Exporting: space/a/b: system/kv_store/space/a/b",
                  "edna 39 short URL: system/short_url/uid/short.json",
                  "admin 40 short URL: system/short_url/last_seen_at.json",
                  "edna 44 Exporting: x/y: system/live/message/x/y.json",
                  "admin now Adding: Logo.png: resources/img/Logo.png",
                  "edna 41 Added annotation (7): annotations/dashboard/id-21/1600000041000-1600000042000.json",
                  "admin now Exported annotations: annotations/annotations.json",
                  "admin 43 Plugin: app: plugins/app/settings.json",
                  "admin now usage stats: usage/dashboard_usage_by_day.json usage/dashboard_usage_sums.json "
                  "usage/data_source_usage_by_day.json"));
  const struct {
    std::string path;
    std::string_view content;
  } documents[] = {
      {"alerts/rule.json",
       R"({"Title":"Hot","UID":"rule","NamespaceUID":"f","RuleGroup":"g","Condition":[{"a":1}],"DashboardUID":"one","PanelID":0})"},
      {"system/preferences/default.json",
       R"({"theme":"light","locale":"de","timezone":"utc","home":"one","navbar":{"x":1}})"},
      {"system/preferences/user/admin.json", R"({"theme":"","locale":"","timezone":""})"},
      {"system/playlists/list-playlist.json", R"({"id":1,"uid":"list","name":"Morning","interval":"5m"})"},
      {"system/stars/__unknown_88.json", R"(["dashboard/one"])"},
      {"system/short_url/uid/short.json", R"({"path":"d/one"})"},
      {"system/short_url/last_seen_at.json", R"({"short":1600000040})"},
      {"annotations/dashboard/id-21/1600000041000-1600000042000.json",
       R"({"panel":2,"text":"deploy","epoch":1600000041000,"epoch_end":1600000042000,"Tags":["a"]})"},
      {"plugins/app/settings.json",
       R"({"enabled":"true","pinned":"false","json_data":{"a":1},"version":"1.0","created":"2020-09-13T12:27:23Z","updated":"2020-09-13T12:27:23Z"})"},
  };
  for (const auto& [path, content] : documents) {
    // The files are indented on disk. Marshalling them as raw JSON removes the whitespace, so each
    // can be compared with a single line.
    EXPECT_EQ(MUST(json::Marshal(json::Raw{FileOf(path)})), content) << path;
  }
  // Binary content must arrive byte for byte. The hexadecimal escape ends before the P, which is
  // no hexadecimal digit.
  EXPECT_EQ(FileOf("resources/img/Logo.png") + FileOf("thumbs/cpu.thumb-dark.png"), "\x89PNG\x89PNG");
  EXPECT_EQ(FileOf("system/kv_store/space/a/b"), "v");
  EXPECT_THAT(FileOf("annotations/annotations.json"), HasSubstr("\n        \"deploy\"\n"));
  EXPECT_THAT(FileOf("datasources/old-ds.json"), HasSubstr(R"("TODO": "WFhY")"));
  EXPECT_THAT(FileOf("auth/sql.dump/user.json"), HasSubstr("edna@example.org"));
  EXPECT_THAT(FileOf("usage/dashboard_usage_by_day.json"), HasSubstr("2020-09-13"));

  // Shows the changes of every commit, not just the final state, and prints binary files as text,
  // so that a secret cannot hide in either.
  const std::string everything = Git({"log", "-p", "--text"});
  EXPECT_THAT(everything, Not(HasSubstr("covert")));
  EXPECT_THAT(everything, Not(HasSubstr("Y292ZXJ0")));
  for (const char* column : {"password", "salt", "rands"}) {
    // These values are generated for the accounts, so they are read back from the database and not
    // written out here.
    const auto secrets = MUST(store.NewSession(ctx).Table("user").Cols(column).Find<std::string>());
    for (const std::string& secret : secrets) {
      // An empty value is skipped because every string contains it.
      EXPECT_TRUE(secret.empty() || !everything.contains(secret)) << column;
    }
  }
}

// Names that would lead out of the folder or into git's own files are rewritten, and the export
// still ends as done.
TEST_P(ExportTest, HostileNamesStayInsideAndStopNobody) {
  AddFolder(10, "../f", ".git");
  // A folder whose title looks like a dashboard file: dashboard 23, which falls back to the root,
  // finds "cpu-dash.json" taken and adds its uid. That uid, "..", turns into "-", which gives
  // "cpu---dash.json".
  AddFolder(11, "g", "cpu-dash.json");
  AddDashboard(21, "../../x", "../../root-ids", {{"folder_id", 10}});
  AddDashboard(22, "general", "cpu");
  AddDashboard(23, "..", "cpu", {{"folder_id", 99}});
  MUST(store.NewSession(ctx).Exec("DELETE FROM kv_store"));
  // A segment ".." becomes "-", while ".git" and ".gitattributes" get an underscore in front.
  // Slashes in a key still make directories, so "../../../x" in the space ".." ends at
  // "-/-/-/-/x". Under its real name, .gitattributes would make git convert line endings in the
  // working tree.
  for (const char* space : {"..", ".git"}) {
    for (const char* key : {"../../../x", "hooks/.git", ".gitattributes"}) {
      InsertRow(store, "kv_store", {{"org_id", 1}, {"namespace", space}, {"key", key}, {"value", "* text eol=crlf"}});
    }
  }
  // The login becomes a file name and has its slashes replaced. A line break in an author's name
  // would start a new header line in the commit, which the check in Export would report. The table
  // name is quoted because it is a reserved word in some databases.
  MUST(store.NewSession(ctx).Exec("UPDATE " + store.Quote("user") + " SET login = ?, name = ? WHERE id = ?",
                                  "../../.git/config", "a\nparent <x>", edna.ID));
  EXPECT_EQ(Export({.GeneralFolderPath = "../.git"}).Status, "done");
  // Lists the tree of the last commit in git's order, by bytes, which puts "-" before "_".
  EXPECT_EQ(Git({"ls-tree", "-r", "--name-only", "HEAD"}),
            "auth/sql.dump/user.json\n"
            "root-alias.json\n"
            "root-ids.json\n"
            "root/-/_.git/cpu-dash.json\n"
            "root/_.git/..-..-root-ids-dash.json\n"
            "root/_.git/__folder.json\n"
            "root/cpu---dash.json\n"
            "root/cpu-dash.json/__folder.json\n"
            "system/kv_store/-/-/-/-/x\n"
            "system/kv_store/-/_.gitattributes\n"
            "system/kv_store/-/hooks/_.git\n"
            "system/kv_store/_.git/-/-/-/x\n"
            "system/kv_store/_.git/_.gitattributes\n"
            "system/kv_store/_.git/hooks/_.git\n"
            "system/preferences/user/..-..-.git-config.json\n"
            "system/preferences/user/admin.json\n");
}

TEST_P(ExportTest, EachOfSeveralOrganisationsHasAFolder) {
  const int64_t other = console.NewOrg("Other");
  AddDashboard(21, "one", "cpu");
  AddDashboard(22, "two", "theirs", {{"org_id", other}});
  // Excluding a group excludes its parts, so even the preferences that exist without any added row
  // are missing. An entry set to false excludes nothing.
  const ExportStatus end = Export({.Exclude = {{"auth", true}, {"system", true}, {"ds", false}}});
  EXPECT_EQ(end.Count.at("orgs"), 2);
  // Three files for each of the two organisations: aliases, ids and one dashboard.
  EXPECT_EQ(end.Count.at("dash"), 6);
  EXPECT_FALSE(end.Count.contains("auth") || end.Count.contains("system_stars"));
  EXPECT_EQ(Git({"ls-tree", "-r", "--name-only", "HEAD"}),
            text::ReplaceAll("org_1/root-alias.json\norg_1/root-ids.json\norg_1/root/cpu-dash.json\n"
                             "org_N/root-alias.json\norg_N/root-ids.json\norg_N/root/theirs-dash.json\n",
                             "N", std::to_string(other)));
}

TEST_P(ExportTest, EndsWithTheNextCommitWhenItIsStopped) {
  // The callback needs the job, which is known only once Start has returned, yet a status may
  // arrive earlier from the job's own thread. It waits on the future until the pointer is set. The
  // future is shared because it may be read more than once.
  std::promise<Job*> running;
  const std::shared_future<Job*> started = running.get_future().share();
  tasks::Queue<ExportStatus> ends(1);
  const std::unique_ptr<Job> job = Start({}, [&](const ExportStatus& status) {
    // Stops while the job still runs; the end status may carry the same index and must not ask
    // again.
    if (status.Index == 1 && status.Running) {
      started.get()->RequestStop();
    }
    if (!status.Running) {
      ends.Offer(status);
    }
  });
  running.set_value(job.get());
  const ExportStatus end = MUST(ends.Receive(ctx));
  EXPECT_EQ(end.Status, "ERROR");
  EXPECT_EQ(end.Last, "stop requested");
  // The commit under way when the stop was requested is kept, and nothing follows it. The working
  // tree is left without half-written files.
  EXPECT_EQ(Git({"rev-list", "--count", "main"}), "1\n");
  EXPECT_EQ(Git({"status", "--porcelain"}), "");
}

TEST(ExportService, RefusesEverythingWhileTheFeatureIsOff) {
  const testkit::Console console;
  const wiring::Graph& graph = console.Services();
  // The service can be built with the feature off; it is the handlers that refuse. They are called
  // directly, without HTTP.
  const std::unique_ptr<ExportService> service = ProvideService({.DB = *graph.SQLStore,
                                                                 .Toggles = *graph.Toggles,
                                                                 .Live = *graph.Live->Node,
                                                                 .Cfg = *graph.Cfg,
                                                                 .Playlists = *graph.Playlists,
                                                                 .Orgs = *graph.Orgs,
                                                                 .DataSources = *graph.DataSources,
                                                                 .Clock = *graph.Clock});
  models::ReqContext c({}, log::New("context"));
  for (const response::Response& refusal : {service->HandleGetOptions(c), service->HandleGetStatus(c),
                                            service->HandleRequestExport(c), service->HandleRequestStop(c)}) {
    EXPECT_EQ(refusal.Status(), 403);
    EXPECT_THAT(std::string(refusal.Body()), HasSubstr("feature not enabled"));
  }
}

/// One job at a time, over HTTP and on the live channel.
class ExportAPITest : public ExportTest {
 protected:
  // Blocks until the next message on the channel. The copy is needed because the parsed message is
  // a temporary that ends with this statement.
  json::Value NextStatus() { return MUST(json::Unmarshal<json::Value>(channel.Read()))["data"].DeepCopy(); }

  // Must be declared before the channel, whose handshake sends this caller's cookie.
  testkit::Caller admin = console.As(console.Admin());
  LiveClient channel{"ws://" + console.Address() + "/api/live/ws",
                     {{"Cookie", text::Concat(admin.Cookies.begin()->first, "=", admin.Cookies.begin()->second)}}};
};
// The derived fixture is a suite of its own, so the instantiation for all databases does not cover
// it.
INSTANTIATE_TEST_SUITE_P(, ExportAPITest, testing::Values("sqlite3"));

TEST_P(ExportAPITest, TellsHowFarTheJobIs) {
  const int64_t now = console.Clock.Now().UnixMilli();
  EXPECT_EQ(admin.Get("/api/admin/export").Body,
            text::Format(R"({"running":false,"target":"","update":%d,"status":""})", now));
  // Subscribing comes before the job starts; otherwise its first status could be missed and the
  // following reads would be off by one.
  channel.Ask(R"({"id":1,"do":"subscribe","channel":"1/zephrin/broadcast/export"})");
  EXPECT_THAT(admin.Post("/api/admin/export", R"({"format":"dummy","git":{"a":1},"exclude":{"ds":true}})"),
              Answered(200, R"({"cfg":{"format":"dummy","git":{},"exclude":{"ds":true},"history":false},
                                "status":{"running":true,"target":"git export","status":""}})"));
  EXPECT_EQ(NextStatus()["running"], true);
  EXPECT_THAT(admin.Post("/api/admin/export", R"({"format":"git"})"), testkit::Says(423, "export already running"));

  // The dummy job takes one step per second of the console's clock, so each advance releases one
  // item.
  console.Clock.Advance(1s);
  EXPECT_EQ(NextStatus()["last"], "ITEM: 1");
  // The answer comes at once with the state so far. Item 2 is still reported before the job ends,
  // and it ends as done, two advances or 2000 ms after the beginning.
  EXPECT_THAT(admin.Post("/api/admin/export/stop"), Answered(200, R"({"running":true,"index":1})"));
  console.Clock.Advance(1s);
  EXPECT_EQ(NextStatus()["last"], "ITEM: 2");
  EXPECT_EQ(NextStatus()["status"], "done");
  EXPECT_THAT(admin.Get("/api/admin/export"),
              Answered(200, text::Format(R"({"running":false,"status":"done","finished":%d,"index":2})", now + 2000)));
}

TEST_P(ExportAPITest, WritesRepositoriesIntoTheDataFolder) {
  channel.Ask(R"({"id":1,"do":"subscribe","channel":"1/zephrin/broadcast/export"})");
  // Starts an export and discards the running statuses. A failing job is also accepted with 200;
  // its failure shows only in the status returned here.
  const auto exportAll = [&] {
    EXPECT_THAT(admin.Post("/api/admin/export", R"({"format":"git"})"), Answered(200));
    for (;;) {
      const json::Value status = NextStatus();
      if (status["running"] == false) {
        return text::Concat(*status["status"].AsString(), " ", *status["last"].AsString());
      }
    }
  };
  EXPECT_THAT(exportAll(), testing::StartsWith("done /"));
  const std::string target(*admin.Get("/api/admin/export").Json()["target"].AsString());
  // The folder is named after the clock's second. The clock stands still in this test, so the
  // second export picks the same name and fails.
  EXPECT_EQ(target, console.Folder / text::Format("data/export_git/git_%d", console.Clock.Now().Unix()));
  EXPECT_TRUE(MUST(os::Stat(target + "/root-ids.json")).IsRegular());
  EXPECT_EQ(exportAll(), "ERROR repository already exists");
}

TEST_P(ExportAPITest, RefusesWhatItCannotRead) {
  // Text that is no JSON, or a field of the wrong type, fails while reading. Readable JSON with a
  // missing or unknown format fails only when the job is chosen.
  const struct {
    std::string body;
    std::string_view message;
  } cases[] = {
      {"", "unable to read config"},
      {"x", "unable to read config"},
      {R"({"format":"git","history":"yes"})", "unable to read config"},
      {"{}", "Unsupported job format"},
      {R"({"format":"zip"})", "Unsupported job format"},
  };
  for (const auto& [body, message] : cases) {
    EXPECT_THAT(admin.Post("/api/admin/export", body), testkit::Says(400, message)) << body;
  }
  EXPECT_THAT(
      admin.Get("/api/admin/export/options"),
      Answered(200, R"({"exporters":[{"key":"auth","name":"Authentication","description":"Saves raw SQL tables"},
    {"key":"dash","exporters":[{"key":"dash_thumbs"}]},{"key":"alerts"},{"key":"ds"},
    {"key":"system","exporters":[{"key":"system_preferences"},{"key":"system_stars"},{"key":"system_playlists"},
                                 {"key":"system_kv_store"},{"key":"system_short_url"},{"key":"system_live"}]},
    {"key":"files"},{"key":"anno"},{"key":"plugins"},{"key":"usage"}]})"));
}

}  // namespace
}  // namespace lumeris::exporting
