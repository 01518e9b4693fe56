#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"

namespace lumeris {
namespace accesscontrol {
class RoleRegistry;
}
namespace metrics {
class Catalogue;
}
namespace provisioning {
class ProvisioningService;
}
namespace setting {
struct Cfg;
}
}  // namespace lumeris

namespace lumeris::server {

struct Options {
  std::string PidFile;  ///< Empty: none is written.
};

/// The life of the running console: it prepares the start, runs the background services and stops them.
class Server {
 public:
  /// All of them outlive the server. When one is null, the start leaves out its step.
  struct Services {
    const setting::Cfg& Cfg;
    metrics::Catalogue& Metrics;
    registry::BackgroundServiceRegistry Background;
    registry::BackgroundService* PluginProcesses = nullptr;  ///< Asked to stop when all of `Background` have ended.
    accesscontrol::RoleRegistry* Roles = nullptr;
    provisioning::ProvisioningService* Provisioning = nullptr;
  };

  /// Writes the PID file, publishes the environment metric, registers the fixed roles and runs the start-up
  /// provisioners.
  static Result<std::unique_ptr<Server>> New(const Options& options, const Services& services);

  /// Starts every background service that is not disabled, tells the service manager once they are ready, and waits
  /// until all have ended. The first that fails stops the others, and its failure is returned. Called once.
  Result<> Run();

  /// Asks the services to stop and waits for `Run` to return, or fails when the context ends first.
  /// From any task; only the first call does anything.
  Result<> Shutdown(const Context& ctx, std::string_view reason);

  /// The process's exit status for what `Run` returned. Logs a failure.
  int ExitCode(const Result<>& outcome) const;

 private:
  explicit Server(const Services& services)
      : background(services.Background), pluginProcesses(services.PluginProcesses) {}

  Result<> WritePIDFile(const std::string& path) const;
  Result<> RunService(const Context& ctx, registry::BackgroundService& service) const;
  void NotifySystemd(std::string_view state) const;

  const log::Logger logger = log::New("server");
  const registry::BackgroundServiceRegistry background;
  registry::BackgroundService* const pluginProcesses;
  std::atomic<bool> shutdownBegun = false;
  tasks::Signal shutdownFinished;
  tasks::Group childRoutines;
};

}  // namespace lumeris::server
