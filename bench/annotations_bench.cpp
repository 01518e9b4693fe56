// Annotations over HTTP, with a session, access control and SQLite. $TMPDIR has to be on a real disk.
//
// Writing: 32 clients post notes with two known tags to a dashboard. The yardstick commits the same rows one after
// another over SQLite's own interface, into the same file with the same journal and syncing. Ours should reach 0.6 of
// its rate, and the slowest hundredth of the requests wait at most 3 times the median.
//
// Reading: a Viewer asks for the newest 100 notes of a time window among 10,000 and among 1,000,000. The second should
// take at most 1.5 times as long.

#include <sqlite3.h>

#include <algorithm>
#include <cstdio>

#include "base/os/memory.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris {
namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

// Runs two comparisons on one server. For writing, wrk loads the HTTP interface while Yardstick
// commits equal rows straight into the server's database file, in alternating rounds. For reading,
// the annotation tables are refilled with a small and then a large set, and the same searches are
// timed on both. Benchmark owns the server, its users and the dashboards that both parts use.
// Writing has to come first, because Fill empties the tables and gives the tag numbers other
// meanings.
constexpr int Clients = 32;
constexpr int Rounds = 10;
constexpr std::chrono::seconds RoundLength{1};

constexpr int64_t Dashboards = 10;
constexpr int64_t Few = 10'000;
constexpr int64_t Many = 1'000'000;
// Milliseconds, like Step. Note i is at Start + i * Step, so 10,000 notes span about 7 days and
// 1,000,000 about 694.
constexpr int64_t Start = 1'600'000'000'000;
constexpr int64_t Step = 60'000;  ///< A note each minute.
constexpr int Searches = 300;

/// Takes the body and the cookie.
constexpr std::string_view PostScript = R"lua(
wrk.method = "POST"
wrk.body = [[%s]]
wrk.headers["Cookie"] = "%s"
wrk.headers["Content-Type"] = "application/json"
done = function(summary, latency)
  local errors = summary.errors
  local failures = errors.connect + errors.read + errors.write + errors.status + errors.timeout
  io.write(string.format("RESULT %%f %%f %%f %%d\n", summary.requests * 1e6 / summary.duration,
                         latency:percentile(50), latency:percentile(99), failures))
end
)lua";

// Holds one connection and the five prepared statements of a transaction, which Save steps through
// in the order they were prepared.
class Yardstick {
 public:
  Yardstick(const std::string& path, int64_t dashboardID) {
    Check(sqlite3_open(path.c_str(), &database));
    Check(sqlite3_exec(database, "PRAGMA synchronous = FULL", nullptr, nullptr, nullptr));
    // The server has the same file open. If it holds the lock, a statement waits up to 5 seconds
    // before it fails.
    sqlite3_busy_timeout(database, 5000);
    const std::string insert = text::Format(
        "INSERT INTO annotation (org_id, user_id, dashboard_id, panel_id, text, alert_id, prev_state, new_state, "
        "epoch, "
        "epoch_end, created, updated, tags, data, type, title) VALUES (1, 1, %d, 4, 'deployed', 0, '', '', ?1, ?1, ?1, "
        "?1, '[\"env:prod\",\"deploy\"]', '', '', '')",
        dashboardID);
    // The order matters: max(id) has to find the note inserted just before. BEGIN IMMEDIATE takes
    // the write lock at once, so no other connection can add a note in between. The tags 1 and 2
    // are those of the note that MeasureWriting posts first.
    for (const char* text :
         {"BEGIN IMMEDIATE", insert.c_str(),
          "INSERT INTO annotation_tag (annotation_id, tag_id) SELECT max(id), 1 FROM annotation",
          "INSERT INTO annotation_tag (annotation_id, tag_id) SELECT max(id), 2 FROM annotation", "COMMIT"}) {
      Check(sqlite3_prepare_v2(database, text, -1, &steps.emplace_back(), nullptr));
    }
  }
  // The destructor releases the handles, so a copy would release them twice.
  Yardstick(const Yardstick&) = delete;
  Yardstick& operator=(const Yardstick&) = delete;
  ~Yardstick() {
    // SQLite refuses to close a connection that still has statements, so they go first.
    for (sqlite3_stmt* step : steps) {
      sqlite3_finalize(step);
    }
    sqlite3_close(database);
  }

  void Save(int64_t now) {
    // Index 1 is the insert. Its ?1 stands for epoch, epoch_end, created and updated alike, so one
    // binding fills all four.
    sqlite3_bind_int64(steps[1], 1, now);
    for (sqlite3_stmt* step : steps) {
      Check(sqlite3_step(step));
      // Makes the statement ready for the next Save.
      sqlite3_reset(step);
    }
  }

 private:
  void Check(int status) {
    // Opening and preparing report SQLITE_OK, a finished step SQLITE_DONE. A row would count as a
    // failure, as none of the five statements returns one.
    if (status != SQLITE_OK && status != SQLITE_DONE) {
      errors::Fail("SQLite: %s", sqlite3_errmsg(database));
    }
  }

