#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/remotecache/remotecacheimpl/service.h"
#include "pkg/infra/usagestats/service/service.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/encryption/provider/provider.h"
#include "pkg/services/encryption/service/service.h"
#include "pkg/services/kmsproviders/osskmsproviders/service.h"
#include "pkg/services/secrets/database/database.h"
#include "pkg/services/secrets/kvstore/provide.h"
#include "pkg/services/secrets/kvstore/remote_plugin.h"
#include "pkg/services/secrets/manager/manager.h"
#include "pkg/services/secrets/migrator/migrator.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::wiring {

Result<> WireSecrets(Graph& graph) {
  auto* usageStats = graph.Keep(usagestats::service::ProvideService(*graph.Cfg, *graph.PluginStore, *graph.KVStore,
                                                                    *graph.RouteRegister, *graph.Clock));
  graph.UsageStats = usageStats;
  graph.UsageReports = usageStats;

  auto* dataKeys = graph.Keep(secrets::database::ProvideSecretsStore(*graph.SQLStore, *graph.Clock));
  graph.Encryption = graph.Keep(TRY(encryption::service::ProvideEncryptionService(
      encryption::provider::Provider(), *graph.UsageStats, *graph.SettingsProvider)));
  auto* keyProviders = graph.Keep(osskmsproviders::ProvideService(*graph.Encryption, *graph.SettingsProvider));
  graph.SecretsService = graph.Keep(TRY(secrets::manager::ProvideSecretsService({.Store = *dataKeys,
                                                                                 .KMSProviders = *keyProviders,
                                                                                 .Encryption = *graph.Encryption,
                                                                                 .Settings = *graph.SettingsProvider,
                                                                                 .Features = *graph.Toggles,
                                                                                 .UsageStats = *graph.UsageStats,
                                                                                 .Metrics = graph.Metrics->Registry(),
                                                                                 .Clock = *graph.Clock})));
  graph.Secrets = graph.SecretsService;
  graph.RemoteCache =
      graph.Keep(TRY(remotecache::ProvideService(*graph.Cfg, *graph.SQLStore, *graph.Secrets, *graph.Clock)));

  graph.SecretsPlugin =
      graph.Keep(std::make_unique<secrets::kvstore::RemotePlugin>(*graph.Cfg, graph.SecretsPlugins, *graph.KVStore));
  graph.SecretsStore = graph.Keep(TRY(secrets::kvstore::ProvideService(
      *graph.SQLStore, *graph.Secrets, *graph.SecretsPlugin, *graph.Toggles, *graph.Clock)));
  graph.SecretsMigrator = graph.Keep(secrets::migrator::ProvideSecretsMigrator({.Encryption = *graph.Encryption,
                                                                                .Secrets = *graph.SecretsService,
                                                                                .DB = *graph.SQLStore,
                                                                                .Settings = *graph.SettingsProvider,
                                                                                .Features = *graph.Toggles,
                                                                                .Clock = *graph.Clock,
                                                                                .DataPath = graph.Cfg->DataPath}));
  return {};
}

}  // namespace lumeris::wiring
