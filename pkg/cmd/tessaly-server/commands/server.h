#pragma once

#include <span>
#include <string>
#include <vector>

namespace lumeris::commands {

/// What was fixed when the program was built.
struct Build {
  std::string Version;
  std::string Commit;
  std::string Branch;
  std::string Stamp;                      ///< Unix seconds, in decimal.
  std::vector<std::string> Dependencies;  ///< Each a library's name, a space and its version.
};

/// The "server" command: runs the console until a signal or a failure ends it, and returns the exit status.
int RunServer(const Build& build, std::span<const std::string> arguments);

}  // namespace lumeris::commands
