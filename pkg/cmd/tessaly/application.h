#pragma once

#include "pkg/cmd/tessaly-server/commands/server.h"

namespace lumeris::tessaly {

/// Runs the command that the process's arguments name, and returns the exit status.
int RunApplication(const commands::Build& build, const std::vector<std::string>& arguments);

}  // namespace lumeris::tessaly
