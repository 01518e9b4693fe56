// All alert rules of an organisation over HTTP, with a session, access control and SQLite.
//
// 10,000 rules in 1,000 groups should take at most 8 times as long as SQLite's own interface needs to hand out the same
// rows, and at most 120 times as long as 100 rules in 10 groups.

#include <sqlite3.h>

#include <cstdio>
#include <optional>

#include "base/os/memory.h"
#include "base/text/strings.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"

namespace lumeris {
namespace {

// Starts a server on a database file, fills it in two stages and takes three times: an answer with
// few rules, the same request with many, and a bare read of the table. Run keeps the order these
// need: folders, 100 rules and their measurement, then the other 9,900 and the last two
// measurements. What ties the steps together is the database in the console's folder, which the
// server writes and MillisecondsByHand opens by its path. Both ways of measuring count what they
// got and call errors::Fail when rules or rows are missing.
constexpr int Few = 100;
constexpr int Many = 10'000;
constexpr int GroupSize = 10;
constexpr int Folders = 10;
constexpr int Rounds = 15;

// The number alone decides title, group, folder and place: ten neighbours form a group, and the
// groups go to the folders in turn. Rule 1234 gets Group 123, folder3 and index 5, as 1234 / 10 =
// 123, 123 % 10 = 3 and 1234 % 10 + 1 = 5.
ngalert::models::AlertRule Rule(int number) {
  return {.OrgID = 1,
          .Title = text::Format("Load of host %d", number),
          .Condition = "B",
          .Data = {{.RefID = "A",
                    .RelativeTimeRange = {.From = 10min},
                    .DatasourceUID = "metrics",
                    .Model = {text::Format(R"({"refId":"A","expr":"load{instance=\"host-%d\"} > 10","instant":true})",
                                           number)}},
                   {.RefID = "B",
                    .DatasourceUID = "__expr__",
                    .Model = {R"({"refId":"B","type":"math","expression":"$A > 10"})"}}},
          .IntervalSeconds = 60,
          .NamespaceUID = text::Format("folder%d", number / GroupSize % Folders),
          .RuleGroup = text::Format("Group %d", number / GroupSize),
          .RuleGroupIndex = number % GroupSize + 1,
          .NoDataState = ngalert::models::NoDataStateNoData,
          .ExecErrState = ngalert::models::ExecutionErrorStateError,
          .For = 5min,
          .Annotations = {{"summary", "{{ $labels.instance }} is busy"}, {"runbook", "https://example.org/load"}},
          .Labels = {{"team", "hosts"}, {"severity", "page"}}};
}

// Leaves out `to` itself, so that the next call can start there: 0 to 100 and then 100 to 10,000
// make 10,000 rules. Overlapping ranges would repeat titles and places in a group.
void Fill(const testkit::Console& console, int from, int to) {
  std::vector<ngalert::models::AlertRule> rules;
  for (int number = from; number < to; ++number) {
    rules.push_back(Rule(number));
  }
  MUST(console.Services().Alerting->Store->InsertAlertRules({}, std::move(rules)));
}

/// Without the check of the answers, which takes a while with 12 MB.
double MillisecondsOverHTTP(testkit::Caller& caller, int rules) {
  Timing timing;
  for (int round = 0; round < Rounds; ++round) {
    // Lives for one round and outside the timed call, so that freeing a large answer is not
    // counted.
    std::optional<testkit::Answer> answer;
    timing.Run([&] { answer = caller.Get("/api/ruler/zephrin/api/v1/rules"); });
    if (text::Count(answer->Body, "\"zephrin_alert\":") != size_t(rules)) {
      errors::Fail("the answer is %d: %.200s", answer->Status, answer->Body);
    }
  }
  return timing.Best;
}

/// Touches every value of the same rows.
double MillisecondsByHand(const std::string& path) {
  sqlite3* database = nullptr;
  sqlite3_stmt* statement = nullptr;
  sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  // Prepared once before the rounds, which therefore pay for stepping through the rows but not for
  // parsing the SQL.
  sqlite3_prepare_v2(database,
                     "SELECT * FROM alert_rule WHERE org_id = 1 ORDER BY namespace_uid, rule_group, rule_group_idx, id",
                     -1, &statement, nullptr);
  const double best = BestMilliseconds(Rounds, [&] {
    int rows = 0;
    size_t bytes = 0;
    while (sqlite3_step(statement) == SQLITE_ROW) {
      for (int column = 0; column < sqlite3_column_count(statement); ++column) {
        // The text has to come first: it may convert the value, and sqlite3_column_bytes then
        // gives the length of that text. NULL comes as a null pointer and adds nothing.
        if (sqlite3_column_text(statement, column) != nullptr) {
          bytes += sqlite3_column_bytes(statement, column);
        }
      }
      ++rows;
    }
    sqlite3_reset(statement);
    // Expects the full table, so this can only run after both calls of Fill.
    if (rows != Many || bytes == 0) {
      errors::Fail("SQLite handed out %d rows", rows);
    }
  });
  sqlite3_finalize(statement);
  sqlite3_close(database);
  return best;
}

void Run() {
  log::SetOutputs({});
  testkit::Console console(
      testkit::Console::Options{.Settings = "[database]\npath = {folder}/console.db", .RealTime = true});
  MUST(console.Services().RoleRegistry->RegisterFixedRoles({}));
  testkit::Caller admin = console.As(console.Admin());
  // The UIDs have to match the NamespaceUID that Rule computes, folder0 to folder9.
  for (int folder = 0; folder < Folders; ++folder) {
    admin.Post("/api/folders", text::Format(R"({"title":"Folder %d","uid":"folder%d"})", folder, folder));
  }
  // The request asks for all rules, so the small set must be timed before the others are added.
  Fill(console, 0, Few);
  const double few = MillisecondsOverHTTP(admin, Few);
  Fill(console, Few, Many);
  const double many = MillisecondsOverHTTP(admin, Many);
  const double byHand = MillisecondsByHand(console.Folder / "console.db");
  std::printf(
      "%6d rules: %8.2f ms\n%6d rules: %8.2f ms, %.0f times as long (target: 120)\n"
      "SQLite alone: %8.2f ms, %.1f times less (target: 8)\n",
      Few, few, Many, many, many / few, byHand, many / byHand);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Run();
}
