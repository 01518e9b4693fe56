/*
 * Passes the start and stop of a plug-in on to its back end, and hands out the clients that are
 * set once its process runs. The mutex guards just those two clients; the back end is read without
 * it, which is why it must be registered before the plug-in is shared.
 */
#include "pkg/plugins/plugin.h"

namespace lumeris::plugins {

// The base takes the manifest first, so the logger's name must come from the base's ID and not
// from the moved-from parameter.
Plugin::Plugin(JSONData manifest) : PluginDTO{std::move(manifest)}, logger(log::New("plugin." + ID)) {}

void Plugin::RegisterClient(std::shared_ptr<backendplugin::Plugin> backEnd) {
  client = std::move(backEnd);
  Streams = client;
}

Result<> Plugin::Start(const Context& ctx) {
  if (!client) {
    return errors::Format("could not start plugin %s as no plugin client exists", ID);
  }
  return client->Start(ctx);
}

Result<> Plugin::Stop(const Context& ctx) {
  return client ? client->Stop(ctx) : Result<>();
}

std::shared_ptr<pluginextensionv2::RendererPlugin> Plugin::Renderer() const {
  const std::lock_guard lock(mutex);
  // The copy made under the lock keeps the client alive for the caller, even if SetRenderer
  // replaces it meanwhile.
  return renderer;
}

void Plugin::SetRenderer(std::shared_ptr<pluginextensionv2::RendererPlugin> started) {
  const std::lock_guard lock(mutex);
  renderer = std::move(started);
}

std::shared_ptr<secretsmanagerplugin::SecretsManagerPlugin> Plugin::SecretsManager() const {
  const std::lock_guard lock(mutex);
  return secretsManager;
}

void Plugin::SetSecretsManager(std::shared_ptr<secretsmanagerplugin::SecretsManagerPlugin> started) {
  const std::lock_guard lock(mutex);
  secretsManager = std::move(started);
}

}  // namespace lumeris::plugins
