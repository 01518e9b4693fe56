/*
 * Checks what a store does with its engine: instrumentation, query log, quoting mode, health check
 * and idle connections, and also the names of the pool metrics. Most tests build `Surroundings`
 * from settings text, set toggles before the store is opened, and then read the captured log, the
 * registry or the pool's figures. `SQLStoreTest` runs once for each database, while the other
 * suites name the databases they need.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"

#include <thread>

#include "base/os/file.h"
#include "base/sql/testkit/server.h"
#include "base/testkit/expect.h"
#include "brelko/engine.h"
#include "pkg/infra/log/request_counters.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/sqlstore/sqlstoreimpl/pool_metrics.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::sqlstore {
namespace {

using ::testing::HasSubstr;
using ::testing::SizeIs;
using ::testing::StartsWith;

// Gathers anew at each call. An unknown name gives an empty list, on which the callers' `.at(0)`
// throws instead of reading past the end.
std::vector<prom::Series> SeriesOf(const prom::Registry& registry, std::string_view name) {
  for (prom::Family& family : registry.Gather()) {
    if (family.Name == name) {
      return std::move(family.Series);
    }
  }
  return {};
}

// Replaces the whole toggle function, so the toggle named last is the only one on. The lambda
// keeps a view of the name, which must therefore outlive the settings, as a literal does.
void SwitchOn(setting::Cfg& cfg, std::string_view toggle) {
  cfg.IsFeatureToggleEnabled = [toggle](std::string_view name) { return name == toggle; };
}

class SQLStoreTest : public sql::testkit::DatabaseTest {
 protected:
  const Context ctx;
};
ON_ALL_DATABASES(SQLStoreTest);

TEST_P(SQLStoreTest, InstrumentsEveryStatementWhenAskedTo) {
  testkit::Surroundings around(testkit::DatabaseSettings(database));
  SwitchOn(around.Cfg, "database_metrics");
  // With its file gone, SQLite has to create the database again, which gives the one log line
  // expected below. The servers create no file and log none.
  if (database.IsSQLite()) {
    MUST(os::Remove(database.Name));
  }
  const lumeris::testkit::LogCapture log;
  const auto store = MUST(SQLStore::New(around.ForStore()));
  EXPECT_EQ(log.Find("Connecting to DB").at(0).at("dbtype"), database.Driver + "WithHooks");
  // The hooks change the name of the driver that connects, but the dialect must still go by the
  // plain one.
  EXPECT_EQ(store->GetDialect().DriverName(), database.Driver);
  EXPECT_THAT(log.Find("Creating SQLite database file"), SizeIs(database.IsSQLite() ? 1 : 0));

  // Both contexts below derive from this one, so their two queries add to the same counter.
  const Context request = log::InitCounter(ctx);
  EXPECT_OK(store->GetDBHealthQuery(tracing::WithTraceID(request, "sampled", true)));
  EXPECT_FAILS(store->NewSession(tracing::WithTraceID(request, "unsampled", false)).Exec("DELETE FROM absent"),
               HasSubstr("absent"));

  EXPECT_EQ(log::TotalDBCallCount(request), 2);
  EXPECT_THAT(log.Find("query finished"), SizeIs(2));
  // One query succeeded and one failed, so each status has a count of one. Only the successful
  // query ran in a sampled trace, so only its series carries an exemplar.
  for (const prom::Series& series : SeriesOf(around.Metrics, "zephrin_database_queries_duration_seconds")) {
    EXPECT_EQ(series.Count, 1U);
    EXPECT_EQ(series.Buckets.at(0).Exemplar.has_value(), series.Labels.at("status") == "success");
  }
  const auto spans = around.Tracer.Ended();
  ASSERT_THAT(spans, SizeIs(2));
  EXPECT_EQ(spans[0].Name, "database query");
  EXPECT_EQ(spans[0].Events.at(0).second.Str, "SELECT 1");
  EXPECT_EQ(spans[1].Events.at(2).first, "error");
}

TEST_P(SQLStoreTest, IsQuietUnlessAskedToLogQueries) {
  for (const bool asked : {false, true}) {
    testkit::Surroundings around(text::Format("%slog_queries = %t", testkit::DatabaseSettings(database), asked));
    const auto store = MUST(SQLStore::New(around.ForStore()));
    // Starts after the store is opened, so the lines about connecting are not among those counted.
    const lumeris::testkit::LogCapture log;
    EXPECT_OK(store->GetDBHealthQuery(ctx));
    // Must be dropped in both rounds: with logging on, the health query's line is the only one
    // allowed.
    store->Engine().Logger().Debugf("too fine");

    ASSERT_THAT(log.Lines(), SizeIs(asked ? 1 : 0));
    if (asked) {
      EXPECT_THAT(log.Lines()[0], StartsWith(R"(logger=sqlstore.brelko level=info msg="[SQL] SELECT 1)"));
      EXPECT_THAT(log.Lines()[0], HasSubstr("caller="));
    }
    // Logging queries must not switch on the metrics, which have a toggle of their own.
    EXPECT_EQ(SeriesOf(around.Metrics, "zephrin_database_queries_duration_seconds").at(0).Count, 0U);
  }
}

// Setting the SQL mode replaces the whole list of modes, so adding ANSI quotes could drop the
// strict one. The double quotes around `short` need the first, and refusing four characters for a
// VARCHAR(2), instead of cutting them, needs the second.
TEST(SQLStoreOnMySQLTest, ANSIQuotesKeepTheStrictMode) {
  const sql::testkit::TestDatabase database("mysql");
  testkit::Surroundings around(testkit::DatabaseSettings(database));
  SwitchOn(around.Cfg, "mysqlAnsiQuotes");
  const auto store = MUST(SQLStore::New(around.ForStore()));
  EXPECT_OK(store->NewSession({}).Exec(R"(CREATE TABLE "short" (name VARCHAR(2)))"));
  EXPECT_FAILS(store->NewSession({}).Exec("INSERT INTO short VALUES (?)", "long"), HasSubstr("too long"));
}

TEST(SQLStoreSettingsTest, FaultySettingsStopTheStart) {
  testkit::Surroundings unknown("[database]\ntype = mssql");
  EXPECT_FAILS(ProvideService(unknown.ForStore()), "failed to connect to database: unknown database type: mssql");
  testkit::Surroundings nameless("[database]\ntype = postgres\nname =");
  EXPECT_FAILS(ProvideService(nameless.ForStore()), "failed to connect to database: dbname is empty");
}

// SQLite has no server that could hang or be away.
class HealthTest : public ::testing::TestWithParam<std::string_view> {};
INSTANTIATE_TEST_SUITE_P(, HealthTest, ::testing::Values("postgres", "mysql"), sql::testkit::NameOfDriver);

TEST_P(HealthTest, FailsWhileTheDatabaseHangsOrIsAway) {
  sql::testkit::Server server(GetParam());
  testkit::Surroundings around(
      text::Format("[database]\ntype = %s\nconnection_string = %s", GetParam(), server.DataSource()));
  // Succeeds although the server is not running yet. The same store must recover by itself once it
  // is.
  const auto store = MUST(SQLStore::New(around.ForStore()));
  EXPECT_FALSE(store->GetDBHealthQuery({}).Ok());
  server.Start();
  EXPECT_OK(store->GetDBHealthQuery({}));
  server.Freeze();
  std::vector<std::jthread> callers;
  for (int i = 0; i < 20; i++) {
    callers.emplace_back([&] { EXPECT_FAILS(store->GetDBHealthQuery({}), ErrDeadlineExceeded); });
  }
  // Joins all the threads, so the pool's figures are read after the last caller has given up.
  callers.clear();
  EXPECT_EQ(store->Engine().DB().Stats().WaitCount > 0, GetParam() == "postgres")
      << "only PostgreSQL is asked for few connections at a time";
  server.Thaw();
  EXPECT_OK(store->GetDBHealthQuery({}));
}

TEST(SurplusConnectionsTest, StayForTheNextPageOnlyOnPostgreSQL) {
  // The order of the fields matters: the store is destroyed before the surroundings and the
  // database it was built on.
  struct OpenedStore {
    const sql::testkit::TestDatabase database;
    testkit::Surroundings around{testkit::DatabaseSettings(database)};
    const std::unique_ptr<SQLStore> store = MUST(SQLStore::New(around.ForStore()));
    sql::DB& pool = store->Engine().DB();
  };
  const OpenedStore onPostgres{sql::testkit::TestDatabase("postgres")};
  const OpenedStore onMySQL{sql::testkit::TestDatabase("mysql")};
  for (const OpenedStore* opened : {&onPostgres, &onMySQL}) {
    // Twelve results held open at once take twelve connections. All of them go back to the pool
    // when the round ends.
    std::vector<sql::Rows> held;
    std::generate_n(std::back_inserter(held), 12, [&] { return MUST(opened->pool.Query({}, "SELECT 1")); });
  }
  // The pool goes by the system's clock.
  EXPECT_SOON(onMySQL.pool.Stats().Idle, testing::Le(8));
  // Checked after MySQL has dropped its surplus, so PostgreSQL had as much time to do the same.
  EXPECT_EQ(onPostgres.pool.Stats().Idle, 12);
}

TEST(PoolMetricsTest, ExposeEachFigureUnderItsName) {
  prom::Registry registry;
  // Each figure differs, so two that are swapped would show. The duration is the only one
  // converted: 1500ms has to come out as 1.5 seconds.
  const auto source = [] { return sql::PoolStats{1, 2, 3, 4, 5, 1500ms, 7, 8, 9}; };
  ASSERT_OK(registry.Register(NewSQLStoreMetrics(source)));
  ASSERT_OK(registry.Register(NewGenericPoolCollector(source, "zephrin")));
  const std::pair<std::string, double> expected[] = {
      {"max_open", 1},
      {"open", 2},
      {"in_use", 3},
      {"idle", 4},
      {"wait_count_total", 5},
      {"wait_duration_seconds", 1.5},
      {"max_idle_closed_total", 7},
      {"max_idle_closed_seconds", 8},
      {"max_lifetime_closed_total", 9},
  };
  for (const auto& [name, value] : expected) {
    EXPECT_EQ(SeriesOf(registry, "zephrin_database_conn_" + name).at(0).Value, value) << name;
  }
  EXPECT_EQ(SeriesOf(registry, "sql_pool_idle_connections").at(0).Labels.at("db_name"), "zephrin");
}

}  // namespace
}  // namespace lumeris::sqlstore
