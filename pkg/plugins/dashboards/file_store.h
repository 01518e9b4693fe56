#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/os/file.h"
#include "pkg/plugins/store.h"

namespace lumeris::plugins::dashboards {

/// The dashboards that plug-ins bring along as JSON files. `NotFoundError` for a plug-in that isn't there. Safe to use
/// from any thread.
class FileStoreManager {
 public:
  explicit FileStoreManager(const Store& pluginStore) : pluginStore(pluginStore) {}

  /// As the manifest names them, and in its order.
  Result<std::vector<std::string>> ListPluginDashboardFiles(const Context& ctx, std::string_view pluginID) const;

  /// Opens one of the files that the manifest names.
  Result<os::File> GetPluginDashboardFileContents(const Context& ctx, std::string_view pluginID,
                                                  std::string_view fileReference) const;

 private:
  Result<PluginPtr> Find(const Context& ctx, std::string_view pluginID) const;

  const Store& pluginStore;
};

}  // namespace lumeris::plugins::dashboards
