#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/prom/registry.h"
#include "base/sql/testkit/databases.h"
#include "base/testkit/manual_clock.h"
#include "pkg/bus/busimpl/in_proc_bus.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/services/sqlstore/migrations/migrations.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/setting/cfg.h"

/// A real store for tests:
///
///     class StarsTest : public sqlstore::testkit::StoreTest {};
///     ON_ALL_DATABASES(StarsTest);
///
///     TEST_P(StarsTest, RemembersAStar) {
///       StarService stars(store);
namespace lumeris::sqlstore::testkit {

/// The section [database], in ini form, that leads to the database. More keys of the section may follow it.
std::string DatabaseSettings(const sql::testkit::TestDatabase& database);

/// A new database with the schema of the shipped settings, and without users or organisations. The migrations run
/// once for the whole test run; this is a copy.
std::unique_ptr<sql::testkit::TestDatabase> MigratedDatabase(std::string_view driver);

/// All that a store stands on. Tests may change the settings at any time.
struct Surroundings {
  /// The shipped settings with `overrides` in ini form on top.
  explicit Surroundings(std::string_view overrides);

  Dependencies ForStore();

  setting::Cfg Cfg;
  localcache::CacheService* CacheService = nullptr;
  migrations::OSSMigrations Migrations;
  tracing::testkit::RecordingTracer Tracer;
  bus::InProcBus Bus{Tracer};
  prom::Registry Metrics;
  lumeris::testkit::ManualClock Clock;
};

/// Runs `first` in a transaction whose commit is held back until `second`, which runs beside it, has ended or waits for
/// a lock. Returns what became of the second.
Result<> Race(db::DB& db, const std::function<Result<>(const Context&)>& first,
              const std::function<Result<>()>& second);

/// A fixture whose tests run once for each driver, with a store on a `MigratedDatabase`. `store.Reset()` adds the first
/// administrator and "Main Org.".
class StoreTest : public ::testing::TestWithParam<std::string_view> {
 protected:
  /// `cache` must outlive the fixture's store.
  explicit StoreTest(localcache::CacheService* cache = nullptr);

  Result<> Race(const std::function<Result<>(const Context&)>& first, const std::function<Result<>()>& second) {
    return testkit::Race(store, first, second);
  }

  const Context ctx;
  const std::unique_ptr<sql::testkit::TestDatabase> database = MigratedDatabase(GetParam());
  Surroundings around{DatabaseSettings(*database)};
  const std::unique_ptr<SQLStore> ownedStore;
  SQLStore& store = *ownedStore;
};

}  // namespace lumeris::sqlstore::testkit
