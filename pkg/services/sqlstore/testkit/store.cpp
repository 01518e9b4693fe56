#include "pkg/services/sqlstore/testkit/store.h"

#include "pkg/setting/testkit/cfg.h"

namespace lumeris::sqlstore::testkit {
namespace {

std::unique_ptr<SQLStore> NewStore(Surroundings& around, localcache::CacheService* cache) {
  around.CacheService = cache;
  return MUST(SQLStore::New(around.ForStore()));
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

Surroundings::Surroundings(std::string_view overrides) : Cfg(lumeris::testkit::LoadCfg(overrides)) {}

Dependencies Surroundings::ForStore() {
  return {Cfg, CacheService, Migrations, Bus, Tracer, Metrics, Clock};
}

StoreTest::StoreTest(localcache::CacheService* cache) : ownedStore(NewStore(around, cache)) {}

}  // namespace lumeris::sqlstore::testkit
