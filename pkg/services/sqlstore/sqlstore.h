#pragma once

#include <memory>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/database_config.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::bus {
class Bus;
}
namespace lumeris::localcache {
class CacheService;
}
namespace lumeris::prom {
class Collector;
class Registry;
}  // namespace lumeris::prom
namespace lumeris::registry {
class DatabaseMigrator;
}
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::tracing {
class Tracer;
}
namespace lumeris::user {
struct CreateUserCommand;
struct User;
}  // namespace lumeris::user

namespace lumeris::sqlstore {

inline constexpr std::string_view MainOrgName = "Main Org.";

/// What the store is built from. All of it outlives the store.
struct Dependencies {
  const setting::Cfg& Cfg;
  localcache::CacheService* CacheService = nullptr;  ///< The command line has none.
  const registry::DatabaseMigrator& Migrations;
  bus::Bus& Bus;
  tracing::Tracer& Tracer;
  prom::Registry& Metrics;  ///< Takes the metrics of one store only.
  tasks::Clock& Clock;
};

/// The owner of the system's database. Only the wiring and tests name this class; services take `db::DB` or `Store`.
class SQLStore final : public Store {
 public:
  /// Opens the engine for the [database] settings and nothing more; the server starts with `ProvideService`.
  static Result<std::unique_ptr<SQLStore>> New(const Dependencies& dependencies);

  SQLStore(const SQLStore&) = delete;
  SQLStore& operator=(const SQLStore&) = delete;
  ~SQLStore() override;

  brelko::Engine& Engine() const { return *engine; }
  bus::Bus& Bus() const { return bus; }

  // sqlstore.cpp
  const migrator::Dialect& GetDialect() const override { return *dialect; }
  session::SessionDB& GetPlainSession() override { return *plainSession; }
  std::string Quote(std::string_view name) const override;
  Result<> Sync() override;
  Result<> GetDBHealthQuery(const Context& ctx) override;

  // transactions.cpp
  DBSession NewSession(const Context& ctx) override;
  Result<> WithDbSession(const Context& ctx, const DBTransactionFunc& work) override;
  Result<> WithTransactionalDbSession(const Context& ctx, const DBTransactionFunc& work) override;
  Result<> InTransaction(const Context& ctx, const std::function<Result<>(const Context&)>& work) override;

  // startup.cpp
  Result<> Migrate(bool locking) override;
  Result<> Reset() override;

 private:
  friend Result<std::unique_ptr<SQLStore>> ProvideService(const Dependencies& dependencies);

  SQLStore(const Dependencies& dependencies, DatabaseConfig dbCfg, std::unique_ptr<brelko::Engine> engine);

  // transactions.cpp
  void PublishEvents(const Context& ctx, const DBSession& session);

  // startup.cpp
  Result<> EnsureMainOrgAndAdminUser(DBSession& session);
  void RegisterPoolMetrics();

  // user_creation.cpp
  Result<user::User> InsertUser(DBSession& session, user::CreateUserCommand command);
  Result<int64_t> GetOrgIDForNewUser(DBSession& session, const user::CreateUserCommand& command);
  Result<int64_t> GetOrCreateOrg(DBSession& session, std::string_view name);

  const setting::Cfg& cfg;
  localcache::CacheService* const cache;
  const registry::DatabaseMigrator& migrations;
  bus::Bus& bus;
  prom::Registry& metrics;
  tasks::Clock& clock;
  const log::Logger logger = log::New("sqlstore");

  const DatabaseConfig dbCfg;
  const std::unique_ptr<brelko::Engine> engine;
  const std::unique_ptr<const migrator::Dialect> dialect;
  const std::unique_ptr<session::SessionDB> plainSession;
  std::vector<std::shared_ptr<const prom::Collector>> poolCollectors;
};

/// The store ready for use: connected, migrated, and with a first administrator and organisation.
Result<std::unique_ptr<SQLStore>> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::sqlstore
