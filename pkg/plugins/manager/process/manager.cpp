#include "pkg/plugins/manager/process/manager.h"

namespace lumeris::plugins::process {

Result<> Manager::Start(const Context& ctx, const std::shared_ptr<Plugin>& plugin) {
  if (!plugin->Backend || plugin->Client() == nullptr || !plugin->Client()->IsManaged()) {
    return {};
  }
  {
    const auto lock = TRY(mutex.Lock(ctx));
    TRY(plugin->Start(ctx));
  }
  plugin->Logger().Debug("Successfully started backend plugin process");
  return {};
}

Result<> Manager::Stop(const Context& ctx, Plugin& plugin) {
  logger.Debug("Stopping plugin process", "pluginID", plugin.ID);
  const auto lock = TRY(mutex.Lock(ctx));
  if (plugin.Client() != nullptr) {
    TRY(plugin.Client()->Decommission());
  }
  return plugin.Stop(ctx);
}

}  // namespace lumeris::plugins::process
