/*
 * Takes a database from whatever state it is in to one the server can use. `ProvideService` opens
 * the store, migrates the schema, and lets `Reset` add the first rows, which needs the migrated
 * tables. Any existing user marks the rows as made.
 */
#include "base/prom/registry.h"
#include "brelko/engine.h"
#include "pkg/registry/database_migrator.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/migrator/migrator.h"
#include "pkg/services/sqlstore/sqlstoreimpl/pool_metrics.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/services/user/model.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {
namespace {

Error MainOrgFailure(const Error& cause) {
  return errors::Format("failed to create default organization: %w", cause);
}

}  // namespace

Result<std::unique_ptr<SQLStore>> ProvideService(const Dependencies& dependencies) {
  auto store = TRY(SQLStore::New(dependencies));
  TRY(store->Migrate(dependencies.Cfg.IsFeatureToggleEnabled(featuremgmt::FlagMigrationLocking)));
  if (!store->Reset()) {
    // Instances that start together can all find the database without users. The unique indexes let one of them
    // through, and at a second look the others find its rows.
    TRY(store->Reset());
  }
  // Comes last, so a start that failed earlier has registered nothing.
  store->RegisterPoolMetrics();
  return store;
}

Result<> SQLStore::Migrate(bool locking) {
  if (dbCfg.SkipMigrations) {
    return {};
  }
  migrator::Migrator migrator(*engine, cfg);
  TRY(migrations.AddMigration(migrator));
  return migrator.Start(locking, dbCfg.MigrationLockAttemptTimeout);
}

Result<> SQLStore::Reset() {
  // One transaction for both rows: if the organisation fails, the administrator goes too, and the
  // next start tries again.
  return WithTransactionalDbSession(Context(), [&](DBSession& session) { return EnsureMainOrgAndAdminUser(session); });
}

Result<> SQLStore::EnsureMainOrgAndAdminUser(DBSession& session) {
  logger.Debug("Ensuring main org and admin user exist");
  int64_t users = 0;
  TRY_OR(session.SQL("SELECT COUNT(id) AS Count FROM " + dialect->Quote("user")).Get(users),
         errors::Format("could not determine if admin user exists: %w", error));
  // Any user counts, administrator or not.
  if (users > 0) {
    return {};
  }

  // An earlier start without an administrator may have made it. Only automatic assignment would find it by itself.
  const bool hasMainOrg =
      !cfg.AutoAssignOrg && TRY_OR(session.Table("org").Where("name=?", MainOrgName).Exist(), MainOrgFailure(error));

  // Comes after the look for the main organisation, because inserting the administrator can create
  // an organisation of his own.
  if (!cfg.DisableInitAdminCreation) {
    logger.Debug("Creating default admin user");
    const user::CreateUserCommand admin{
        .Email = cfg.AdminEmail, .Login = cfg.AdminUser, .Password = cfg.AdminPassword, .IsAdmin = true};
    TRY_OR(InsertUser(session, admin), errors::Format("failed to create admin user: %s", error));
    logger.Info("Created default admin", "user", cfg.AdminUser);
  }

  // With automatic assignment this is false even if the organisation exists, and `GetOrCreate`
  // below finds it.
  if (hasMainOrg) {
    return {};
  }
  logger.Debug("Creating default org", "name", MainOrgName);
  TRY_OR(OrgChoice(session, cfg, logger).GetOrCreate(MainOrgName), MainOrgFailure(error));
  logger.Info("Created default organization");
  return {};
}

void SQLStore::RegisterPoolMetrics() {
  // Refers to the pool and reads it at each collection, so the figures are current.
  const auto stats = [&pool = engine->DB()] { return pool.Stats(); };
  for (const auto& collector : {NewGenericPoolCollector(stats, "zephrin"), NewSQLStoreMetrics(stats)}) {
    MUST(metrics.Register(collector));
    poolCollectors.push_back(collector);
  }
}

}  // namespace lumeris::sqlstore
