/*
 * Brings the secrets from the plug-in back into the table and then lets go of the plug-in.
 * `Migrate` starts it, builds a store that reaches both places, and has `Move` copy everything
 * before it deletes anything. Only when that has succeeded does `ReleasePlugin` clear the flag
 * that makes the plug-in required; until then the server must not start without it.
 */
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/secrets/kvstore/migrations/progress.h"
#include "pkg/services/secrets/kvstore/plugin.h"
#include "pkg/services/secrets/kvstore/sql.h"

namespace lumeris::secrets::kvstore::migrations {
namespace {

// Names the secret by its address. The value stays out of the log.
void LogFailure(std::string_view message, const Item& item) {
  Logger().Error(message, "orgId", item.OrgId, "namespace", item.Namespace, "type", item.Type);
}

/// What was stored while the server ran without the plug-in stays.
Result<> Copy(const Context& ctx, const Item& item, SecretsKVStorePlugin& from) {
  if (TRY(from.GetWaiting(ctx, item.OrgId, item.Namespace, item.Type))) {
    return {};
  }
  return from.Fallback().Set(ctx, item.OrgId, item.Namespace, item.Type, item.Value);
}

Result<> Move(const Context& ctx, SecretsKVStorePlugin& from) {
  const Result<std::vector<Item>> items = from.GetAll(ctx);
  if (!items) {
    Logger().Error("Failed to retrieve all secrets from plugin");
    return items.Err();
  }
  Logger().Debug("retrieved all secrets from plugin", "num secrets", items->size());

  // Copies in a loop of its own, so that a failure here returns while the plug-in still has every
  // secret. A repeated pass finds the earlier copies through `GetWaiting` and leaves them.
  for (size_t index = 0; const Item& item : *items) {
    LogMigrating(index++, items->size());
    if (Result<> copied = Copy(ctx, item, from); !copied) {
      LogFailure("Error adding secret to unified secrets", item);
      return copied;
    }
  }
  for (size_t index = 0; const Item& item : *items) {
    LogCleaning(index++, items->size());
    // By now the secret is in the table, so a failed deletion is logged and the next one is tried.
    // The migration still succeeds.
    if (!from.Del(ctx, item.OrgId, item.Namespace, item.Type)) {
      LogFailure("Error deleting secret from plugin after migration", item);
    }
  }
  return {};
}

class MigrateFromPluginService final : public SecretMigrationService {
 public:
  MigrateFromPluginService(db::DB& db, Service& secrets, RemotePlugin& plugin, const tasks::Clock& clock)
      : db(db), secrets(secrets), plugin(plugin), clock(clock) {}

  std::string_view Name() const override { return "MigrateFromPluginService"; }

  Result<> Migrate(const Context& ctx) override {
    Logger().Debug("starting migration of plugin secrets to unified secrets");
    // The plug-in's process may outlive this call.
    if (!plugin.StartAndReturnPlugin(Context::Background()).Or(nullptr)) {
      return errors::New("remote secret management plugin is unavailable");
    }
    // Not the server's store, which may be in the plug-in or in the database.
    SecretsKVStorePlugin store(plugin, false, NewSQLSecretsKVStore(db, secrets, clock, Logger()));
    TRY(Move(ctx, store));
    Logger().Debug("Completed migration of secrets from plugin");
    ReleasePlugin(ctx);
    return {};
  }

 private:
  // The secrets have already moved, so what fails here is logged and does not make the migration
  // fail.
  void ReleasePlugin(const Context& ctx) {
    if (const Result<> removed = plugin.SetPluginStartupErrorFatal(ctx, false); !removed) {
      Logger().Error("Failed to remove plugin error fatal flag", "error", removed.Err());
    }
    plugin.ResetPlugin();
    Logger().Debug("Shutting down secrets plugin now that migration is complete");
    // A server that is set to use the plug-in still needs the process. It is stopped only if it
    // was started just for the migration.
    if (plugin.IsConfigured()) {
      return;
    }
    if (const Result<> stopped = plugin.StopPlugin(ctx); !stopped) {
      Logger().Error("Error stopping secrets plugin after migration", "error", stopped.Err());
    }
  }

  db::DB& db;
  Service& secrets;
  RemotePlugin& plugin;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<SecretMigrationService> ProvideMigrateFromPluginService(db::DB& db, Service& secrets,
                                                                        RemotePlugin& plugin,
                                                                        const tasks::Clock& clock) {
  return std::make_unique<MigrateFromPluginService>(db, secrets, plugin, clock);
}

}  // namespace lumeris::secrets::kvstore::migrations
