#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/plugins/client.h"

namespace lumeris::backendplugin {

/// The back end of one plug-in: built into the server, or a process of its own. Safe to use from any thread.
class Plugin : public plugins::Client {
 public:
  virtual std::string_view PluginID() const = 0;
  virtual const log::Logger& Logger() const = 0;

  virtual Result<> Start(const Context& ctx) = 0;
  virtual Result<> Stop(const Context& ctx) = 0;

  /// Starts it again if it has ended by itself since it was started, and returns whether that was so. One that never
  /// got as far as running, or that was stopped, stays as it is.
  virtual Result<bool> Restart(const Context& ctx) = 0;

  /// Whether the server starts it with the plug-in. Otherwise whoever needs it does.
  virtual bool IsManaged() const = 0;

  /// False also for one that couldn't be started at all, since starting it again would not help.
  virtual bool Exited() const = 0;
  virtual bool IsRunning() const { return !Exited(); }

  /// From then on the plug-in counts as absent, and nothing starts it again.
  virtual Result<> Decommission() = 0;
  virtual bool IsDecommissioned() const = 0;
};

/// Makes the back end of a plug-in. `environment` has entries of the form "NAME=value" for its process.
using PluginFactoryFunc = std::function<Result<std::shared_ptr<Plugin>>(std::string pluginID, log::Logger logger,
                                                                        std::vector<std::string> environment)>;

}  // namespace lumeris::backendplugin
