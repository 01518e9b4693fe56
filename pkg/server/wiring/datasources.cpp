/*
 * Builds the services for data sources and the migrations of their secrets, and stores them in the
 * graph. A service is made after the ones it takes: permissions before data sources, and data
 * sources before correlations, plugin contexts and the migrations. The slots of earlier blocks,
 * among them SQLStore, KVStore, ServerLock, Secrets, SecretsStore, SecretsPlugin, AccessControl
 * and PluginStore, are dereferenced here and must be filled before the call.
 */
#include "pkg/plugins/plugincontext/plugincontextimpl/provider.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/accesscontrol/ossaccesscontrol/permissions_services.h"
#include "pkg/services/correlations/correlationsimpl/service.h"
#include "pkg/services/datasources/permissions/permissions.h"
#include "pkg/services/datasources/service/cache.h"
#include "pkg/services/datasources/service/service.h"
#include "pkg/services/pluginsettings/service/service.h"
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

void WireDataSources(Graph& graph) {
  namespace migrations = secrets::kvstore::migrations;
  sqlstore::Store& store = *graph.SQLStore;

  // Comes first because the data source service below takes it as Permissions.
  graph.DataSourcePermissions = graph.Keep(std::make_unique<ossaccesscontrol::DatasourcePermissionsService>());
  graph.DataSources = graph.Keep(datasources::service::ProvideService({.DB = store,
                                                                       .Secrets = *graph.Secrets,
                                                                       .SecretsStore = *graph.SecretsStore,
                                                                       .Cfg = *graph.Cfg,
                                                                       .Features = *graph.Toggles,
                                                                       .AccessControl = *graph.AccessControl,
                                                                       .Permissions = *graph.DataSourcePermissions,
                                                                       .Clock = *graph.Clock,
                                                                       .Metrics = *graph.Metrics,
                                                                       .Cache = *graph.LocalCache}));
  // Gets the same LocalCache as DataSources above and PluginContexts below, so the three work on
  // one cache instance.
  graph.DataSourceCache =
      graph.Keep(datasources::service::ProvideCacheService(store, *graph.LocalCache, *graph.Clock, *graph.Metrics, 5s));
  graph.DataSourceFilter = graph.Keep(std::make_unique<datasources::permissions::OSSDatasourcePermissionsService>());
  graph.Correlations = graph.Keep(correlations::ProvideService(store, *graph.DataSources, *graph.Bus));
  graph.PluginSettings = graph.Keep(pluginsettings::service::ProvideService(store, *graph.Secrets, *graph.Clock));
  // Dereferences DataSources and PluginSettings, so it cannot move above either of them.
  graph.PluginContexts = graph.Keep(
      std::make_unique<plugincontext::ProviderImpl>(plugincontext::Services{.Cache = *graph.LocalCache,
                                                                            .Plugins = *graph.PluginStore,
                                                                            .DataSources = *graph.DataSources,
                                                                            .PluginSettings = *graph.PluginSettings}));

  // The three migrations are made in place and handed to the provider; they have no slots of their
  // own. ToPlugin and FromPlugin both dereference SecretsPlugin, so that slot must be filled
  // whichever way secrets are to be moved.
  graph.SecretMigrations = graph.Keep(migrations::ProvideSecretMigrationProvider(
      *graph.Cfg, *graph.ServerLock,
      {.DataSources = migrations::ProvideDataSourceMigrationService(*graph.DataSources, *graph.SecretsStore,
                                                                    *graph.KVStore, *graph.Toggles),
       .ToPlugin = migrations::ProvideMigrateToPluginService(*graph.SecretsStore, *graph.SecretsPlugin, *graph.Clock),
       .FromPlugin =
           migrations::ProvideMigrateFromPluginService(store, *graph.Secrets, *graph.SecretsPlugin, *graph.Clock)}));
}

}  // namespace lumeris::wiring
