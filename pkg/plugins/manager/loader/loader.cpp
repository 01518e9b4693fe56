/*
 * Turns folders into registered and started plug-ins, and takes them down again. `Load` reads the
 * manifests, works out signatures and parents, drops what may not load, and then initializes,
 * registers and starts the rest. `Unload` goes the other way: it stops the process, unregisters
 * the plug-in with its children and removes the files. Refusals are remembered by id under the
 * mutex, for `PluginErrors`.
 */
#include "pkg/plugins/manager/loader/loader.h"

#include <algorithm>
#include <set>

#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/text/path.h"
#include "pkg/infra/fs/exists.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/manager/loader/record.h"

namespace lumeris::plugins::loader {
namespace {

/// Plug-ins inside the folders of others belong to the outermost of those.
void LinkParents(const std::vector<std::shared_ptr<Plugin>>& plugins) {
  // The map has to be complete before the second loop, as a plug-in may be listed before the one
  // around it. Its keys are views of the `PluginDir` strings, which must not change meanwhile.
  std::map<std::string_view, std::shared_ptr<Plugin>> byDirectory;
  for (const auto& plugin : plugins) {
    byDirectory[plugin->PluginDir] = plugin;
  }
  for (const auto& plugin : plugins) {
    const std::string_view directory = plugin->PluginDir;
    // Tries the shortest prefix first, which finds the outermost plug-in. For "/p/app/panel/inner"
    // these are "/p", "/p/app" and "/p/app/panel"; if "/p/app" is a plug-in, the search ends
    // there. The full path is never tried, so no plug-in becomes its own parent.
    for (size_t end = directory.find('/', 1); end != directory.npos; end = directory.find('/', end + 1)) {
      if (const auto parent = byDirectory.find(directory.substr(0, end)); parent != byDirectory.end()) {
        plugin->Parent = parent->second;
        parent->second->Children.push_back(plugin);
        break;
      }
    }
  }
}

}  // namespace

Loader::Loader(const Services& services)
    : services(services), pluginInitializer(services.Cfg, services.BackEnds), signatureValidator(services.Cfg) {}

Result<std::vector<std::shared_ptr<Plugin>>> Loader::Load(const Context& ctx, const Class& origin,
                                                          const std::vector<std::string>& folders) {
  Found found = ReadPlugins(origin, TRY(pluginFinder.Find(folders)));
  // Signatures and parents must both be known before `MayLoad`, as a plug-in inside another can be
  // valid through its parent's signature.
  CalculateSignatures(found);
  LinkParents(found);
  // `found` keeps refused plug-ins alive too: their signatures count for the plug-ins inside them.
  Found plugins;
  std::ranges::copy_if(found, std::back_inserter(plugins), [this](const auto& plugin) { return MayLoad(*plugin); });

  for (const auto& plugin : plugins) {
    if (!plugin->IsRenderer() && !plugin->IsCorePlugin()) {
      const std::string module = path::Join(plugin->PluginDir, "module.js");
      if (!TRY(fs::Exists(module))) {
        logger.Warn("Plugin missing module.js", "pluginID", plugin->ID, "warning",
                    "Missing module.js, If you loaded this plugin from git, make sure to compile it.", "path", module);
      }
    }
    if (plugin->IsApp()) {
      SetDefaultNavigation(*plugin);
    }
    // Inside an app that was refused it has its own addresses, for the app's lead nowhere.
    if (const auto parent = plugin->Parent.lock();
        parent && parent->IsApp() && std::ranges::find(plugins, parent) != plugins.end()) {
      JoinApp(*plugin, *parent);
    }
  }

  for (const auto& plugin : plugins) {
    // All are initialized before the first is registered, so an error here returns without having
    // registered or started a plug-in of this call.
    TRY(pluginInitializer.Initialize(plugin));
    services.Metrics.SetPluginBuildInformation(plugin->ID, plugin->Type.String(), plugin->Info.Version,
                                               plugin->Signature.String());
  }
  // One plug-in that fails to start doesn't keep the others from starting.
  tasks::Group starts(ctx, tasks::Group::OnFailure::KeepGoing);
  for (const auto& plugin : plugins) {
    const Result<> registered = Register(plugin);
    if (!registered) {
      ReportStart(*plugin, registered);
    } else if (process::Manager::Manages(*plugin)) {
      // The failure is only logged, and the plug-in stays in the result. A caller that needs it
      // running has to look at its client. The copy of the shared pointer keeps the plug-in alive
      // for the task.
      starts.Start([this, plugin](const Context& starting) -> Result<> {
        ReportStart(*plugin, services.Processes.Start(starting, plugin));
        return {};
      });
    } else if (plugin->Client() != nullptr) {
      services.Processes.Supervise(plugin);
    }
  }
  // Waits for all starts, so when `Load` returns, each has either succeeded or been reported.
  if (const Result<> all = starts.Wait(); !all) {
    logger.Error("Could not start all plugins", "err", all.Err());
  }
  return plugins;
}

Loader::Found Loader::ReadPlugins(const Class& origin, const std::vector<std::string>& manifests) const {
  Found plugins;
  std::set<std::string> directories;
  for (const std::string& path : manifests) {
    logger.Debug("Loading plugin", "path", path);
    Result<JSONData> manifest = ReadManifest(path);
    if (!manifest) {
      logger.Warn("Skipping plugin loading as its plugin.json could not be read", "path", path, "err", manifest.Err());
      continue;
    }
    const std::string directory = path::Dir(path);
    // The same folder can come up twice when the folders searched overlap. The first manifest
    // wins.
    if (!directories.insert(directory).second) {
      logger.Warn("Skipping plugin loading as it's a duplicate", "pluginID", manifest->ID);
      continue;
    }
    // An id that is registered is passed over without an error, so an update has to unregister the
    // old version before it loads the new one. Two new folders with the same id both get past this
    // check, and `Registry.Add` decides about them later.
    if (services.Registry.Plugin(manifest->ID)) {
      logger.Debug("Skipping plugin as it's already installed", "plugin", manifest->ID);
      continue;
    }
    plugins.push_back(MakePlugin(std::move(*manifest), origin, directory));
  }
  return plugins;
}

void Loader::CalculateSignatures(Found& plugins) const {
  // A plug-in whose signature can't be worked out is dropped altogether. Unlike a refused one it
  // isn't kept for the plug-ins inside it, nor listed by `PluginErrors`.
  std::erase_if(plugins, [this](const auto& plugin) {
    Result<signature::Signature> signature = services.Signatures(*plugin);
    if (!signature) {
      logger.Warn("Could not calculate plugin signature state", "pluginID", plugin->ID, "err", signature.Err());
      return true;
    }
    plugin->Signature = signature->Status;
    plugin->SignatureType = signature->Type;
    plugin->SignatureOrg = signature->SigningOrg;
    plugin->SignedFiles = std::move(signature->Files);
    return false;
  });
}

bool Loader::MayLoad(Plugin& plugin) {
  const Result<> valid = signatureValidator.Validate(plugin);
  // Taken after the validation, so the mutex is held only while `refused` changes.
  const std::lock_guard lock(mutex);
  if (valid) {
    // A version that passes withdraws the refusal of an earlier one with the same id.
    refused.erase(plugin.ID);
    return true;
  }
  // Relies on `Validate` failing with a `SignatureError` and nothing else.
  const auto& refusal = *valid.Err().As<SignatureError>();
  logger.Warn("Skipping loading plugin due to problem with signature", "pluginID", plugin.ID, "status",
              refusal.SignatureStatus);
  refused.insert_or_assign(plugin.ID, refusal);
  return false;
}

Result<> Loader::Register(const std::shared_ptr<Plugin>& plugin) {
  // Comes first, so that the storage learns of a folder only once the registry has accepted the
  // plug-in.
  TRY(services.Registry.Add(plugin));
  if (!plugin->IsCorePlugin()) {
    logger.Info("Plugin registered", "pluginID", plugin->ID);
  }
  if (plugin->IsExternalPlugin()) {
    services.Storage.Register(plugin->ID, plugin->PluginDir);
  }
  return {};
}

void Loader::ReportStart(const Plugin& plugin, const Result<>& outcome) const {
  if (!outcome) {
    logger.Error("Could not start plugin", "pluginId", plugin.ID, "err", outcome.Err());
  }
}

Result<> Loader::Unload(const Context& /*ctx*/, std::string_view id) {
  const std::shared_ptr<Plugin> plugin = services.Registry.Plugin(id);
  if (!plugin) {
    return ErrPluginNotInstalled;
  }
  if (!plugin->IsExternalPlugin()) {
    return ErrUninstallCorePlugin;
  }
  // Asked before anything stops: a plug-in whose files can't be removed goes on running.
  TRY(services.Storage.CheckRemovable(id));
  // The files go last, when no process of the plug-in should need them any more.
  TRY(Stop(plugin));
  return services.Storage.Remove(id);
}

Result<> Loader::Stop(const std::shared_ptr<Plugin>& plugin) {
  // The plug-in may have been refused, and another one have its id.
  if (services.Registry.Plugin(plugin->ID) == plugin) {
    logger.Debug("Stopping plugin process", "pluginId", plugin->ID);
    // Stops before it unregisters, so a plug-in that fails to stop can still be found by its id.
    TRY(services.Processes.Stop(*plugin));
    TRY(services.Registry.Remove(plugin->ID));
    logger.Debug("Plugin unregistered", "pluginId", plugin->ID);
  }
  // Children are stopped even if this plug-in was never registered, as they may have been loaded
  // without it.
  for (const auto& child : plugin->Children) {
    TRY(Stop(child));
  }
  return {};
}

std::vector<LoadingError> Loader::PluginErrors() const {
  const std::lock_guard lock(mutex);
  std::vector<LoadingError> errors;
  // An id stays listed until a version of it passes `MayLoad`; `Unload` doesn't clear it.
  for (const auto& [id, refusal] : refused) {
    errors.push_back({.ErrorCode = refusal.AsErrorCode(), .PluginID = id});
  }
  return errors;
}

}  // namespace lumeris::plugins::loader
