// Saves an existing dashboard of 100 KB: ours reads the model, looks for conflicts and stores the new version. The
// yardstick reads and writes the model once with RapidJSON and commits the same rows over SQLite's own interface, with
// the same journal and syncing. Ours should take at most 3 times as long. $TMPDIR has to be on a real disk.

#include <rapidjson/document.h>
#include <rapidjson/writer.h>
#include <sqlite3.h>

#include <algorithm>
#include <cstdio>

#include "base/os/memory.h"
#include "pkg/infra/log/output.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/dashboards/database/store.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/tag/tagimpl/tag.h"

namespace lumeris {
namespace {

constexpr size_t DashboardSize = 100'000;
constexpr int Rounds = 200;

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

double Milliseconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
  return taken.count();
}

class Yardstick {
 public:
  Yardstick(const std::string& path, int64_t dashboardID) : dashboardID(std::to_string(dashboardID)) {
    Check(sqlite3_open(path.c_str(), &database));
    Run("PRAGMA synchronous = FULL");
  }
  Yardstick(const Yardstick&) = delete;
  Yardstick& operator=(const Yardstick&) = delete;
  ~Yardstick() { sqlite3_close(database); }

  void Save(const std::string& model) {
    rapidjson::Document document;
    document.Parse(model.c_str());
    rapidjson::StringBuffer buffer;
    rapidjson::Writer writer(buffer);
    document.Accept(writer);

    Run("BEGIN IMMEDIATE");
    Run("UPDATE dashboard SET version = version + 1, updated = '2024-01-01 00:00:00', data = ? WHERE id = " +
            dashboardID,
        buffer.GetString());
    Run("INSERT INTO dashboard_version (dashboard_id, parent_version, restored_from, version, created, created_by, "
        "message, data) SELECT id, version - 1, 0, version, updated, 1, '', ? FROM dashboard WHERE id = " +
            dashboardID,
        buffer.GetString());
    Run("COMMIT");
  }

 private:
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
  const std::string dashboardID;
};

void Measure() {
  log::SetOutputs({});
  const auto database = sqlstore::testkit::MigratedDatabase("sqlite3");
  sqlstore::testkit::Surroundings around(sqlstore::testkit::DatabaseSettings(*database));
  const auto store = MUST(sqlstore::SQLStore::New(around.ForStore()));
  const testkit::Toggles toggles;
  const auto tags = tag::ProvideService(*store);
  metrics::Catalogue catalogue(around.Metrics);
  const auto dashboards = dashboards::database::ProvideDashboardStore({.DB = *store,
                                                                       .Cfg = around.Cfg,
                                                                       .Features = toggles,
                                                                       .Tags = *tags,
                                                                       .Clock = around.Clock,
                                                                       .Metrics = catalogue});
  const std::string model = MakeDashboard();
  const auto save = [&] {
    models::Dashboard dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(model)));
    dashboard.OrgId = 1;
    MUST(dashboards->ValidateDashboardBeforeSave({}, dashboard, true));
    return MUST(dashboards->SaveDashboard({}, {.Dashboard = dashboard.Data, .Overwrite = true, .OrgId = 1})).Id;
  };
  Yardstick yardstick(database->Name, save());

  // The sides take turns and the best round of each counts, so that other load on the machine cancels out.
  double ours = 1e9;
  double bare = 1e9;
  for (int round = 0; round < Rounds; ++round) {
    ours = std::min(ours, Milliseconds([&] { save(); }));
    bare = std::min(bare, Milliseconds([&] { yardstick.Save(model); }));
  }
  std::printf("Dashboard of 100 KB saved: ours %.2f ms, RapidJSON and SQLite alone %.2f ms, ratio %.2f (at most 3)\n",
              ours, bare, ours / bare);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Measure();
}
