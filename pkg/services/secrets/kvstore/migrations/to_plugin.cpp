#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "pkg/services/secrets/kvstore/cache.h"
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/secrets/kvstore/migrations/progress.h"
#include "pkg/services/secrets/kvstore/plugin.h"

namespace lumeris::secrets::kvstore::migrations {
namespace {

/// In Unix seconds: all rows that were last written before then are in the plug-in. It is kept from the end of the
/// copying to the end of the deleting, so that a row which could not be deleted is never copied over a newer value.
constexpr std::string_view CopiedBeforeKey = "secrets_copied_to_plugin_before";

class MigrateToPluginService final : public SecretMigrationService {
 public:
  MigrateToPluginService(SecretsKVStore& secretsStore, RemotePlugin& plugin, const tasks::Clock& clock)
      : secretsStore(secretsStore), plugin(plugin), state(plugin.GetNamespacedKVStore()), clock(clock) {}

  std::string_view Name() const override { return "MigrateToPluginService"; }

  Result<> Migrate(const Context& ctx) override {
    if (!plugin.EvaluateRemoteSecretsPlugin(ctx) || !plugin.HasPluginStarted(ctx)) {
      return {};
    }
    Logger().Debug("starting migration of unified secrets to the plugin");
    SecretsKVStorePlugin& store = *TRY(PluginStore());
    const Result<bool> wasFatal = plugin.IsPluginStartupErrorFatal(ctx);
    if (!wasFatal.Ok()) {
      Logger().Warn("unable to determine whether plugin startup failures are fatal - continuing migration anyway.");
    }

    const std::vector<Item> copied = TRY(Copy(ctx, store));
    Logger().Debug("migrated unified secrets to plugin", "number of secrets", copied.size());

    TRY(Clean(ctx, store.Fallback(), copied, wasFatal.Or(false)));
    Logger().Debug("deleted unified secrets after migration", "number of secrets", copied.size());
    return state.Del(ctx, CopiedBeforeKey);
  }

 private:
  Result<SecretsKVStorePlugin*> PluginStore() const {
    const Result<SecretsKVStore*> unwrapped = GetUnwrappedStoreFromCache(secretsStore);
    if (!unwrapped) {
      Logger().Warn("secret store is not cached, this is unexpected - continuing migration anyway.");
    }
    auto* store = dynamic_cast<SecretsKVStorePlugin*>(unwrapped.Or(&secretsStore));
    if (store == nullptr) {
      return errors::New("SecretsKVStore is not a SecretsKVStorePlugin");
    }
    return store;
  }

  /// Returns the rows that are in the plug-in now.
  Result<std::vector<Item>> Copy(const Context& ctx, SecretsKVStorePlugin& store) const {
    const std::optional<std::string> copiedBefore = TRY(state.Get(ctx, CopiedBeforeKey));
    const Time readAt = clock.Now();
    const std::vector<Item> rows = TRY(store.Fallback().GetAll(ctx));
    Logger().Debug(text::Format("Total amount of secrets to migrate: %d", rows.size()));

    std::vector<Item> copied;
    for (size_t index = 0; index < rows.size(); index++) {
      const Item& row = rows[index];
      LogMigrating(index, rows.size());
      if (copiedBefore && row.Updated.Unix() < text::ParseIntClamped(*copiedBefore)) {
        copied.push_back(row);
      } else if (row.Undecryptable) {
        Logger().Error("secret cannot be decrypted and stays in the database", "orgId", row.OrgId, "namespace",
                       row.Namespace, "type", row.Type);
      } else {
        TRY(CopyRow(ctx, store, row));
        copied.push_back(row);
      }
    }
    if (!rows.empty() && copied.size() == rows.size()) {
      // Without the note it is all the more urgent to go on and delete the rows.
      if (const Result<> noted = state.Set(ctx, CopiedBeforeKey, text::FormatInt(readAt.Unix())); !noted) {
        Logger().Warn("unable to note which secrets are in the plugin - continuing migration anyway.", "error",
                      noted.Err());
      }
    }
    return copied;
  }

  /// A server that ran without the plug-in has stored an empty entry for whatever secrets it didn't find.
  static Result<> CopyRow(const Context& ctx, SecretsKVStorePlugin& store, const Item& row) {
    if (row.Value == NoSecrets && TRY(store.GetFromPlugin(ctx, row.OrgId, row.Namespace, row.Type))) {
      return {};
    }
    return store.SetInPlugin(ctx, row.OrgId, row.Namespace, row.Type, row.Value);
  }

  Result<> Clean(const Context& ctx, SecretsKVStore& database, const std::vector<Item>& rows, bool wasFatal) const {
    for (size_t index = 0; index < rows.size(); index++) {
      const Item& row = rows[index];
      LogCleaning(index, rows.size());
      if (Result<> deleted = DeleteUnlessChanged(ctx, database, row); !deleted) {
        Logger().Error("plugin migrator encountered error while deleting unified secrets");
        if (index == 0 && !wasFatal) {
          RevertFatalFlag(ctx);
        }
        return deleted;
      }
    }
    return {};
  }

  /// What somebody has saved meanwhile is newer than the copy. It waits for the next time.
  static Result<> DeleteUnlessChanged(const Context& ctx, SecretsKVStore& database, const Item& row) {
    const std::optional<std::string> now = TRY(database.Get(ctx, row.OrgId, row.Namespace, row.Type));
    return now == row.Value ? database.Del(ctx, row.OrgId, row.Namespace, row.Type) : Result<>();
  }

  /// The copying may have set the flag, but the database still has every secret.
  void RevertFatalFlag(const Context& ctx) const {
    if (const Result<> reverted = plugin.SetPluginStartupErrorFatal(ctx, false); !reverted) {
      Logger().Error("error reverting plugin failure fatal status", "error", reverted.Err());
    } else {
      Logger().Debug("application will continue to function without the secrets plugin");
    }
  }

  SecretsKVStore& secretsStore;
  RemotePlugin& plugin;
  const lumeris::kvstore::NamespacedKVStore& state;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<SecretMigrationService> ProvideMigrateToPluginService(SecretsKVStore& store, RemotePlugin& plugin,
                                                                      const tasks::Clock& clock) {
  return std::make_unique<MigrateToPluginService>(store, plugin, clock);
}

}  // namespace lumeris::secrets::kvstore::migrations
