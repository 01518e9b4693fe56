#include "pkg/plugins/manager/installer.h"

#include "base/os/file.h"
#include "base/text/format.h"
#include "pkg/plugins/manager/loader/loader.h"
#include "pkg/plugins/repo/repo.h"

namespace lumeris::plugins::manager {

Result<> PluginInstaller::Add(const Context& ctx, std::string_view pluginID, std::string_view version,
                              const CompatOpts& options) {
  TRY(CheckInstallableID(pluginID));
  const auto lock = TRY(mutex.Lock(ctx));
  // A caller who leaves doesn't leave half a plug-in behind.
  const Context detached = ctx.Detached();

  const registry::PluginRecord installed = pluginRegistry.Plugin(pluginID);
  if (installed && !installed->IsExternalPlugin()) {
    return ErrInstallCorePlugin;
  }
  TRY(CheckUnoccupied(pluginID, installed.get()));
  const zip::Archive archive = TRY(installed ? FetchUpdate(detached, *installed, version, options)
                                             : pluginRepo.GetPluginArchive(detached, pluginID, version, options));
  if (installed) {
    TRY(pluginLoader.Unload(detached, pluginID));
  }

  Extracted extracted;
  Result<> added = ExtractWithDependencies(detached, pluginID, archive, options, extracted);
  if (added) {
    added = Load(detached, extracted);
  }
  if (!added) {
    for (const storage::ExtractedPluginArchive& each : extracted) {
      pluginStorage.Discard(each);
    }
  }
  return added;
}

Result<zip::Archive> PluginInstaller::FetchUpdate(const Context& ctx, const Plugin& installed, std::string_view version,
                                                  const CompatOpts& options) const {
  const Error duplicate = errors::Of(DuplicateError{installed.ID, installed.PluginDir});
  if (!version.empty() && version == installed.Info.Version) {
    return duplicate;
  }
  const repo::PluginDownloadOptions chosen =
      TRY(pluginRepo.GetPluginDownloadOptions(ctx, installed.ID, version, options));
  if (chosen.Version == installed.Info.Version) {
    return duplicate;
  }
  return pluginRepo.GetPluginArchiveByURL(ctx, chosen.PluginZipURL, chosen.Checksum, options);
}

/// What runs from the folder of a plug-in must not be replaced under it.
Result<> PluginInstaller::CheckUnoccupied(std::string_view pluginID, const Plugin* replaced) const {
  // Either may be known by a path that leads through links.
  const auto resolved = [](const std::string& folder) { return os::RealPath(folder).Or(folder) + "/"; };
  const std::string directory = resolved(pluginStorage.InstallationDirectory(pluginID));
  for (const registry::PluginRecord& plugin : pluginRegistry.Plugins()) {
    const bool goesWithIt =
        replaced != nullptr && (plugin.get() == replaced || plugin->Parent.lock().get() == replaced);
    if (!goesWithIt && resolved(plugin->PluginDir).starts_with(directory)) {
      return errors::Of(DuplicateError{plugin->ID, plugin->PluginDir});
    }
  }
  return {};
}

Result<> PluginInstaller::ExtractWithDependencies(const Context& ctx, std::string_view pluginID,
                                                  const zip::Archive& archive, const CompatOpts& options,
                                                  Extracted& extracted) const {
  extracted.push_back(TRY(pluginStorage.Add(pluginID, archive)));
  const std::vector<Dependency> dependencies = extracted.front().Dependencies;
  for (const Dependency& dependency : dependencies) {
    if (pluginRegistry.Plugin(dependency.ID)) {
      continue;
    }
    logger.Info(text::Format("Fetching %s dependencies...", dependency.ID));
    const zip::Archive fetched =
        TRY_OR(pluginRepo.GetPluginArchive(ctx, dependency.ID, dependency.Version, options),
               errors::Format("failed to download plugin %s from repository: %w", dependency.ID, error));
    TRY(CheckUnoccupied(dependency.ID, nullptr));
    extracted.push_back(TRY(pluginStorage.Add(dependency.ID, fetched)));
  }
  return {};
}

Result<> PluginInstaller::Load(const Context& ctx, const Extracted& extracted) const {
  std::vector<std::string> paths;
  for (const storage::ExtractedPluginArchive& each : extracted) {
    paths.push_back(each.Path);
  }
  const auto loaded = pluginLoader.Load(ctx, ClassExternal, paths);
  if (!loaded) {
    logger.Error("Could not load plugins", "paths", paths, "err", loaded.Err());
  }
  return loaded.Status();
}

Result<> PluginInstaller::Remove(const Context& ctx, std::string_view pluginID) {
  const auto lock = TRY(mutex.Lock(ctx));
  return pluginLoader.Unload(ctx.Detached(), pluginID);
}

}  // namespace lumeris::plugins::manager
