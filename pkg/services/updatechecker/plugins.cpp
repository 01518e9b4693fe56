/*
 * Holds a background service that idles until its context ends and answers nullopt for whatever
 * plug-in it is asked about; the setting CheckForPluginUpdates, copied at construction, decides
 * whether it counts as disabled.
 */
#include "pkg/services/updatechecker/plugins.h"

#include "base/tasks/wait.h"
#include "pkg/setting/cfg.h"

namespace lumeris::updatechecker {

PluginsService::PluginsService(const setting::Cfg& cfg) : enabled(cfg.CheckForPluginUpdates) {}

Result<> PluginsService::Run(const Context& ctx) {
  return tasks::WaitForEnd(ctx);
}

std::optional<std::string> PluginsService::HasUpdate(const Context& /*ctx*/, std::string_view /*pluginID*/) const {
  return std::nullopt;
}

std::unique_ptr<PluginsService> ProvidePluginsService(const setting::Cfg& cfg, const plugins::Store& /*pluginStore*/) {
  return std::make_unique<PluginsService>(cfg);
}

}  // namespace lumeris::updatechecker
