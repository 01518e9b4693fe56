#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"

#include "base/prom/registry.h"
#include "base/sql/sqlite/sqlite.h"
#include "brelko/engine.h"
#include "brelko/registry.h"
#include "pkg/infra/log/stack.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/brelko_logger.h"
#include "pkg/services/sqlstore/session/session.h"
#include "pkg/services/sqlstore/sqlstoreimpl/query_hooks.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlite_file.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {
namespace {

/// Giving up a statement may take the driver one second more.
constexpr Duration HealthQueryTimeout = 2s;
constexpr Duration SurplusIdleTime = 1s;
/// PostgreSQL takes the longer for each connection, the more it opens at a time. MySQL and SQLite open one sooner than
/// a caller could get one that is in use.
constexpr int MaxOpeningOnPostgres = 2;
/// If PostgreSQL is far away, a page whose connections must be opened anew, few at a time, takes seconds. On MySQL,
/// where nothing limits openings, many people at once may take all connections, and other programs would be refused for
/// as long.
constexpr Duration SurplusIdleTimeOnPostgres = 10s;

void SetUpQueryLog(brelko::Engine& engine, const setting::Cfg& cfg) {
  if (!cfg.Raw.Section("database").Key("log_queries").MustBool(false)) {
    engine.SetLogger(std::make_shared<brelko::DiscardLogger>());
    return;
  }
  const log::StackCaller caller{{"brelko/", "pkg/services/sqlstore/brelko_logger."}};
  engine.SetLogger(
      std::make_shared<BrelkoLogger>(log::New("sqlstore.brelko").WithSuffix("caller", caller), brelko::LogLevel::Info));
  engine.ShowSQL();
  engine.ShowExecTime();
}

Result<std::unique_ptr<brelko::Engine>> OpenEngine(const Dependencies& dependencies, const DatabaseConfig& config) {
  const setting::Cfg& cfg = dependencies.Cfg;
  const std::string connectionString = TRY(BuildConnectionString(config, cfg));

  prom::HistogramVec& durations = AddQueryDurationHistogram(dependencies.Metrics);
  std::string driver = config.Type;
  if (cfg.IsFeatureToggleEnabled(featuremgmt::FlagDatabaseMetrics)) {
    driver = WrapDatabaseDriverWithHooks(config.Type, dependencies.Tracer, durations, dependencies.Clock);
  }

  const log::Logger logger = log::New("sqlstore");
  logger.Info("Connecting to DB", "dbtype", driver);
  if (config.Type == migrator::SQLite) {
    TRY(PrepareSQLiteFile(connectionString, logger));
    if (const Result<> switched = sql::sqlite::UseWriteAheadLog(Context(), connectionString); !switched) {
      logger.Warn("SQLite database cannot use a write-ahead log", "error", switched.Err());
    }
  }

  auto engine = TRY(brelko::NewEngine(driver, connectionString));
  engine->SetClock(dependencies.Clock);
  engine->SetMaxOpenConns(config.MaxOpenConn);
  engine->SetMaxIdleConns(config.MaxIdleConn);
  engine->DB().SetSurplusIdleTime(SurplusIdleTime);
  if (config.Type == migrator::Postgres) {
    engine->DB().SetMaxOpening(MaxOpeningOnPostgres);
    engine->DB().SetSurplusIdleTime(SurplusIdleTimeOnPostgres);
  }
  engine->SetConnMaxLifetime(std::chrono::seconds(config.ConnMaxLifetime));
  SetUpQueryLog(*engine, cfg);
  return engine;
}

Error ConnectionFailure(const Error& cause) {
  return errors::Format("failed to connect to database: %w", cause);
}

}  // namespace

Result<std::unique_ptr<SQLStore>> SQLStore::New(const Dependencies& dependencies) {
  // Table names stay unqualified, so that the connection's search path decides.
  brelko::SetDefaultPostgresSchema("");
  DatabaseConfig config = TRY_OR(ReadConfig(dependencies.Cfg), ConnectionFailure(error));
  auto engine = TRY_OR(OpenEngine(dependencies, config), ConnectionFailure(error));
  return std::unique_ptr<SQLStore>(new SQLStore(dependencies, std::move(config), std::move(engine)));
}

SQLStore::SQLStore(const Dependencies& dependencies, DatabaseConfig dbCfg, std::unique_ptr<brelko::Engine> engine)
    : cfg(dependencies.Cfg),
      cache(dependencies.CacheService),
      migrations(dependencies.Migrations),
      bus(dependencies.Bus),
      metrics(dependencies.Metrics),
      clock(dependencies.Clock),
      dbCfg(std::move(dbCfg)),
      engine(std::move(engine)),
      dialect(migrator::NewDialect(*this->engine)),
      plainSession(std::make_unique<session::SessionDB>(this->engine->DB(), dialect->DriverName())) {}

SQLStore::~SQLStore() {
  for (const auto& collector : poolCollectors) {
    metrics.Unregister(*collector);
  }
}

std::string SQLStore::Quote(std::string_view name) const {
  return engine->Quote(name);
}

Result<> SQLStore::Sync() {
  return engine->Sync2({});
}

Result<> SQLStore::GetDBHealthQuery(const Context& ctx) {
  return WithDbSession(ctx.WithTimeout(HealthQueryTimeout),
                       [](DBSession& session) { return session.Exec("SELECT 1").Status(); });
}

}  // namespace lumeris::sqlstore
