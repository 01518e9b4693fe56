// Dashboards over HTTP, with a session's cookie and access control, on SQLite.
//
// Reading and saving one of 100 KB should take at most 3 times as long as to read its row, or commit the same rows,
// over SQLite's own interface, with the same journal and syncing, and to parse and write the model once with RapidJSON.
// Announcing a save should cost nothing when nobody listens.
// 64 connections that read one should get at least 3 times the rate of a single one, and half of that rate while 8
// clients save others of the same size.
// A Viewer should read one among 10,000 in at most twice the time as among 100, where each has permissions of its own.
// $TMPDIR has to be on a real disk.

#include <rapidjson/document.h>
#include <rapidjson/writer.h>
#include <sqlite3.h>

#include <algorithm>
#include <atomic>
#include <cstdio>

#include "base/os/memory.h"
#include "base/tasks/group.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/live.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/live/dashboard_activity.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris {
namespace {

constexpr size_t DashboardSize = 100'000;
constexpr int Rounds = 200;
constexpr int Connections = 64;
constexpr int Savers = 8;
constexpr int LoadRounds = 5;
constexpr int Few = 100;
constexpr int Many = 10'000;

std::string MakeDashboard() {
  std::string dashboard = R"({"title":"Storage overview","uid":"abc","tags":["a","b"],"panels":[)";
  for (int id = 0; dashboard.size() < DashboardSize; ++id) {
    dashboard += text::Format(
        R"x({"id":%d,"type":"timeseries","title":"Pool %d usage","gridPos":{"h":8,"w":12,"x":%d,"y":%d},)x"
        R"x("targets":[{"expr":"sum(rate(pool_bytes_total[5m])) by (instance)","refId":"A","step":%d}]},)x",
        id, id, id % 2 * 12, id / 2 * 8, 10 + id % 50);
  }
  dashboard.pop_back();
  return dashboard + "]}";
}

class Yardstick {
 public:
  explicit Yardstick(const std::string& path) {
    Check(sqlite3_open(path.c_str(), &database));
    Run("PRAGMA synchronous = FULL");
  }
  Yardstick(const Yardstick&) = delete;
  Yardstick& operator=(const Yardstick&) = delete;
  ~Yardstick() { sqlite3_close(database); }

  void Read() {
    sqlite3_stmt* row = nullptr;
    Check(sqlite3_prepare_v2(database, "SELECT * FROM dashboard WHERE org_id = 1 AND uid = 'abc'", -1, &row, nullptr));
    Check(sqlite3_step(row));
    for (int column = 0; column < sqlite3_column_count(row); ++column) {
      const char* text = reinterpret_cast<const char*>(sqlite3_column_text(row, column));
      if (std::string_view(sqlite3_column_name(row, column)) == "data") {
        Rewrite(text);
      }
    }
    sqlite3_finalize(row);
  }

  void Save(const std::string& model) {
    const rapidjson::StringBuffer written = Rewrite(model.c_str());
    Run("BEGIN IMMEDIATE");
    Run("UPDATE dashboard SET version = version + 1, updated = '2024-01-01 00:00:00', data = ? WHERE uid = 'abc'",
        written.GetString());
    Run("INSERT INTO dashboard_version (dashboard_id, parent_version, restored_from, version, created, created_by, "
        "message, data) SELECT id, version - 1, 0, version, updated, 1, '', ? FROM dashboard WHERE uid = 'abc'",
        written.GetString());
    Run("COMMIT");
  }

 private:
  static rapidjson::StringBuffer Rewrite(const char* model) {
    rapidjson::Document document;
    document.Parse(model);
    rapidjson::StringBuffer written;
    rapidjson::Writer writer(written);
    document.Accept(writer);
    return written;
  }

  void Check(int status) {
    if (status != SQLITE_OK && status != SQLITE_DONE && status != SQLITE_ROW) {
      errors::Fail("SQLite: %s", sqlite3_errmsg(database));
    }
  }