  sqlite3* database = nullptr;
  std::vector<sqlite3_stmt*> steps;
};

class Benchmark {
 public:
  Benchmark() {
    MUST(console.Services().RoleRegistry->RegisterFixedRoles({}));
    for (int64_t i = 0; i < Dashboards; ++i) {
      dashboards.push_back(Save(text::Format("Board %d", i)));
    }
  }

  void MeasureWriting() {
    const std::string note = text::Format(
        R"({"dashboardId":%d,"panelId":4,"text":"deployed","tags":["env:prod","deploy"]})", dashboards[0].Id);
    testkit::Caller caller = console.As(editor);
    // This first post stores the two tags, so that the measured ones find them, and shows that the
    // request is accepted before wrk repeats it.
    Require(caller.Post("/api/annotations", note));
    const auto& [cookie, session] = *caller.Cookies.begin();
    // The script puts the note between Lua's [[ and ]], which spares escaping its quotes. A note
    // with ]] in it would end the string early.
    const std::string script =
        console.Folder.Write("post.lua", text::Format(PostScript, note, text::Concat(cookie, "=", session)));
    sqlstore::Store& store = *console.Services().SQLStore;
    // Asks the server's own connection for its file, so that both sides write to the same one.
    const std::string file = MUST(store.NewSession({}).QueryString("PRAGMA database_list")).at(0).at("file");
    Yardstick yardstick(file, dashboards[0].Id);

    // The sides take turns and the best round of each counts, so that other load on the machine cancels out.
    double ours = 0;
    double bare = 0;
    double spread = 1e9;
    for (int round = 0; round < Rounds; ++round) {
      const Load load = Post(script);
      ours = std::max(ours, load.Rate);
      // The ratio is taken within a round, as median and slowest belong to the same load. 3 ms
      // against 1.5 ms gives 2.0.
      spread = std::min(spread, load.Slowest / load.Median);

      int64_t saved = 0;
      // The clock is checked between commits, so one that has begun is finished and counted. The
      // count also serves as the time of the note, one millisecond after another.
      for (const auto end = Clock::now() + RoundLength; Clock::now() < end; ++saved) {
        yardstick.Save(Start + saved);
      }
      bare = std::max(bare, static_cast<double>(saved) / RoundLength.count());
    }
    std::printf("Notes a second: 32 clients %.0f, SQLite alone %.0f, ratio %.2f (at least 0.6)\n", ours, bare,
                ours / bare);
    std::printf("The slowest hundredth waits %.1f times the median (at most 3)\n", spread);
  }

  void MeasureReading() {
    const std::string dashboard = text::Format("dashboardId=%d&", dashboards[7].Id);
    const std::pair<const char*, std::string> queries[] = {
        {"by dashboard", dashboard},
        {"by tag", "tags=kind:3&"},
        {"by dashboard and tag", dashboard + "tags=env&"},
        {"by rare tag", "tags=release&"},
    };
    std::vector<double> few;
    // The small set must come first: its eight times, four queries with two windows each, go into
    // `few`, and the large set reads them back in the same order through `at`.
    for (const int64_t rows : {Few, Many}) {
      Fill(rows);
      size_t at = 0;
      for (const auto& [what, query] : queries) {
        // The windows grow with the table: notes 5,000 to 10,000 and 2,500 to 5,000 of the small
        // set, a hundred times as many of the large one.
        for (const auto& [when, from, to] : {std::tuple("newest", rows / 2, rows), {"older", rows / 4, rows / 2}}) {
          const double taken = Search(text::Format("%sfrom=%d&to=%d", query, Start + from * Step, Start + to * Step));
          if (rows == Few) {
            few.push_back(taken);
            continue;
          }
          std::printf("Notes %s, %s: among 10,000 %.2f ms, among 1,000,000 %.2f ms, ratio %.2f (at most 1.5)\n", what,
                      when, few[at], taken, taken / few[at]);
          ++at;
        }
      }
    }
  }

