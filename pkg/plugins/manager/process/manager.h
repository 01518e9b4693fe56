#pragma once

#include "base/tasks/group.h"
#include "base/tasks/mutex.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/registry/registry.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::plugins::process {

/// Starts and stops the back ends of plug-ins, one at a time, and starts those processes again that end by themselves.
/// Safe to use from any thread.
class Manager final : public lumeris::registry::BackgroundService {
 public:
  Manager(const registry::InMemory& pluginRegistry, tasks::Clock& clock)
      : pluginRegistry(pluginRegistry), clock(clock) {}

  /// Does nothing for a plug-in whose back end somebody else starts, or that has none. Fails once `Run` has stopped the
  /// plug-ins.
  Result<> Start(const Context& ctx, const std::shared_ptr<Plugin>& plugin);

  /// For good. Once begun, there is no way back.
  Result<> Stop(Plugin& plugin);

  /// Waits for the end of the context, and then stops all registered plug-ins.
  Result<> Run(const Context& ctx) override;

 private:
  Result<> KeepRunning(const Context& ctx, Plugin& plugin) const;

  const registry::InMemory& pluginRegistry;
  tasks::Clock& clock;
  const log::Logger logger = log::New("plugin.process.manager");
  tasks::Mutex mutex;
  tasks::Group supervision{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::plugins::process
