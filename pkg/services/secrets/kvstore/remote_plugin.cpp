/*
 * Decides whether secrets may go to a plug-in, starts it once, and keeps a stored flag on whether
 * a failed start is fatal. Every use of the plug-in goes through `Installed`, which turns a
 * missing manager or plug-in into an error. A latch guards the start and an atomic the update of
 * the flag; `ResetPlugin` opens both again.
 */
#include "pkg/services/secrets/kvstore/remote_plugin.h"

#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/services/sqlstore/db_session.h"
#include "pkg/setting/cfg.h"

namespace lumeris::secrets::kvstore {
namespace {

constexpr std::string_view FatalFlagKey = "quit_on_secrets_plugin_startup_failure";

}  // namespace

Result<> RemotePlugin::Latch::Do(const Context& ctx, const std::function<Result<>()>& work) {
  const auto lock = TRY(mutex.Lock(ctx));
  // `done` is set before the work runs, so work that fails isn't tried again: the first caller
  // gets its error, later ones get success until `Reset`. A caller whose wait for the lock fails
  // leaves `done` as it was.
  return std::exchange(done, true) ? Result<>() : work();
}

void RemotePlugin::Latch::Reset() {
  const auto lock = MUST(mutex.Lock(Context::Background()));
  done = false;
}

RemotePlugin::RemotePlugin(const setting::Cfg& cfg, const plugins::SecretsPluginManager* manager,
                           lumeris::kvstore::KVStore& values)
    : cfg(cfg), manager(manager), state(values, lumeris::kvstore::AllOrganizations, "secretsmanagerplugin") {}

bool RemotePlugin::IsConfigured() const {
  return cfg.SectionWithEnvOverrides("secrets").Key("use_plugin").MustBool(false);
}

Result<std::shared_ptr<plugins::SecretsPlugin>> RemotePlugin::Installed(const Context& ctx) const {
  std::shared_ptr<plugins::SecretsPlugin> plugin = manager != nullptr ? manager->SecretsManager(ctx) : nullptr;
  if (!plugin) {
    return ErrPluginNotInstalled;
  }
  return plugin;
}

Result<> RemotePlugin::EvaluateRemoteSecretsPlugin(const Context& ctx) const {
  return IsConfigured() ? Installed(ctx).Status() : ErrPluginDisabledByConfig;
}

bool RemotePlugin::HasPluginStarted(const Context& ctx) const {
  return Client(ctx).Ok();
}

Result<PluginClient> RemotePlugin::Client(const Context& ctx) const {
  PluginClient client = TRY(Installed(ctx))->SecretsManager();
  if (!client) {
    return backendplugin::PluginUnavailableError;
  }
  return client;
}

Result<PluginClient> RemotePlugin::StartAndReturnPlugin(const Context& ctx) {
  const auto plugin = TRY(Installed(ctx));
  TRY(startLatch.Do(ctx, [&] { return plugin->Start(ctx); }));
  return plugin->SecretsManager();
}

// The latch stays closed, so a later `StartAndReturnPlugin` doesn't start the plug-in again unless
// `ResetPlugin` came first.
Result<> RemotePlugin::StopPlugin(const Context& ctx) const {
  return TRY(Installed(ctx))->Stop(ctx);
}

Result<bool> RemotePlugin::IsPluginStartupErrorFatal(const Context& ctx) const {
  const std::optional<std::string> flag =
      TRY_OR(state.Get(ctx, FatalFlagKey),
             errors::Format("error retrieving key %s from kvstore. error: %w", FatalFlagKey, error));
  // Presence alone counts, whatever the value; hence clearing the flag must delete the key, not
  // store "false".
  return flag.has_value();
}

Result<> RemotePlugin::SetPluginStartupErrorFatal(const Context& ctx, bool isFatal) const {
  return isFatal ? state.Set(ctx, FatalFlagKey, "true") : state.Del(ctx, FatalFlagKey);
}

void RemotePlugin::UpdateFatalFlag(const Context& ctx, bool backwardsCompatibilityDisabled) {
  if (sqlstore::DBSession* transaction = sqlstore::CarriedTransaction(ctx)) {
    // A rollback would undo the update, and no later call would repeat it.
    transaction->AfterCommit([this, backwardsCompatibilityDisabled] {
      // The background context carries no transaction, so this call goes on to the update instead
      // of registering itself again.
      UpdateFatalFlag(Context::Background(), backwardsCompatibilityDisabled);
    });
    return;
  }
  // Claimed only past the transaction branch: a transaction that is rolled back leaves the first
  // turn to a later call.
  if (isFatalFlagUpdated.exchange(true)) {
    return;
  }
  static const log::Logger logger = log::New("secrets.kvstore");
  logger.Debug("Updating plugin startup error fatal flag");
  // A read that fails counts as an unset flag: if `true` is asked for, the flag is written; if
  // `false`, nothing is.
  const bool isFatal = IsPluginStartupErrorFatal(ctx).Or(false);
  if (isFatal == backwardsCompatibilityDisabled) {
    return;
  }
  if (const Result<> updated = SetPluginStartupErrorFatal(ctx, backwardsCompatibilityDisabled); !updated) {
    logger.Error("failed to set plugin error fatal flag", "error", updated.Err());
  }
}

void RemotePlugin::ResetPlugin() {
  isFatalFlagUpdated = false;
  startLatch.Reset();
}

}  // namespace lumeris::secrets::kvstore
