#pragma once

#include <memory>

#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/renderer_manager.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::plugins::config {
struct Cfg;
}
namespace lumeris::plugins::loader {
class Loader;
}

namespace lumeris::plugins::store {

/// The registered plug-ins but for those about to go.
class Service final : public Store, public StaticRouteResolver, public SecretsPluginManager, public RendererManager {
 public:
  explicit Service(const registry::InMemory& pluginRegistry) : pluginRegistry(pluginRegistry) {}

  PluginPtr Plugin(const Context& ctx, std::string_view id) const override;
  std::vector<PluginPtr> Plugins(const Context& ctx, const std::vector<Type>& types = {}) const override;
  std::vector<StaticRoute> Routes() const override;

  // The first of its type by id, or null.

  std::shared_ptr<SecretsPlugin> SecretsManager(const Context& ctx) const override;
  std::shared_ptr<plugins::Plugin> Renderer(const Context& ctx) const override;

 private:
  std::vector<registry::PluginRecord> Available() const;
  registry::PluginRecord First(const Type& type) const;

  const registry::InMemory& pluginRegistry;
};

/// Loads the plug-ins of the server, then those delivered with it, then the installed ones, and starts their back ends.
/// Of equal ids the first holds. Once the context ends, no more back ends are started.
Result<std::unique_ptr<Service>> ProvideService(const Context& ctx, const setting::Cfg& cfg,
                                                const config::Cfg& pluginCfg, const registry::InMemory& pluginRegistry,
                                                loader::Loader& loader);

}  // namespace lumeris::plugins::store
