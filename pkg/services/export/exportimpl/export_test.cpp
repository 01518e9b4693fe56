#include <future>

#include "base/os/file.h"
#include "base/tasks/queue.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/infra/filestorage/db_storage.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/export/exportimpl/git_job.h"
#include "pkg/services/export/exportimpl/service.h"
#include "pkg/services/featuremgmt/toggles.h"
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
  return Time::FromUnix(1'600'000'000 + second);
}

class ExportTest : public testkit::ConsoleTest {
 protected:
  ExportTest() : ConsoleTest("[feature_toggles]\nenable = export\n") {}

  /// Exports, waits for the end, and answers what was said of it.
  ExportStatus Export(const ExportConfig& config = {}) {
    folder = std::make_unique<testkit::TempFolder>();
    tasks::Queue<ExportStatus> ends(1);
    const std::unique_ptr<Job> job = Start(config, [&](const ExportStatus& status) {
      if (!status.Running) {
        ends.Offer(status);
      }
    });
    ExportStatus end = MUST(ends.Receive(ctx));
    EXPECT_EQ(end.Target, folder->Path());
    EXPECT_EQ(Git({"fsck", "--strict", "--no-progress"}), "");
    EXPECT_EQ(Git({"status", "--branch", "--porcelain"}), "## main\n");
    return end;
  }

  std::unique_ptr<Job> Start(const ExportConfig& config, StatusBroadcaster broadcaster) const {
    const wiring::Graph& graph = console.Services();
    return MUST(StartGitExportJob(
        config, {.DB = store, .Clock = console.Clock, .DataSources = *graph.DataSources, .Playlists = *graph.Playlists},
        *graph.Orgs, folder->Path(), std::move(broadcaster)));
  }

  std::string Git(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(),
                     {"git", "-c", "safe.directory=*", "-c", "core.quotePath=off", "-C", folder->Path()});
    return testkit::Run({.Arguments = std::move(arguments)}).Output;
  }

  /// The commits from the first on: who, when (after `At(0)`, or "now"), why, and the files.
  std::vector<std::string> History(const std::string& path = ".") const {
    std::vector<std::string> commits;
    for (const std::string& commit : text::Split(
             Git({"log", "--reverse", "--name-only", "--format=%x00%an|%at|%s", "--", path}), std::string(1, '\0'))) {
      const std::vector<std::string> lines = text::FieldsBy(commit, "\n");
      if (lines.empty()) {
        continue;
      }
      const std::vector<std::string> head = text::SplitN(lines[0], "|", 3);
      const int64_t when = std::stoll(head[1]);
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
    AddDashboard(id, uid, uid, {{"is_folder", true}, {"data", text::Format(R"({"title":"%s"})", title)}});
  }

  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore);
  const testkit::Account edna = console.NewUser("edna", "Editor");
  std::unique_ptr<testkit::TempFolder> folder = std::make_unique<testkit::TempFolder>();
};
ON_ALL_DATABASES(ExportTest);

