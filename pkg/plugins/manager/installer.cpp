#include "pkg/plugins/manager/installer.h"

#include <set>

#include "base/http/server.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/format.h"
#include "pkg/plugins/manager/loader/loader.h"
#include "pkg/plugins/repo/repo.h"

namespace lumeris::plugins::manager {
namespace {

/// For how long queries wait for a new version. One that doesn't say where it listens takes a minute to fail, and one
/// that asks this server for its own data while it starts would wait for itself.
constexpr Duration LongestWait = 10s;

}  // namespace

/// The time in which versions of a plug-in change places. It ends when one of them runs again.
class PluginInstaller::Replacement {
 public:
  Replacement(registry::InMemory& pluginRegistry, const registry::PluginRecord& replaced)
      : pluginRegistry(pluginRegistry), pluginID(replaced->ID) {
    Include(replaced);
  }
  Replacement(const Replacement&) = delete;
  Replacement& operator=(const Replacement&) = delete;
  ~Replacement() {
    for (const std::string& id : ids) {
      pluginRegistry.EndReplacement(id);
    }
  }

  /// To be called before a plug-in is stopped with all that came with it.
  void Include(const registry::PluginRecord& plugin) {
    if (pluginRegistry.Plugin(plugin->ID) == plugin && ids.insert(plugin->ID).second) {
      pluginRegistry.BeginReplacement(plugin->ID, tasks::DeadlineAfter(LongestWait));
      if (process::Manager::Manages(*plugin) && plugin->Client()->IsRunning()) {
        running.push_back(plugin->ID);
      }
    }
    for (const registry::PluginRecord& child : plugin->Children) {
      Include(child);
    }
  }

  /// Fails unless the new version is loaded, and runs as far as the old one did.
  Result<> Check(std::string_view version) const {
    if (!pluginRegistry.Plugin(pluginID)) {
      return errors::Format("version %s of plugin %s can't be loaded", version, pluginID);
    }
    for (const std::string& id : running) {
      const registry::PluginRecord successor = pluginRegistry.Plugin(id);
      if (successor && process::Manager::Manages(*successor) && !successor->Client()->IsRunning()) {
        return errors::Format("version %s of plugin %s can't be started", successor->Info.Version, id);
      }
    }
    return {};
  }

 private:
  registry::InMemory& pluginRegistry;
  const std::string pluginID;
  std::set<std::string> ids;
  std::vector<std::string> running;  ///< Those of the ids whose back ends ran.
};

Result<> PluginInstaller::Add(const Context& ctx, std::string_view pluginID, std::string_view version,
                              const CompatOpts& options) {
  TRY(CheckInstallableID(pluginID));
  const auto lock = TRY(mutex.Lock(ctx));
  // A caller who leaves doesn't leave half a plug-in behind.
  const http::DetachedScope detached(ctx);

  const registry::PluginRecord installed = pluginRegistry.Plugin(pluginID);
  if (installed && !installed->IsExternalPlugin()) {
    return ErrInstallCorePlugin;
  }
  TRY(CheckUnoccupied(pluginID, installed.get()));
  const zip::Archive archive = TRY(installed ? FetchUpdate(detached, *installed, version, options)
                                             : pluginRepo.GetPluginArchive(detached, pluginID, version, options));
  std::optional<Replacement> replacement;
  const auto load = [&](const storage::ExtractedPluginArchive& extracted) {
    Extracted dependencies;
    const Result<> loaded =
        LoadWithDependencies(detached, extracted, replacement ? &*replacement : nullptr, options, dependencies);
    if (!loaded) {
      for (const storage::ExtractedPluginArchive& each : dependencies) {
        pluginStorage.Discard(each);
      }
    }
    return loaded;
  };
  if (!installed) {
    return pluginStorage.Add(pluginID, archive, "", load).Status();
  }

  TRY(pluginStorage.CheckRemovable(pluginID));
  replacement.emplace(pluginRegistry, installed);
  Result<> updated = pluginLoader.Stop(installed);
  if (updated) {
    updated = pluginStorage.Add(pluginID, archive, installed->PluginDir, load).Status();
  }
  if (!updated) {
    // What came with another plug-in is loaded only together with that.
    const registry::PluginRecord parent = installed->Parent.lock();
    const registry::PluginRecord& root = parent ? parent : installed;
    replacement->Include(root);
    pluginLoader.Stop(root).Ignore();
    Load(detached, {root->PluginDir}).Ignore();
  }
  return updated;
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
  // Either folder may be known by a path that leads through symbolic links.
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

Result<> PluginInstaller::LoadWithDependencies(const Context& ctx, const storage::ExtractedPluginArchive& extracted,
                                               const Replacement* replacement, const CompatOpts& options,
                                               Extracted& dependencies) const {
  std::vector<std::string> paths{extracted.Path};
  for (const Dependency& dependency : extracted.Dependencies) {
    const bool isItself = pluginStorage.InstallationDirectory(dependency.ID) == extracted.Path;
    if (isItself || pluginRegistry.Plugin(dependency.ID)) {
      continue;
    }
    logger.Info(text::Format("Fetching %s dependencies...", dependency.ID));
    const zip::Archive fetched =
        TRY_OR(pluginRepo.GetPluginArchive(ctx, dependency.ID, dependency.Version, options),
               errors::Format("failed to download plugin %s from repository: %w", dependency.ID, error));
    TRY(CheckUnoccupied(dependency.ID, nullptr));
    dependencies.push_back(TRY(pluginStorage.Add(dependency.ID, fetched)));
    paths.push_back(dependencies.back().Path);
  }

  const auto loaded = TRY(Load(ctx, paths));
  const Result<> accepted = replacement != nullptr ? replacement->Check(extracted.Version) : Result<>();
  if (!accepted) {
    for (const registry::PluginRecord& plugin : loaded) {
      TRY(pluginLoader.Stop(plugin));
    }
  }
  return accepted;
}

Result<std::vector<std::shared_ptr<Plugin>>> PluginInstaller::Load(const Context& ctx,
                                                                   const std::vector<std::string>& paths) const {
  auto loaded = pluginLoader.Load(ctx, ClassExternal, paths);
  if (!loaded) {
    logger.Error("Could not load plugins", "paths", paths, "err", loaded.Err());
  }
  return loaded;
}

Result<> PluginInstaller::Remove(const Context& ctx, std::string_view pluginID) {
  const auto lock = TRY(mutex.Lock(ctx));
  return pluginLoader.Unload(ctx.Detached(), pluginID);
}

}  // namespace lumeris::plugins::manager
