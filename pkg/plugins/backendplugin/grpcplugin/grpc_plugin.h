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
  /// Whether the server starts it with the plug-in. Else who needs it starts it.
  bool Managed = true;
  /// Told of the way to each process that was started. May be empty.
  std::function<void(const std::shared_ptr<grpc::Channel>&)> OnStart;
};

/// Makes back ends that are processes of their own. `tracer` must outlive them.
backendplugin::PluginFactoryFunc NewFactory(PluginDescriptor descriptor, tracing::Tracer& tracer);

}  // namespace lumeris::grpcplugin
