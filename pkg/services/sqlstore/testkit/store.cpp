/*
 * Builds real stores for tests and lets two writers collide on purpose. A fixture gets a copy of a
 * migrated database, turns its location into settings, and opens a store on these. Race starts the
 * second writer while the first one's transaction is still open, and polls the database to learn
 * when that writer is blocked.
 */
#include "pkg/services/sqlstore/testkit/store.h"

#include <future>

#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::sqlstore::testkit {
namespace {

std::unique_ptr<SQLStore> NewStore(Surroundings& around, localcache::CacheService* cache) {
  around.CacheService = cache;
  return MUST(SQLStore::New(around.ForStore()));
}

bool IsSomebodyWaiting(db::DB& db) {
  const std::string_view driver = db.GetDialect().DriverName();
  // On SQLite a second writer cannot even begin. On MySQL a statement on a few rows lasts only when it is blocked.
  const char* waiters =
      driver == migrator::Postgres
          ? "SELECT 1 FROM pg_stat_activity WHERE datname = current_database() AND wait_event_type = 'Lock'"
          : "SELECT 1 FROM information_schema.processlist WHERE db = DATABASE() AND id <> CONNECTION_ID() "
            "AND info IS NOT NULL AND time_ms > 100";
  // SQLite is answered without a query, so there Race stops polling at its first check.
  return driver == migrator::SQLite ||
         !MUST(db.FromSession({}, [&](DBSession& session) { return session.Query(waiters); })).empty();
}

}  // namespace

std::string DatabaseSettings(const sql::testkit::TestDatabase& database) {
  if (database.IsSQLite()) {
    return text::Format("[database]\ntype = sqlite3\npath = %s\n", database.Name);
  }
  return text::Format("[database]\ntype = %s\nhost = %s\nname = %s\nuser = %s\n", database.Driver, database.Host,
                      database.Name, database.User);
}

std::unique_ptr<sql::testkit::TestDatabase> MigratedDatabase(std::string_view driver) {
  return sql::testkit::TestDatabase::FromTemplate(driver, "migrated", [](const sql::testkit::TestDatabase& empty) {
    Surroundings around(DatabaseSettings(empty));
    MUST(NewStore(around, nullptr)->Migrate(false));
  });
}

Surroundings::Surroundings(std::string_view overrides)
    : Cfg(lumeris::testkit::LoadCfg(overrides)), Migrations(ngalert::channels::Factory) {}

Dependencies Surroundings::ForStore() {
  return {Cfg, CacheService, Migrations, Bus, Tracer, Metrics, Clock};
}

Result<> Race(db::DB& db, const std::function<Result<>(const Context&)>& first,
              const std::function<Result<>()>& second) {
  // Declared outside the transaction because the destructor of a future from std::async waits for
  // its thread. Inside, it would hold up the commit that the second writer may be waiting for.
  std::future<Result<>> rival;
  MUST(db.InTransaction({}, [&](const Context& inside) -> Result<> {
    TRY(first(inside));
    rival = std::async(std::launch::async, second);
    // The wait of 10 ms is also the pause between two polls.
    while (!IsSomebodyWaiting(db) && rival.wait_for(10ms) != std::future_status::ready) {
    }
    return {};
  }));
  return rival.get();
}

// Members are initialised in the order of their declaration, so the database and the surroundings
// exist before the store and outlive it.
StoreTest::StoreTest(localcache::CacheService* cache) : ownedStore(NewStore(around, cache)) {}

}  // namespace lumeris::sqlstore::testkit
