// A search for three letters among 100,000 documents: 10,000 dashboards with nine panels each. Over HTTP it should take
// at most 1.5 times as long as SQLite takes for the read filter's statement and a plain loop for looking at each name,
// and the index at most 512 bytes a document.

#include <sqlite3.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "base/os/memory.h"
#include "base/text/strings.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/search.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/searchV2/searchimpl/loader.h"
#include "pkg/services/searchV2/searchimpl/org_index.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris {
namespace {

// Writes dashboards straight into the server's table, then times the same search over HTTP and in
// its two plain parts, the SQL statement and a scan of names in memory. Title links the two sides:
// it is a pure function of a number, so Measure can rebuild in memory the names that Fill stored.
// A second index is built at the end from the same rows, only to learn its size.
constexpr int Dashboards = 10'000;
constexpr int PanelsEach = 9;
constexpr int Rounds = 200;
// In capitals because the plain loop compares bytes with names that were turned into capitals.
// Among the words of Title only "latency" has it.
constexpr std::string_view Wanted = "LAT";

// Uses the three lowest hexadecimal digits as words and adds the number, which keeps titles
// distinct after the words repeat at 4,096. 4660 is 0x1234 and becomes "of usage CPU 4660".
std::string Title(int number) {
  constexpr std::string_view Words[] = {"Disk",    "latency", "CPU",    "usage",  "of",    "requests",
                                        "Memory",  "errors",  "per",    "second", "Queue", "length",
                                        "network", "traffic", "Uptime", "backlog"};
  return text::Format("%s %s %s %d", Words[number % 16], Words[number / 16 % 16], Words[number / 256 % 16], number);
}

Result<> Fill(sqlstore::DBSession& session) {
  const Time created = Time::FromUnix(1'700'000'000);
  for (int id = 1; id <= Dashboards; ++id) {
    std::string panels;
    for (int panel = 1; panel <= PanelsEach; ++panel) {
      // Dashboard and panels share one row of numbers: dashboard 1 has title 10 and panels 11 to
      // 19, dashboard 2 starts at 20. The title goes into the JSON without escaping, which its
      // letters, digits and spaces allow.
      panels += text::Format(R"(%s{"id":%d,"title":"%s","type":"graph","datasource":{"uid":"a"}})",
                             panel == 1 ? "" : ",", panel, Title(id * (PanelsEach + 1) + panel));
    }
    const std::string title = Title(id * (PanelsEach + 1));
    TRY(session.Exec(
        "INSERT INTO dashboard (id, org_id, uid, title, slug, data, version, folder_id, is_folder, has_acl, created, "
        "updated) VALUES (?, 1, ?, ?, ?, ?, 1, 0, ?, ?, ?, ?)",
        id, text::Format("uid%08d", id * 7919 % 100'000'000), title, title,
        text::Format(R"({"title":"%s","panels":[%s]})", title, panels), false, false, created, created));
  }
  return {};
}

/// Runs the statement as a program does that stands on SQLite alone.
class PlainFilter {
 public:
  explicit PlainFilter(const std::string& path) {
    Check(sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READWRITE, nullptr));
    Check(sqlite3_prepare_v2(database, "SELECT uid FROM dashboard WHERE org_id = 1 AND ( 1 = 1 OR  1 = 1)", -1,
                             &statement, nullptr));
  }
  PlainFilter(const PlainFilter&) = delete;
  PlainFilter& operator=(const PlainFilter&) = delete;
  ~PlainFilter() {
    sqlite3_finalize(statement);
    sqlite3_close(database);
  }

  // Measures the length of each UID, so that the values are really read. The reset lets the next
  // round start at the first row.
  size_t Run() const {
    size_t size = 0;
    while (sqlite3_step(statement) == SQLITE_ROW) {
      size += std::strlen(reinterpret_cast<const char*>(sqlite3_column_text(statement, 0)));
    }
    sqlite3_reset(statement);
    return size;
  }

 private:
  // Only opening and preparing come through here, so anything but SQLITE_OK is a failure.
  static void Check(int code) {
    if (code != SQLITE_OK) {
      errors::Fail("SQLite: %d", code);
    }
  }

  sqlite3* database = nullptr;
  sqlite3_stmt* statement = nullptr;
};

void Measure() {
  testkit::Console console(
      testkit::Console::Options{.Settings = "[feature_toggles]\nenable = panelTitleSearch", .RealTime = true});
  log::SetOutputs({});
  sqlstore::Store& store = *console.Services().SQLStore;
  MUST(store.WithTransactionalDbSession({}, Fill));

  testkit::Caller admin = console.As(console.Admin());
  console.Services().Search->Service->DoDashboardQuery({}, backend::User{.Login = console.Admin().Login}, 99, {});
  const std::string body = text::Format(R"({"query":"%s"})", Wanted);
  // Shows before any timing that the search finds the stored rows, as the answers in the rounds
  // are not checked. Dashboards up to 1262 have a UID that starts with uid0.
  if (const testkit::Answer answer = admin.Post("/api/search-v2/", body); !answer.Body.contains("uid0")) {
    errors::Fail("the search answered %d: %.300s", answer.Status, answer.Body);
  }

  std::vector<std::string> names;
  // Runs from 10 to 100,009, the 100,000 numbers that Fill used. Turning them into capitals here
  // keeps that work out of the timed loop.
  for (int number = PanelsEach + 1; number < (Dashboards + 1) * (PanelsEach + 1); ++number) {
    names.push_back(text::AsciiUpper(Title(number)));
  }
  const auto lookAtNames = [&] {
    const auto found = std::ranges::count_if(names, [](const std::string& name) {
      return memmem(name.data(), name.size(), Wanted.data(), Wanted.size()) != nullptr;
    });
    if (found == 0) {  // Looking at the result keeps the compiler from leaving the loop out.
      errors::Fail("no name has %s", Wanted);
    }
  };

  std::string path;
  // The plain statement has to read the very file that the server uses.
  MUST(store.NewSession({}).SQL("SELECT file FROM pragma_database_list").Get(path));
  const PlainFilter filter(path);
  Timing search;
  Timing statement;
  Timing loop;
  for (int round = 0; round < Rounds; ++round) {
    search.Run([&] { return admin.Post("/api/search-v2/", body); });
    statement.Run([&] { return filter.Run(); });
    loop.Run(lookAtNames);
  }
  // The two best times may come from different rounds. With 2.0 ms and 1.5 ms, a search of 4.9 ms
  // is 1.40 times as long.
  const double plain = statement.Best + loop.Best;
  std::printf("search over HTTP %.2f ms, plain %.2f ms (statement %.2f, names %.2f): %.2f times, should be 1.5\n",
              search.Best, plain, statement.Best, loop.Best, search.Best / plain);

  searchV2::SegmentBuilder builder;
  const auto loader = searchV2::NewSQLDashboardLoader(store, *console.Services().Tracer, console.Clock, 200);
  MUST(loader->LoadDashboards({}, 1, "",
                              [&](const searchV2::DashboardRecord& record) { builder.Add(ToEntity(record)); }));
  const auto index = searchV2::OrgIndex(builder.Finish());
  // There is one name for each document, so their number serves as the divisor. The division drops
  // the remainder: 51,299,999 bytes print as 512.
  std::printf("%zu bytes a document, should be 512\n", index.MemorySize() / names.size());
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();
  lumeris::Measure();
}
