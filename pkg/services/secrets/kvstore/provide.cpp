/*
 * Chooses the store for secrets at start and wraps it in a cache. StartPluginIfWanted has three
 * outcomes: true for the plug-in, false for the database, and an error that makes ProvideService
 * fail. The database store is built in either case, because the plug-in store needs it as its
 * fallback.
 */
#include "pkg/services/secrets/kvstore/provide.h"

#include "base/tasks/clock.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/secrets/kvstore/cache.h"
#include "pkg/services/secrets/kvstore/plugin.h"
#include "pkg/services/secrets/kvstore/sql.h"

namespace lumeris::secrets::kvstore {
namespace {

/// Returns false when the database is to be used.
Result<bool> StartPluginIfWanted(RemotePlugin& plugin, const log::Logger& logger) {
  const Context ctx = Context::Background();
  if (const Result<> allowed = plugin.EvaluateRemoteSecretsPlugin(ctx); !allowed) {
    logger.Debug("secrets manager evaluator returned false", "reason", allowed.Err());
    return false;
  }
  const Result<PluginClient> started = plugin.StartAndReturnPlugin(ctx);
  // Success alone is not enough, as the client inside may still be empty.
  if (started && *started) {
    return true;
  }
  logger.Error("failed to start remote secrets management plugin");
  const Result<bool> isFatal = plugin.IsPluginStartupErrorFatal(ctx);
  // A flag that can't be read counts as fatal, so the database is used only when the flag is known
  // to be false.
  if (!isFatal.Or(true)) {
    return false;
  }
  logger.Error("secrets management plugin is required to start -- exiting app");
  // The most specific cause wins: first the error from reading the flag, then the one from
  // starting. The general message remains for a start that succeeded without giving a client.
  TRY(isFatal);
  TRY(started);
  return errors::New("secrets management plugin is required but did not start");
}

}  // namespace

Result<std::unique_ptr<SecretsKVStore>> ProvideService(db::DB& db, Service& secrets, RemotePlugin& plugin,
                                                       const featuremgmt::FeatureToggles& features,
                                                       tasks::Clock& clock) {
  const log::Logger logger = log::New("secrets.kvstore");
  const auto cached = [&](std::unique_ptr<SecretsKVStore> store) {
    return WithCache(std::move(store), clock, 5s, 5min);
  };

  std::unique_ptr<SecretsKVStore> database = NewSQLSecretsKVStore(db, secrets, clock, logger);
  if (!TRY(StartPluginIfWanted(plugin, logger))) {
    logger.Debug("secrets kvstore is using the default (SQL) implementation for secrets management");
    return cached(std::move(database));
  }
  // The plug-in store takes ownership of the database store, and the cache wraps the pair, so
  // cached reads skip both.
  return cached(std::make_unique<SecretsKVStorePlugin>(
      plugin, features.IsEnabled(featuremgmt::FlagDisableSecretsCompatibility), std::move(database)));
}

}  // namespace lumeris::secrets::kvstore
