#pragma once

#include <functional>
#include <string>

#include "pkg/plugins/backendplugin/backend_plugin.h"

namespace lumeris::grpc {
class Channel;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::grpcplugin {

struct PluginDescriptor {
  std::string ExecutablePath;
  /// Whether the server starts the process with the plug-in. Otherwise whoever needs it does.
  bool Managed = true;
  /// Called with the channel to each process that was started. May be empty.
  std::function<void(const std::shared_ptr<grpc::Channel>&)> OnStart;
};

/// Makes back ends that are processes of their own. `tracer` must outlive them.
backendplugin::PluginFactoryFunc NewFactory(PluginDescriptor descriptor, tracing::Tracer& tracer);

}  // namespace lumeris::grpcplugin
