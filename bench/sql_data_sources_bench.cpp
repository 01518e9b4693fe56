// A million rows of 100 series become a wide frame at a client of the server's API, against the database's own client,
// which only fetches them.

#include <cstdio>

#include "base/os/memory.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"

namespace lumeris {
namespace {

// Loads the same million rows into PostgreSQL and MariaDB and compares two ways of getting them
// out. One is a query to the server's API, which answers with a wide frame, the other the
// database's command-line client. A function for each database creates the table and puts together
// the client's command, and `MeasureSource` times both sides in turn. An answer with the wrong
// status or number of series ends the run.
constexpr int Rounds = 5;
constexpr std::string_view Select = "SELECT time, metric, value FROM m ORDER BY time";

/// `type` is that of the database's driver and of its data source alike, and `client` the start of a command that takes
/// a statement.
void MeasureSource(std::string_view type, const sql::testkit::TestDatabase& database, std::vector<std::string> client) {
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  admin.Post("/api/datasources",
             text::Format(R"({"name":"m","uid":"m","type":"%s","access":"proxy","url":"%s","user":"%s",)"
                          R"("database":"%s","jsonData":{"sslmode":"disable"}})",
                          type, database.Host, database.User, database.Name));
  // The command ends with the option that takes a statement, so the query has to be the next
  // argument.
  client.emplace_back(Select);

  Timing ours, theirs;
  for (int round = 0; round < Rounds; ++round) {
    ours.Run([&] {
      // The range spans 10,000 seconds, which is the whole table: 1,000,000 rows at 100 a second.
      // The statement itself has no condition on the time.
      const testkit::Answer answer =
          admin.Post("/api/ds/query", text::Format(R"({"from":"1600000000000","to":"1600010000000","queries":[)"
                                                   R"({"refId":"A","datasource":{"uid":"m"},"rawSql":"%s"}]})",
                                                   Select));
      // In a wide frame each series is a field with its own name, so 100 names show that the rows
      // were really turned into columns. Only the start of the answer is printed, as the whole may
      // be very long.
      if (answer.Status != http::StatusOK || text::Count(answer.Body, "\"name\":\"series-") != 100) {
        errors::Fail("status %d: %s", answer.Status, answer.Body.substr(0, 1000));
      }
    });
    theirs.Run([&] {
      if (const testkit::Outcome outcome = testkit::Run({.Arguments = client}); outcome.Status != 0) {
        errors::Fail("%s", outcome.Output);
      }
    });
  }
  std::printf("A million rows as a wide frame: %.0f ms, fetched by %s %.0f ms, ratio %.2f (at most 1.5)\n", ours.Best,
              client.front().c_str(), theirs.Best, ours.Best / theirs.Best);
}

void MeasurePostgres() {
  const sql::testkit::TestDatabase database("postgres");
  MUST(database.Open()->Exec({}, R"(
      CREATE TABLE m AS SELECT to_timestamp(1600000000 + n / 100) AS time, 'series-' || n % 100 AS metric,
                               n * 0.5::float8 AS value FROM generate_series(0, 999999) AS n;
      ANALYZE m)"));
  // The host comes with its port, as "host:port", but the client takes them as two options.
  const auto [host, port, hasPort] = text::Cut(database.Host, ":");
  // Alignment, headers and the output itself are switched off, so that little more than the
  // fetching is left.
  MeasureSource("postgres", database,
                {"psql", text::Concat("--host=", host), text::Concat("--port=", port), "--username=" + database.User,
                 "--dbname=" + database.Name, "--no-align", "--tuples-only", "--output=/dev/null", "--command"});
}

// Makes the same rows as for PostgreSQL. `DIV` is needed because `/` does not divide to whole
// numbers here, and `0.5e0` is a double where 0.5 would be a decimal. `seq_0_to_999999` is a
// virtual table of MariaDB's Sequence engine.
void MeasureMySQL() {
  const sql::testkit::TestDatabase database("mysql");
  MUST(database.Open()->Exec({}, R"(
      CREATE TABLE m AS SELECT FROM_UNIXTIME(1600000000 + seq DIV 100) AS time, CONCAT('series-', seq % 100) AS metric,
                               seq * 0.5e0 AS value FROM seq_0_to_999999)"));
  const auto [host, port, hasPort] = text::Cut(database.Host, ":");
  // `--no-defaults` has to be the first option. `--quick` prints the rows as they arrive instead
  // of holding the whole result first.
  MeasureSource("mysql", database,
                {"mariadb", "--no-defaults", text::Concat("--host=", host), text::Concat("--port=", port),
                 "--user=" + database.User, "--database=" + database.Name, "--quick", "--batch", "--skip-column-names",
                 "--execute"});
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::log::SetOutputs({});
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::MeasurePostgres();
  lumeris::MeasureMySQL();
}
