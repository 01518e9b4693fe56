#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pkg/plugins/storage/installed_plugin.h"

// The folder of plug-ins, while no server has it loaded.

namespace lumeris::cli::services {

using plugins::storage::InstalledPlugin;

Result<InstalledPlugin> ReadPlugin(std::string_view pluginDir, std::string_view pluginName);

/// By the names of their folders. What is no plug-in is left out.
std::vector<InstalledPlugin> GetLocalPlugins(std::string_view pluginDir);

/// Prints that a plug-in is removed, and returns its folder. Fails without such a folder and for an invalid name.
Result<std::string> AnnounceRemoval(std::string_view pluginDir, std::string_view pluginName, bool debug);

Result<> RemoveInstalledPlugin(std::string_view pluginDir, std::string_view pluginName, bool debug);

}  // namespace lumeris::cli::services
