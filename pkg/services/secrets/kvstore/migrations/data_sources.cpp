/*
 * Puts the secrets of data sources where the compatibility toggle wants them: in the secrets
 * store, and in the column as well while compatibility is kept. `Migrate` compares the recorded
 * status with the one the toggle asks for and, if they differ, hands each data source to
 * `Rewrite`, which sends an update for those that are out of place. The update, not this code,
 * moves the secrets. The status is written last, so a failed pass is repeated at the next call.
 */
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/secrets/kvstore/kvstore.h"
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/secrets/kvstore/migrations/progress.h"

namespace lumeris::secrets::kvstore::migrations {
namespace {

constexpr std::string_view StatusKey = "secretMigrationStatus";

class DataSourceSecretMigrationService final : public SecretMigrationService {
 public:
  // Keeps references to its arguments, which must outlive it.
  DataSourceSecretMigrationService(datasources::DataSourceService& dataSources, SecretsKVStore& secretsStore,
                                   lumeris::kvstore::KVStore& values, const featuremgmt::FeatureToggles& features)
      : dataSources(dataSources), secretsStore(secretsStore), state(values, 0, "datasource"), features(features) {}

  std::string_view Name() const override { return "DataSourceSecretMigrationService"; }

  Result<> Migrate(const Context& ctx) override {
    // With no status recorded, the empty string matches neither "complete" nor "compatible", so
    // the first call goes through the data sources.
    const std::string status = TRY(state.Get(ctx, StatusKey)).value_or("");
    Logger().Debug("secret migration status is " + status);
    const bool compatibilityDisabled = features.IsEnabled(featuremgmt::FlagDisableSecretsCompatibility);
    const std::string wanted = compatibilityDisabled ? "complete" : "compatible";
    if (status == wanted) {
      return {};
    }
    Logger().Debug("performing secret migration", "needs migration", compatibilityDisabled, "needs compatibility",
                   !compatibilityDisabled);
    for (const datasources::DataSource& dataSource : TRY(dataSources.GetAllDataSources(ctx))) {
      // The first failure ends the pass before the status is set. Updates already made stay, and
      // the next pass looks at each data source again.
      TRY(Rewrite(ctx, dataSource, compatibilityDisabled));
    }
    TRY(state.Set(ctx, StatusKey, wanted));
    Logger().Debug("set secret migration status to " + wanted);
    return {};
  }

 private:
  Result<> Rewrite(const Context& ctx, const datasources::DataSource& dataSource, bool compatibilityDisabled) {
    Result<std::map<std::string, std::string>> known = dataSources.DecryptedValues(ctx, dataSource);
    // Users are at work already. Who changes a data source puts its secrets in place as well.
    if (known.Is(datasources::DataSourceChangedError)) {
      return {};
    }
    std::map<std::string, std::string> secure = TRY(std::move(known));
    const bool hasOldPassword = !dataSource.Password.empty() || !dataSource.BasicAuthPassword.empty();
    // With two secrets the column should hold two entries while compatibility is kept, and none
    // otherwise. This is computed here because `secure` is moved into the command below.
    const size_t wantedInColumn = compatibilityDisabled ? 0 : secure.size();
    // Nothing is left to do if no old password field is filled, the column has the wanted size,
    // and the store has an entry. An entry "{}" counts too, so a data source without secrets is
    // not written again. The store is asked last, and only if the column is right.
    if (!hasOldPassword && dataSource.SecureJsonData.size() == wantedInColumn &&
        TRY(secretsStore.Get(ctx, dataSource.OrgId, dataSource.Name, "datasource"))) {
      return {};
    }
    // Repeats the settings as they were read, so that the update changes nothing but the place of
    // the secrets. `Version` lets it fail if somebody has changed the data source since.
    const datasources::UpdateDataSourceCommand command{.Name = dataSource.Name,
                                                       .User = dataSource.User,
                                                       .BasicAuth = dataSource.BasicAuth,
                                                       .WithCredentials = dataSource.WithCredentials,
                                                       .IsDefault = dataSource.IsDefault,
                                                       .JsonData = dataSource.JsonData,
                                                       .SecureJsonData = std::move(secure),
                                                       .Version = dataSource.Version,
                                                       .Uid = dataSource.Uid,
                                                       .OrgId = dataSource.OrgId,
                                                       .Id = dataSource.Id,
                                                       .ReadOnly = dataSource.ReadOnly};
    Result<> updated = dataSources.UpdateDataSource(ctx, command).Status();
    // A data source that was changed or deleted in the meantime needs no rewriting by this pass.
    // Other errors end it.
    const bool isDone = updated || updated.Err().Is(datasources::DataSourceOldVersionError) ||
                        updated.Err().Is(datasources::DataSourceNotFoundError);
    return isDone ? Result<>() : updated;
  }

  datasources::DataSourceService& dataSources;
  SecretsKVStore& secretsStore;
  const lumeris::kvstore::NamespacedKVStore state;
  const featuremgmt::FeatureToggles& features;
};

}  // namespace

std::unique_ptr<SecretMigrationService> ProvideDataSourceMigrationService(datasources::DataSourceService& dataSources,
                                                                          SecretsKVStore& secretsStore,
                                                                          lumeris::kvstore::KVStore& values,
                                                                          const featuremgmt::FeatureToggles& features) {
  return std::make_unique<DataSourceSecretMigrationService>(dataSources, secretsStore, values, features);
}

}  // namespace lumeris::secrets::kvstore::migrations
