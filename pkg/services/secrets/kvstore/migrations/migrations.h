#pragma once

#include <memory>
#include <string_view>

#include "pkg/registry/registry.h"

// clang-format off
namespace lumeris {
namespace datasources { class DataSourceService; }
namespace db { class DB; }
namespace featuremgmt { class FeatureToggles; }
namespace kvstore { class KVStore; }
namespace secrets { class Service; }
namespace secrets::kvstore { class RemotePlugin; class SecretsKVStore; }
namespace serverlock { class ServerLockService; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

/// Moves secrets between their three homes: the column secure_json_data of a data source, the table "secrets", and a
/// plug-in. Everything is copied before anything is deleted, so whatever fails, each secret is in at least one of them.
/// An entry without secrets ("{}") never takes the place of another. Else, what the table has is newer than what the
/// plug-in has, for it was stored while the server ran without that.
namespace lumeris::secrets::kvstore::migrations {

class SecretMigrationService {
 public:
  virtual ~SecretMigrationService() = default;

  /// For the log.
  virtual std::string_view Name() const = 0;

  /// May be repeated after a failure, and does nothing where there is nothing to do.
  virtual Result<> Migrate(const Context& ctx) = 0;
};

/// When the toggle "disableSecretsCompatibility" has changed, or was never acted on, writes those data sources anew
/// whose secrets are not where they belong. That puts them into the store, and fills or empties the column.
std::unique_ptr<SecretMigrationService> ProvideDataSourceMigrationService(datasources::DataSourceService& dataSources,
                                                                          SecretsKVStore& secretsStore,
                                                                          lumeris::kvstore::KVStore& values,
                                                                          const featuremgmt::FeatureToggles& features);

/// From the table into the plug-in, if `store`, the server's, uses that.
std::unique_ptr<SecretMigrationService> ProvideMigrateToPluginService(SecretsKVStore& store, RemotePlugin& plugin,
                                                                      const tasks::Clock& clock);

/// From the plug-in into the table. The plug-in is started for it, and stopped unless the server is set to use it.
std::unique_ptr<SecretMigrationService> ProvideMigrateFromPluginService(db::DB& db, Service& secrets,
                                                                        RemotePlugin& plugin,
                                                                        const tasks::Clock& clock);

/// Runs migrations on one instance at a time. `Run` is the pass at the start: it logs what fails, and never fails.
class SecretMigrationProvider : public registry::BackgroundService {
 public:
  /// Fails with the migration, or with `serverlock::ServerLockExistsError` while another one runs.
  virtual Result<> TriggerPluginMigration(const Context& ctx, bool toPlugin) = 0;
};

struct Migrations {
  std::unique_ptr<SecretMigrationService> DataSources;
  std::unique_ptr<SecretMigrationService> ToPlugin;
  std::unique_ptr<SecretMigrationService> FromPlugin;
};

/// At the start: the data sources, then the direction that [secrets] migrate_from_plugin chooses.
std::unique_ptr<SecretMigrationProvider> ProvideSecretMigrationProvider(const setting::Cfg& cfg,
                                                                        serverlock::ServerLockService& serverLock,
                                                                        Migrations migrations);

}  // namespace lumeris::secrets::kvstore::migrations
