/*
 * Runs the secret migrations under a server lock. Run goes through the data source migration and
 * then one plug-in migration, in the direction fixed at construction, and only logs failures.
 * TriggerPluginMigration runs just the plug-in migration, in the direction its caller names, and
 * hands a failure back. Both take the lock under the same ActionName, so they compete for one
 * lock.
 */
#include "pkg/infra/serverlock/serverlock.h"
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/secrets/kvstore/migrations/progress.h"
#include "pkg/setting/cfg.h"

namespace lumeris::secrets::kvstore::migrations {
namespace {

/// The space at the end is stored, and shared with instances of other versions.
constexpr std::string_view ActionName = "secret migration task ";
constexpr Duration LongestPass = 10min;

void MigrateAndLog(const Context& ctx, SecretMigrationService& service) {
  Logger().Debug("Starting secret migration service", "service", service.Name());
  // A failure ends here in the log, so the migration that follows in Run still gets its turn.
  if (const Result<> migrated = service.Migrate(ctx); !migrated) {
    Logger().Error("Stopped secret migration service", "service", service.Name(), "reason", migrated.Err());
  }
  Logger().Debug("Finished secret migration service", "service", service.Name());
}

class SecretMigrationProviderImpl final : public SecretMigrationProvider {
 public:
  SecretMigrationProviderImpl(serverlock::ServerLockService& serverLock, Migrations migrations, bool toPluginAtStart)
      : serverLock(serverLock), migrations(std::move(migrations)), toPluginAtStart(toPluginAtStart) {}

  Result<> Run(const Context& ctx) override {
    const Result<> locked = serverLock.LockExecuteAndRelease(ctx, ActionName, LongestPass, [&](const Context& job) {
      MigrateAndLog(job, *migrations.DataSources);
      MigrateAndLog(job, PluginMigration(toPluginAtStart));
    });
    if (!locked) {
      Logger().Error("Server lock for secret migration already exists");
    }
    // A failure to get the lock is logged but not returned, so the caller sees success in every
    // case.
    return {};
  }

  Result<> TriggerPluginMigration(const Context& ctx, bool toPlugin) override {
    // The callback returns nothing, so its outcome is carried out through this variable. If the
    // lock fails, TRY returns that error first, and the untouched initial value is not mistaken
    // for a finished migration.
    Result<> migrated;
    TRY(serverLock.LockExecuteAndRelease(
        ctx, ActionName, LongestPass, [&](const Context& job) { migrated = PluginMigration(toPlugin).Migrate(job); }));
    if (!migrated) {
      Logger().Error("Failed to migrate plugin secrets", "direction", toPlugin ? "to_plugin" : "from_plugin", "error",
                     migrated.Err());
    }
    return migrated;
  }

 private:
  SecretMigrationService& PluginMigration(bool toPlugin) const {
    return toPlugin ? *migrations.ToPlugin : *migrations.FromPlugin;
  }

  serverlock::ServerLockService& serverLock;
  const Migrations migrations;
  const bool toPluginAtStart;
};

}  // namespace

std::unique_ptr<SecretMigrationProvider> ProvideSecretMigrationProvider(const setting::Cfg& cfg,
                                                                        serverlock::ServerLockService& serverLock,
                                                                        Migrations migrations) {
  // Without the key this is false, so toPluginAtStart becomes true and Run uses ToPlugin; with
  // migrate_from_plugin = true, Run uses FromPlugin.
  const bool fromPlugin = cfg.SectionWithEnvOverrides("secrets").Key("migrate_from_plugin").MustBool(false);
  return std::make_unique<SecretMigrationProviderImpl>(serverLock, std::move(migrations), !fromPlugin);
}

}  // namespace lumeris::secrets::kvstore::migrations