 private:
  // The request holds a pointer to `admin`, which therefore has to live until SaveDashboard
  // returns.
  models::Dashboard Save(const std::string& title) {
    const user::SignedInUser admin = console.Identity(console.Admin());
    dashboards::SaveDashboardDTO dto{
        .OrgId = 1,
        .User = &admin,
        .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(text::Format(R"({"title":"%s"})", title))))};
    return MUST(console.Services().Dashboards->SaveDashboard({}, dto, true));
  }

  static testkit::Answer Require(testkit::Answer answer) {
    if (answer.Status != 200) {
      errors::Fail("status %d: %s", answer.Status, answer.Body);
    }
    return answer;
  }

  // Slowest is the 99th percentile and not the longest wait. Both latencies have wrk's unit, which
  // cancels out in their ratio.
  struct Load {
    double Rate = 0;
    double Median = 0;
    double Slowest = 0;
  };

  Load Post(const std::string& script) {
    const testkit::Outcome outcome = testkit::Run({{"wrk", "--threads", "2", "--connections", std::to_string(Clients),
                                                    "--duration", std::to_string(RoundLength.count()), "--script",
                                                    script, "http://" + console.Address() + "/api/annotations"}});
    Load load;
    int failures = 0;
    const size_t result = outcome.Output.find("RESULT");
    // The script's line must be there with all four values, and the last, the number of failed
    // requests, must be 0. Otherwise fast error answers could pass for a high rate.
    if (result == std::string::npos ||
        std::sscanf(outcome.Output.c_str() + result, "RESULT %lf %lf %lf %d", &load.Rate, &load.Median, &load.Slowest,
                    &failures) != 4 ||
        failures != 0) {
      errors::Fail("the load failed: %s", outcome.Output);
    }
    return load;
  }

  /// Makes these all the annotations: a note each minute, on the dashboards in turn. Each has a kind, each second one
  /// an environment, and the rare tag is on 400 of them, however many there are.
  void Fill(int64_t rows) {
    const auto fill = [&](sqlstore::DBSession& session) -> Result<> {
      for (const char* table : {"annotation", "annotation_tag", "tag"}) {
        TRY(session.Exec(text::Concat("DELETE FROM ", table)));
      }
      // The recursion counts from 0 to 9 and gives the tags 1 to 10 the kinds 0 to 9, so kind:3 is
      // tag 4.
      TRY(session.Exec(R"(INSERT INTO tag (id, "key", "value") WITH RECURSIVE n(i) AS
                            (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 9) SELECT i + 1, 'kind', i FROM n)"));
      TRY(session.Exec(
          R"(INSERT INTO tag (id, "key", "value") VALUES (11, 'env', 'prod'), (12, 'env', 'eu'), (13, 'release', ''))"));
      // Note i gets ID i + 1 and the dashboard dashboards[0].Id + i % 10. This needs the ten
      // dashboards to have consecutive IDs, as the searches ask for dashboards[7].Id.
      TRY(session.Exec(
          "INSERT INTO annotation (id, org_id, user_id, dashboard_id, panel_id, text, alert_id, prev_state, new_state, "
          "epoch, epoch_end, created, updated, tags, data, type, title) WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL "
          "SELECT i + 1 FROM n WHERE i < ? - 1) SELECT i + 1, 1, 1, ? + i % ?, 4, 'Version ' || i || ' deployed', 0, "
          "'', '', ? + i * ?, ? + i * ?, 0, 0, '[\"kind:' || (i % 10) || '\"]', '', '', '' FROM n",
          rows, dashboards[0].Id, Dashboards, Start, Step, Start, Step));
      // The kind changes every seven notes and the dashboard with each, so that a dashboard has
      // notes of all kinds. Note 25 has (25 - 1) / 7 % 10 + 1 = 4, which is kind:3.
      TRY(session.Exec(
          "INSERT INTO annotation_tag (annotation_id, tag_id) SELECT id, (id - 1) / 7 % 10 + 1 FROM annotation"));
      TRY(session.Exec(
          "INSERT INTO annotation_tag (annotation_id, tag_id) SELECT id, 11 FROM annotation WHERE id / 100 % 2 = 0"));
      // Every 25th of 10,000 or every 2,500th of 1,000,000. The quarter that the older window
      // covers then has exactly 100, just what Search demands, so fewer tags or a narrower window
      // would fail. `rows` must be at least 400, or the divisor is 0.
      return session
          .Exec("INSERT INTO annotation_tag (annotation_id, tag_id) SELECT id, 13 FROM annotation WHERE id % ? = 0",
                rows / 400)
          .Status();
    };
    MUST(console.Services().SQLStore->WithTransactionalDbSession({}, fill));
  }

  double Search(const std::string& query) {
    double best = 1e9;
    size_t found = 0;
    for (int i = 0; i < Searches; ++i) {
      const auto start = Clock::now();
      const testkit::Answer answer = Require(viewer.Get("/api/annotations?limit=100&" + query));
      best = std::min(best, Milliseconds(Clock::now() - start).count());
      // Parsed after the clock was read, so it is not part of the time.
      found = answer.Json().Size();
    }
    if (found != 100) {
      errors::Fail("%s finds only %d", query, found);
    }
    return best;
  }

  // Has to be declared before the two users, since members are initialised in this order and both
  // come from the console.
  testkit::Console console{testkit::Console::Options{.RealTime = true}};
  const testkit::Account editor = console.NewUser("edna", "Editor");
  testkit::Caller viewer = console.As(console.NewUser("vera"));
  std::vector<models::Dashboard> dashboards;
};

void Run() {
  log::SetOutputs({});
  Benchmark benchmark;
  benchmark.MeasureWriting();
  benchmark.MeasureReading();
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Run();
}
