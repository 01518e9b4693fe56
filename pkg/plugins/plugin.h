#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "pkg/plugins/backendplugin/backend_plugin.h"
#include "pkg/plugins/secrets_plugin.h"
#include "pkg/plugins/store.h"

namespace lumeris::pluginextensionv2 {
class RendererPlugin;
}

namespace lumeris::plugins {

/// A plug-in with its back end. The loader fills its fields; once it is registered they never change, and everybody
/// shares them as a `PluginPtr`. The operations are safe from any thread.
class Plugin final : public PluginDTO, public SecretsPlugin {
 public:
  explicit Plugin(JSONData manifest);

  /// The outermost plug-in whose folder encloses this one's, among those that were loaded with it.
  std::weak_ptr<Plugin> Parent;
  std::vector<std::shared_ptr<Plugin>> Children;

  /// Named "plugin.ID".
  const log::Logger& Logger() const { return logger; }

  /// Only before the plug-in is registered.
  void RegisterClient(std::shared_ptr<backendplugin::Plugin> backEnd);

  /// Its back end, or null.
  backendplugin::Plugin* Client() const { return client.get(); }

  /// Whether it is about to go. Without a back end it never is.
  bool IsDecommissioned() const { return client && client->IsDecommissioned(); }

  Result<> Start(const Context& ctx) override;
  /// Without a back end there is nothing to stop.
  Result<> Stop(const Context& ctx) override;

  // The clients for what only a renderer or a secrets manager offers. Null until its process has started, which sets
  // them.

  std::shared_ptr<pluginextensionv2::RendererPlugin> Renderer() const;
  void SetRenderer(std::shared_ptr<pluginextensionv2::RendererPlugin> started);
  std::shared_ptr<secretsmanagerplugin::SecretsManagerPlugin> SecretsManager() const override;
  void SetSecretsManager(std::shared_ptr<secretsmanagerplugin::SecretsManagerPlugin> started);

 private:
  const log::Logger logger;
  std::shared_ptr<backendplugin::Plugin> client;

  mutable std::mutex mutex;
  std::shared_ptr<pluginextensionv2::RendererPlugin> renderer;
  std::shared_ptr<secretsmanagerplugin::SecretsManagerPlugin> secretsManager;
};

/// Finds what makes the back end of a plug-in; empty when nothing does. A back end that keeps a hold on its plug-in
/// keeps a weak one, since the plug-in owns it.
using BackendFactoryProvider = std::function<backendplugin::PluginFactoryFunc(const std::shared_ptr<Plugin>&)>;

}  // namespace lumeris::plugins
