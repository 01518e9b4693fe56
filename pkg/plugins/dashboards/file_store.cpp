#include "pkg/plugins/dashboards/file_store.h"

#include <algorithm>

#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/util/filepath.h"

namespace lumeris::plugins::dashboards {
namespace {

Result<> RequireText(std::string_view argument, std::string_view name) {
  return text::TrimSpace(argument).empty() ? errors::Format("args.%s cannot be empty", name) : Result<>();
}

}  // namespace

Result<PluginPtr> FileStoreManager::Find(const Context& ctx, std::string_view pluginID) const {
  PluginPtr plugin = pluginStore.Plugin(ctx, pluginID);
  if (!plugin) {
    return errors::Of(NotFoundError{std::string(pluginID)});
  }
  return plugin;
}

Result<std::vector<std::string>> FileStoreManager::ListPluginDashboardFiles(const Context& ctx,
                                                                            std::string_view pluginID) const {
  TRY(RequireText(pluginID, "PluginID"));
  const PluginPtr plugin = TRY(Find(ctx, pluginID));
  std::vector<std::string> references;
  for (Includes& dashboard : plugin->DashboardIncludes()) {
    references.push_back(std::move(dashboard.Path));
  }
  return references;
}

Result<os::File> FileStoreManager::GetPluginDashboardFileContents(const Context& ctx, std::string_view pluginID,
                                                                  std::string_view fileReference) const {
  TRY(RequireText(pluginID, "PluginID"));
  TRY(RequireText(fileReference, "FileReference"));
  const PluginPtr plugin = TRY(Find(ctx, pluginID));
  if (std::ranges::count(plugin->DashboardIncludes(), fileReference, &Includes::Path) == 0) {
    return errors::New("plugin dashboard file not found");
  }
  return os::File::Open(path::Join(plugin->PluginDir, util::CleanRelativePath(fileReference)));
}

}  // namespace lumeris::plugins::dashboards
