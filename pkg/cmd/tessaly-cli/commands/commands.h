#pragma once

#include "base/flags/command.h"
#include "pkg/cmd/tessaly-server/commands/server.h"

namespace lumeris::cli::commands {

/// The command "cli", with which an installation is administered while its server may be down. `build` must outlive it.
flags::Command CLICommand(const lumeris::commands::Build& build);

}  // namespace lumeris::cli::commands
