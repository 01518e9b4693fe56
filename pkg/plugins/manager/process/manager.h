#pragma once

#include "base/tasks/mutex.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/plugin.h"

namespace lumeris::plugins::process {

/// Starts and stops the back ends of plug-ins, one at a time. Safe to use from any thread.
class Manager {
 public:
  /// Does nothing for a plug-in whose back end somebody else starts, or that has none.
  Result<> Start(const Context& ctx, const std::shared_ptr<Plugin>& plugin);

  /// For good.
  Result<> Stop(const Context& ctx, Plugin& plugin);

 private:
  const log::Logger logger = log::New("plugin.process.manager");
  tasks::Mutex mutex;
};

}  // namespace lumeris::plugins::process
