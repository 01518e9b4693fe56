#pragma once

#include "base/tasks/group.h"
#include "base/tasks/keyed_mutex.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/registry/registry.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::plugins::process {

/// Starts and stops the back ends of plug-ins, and starts those processes again that end by themselves. Those of
/// different plug-ins never wait for each other. Safe to use from any thread.
class Manager final : public lumeris::registry::BackgroundService {
 public:
  Manager(const registry::InMemory& pluginRegistry, tasks::Clock& clock)
      : pluginRegistry(pluginRegistry), clock(clock) {}

  /// Whether the plug-in has a back end that nobody else starts.
  static bool Manages(const Plugin& plugin);

  /// Does nothing for a plug-in that it doesn't manage. Fails once `Run` has stopped the plug-ins.
  Result<> Start(const Context& ctx, const std::shared_ptr<Plugin>& plugin);

  /// For a back end that somebody else starts: from then on, its process is started again here.
  void Supervise(const std::shared_ptr<Plugin>& plugin);

  /// Stops the plug-in's back end for good. Once begun, there is no way back.
  Result<> Stop(Plugin& plugin);

  /// Waits for the end of the context, and then stops all registered plug-ins.
  Result<> Run(const Context& ctx) override;

 private:
  Result<> KeepRunning(const Context& ctx, Plugin& plugin) const;

  const registry::InMemory& pluginRegistry;
  tasks::Clock& clock;
  const log::Logger logger = log::New("plugin.process.manager");
  tasks::KeyedMutex<std::string> changes;  ///< By the id of the plug-in that is being started or stopped.
  tasks::Group supervision{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::plugins::process
