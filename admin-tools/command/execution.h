#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "admin-tools/command/tool.h"

// Other programs, and the services of this machine.

namespace lumeris::command {

/// Runs a program to its end, without a shell and without input. The command line and what it writes go into the log.
/// Fails unless it ends with status 0, as in "systemctl restart vtrportal.service: exit status 1". What it has started
/// lives on.
Result<> ExecCommand(const Tool& tool, const std::vector<std::string>& command);

/// Like `ExecCommand`, but returns the exit status; -1 when it did not start, or was ended by a signal.
int ExecCommandGetExitCode(const Tool& tool, const std::vector<std::string>& command);

/// A unit of the service manager. Each change is told on standard output, and so is its failure.
class ServiceController {
 public:
  /// `serviceNameForLog` is what people read. The tool must outlive it.
  ServiceController(const Tool& tool, std::string serviceUnit, std::string serviceNameForLog)
      : tool(tool), serviceUnit(std::move(serviceUnit)), serviceNameForLog(std::move(serviceNameForLog)) {}

  /// A unit whose state can't be learnt is neither started nor stopped.
  bool IsStarted() const;
  bool IsStopped() const;

  Result<> Restart() const;
  Result<> RestartIfStarted() const;
  Result<> Start() const;
  Result<> Stop() const;

 private:
  struct Change;

  Result<> Make(const Change& change) const;

  const Tool& tool;
  const std::string serviceUnit;
  const std::string serviceNameForLog;
};

/// The web console.
ServiceController LumerisGuiServiceController(const Tool& tool);

/// All services of the product.
Result<> RestartArdentixLumeris(const Tool& tool);

/// The sign-on server that was installed on this machine.
Result<> RestartVestrane(const Tool& tool);

/// Gives a file the security label of its place. A failure is only logged.
void RestoreconIgnoreError(const Tool& tool, const std::string& filePath);

}  // namespace lumeris::command