TEST_P(ExportTest, DashboardsAreCommitsOfTheirVersions) {
  AddFolder(10, "f", "Ops/Team: A");
  AddFolder(11, "odd", "Büro");
  AddDashboard(21, "one", "cpu", {{"folder_id", 10}});
  AddDashboard(22, "two", "cpu", {{"folder_id", 10}});
  AddDashboard(23, "home", "home");
  AddDashboard(24, "lost", "lost", {{"folder_id", 99}});
  const auto addVersion = [&](int64_t id, int64_t dashboard, int64_t second, const std::string& message) {
    InsertRow(store, "dashboard_version",
              {{"id", id},
               {"dashboard_id", dashboard},
               {"version", id},
               {"created", At(second)},
               {"created_by", id == 3 ? 0 : edna.ID},
               {"message", message},
               {"data", text::Format(R"({"version":%d})", id)}});
  };
  addVersion(4, 21, 50, "");
  addVersion(1, 21, 40, "made");
  addVersion(3, 22, 50, "copied");
  addVersion(5, 10, 45, "a folder's");

  const ExportStatus end = Export({.GeneralFolderPath = "general", .KeepHistory = true});
  EXPECT_EQ(end.Status, "done");
  EXPECT_THAT(History("root"), ElementsAre(testing::StartsWith("admin 10 Exported folder structure: root/"),
                                           "edna 40 made: root/Ops-Team- A/cpu-dash.json",
                                           "admin 50 copied: root/Ops-Team- A/cpu-two-dash.json",
                                           "edna 50 Version: 4: root/Ops-Team- A/cpu-dash.json"));
  const json::Value aliases = MUST(json::Unmarshal<json::Value>(FileOf("root-alias.json")));
  EXPECT_THAT(std::string(*aliases["odd"].AsString()), testing::MatchesRegex("[0-9a-f-]{36}"));
  EXPECT_EQ(FileOf("root-ids.json"),
            "{\n  \"21\": \"Ops-Team- A/cpu-dash.json\",\n  \"22\": \"Ops-Team- A/cpu-two-dash.json\",\n"
            "  \"23\": \"general/home-dash.json\",\n  \"24\": \"lost-dash.json\"\n}");
  EXPECT_EQ(FileOf("root/Ops-Team- A/__folder.json"), "{\n  \"title\": \"Ops/Team: A\"\n}");

  Export();
  EXPECT_THAT(History("root"),
              ElementsAre(testing::StartsWith("admin 10 "), "edna 21 Version: 3: root/Ops-Team- A/cpu-dash.json",
                          "edna 22 Version: 3: root/Ops-Team- A/cpu-two-dash.json",
                          "edna 23 Version: 3: root/home-dash.json", "edna 24 Version: 3: root/lost-dash.json"));
  EXPECT_EQ(FileOf("root/home-dash.json"),
            "{\n  \"a\": [\n    {\n      \"id\": 1\n    }\n  ],\n  \"title\": \"\\u003chome\\u003e\"\n}");
}