  void Run(const std::string& text, const char* document = nullptr) {
    sqlite3_stmt* statement = nullptr;
    Check(sqlite3_prepare_v2(database, text.c_str(), -1, &statement, nullptr));
    if (document != nullptr) {
      Check(sqlite3_bind_text(statement, 1, document, -1, SQLITE_STATIC));
    }
    Check(sqlite3_step(statement));
    sqlite3_finalize(statement);
  }

  sqlite3* database = nullptr;
};

void Expect(const testkit::Answer& answer) {
  if (answer.Status != http::StatusOK) {
    errors::Fail("%d: %s", answer.Status, answer.Body);
  }
}

void Report(const char* what, double ours, const char* other, double theirs, int most) {
  std::printf("%s: %.2f ms, %s %.2f ms, ratio %.2f (at most %d)\n", what, ours, other, theirs, ours / theirs, most);
}

void MeasureLargeOne(testkit::Console& console) {
  testkit::Caller editor = console.As(console.NewUser("edna", "Editor"));
  const std::string model = MakeDashboard();
  const std::string command = text::Concat(R"({"overwrite":true,"dashboard":)", model, "}");
  const auto save = [&] { Expect(editor.Post("/api/dashboards/db", command)); };
  const auto read = [&] { Expect(editor.Get("/api/dashboards/uid/abc")); };
  save();
  std::string path;
  MUST(console.Services().SQLStore->NewSession({}).SQL("SELECT file FROM pragma_database_list").Get(path));
  Yardstick yardstick(path);

  // The sides take turns and the best round of each counts, so that other load on the machine cancels out.
  double reading = 1e9;
  double bareReading = 1e9;
  double saving = 1e9;
  double bareSaving = 1e9;
  for (int round = 0; round < Rounds; ++round) {
    reading = std::min(reading, Milliseconds(read));
    bareReading = std::min(bareReading, Milliseconds([&] { yardstick.Read(); }));
    saving = std::min(saving, Milliseconds(save));
    bareSaving = std::min(bareSaving, Milliseconds([&] { yardstick.Save(model); }));
  }
  constexpr const char* bare = "RapidJSON and SQLite alone";
  Report("Dashboard of 100 KB read", reading, bare, bareReading, 3);
  Report("Dashboard of 100 KB saved", saving, bare, bareSaving, 3);

  const wiring::Graph& graph = console.Services();
  const models::Dashboard saved = MUST(graph.Dashboards->GetDashboard({}, {.Uid = "abc", .OrgId = 1}));
  const double telling =
      BestMilliseconds(Rounds, [&] { MUST(graph.Live->Dashboards->DashboardSaved(saved.OrgId, {}, "", saved, {})); });
  std::printf("Telling nobody that it was saved: %.3f ms (at most 0.05)\n", telling);
}

/// How many reads a second so many connections get.
double ReadingRate(testkit::Console& console, const std::string& cookie, int connections) {
  const std::string output =
      testkit::Run({{"wrk", "--threads", connections == 1 ? "1" : "2", "--connections", std::to_string(connections),
                     "--duration", "1", "--header", text::Concat("Cookie: ", cookie),
                     text::Format("http://%s/api/dashboards/uid/abc", console.Address())}})
          .Output;
  constexpr std::string_view label = "Requests/sec:";
  const size_t result = output.find(label);
  double rate = 0;
  if (result == std::string::npos || std::sscanf(output.c_str() + result + label.size(), "%lf", &rate) != 1 ||
      output.contains("Non-2xx") || output.contains("Socket errors")) {
    errors::Fail("the load failed: %s", output);
  }
  return rate;
}

void MeasureManyReaders(testkit::Console& console) {
  const testkit::Account editor = console.NewUser("ella", "Editor");
  const testkit::Caller reader = console.As(editor);
  const auto& [name, session] = *reader.Cookies.begin();
  const std::string cookie = text::Concat(name, "=", session);
  const std::string model = MakeDashboard();

  // The loads take turns and the best round of each counts, so that other load on the machine cancels out.
  double one = 0;
  double many = 0;
  double besideSavers = 0;
  double saved = 0;
  for (int round = 0; round < LoadRounds; ++round) {
    one = std::max(one, ReadingRate(console, cookie, 1));
    many = std::max(many, ReadingRate(console, cookie, Connections));

    std::atomic<int> saves = 0;
    tasks::Group savers;
    for (int i = 0; i < Savers; ++i) {
      const std::string own = text::Format(R"("title":"Own %d","uid":"own%d")", i, i);
      const std::string command =
          text::Concat(R"({"overwrite":true,"dashboard":)",
                       text::Replace(model, R"("title":"Storage overview","uid":"abc")", own, 1), "}");
      savers.Start([&saves, command, caller = console.As(editor)](const Context& ctx) mutable -> Result<> {
        for (; !ctx.IsDone(); ++saves) {
          Expect(caller.Post("/api/dashboards/db", command));
        }
        return {};
      });
    }
    besideSavers = std::max(besideSavers, ReadingRate(console, cookie, Connections));
    savers.Cancel();
    MUST(savers.Wait());
    saved = std::max(saved, static_cast<double>(saves));
  }
  std::printf("Reads a second: 1 connection %.0f, 64 connections %.0f, ratio %.2f (at least 3)\n", one, many,
              many / one);
  std::printf("Beside 8 clients that save %.0f a second: %.0f, ratio %.2f (at least 0.5)\n", saved, besideSavers,
              besideSavers / many);
}

/// Copies the dashboard "d0" at the root with all its permissions, up to that number.
void Fill(sqlstore::Store& store, int count) {
  const std::string numbers =
      text::Format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) ", count - 1);
  MUST(store.WithTransactionalDbSession({}, [&](sqlstore::DBSession& session) -> Result<> {
    TRY(session.Exec(numbers + "INSERT INTO permission (role_id, action, scope, created, updated) "
                               "SELECT role_id, action, 'dashboards:uid:d' || i, created, updated FROM permission, n "
                               "WHERE scope = 'dashboards:uid:d0' AND 'd' || i NOT IN (SELECT uid FROM dashboard)"));
    return session
        .Exec(
            numbers +
            "INSERT INTO dashboard (org_id, uid, slug, title, data, version, folder_id, is_folder, has_acl, created, "
            "updated, created_by, updated_by) SELECT org_id, 'd' || i, 'd' || i, 'd' || i, data, 1, 0, 0, 0, created, "
            "updated, created_by, updated_by FROM dashboard, n "
            "WHERE uid = 'd0' AND 'd' || i NOT IN (SELECT uid FROM dashboard)")
        .Status();
  }));
}

