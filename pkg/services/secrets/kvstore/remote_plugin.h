#pragma once

#include <atomic>
#include <memory>

#include "base/tasks/mutex.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/plugins/secrets_plugin.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::secrets::kvstore {

inline constexpr errors::Named ErrPluginDisabledByConfig{
    "remote secret management plugin disabled because the property `secrets.use_plugin` is not set to `true`"};
inline constexpr errors::Named ErrPluginNotInstalled{
    "remote secret management plugin disabled because there is no installed plugin of type `secretsmanager`"};

using PluginClient = std::shared_ptr<secretsmanagerplugin::SecretsManagerPlugin>;

/// The server's hold on the plug-in that may keep its secrets: whether it is to be used, its one start, and the stored
/// flag which says that the server must not start without it. The secrets store and the migrations share one object.
/// Safe to use from any task.
class RemotePlugin {
 public:
  /// Without a `manager` no plug-in is installed.
  RemotePlugin(const setting::Cfg& cfg, const plugins::SecretsPluginManager* manager,
               lumeris::kvstore::KVStore& values);

  /// [secrets] use_plugin.
  bool IsConfigured() const;

  /// Succeeds when the plug-in may be used; else `ErrPluginDisabledByConfig` or `ErrPluginNotInstalled`.
  Result<> EvaluateRemoteSecretsPlugin(const Context& ctx) const;

  bool HasPluginStarted(const Context& ctx) const;

  /// Use the client for one call only: once the plug-in's process was started again, the plug-in has another client.
  Result<PluginClient> Client(const Context& ctx) const;

  /// Only the first call starts the plug-in, or can fail to. The client is null while its process does not run.
  Result<PluginClient> StartAndReturnPlugin(const Context& ctx);

  Result<> StopPlugin(const Context& ctx) const;

  Result<bool> IsPluginStartupErrorFatal(const Context& ctx) const;
  Result<> SetPluginStartupErrorFatal(const Context& ctx, bool isFatal) const;

  /// Brings the flag in line with whether the plug-in is the only home of new secrets, after the commit if the context
  /// carries a transaction. Only the first call does anything; a failure is logged. Other calls don't wait for the
  /// first: it may need SQLite's write lock, which their transaction may hold.
  void UpdateFatalFlag(const Context& ctx, bool backwardsCompatibilityDisabled);

  /// Makes the next start and the next update of the flag count as the first.
  void ResetPlugin();

  /// Where the flag lies, and whatever else is to be remembered about the plug-in.
  const lumeris::kvstore::NamespacedKVStore& GetNamespacedKVStore() const { return state; }

 private:
  /// Work that is done once until the latch is reset. Others wait for it to end.
  class Latch {
   public:
    Result<> Do(const Context& ctx, const std::function<Result<>()>& work);
    void Reset();

   private:
    tasks::Mutex mutex;
    bool done = false;
  };

  Result<std::shared_ptr<plugins::SecretsPlugin>> Installed(const Context& ctx) const;

  const setting::Cfg& cfg;
  const plugins::SecretsPluginManager* const manager;
  const lumeris::kvstore::NamespacedKVStore state;
  Latch startLatch;
  std::atomic<bool> isFatalFlagUpdated = false;
};

}  // namespace lumeris::secrets::kvstore