TEST_P(ExportTest, AllOtherContentIsThereWithoutSecrets) {
  const auto add = [&](std::string_view table, brelko::ValueMap values) {
    values.try_emplace("org_id", 1);
    InsertRow(store, table, std::move(values));
  };
  AddDashboard(21, "one", "cpu");
  InsertRow(
      store, "dashboard_thumbnail",
      {{"dashboard_id", 21}, {"image", ToBytes("\x89PNG")}, {"theme", "dark"}, {"kind", "thumb"}, {"updated", At(30)}});
  add("alert_rule", {{"uid", "rule"}, {"title", "Hot"}, {"data", "[{\"a\":1}]"}, {"updated", At(31)}});
  add("data_source", {{"uid", "old"},
                      {"name", "Old"},
                      {"created", At(32)},
                      {"password", "covert-1"},
                      {"basic_auth_password", "covert-2"},
                      {"secure_json_data", "{\"a\":\"Y292ZXJ0\"}"}});
  add("data_source", {{"uid", "new"}, {"name", "New"}, {"created", At(33)}});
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
  MUST(store.NewSession(ctx).Table("kv_store").Where("org_id >= 0").Delete(brelko::ValueMap()));
  add("kv_store", {{"org_id", 0}, {"namespace", "space"}, {"key", "a/b"}, {"value", "v"}, {"updated", At(38)}});
  add("short_url", {{"uid", "short"},
                    {"path", "d/one"},
                    {"created_by", edna.ID},
                    {"created_at", At(39).Unix()},
                    {"last_seen_at", At(40).Unix()}});
  add("annotation", {{"id", 7},
                     {"alert_id", 0},
                     {"dashboard_id", 21},
                     {"panel_id", 2},
                     {"user_id", edna.ID},
                     {"text", "deploy"},
                     {"epoch", At(41).UnixMilli()},
                     {"epoch_end", At(42).UnixMilli()},
                     {"tags", R"(["a"])"}});
  add("annotation", {{"alert_id", 3}});
  add("plugin_setting", {{"plugin_id", "app"},
                         {"enabled", true},
                         {"pinned", false},
                         {"json_data", R"({"a":1})"},
                         {"secure_json_data", "covert-3"},
                         {"plugin_version", "1.0"},
                         {"updated", At(43)},
                         {"created", At(43)}});
  add("api_key", {{"name", "key"}, {"key", "covert-4"}});
  add("temp_user", {{"email", "new@example.org"}, {"code", "covert-5"}});
  InsertRow(store, "user_auth_token",
            {{"user_id", edna.ID}, {"auth_token", "covert-6"}, {"prev_auth_token", "covert-7"}});
  const auto files = filestorage::NewDBStorage(log::New("test"), store, console.Clock, nullptr, "/1/");
  MUST(files->Upsert(ctx, {.Path = "/resources/img/Logo.png", .Contents = "\x89PNG"}));
  MUST(files->Upsert(ctx, {.Path = "/resources/empty", .Contents = ""}));
  MUST(
      store.NewSession(ctx).Exec("CREATE TABLE live_message (org_id BIGINT, channel VARCHAR(20), data VARCHAR(20), "
                                 "created_by BIGINT, created TIMESTAMP NULL)"));
  InsertRow(store, "live_message",
            {{"org_id", 1}, {"channel", "x/y"}, {"data", "{}"}, {"created_by", edna.ID}, {"created", At(44)}});

  const ExportStatus end = Export();
  EXPECT_EQ(end.Status, "done");
  EXPECT_EQ(end.Last, "/annotations/annotations.json") << "see below";
  EXPECT_THAT(end.Count, ElementsAre(testing::Pair("alerts", 1), testing::Pair("anno", 2), testing::Pair("auth", 6),
                                     testing::Pair("dash", 4), testing::Pair("dash_thumbs", 1), testing::Pair("ds", 2),
                                     testing::Pair("files", 1), testing::Pair("plugins", 1),
                                     testing::Pair("system", 11), testing::Pair("system_kv_store", 1),
                                     testing::Pair("system_live", 1), testing::Pair("system_playlists", 1),
                                     testing::Pair("system_preferences", 5), testing::Pair("system_short_url", 2),
                                     testing::Pair("system_stars", 1), testing::Pair("usage", 0)));
  EXPECT_THAT(History(), ElementsAre());

  const std::string everything = Git({"log", "-p", "--text"});
  EXPECT_THAT(everything, Not(HasSubstr("covert")));
  EXPECT_THAT(everything, Not(HasSubstr("Y292ZXJ0")));
  for (const char* column : {"password", "salt", "rands"}) {
    const auto secrets = MUST(store.NewSession(ctx).Table("user").Cols(column).Find<std::string>());
    for (const std::string& secret : secrets) {
      EXPECT_THAT(everything, Not(HasSubstr(secret))) << column;
    }
  }
}

TEST_P(ExportTest, HostileNamesStayInsideAndStopNobody) {
  AddFolder(10, "../f", ".git");
  AddFolder(11, "g", "cpu-dash.json");
  AddDashboard(21, "../../x", "../../root-ids", {{"folder_id", 10}});
  AddDashboard(22, "..", "cpu");
  for (const char* space : {"..", ".git", "a"}) {
    for (const char* key : {"../../../x", "hooks/.git", ".gitattributes"}) {
      InsertRow(store, "kv_store", {{"org_id", 1}, {"namespace", space}, {"key", key}, {"value", "* text eol=crlf"}});
    }
  }
  MUST(store.NewSession(ctx).Table("user").ID(edna.ID));
  MUST(store.NewSession(ctx).Exec("UPDATE " + store.Quote("user") + " SET login = ?, name = ? WHERE id = ?",
                                  "../../.git/config", "a\nparent <x>", edna.ID));
  const ExportStatus end = Export({.GeneralFolderPath = "../.git"});
  EXPECT_EQ(end.Status + end.Last, "");
  EXPECT_EQ(Git({"ls-tree", "-r", "--name-only", "HEAD"}), "");
}