void MeasureAmongMany(testkit::Console& console) {
  Expect(console.As(console.NewUser("emil", "Editor"))
             .Post("/api/dashboards/db", R"({"dashboard":{"uid":"d0","title":"d0"}})"));
  const auto read = [&](int count) {
    Fill(*console.Services().SQLStore, count);
    // A new user, whose permissions no cache has yet.
    testkit::Caller viewer = console.As(console.NewUser(text::Format("viewer%d", count)));
    const double first = Milliseconds([&] { Expect(viewer.Get("/api/dashboards/uid/d7")); });
    std::printf("First read by a Viewer among %d dashboards: %.2f ms\n", count, first);
    double best = 1e9;
    for (int round = 0; round < Rounds; ++round) {
      best = std::min(best, Milliseconds([&] { Expect(viewer.Get("/api/dashboards/uid/d7")); }));
    }
    return best;
  };
  const double amongFew = read(Few);
  Report("Dashboard read by a Viewer among 10,000", read(Many), "among 100", amongFew, 2);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  // The databases of tests are in memory, which hides what syncing costs.
  lumeris::testkit::Console console(
      lumeris::testkit::Console::Options{.Settings = "[database]\npath = {folder}/console.db", .RealTime = true});
  lumeris::log::SetOutputs({});
  lumeris::MeasureLargeOne(console);
  lumeris::MeasureManyReaders(console);
  lumeris::MeasureAmongMany(console);
}
