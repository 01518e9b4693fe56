#include "pkg/cmd/tessaly-cli/services/local_plugins.h"

#include "base/os/console.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/plugins/installer.h"

namespace lumeris::cli::services {

Result<InstalledPlugin> ReadPlugin(std::string_view pluginDir, std::string_view pluginName) {
  std::optional<InstalledPlugin> plugin = TRY(plugins::storage::ReadInstalled(path::Join(pluginDir, pluginName)));
  if (!plugin) {
    return errors::Format("Could not find dist/plugin.json or plugin.json on  %s in %s", pluginName, pluginDir);
  }
  if (plugin->ID.empty()) {
    return errors::Format("could not find plugin %s in %s", pluginName, pluginDir);
  }
  return std::move(*plugin);
}

std::vector<InstalledPlugin> GetLocalPlugins(std::string_view pluginDir) {
  std::vector<InstalledPlugin> found;
  for (const std::string& name : os::ReadNames(pluginDir).Or({})) {
    if (Result<InstalledPlugin> plugin = ReadPlugin(pluginDir, name)) {
      found.push_back(std::move(*plugin));
    }
  }
  return found;
}

Result<std::string> AnnounceRemoval(std::string_view pluginDir, std::string_view pluginName, bool debug) {
  TRY(plugins::CheckInstallableID(pluginName));
  os::Print("Removing plugin: %v\n", pluginName);
  std::string directory = path::Join(pluginDir, pluginName);
  TRY(os::Stat(directory));
  if (debug) {
    os::Print("Removing directory %v\n", directory);
  }
  return directory;
}

Result<> RemoveInstalledPlugin(std::string_view pluginDir, std::string_view pluginName, bool debug) {
  return os::RemoveAll(TRY(AnnounceRemoval(pluginDir, pluginName, debug)));
}

}  // namespace lumeris::cli::services
