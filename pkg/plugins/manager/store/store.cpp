/*
 * Answers queries about registered plug-ins and fills the registry at the start. The queries go
 * through the registry and drop decommissioned plug-ins, either directly or by way of `Available`.
 * `ProvideService` runs the loader over the folders class by class and only then creates the
 * service, so nobody gets a store that is half loaded.
 */
#include "pkg/plugins/manager/store/store.h"

#include <algorithm>

#include "base/text/path.h"
#include "pkg/plugins/manager/loader/loader.h"
#include "pkg/setting/cfg.h"

namespace lumeris::plugins::store {

// Null stands both for an unknown id and for a decommissioned plug-in; callers can't tell them
// apart.
PluginPtr Service::Plugin(const Context& /*ctx*/, std::string_view id) const {
  registry::PluginRecord plugin = pluginRegistry.Plugin(id);
  return plugin && !plugin->IsDecommissioned() ? std::move(plugin) : nullptr;
}

std::vector<registry::PluginRecord> Service::Available() const {
  std::vector<registry::PluginRecord> plugins = pluginRegistry.Plugins();
  // This thins out the returned list only; the registry keeps its entries.
  std::erase_if(plugins, [](const auto& plugin) { return plugin->IsDecommissioned(); });
  return plugins;
}

std::vector<PluginPtr> Service::Plugins(const Context& /*ctx*/, const std::vector<Type>& types) const {
  std::vector<PluginPtr> matching;
  for (registry::PluginRecord& plugin : Available()) {
    // An empty list of types means no filter.
    if (types.empty() || std::ranges::count(types, plugin->Type) != 0) {
      matching.push_back(std::move(plugin));
    }
  }
  return matching;
}

std::vector<StaticRoute> Service::Routes() const {
  std::vector<StaticRoute> routes;
  for (const auto& plugin : Available()) {
    // Core plug-ins get no route of their own here.
    if (!plugin->IsCorePlugin()) {
      routes.push_back({.PluginID = plugin->ID, .Directory = plugin->PluginDir});
    }
  }
  return routes;
}

// The registry lists by ascending id, so with two plug-ins of a type, "a" and "b", the choice is
// "a" each time.
registry::PluginRecord Service::First(const Type& type) const {
  const auto plugins = Available();
  const auto found = std::ranges::find_if(plugins, [&](const auto& plugin) { return plugin->Type == type; });
  return found != plugins.end() ? *found : nullptr;
}

std::shared_ptr<SecretsPlugin> Service::SecretsManager(const Context& /*ctx*/) const {
  return First(TypeSecretsManager);
}

std::shared_ptr<plugins::Plugin> Service::Renderer(const Context& /*ctx*/) const {
  return First(TypeRenderer);
}

Result<std::unique_ptr<Service>> ProvideService(const Context& ctx, const setting::Cfg& cfg,
                                                const config::Cfg& pluginCfg, const registry::InMemory& pluginRegistry,
                                                loader::Loader& loader) {
  // The common folder comes before the paths from the settings, so its plug-ins win if an id
  // occurs in both.
  std::vector<std::string> installed = {pluginCfg.PluginsPath};
  for (const auto& [id, settings] : pluginCfg.PluginSettings) {
    if (const auto path = settings.find("path"); path != settings.end() && !path->second.empty()) {
      installed.push_back(path->second);
    }
  }

  const std::string core = path::Join(cfg.StaticRootPath, "app/plugins");
  // The order of the three loads sets the precedence between classes: an installed plug-in can't
  // displace a core or bundled one of the same id. The first load that fails ends the start, and
  // no service is returned.
  TRY(loader.Load(ctx, ClassCore, {path::Join(core, "datasource"), path::Join(core, "panel")}));
  TRY(loader.Load(ctx, ClassBundled, {cfg.BundledPluginsPath}));
  TRY(loader.Load(ctx, ClassExternal, installed));
  // The service keeps a reference to the registry, which therefore has to outlive it.
  return std::make_unique<Service>(pluginRegistry);
}

}  // namespace lumeris::plugins::store
