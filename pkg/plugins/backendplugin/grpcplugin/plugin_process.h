#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/grpc/channel.h"
#include "base/os/child_process.h"
#include "base/tasks/group.h"
#include "pkg/plugins/backendplugin/grpcplugin/child_output.h"

namespace lumeris::grpcplugin {

/// The running executable of a plug-in, and the connection to it.
class PluginProcess {
 public:
  /// Waits until the plug-in listens. It is killed if it doesn't, or if the context ends first.
  static Result<std::unique_ptr<PluginProcess>> Connect(const Context& ctx, std::unique_ptr<os::ChildProcess> child,
                                                        const log::Logger& logger, grpc::ChannelOptions options);

  /// Breaks the connection, asks the process to end, and kills it after two seconds.
  ~PluginProcess();

  bool HasEnded() const { return child->HasEnded(); }
  const std::shared_ptr<grpc::Channel>& Channel() const { return channel; }

 private:
  PluginProcess(std::unique_ptr<os::ChildProcess> child, const log::Logger& logger)
      : child(std::move(child)), logger(logger), log(logger) {}

  Result<Endpoint> AwaitHandshake(const Context& ctx);

  const std::unique_ptr<os::ChildProcess> child;
  const log::Logger logger;
  ChildLog log;
  std::shared_ptr<grpc::Channel> channel;
  tasks::Group reading;
};

}  // namespace lumeris::grpcplugin
