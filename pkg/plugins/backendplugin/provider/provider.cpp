#include "pkg/plugins/backendplugin/provider/provider.h"

#include "base/os/executable.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/plugins/backendplugin/grpcplugin/grpc_plugin.h"
#include "pkg/plugins/backendplugin/pluginextensionv2/grpc_client.h"
#include "pkg/plugins/backendplugin/secretsmanagerplugin/grpc_client.h"

namespace lumeris::provider {
namespace {

using Channel = std::shared_ptr<grpc::Channel>;

std::string ExecutableName(const plugins::Plugin& plugin) {
  const std::string base = plugin.IsRenderer()         ? "plugin_start"
                           : plugin.IsSecretsManager() ? "secrets_plugin_start"
                                                       : plugin.Executable;
  return text::Concat(base, "_linux_", os::Architecture);
}

grpcplugin::PluginDescriptor Describe(const std::shared_ptr<plugins::Plugin>& plugin) {
  grpcplugin::PluginDescriptor descriptor{.ExecutablePath = path::Join(plugin->PluginDir, ExecutableName(*plugin))};
  // The plug-in owns the back end that owns these functions.
  const std::weak_ptr<plugins::Plugin> owner = plugin;
  if (plugin->IsRenderer()) {
    descriptor.Managed = false;
    descriptor.OnStart = [owner](const Channel& channel) {
      if (const auto started = owner.lock()) {
        started->SetRenderer(std::make_shared<pluginextensionv2::RendererGRPCClient>(channel));
      }
    };
  } else if (plugin->IsSecretsManager()) {
    descriptor.Managed = false;
    descriptor.OnStart = [owner](const Channel& channel) {
      if (const auto started = owner.lock()) {
        started->SetSecretsManager(std::make_shared<secretsmanagerplugin::SecretsManagerGRPCClient>(channel));
      }
    };
  }
  return descriptor;
}

}  // namespace

plugins::BackendFactoryProvider ProvideService(const coreplugin::Registry& coreRegistry, tracing::Tracer& tracer) {
  return [&](const std::shared_ptr<plugins::Plugin>& plugin) {
    backendplugin::PluginFactoryFunc builtIn = plugin->IsCorePlugin() ? coreRegistry.Get(plugin->ID) : nullptr;
    return builtIn ? builtIn : grpcplugin::NewFactory(Describe(plugin), tracer);
  };
}

}  // namespace lumeris::provider
