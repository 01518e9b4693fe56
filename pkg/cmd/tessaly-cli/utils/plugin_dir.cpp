#include "pkg/cmd/tessaly-cli/utils/plugin_dir.h"

#include "base/os/console.h"
#include "base/os/file.h"
#include "base/text/path.h"

namespace lumeris::cli::utils {
namespace {

constexpr std::string_view Installed = "/opt/quorvex/ardentix_lumeris/tessaly/data/plugins";

}  // namespace

std::string GetZephrinPluginDir() {
  const Result<std::string> program = os::RealPath("/proc/self/exe");
  if (!program) {
    os::Print("Could not get executable path. Assuming non dev environment.failed to get executable path: %s",
              program.Err());
    return std::string(Installed);
  }
  const std::string folder = path::Dir(*program);
  const std::string above = path::Dir(folder);
  const std::string root = path::Base(folder) == "bin" ? above : path::Dir(above);
  return os::Stat(path::Join(root, "devenv")) ? path::Join(root, "data/plugins") : std::string(Installed);
}

}  // namespace lumeris::cli::utils