TEST_P(ExportTest, EachOfSeveralOrganisationsHasAFolder) {
  const int64_t other = console.NewOrg("Other");
  AddDashboard(21, "one", "cpu");
  AddDashboard(22, "two", "theirs", {{"org_id", other}});
  const ExportStatus end = Export({.Exclude = {{"auth", true}, {"system", true}, {"ds", false}}});
  EXPECT_EQ(end.Count.at("orgs"), 2);
  EXPECT_EQ(end.Count.at("dash"), 6);
  EXPECT_FALSE(end.Count.contains("auth") || end.Count.contains("system_stars"));
  EXPECT_EQ(Git({"ls-tree", "-r", "--name-only", "HEAD"}),
            text::Format("org_1/root-alias.json\norg_1/root-ids.json\norg_1/root/cpu-dash.json\n"
                         "org_%[1]d/root-alias.json\norg_%[1]d/root-ids.json\norg_%[1]d/root/theirs-dash.json\n",
                         other));
}

TEST_P(ExportTest, EndsWithTheNextCommitWhenItIsStopped) {
  std::promise<Job*> running;
  tasks::Queue<ExportStatus> ends(1);
  const std::unique_ptr<Job> job = Start({}, [&](const ExportStatus& status) {
    if (status.Index == 1 && status.Running) {
      running.get_future().get()->RequestStop();
    }
    if (!status.Running) {
      ends.Offer(status);
    }
  });
  running.set_value(job.get());
  const ExportStatus end = MUST(ends.Receive(ctx));
  EXPECT_EQ(end.Status, "ERROR");
  EXPECT_EQ(end.Last, "stop requested");
  EXPECT_EQ(Git({"rev-list", "--count", "main"}), "1\n");
  EXPECT_EQ(Git({"status", "--porcelain"}), "");
}

/// One job at a time, over HTTP and on the live channel.
class ExportAPITest : public ExportTest {
 protected:
  json::Value NextStatus() { return MUST(json::Unmarshal<json::Value>(channel.Read()))["data"].DeepCopy(); }

  testkit::Caller admin = console.As(console.Admin());
  LiveClient channel{"ws://" + console.Address() + "/api/live/ws",
                     {{"Cookie", text::Concat(admin.Cookies.begin()->first, "=", admin.Cookies.begin()->second)}}};
};
INSTANTIATE_TEST_SUITE_P(, ExportAPITest, testing::Values("sqlite3"));

TEST_P(ExportAPITest, TellsHowFarTheJobIs) {
  const int64_t now = console.Clock.Now().UnixMilli();
  EXPECT_EQ(admin.Get("/api/admin/export").Body,
            text::Format(R"({"running":false,"target":"","update":%d,"status":""})", now));
  channel.Ask(R"({"id":1,"do":"subscribe","channel":"1/zephrin/broadcast/export"})");
  EXPECT_THAT(admin.Post("/api/admin/export", R"({"format":"dummy","git":{"a":1},"exclude":{"ds":true}})"),
              Answered(200, R"({"cfg":{"format":"dummy","git":{},"exclude":{"ds":true},"history":false},
                                "status":{"running":true,"target":"git export","status":""}})"));
  EXPECT_EQ(NextStatus()["running"], true);
  EXPECT_THAT(admin.Post("/api/admin/export", R"({"format":"git"})"), testkit::Says(423, "export already running"));

  console.Clock.Advance(1s);
  EXPECT_EQ(NextStatus()["last"], "ITEM: 1");
  EXPECT_THAT(admin.Post("/api/admin/export/stop"), Answered(200, R"({"running":true,"index":1})"));
  console.Clock.Advance(1s);
  EXPECT_EQ(NextStatus()["last"], "ITEM: 2");
  EXPECT_EQ(NextStatus()["status"], "done");
  EXPECT_THAT(admin.Get("/api/admin/export"),
              Answered(200, text::Format(R"({"running":false,"status":"done","finished":%d,"index":2})", now + 2000)));
}

TEST_P(ExportAPITest, WritesRepositoriesIntoTheDataFolder) {
  channel.Ask(R"({"id":1,"do":"subscribe","channel":"1/zephrin/broadcast/export"})");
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
  EXPECT_EQ(target, console.Folder / text::Format("data/export_git/git_%d", console.Clock.Now().Unix()));
  EXPECT_TRUE(MUST(os::Stat(target + "/root-ids.json")).IsRegular());
  EXPECT_EQ(exportAll(), "ERROR repository already exists");
}

TEST_P(ExportAPITest, RefusesWhatItCannotRead) {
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
