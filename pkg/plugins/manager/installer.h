/*
 * Adds and removes plug-ins by id on a server that runs. `Add` and `Remove` are the way in; the
 * private steps pass on archives that the storage has extracted and the plug-ins that the loader
 * makes of them. The steps are const, yet they can change the registry and the loader, which are
 * held by reference.
 */
#pragma once

#include "base/tasks/mutex.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/installer.h"
#include "pkg/plugins/storage/fs.h"

// clang-format off
namespace lumeris {
namespace plugins { class Plugin; }
namespace plugins::loader { class Loader; }
namespace plugins::registry { class InMemory; }
namespace plugins::repo { class Manager; }
}  // namespace lumeris
// clang-format on

namespace lumeris::plugins::manager {

/// After an update that fails, the version that was there runs again. It also fails when a back end that ran before
/// doesn't run any more.
class PluginInstaller final : public Installer {
 public:
  PluginInstaller(const repo::Manager& pluginRepo, const storage::FS& pluginStorage, registry::InMemory& pluginRegistry,
                  loader::Loader& pluginLoader)
      : pluginRepo(pluginRepo),
        pluginStorage(pluginStorage),
        pluginRegistry(pluginRegistry),
        pluginLoader(pluginLoader) {}

  Result<> Add(const Context& ctx, std::string_view pluginID, std::string_view version,
               const CompatOpts& options) override;
  Result<> Remove(const Context& ctx, std::string_view pluginID) override;

 private:
  class Replacement;
  using Extracted = std::vector<storage::ExtractedPluginArchive>;

  Result<zip::Archive> FetchUpdate(const Context& ctx, const Plugin& installed, std::string_view version,
                                   const CompatOpts& options) const;
  // The list of dependencies is an out-parameter because a failed `Result<>` carries no value:
  // what was put there before the failure stays known to the caller.
  Result<> LoadWithDependencies(const Context& ctx, const storage::ExtractedPluginArchive& extracted,
                                const Replacement* replacement, const CompatOpts& options,
                                Extracted& dependencies) const;
  Result<std::vector<std::shared_ptr<Plugin>>> Load(const Context& ctx, const std::vector<std::string>& paths) const;
  Result<> CheckUnoccupied(std::string_view pluginID, const Plugin* replaced) const;

  // These four are borrowed. Whoever makes the installer must keep them alive for longer than it,
  // for instance by declaring them before it.
  const repo::Manager& pluginRepo;
  const storage::FS& pluginStorage;
  registry::InMemory& pluginRegistry;
  loader::Loader& pluginLoader;
  tasks::Mutex mutex;
  const log::Logger logger = log::New("plugin.installer");
};

}  // namespace lumeris::plugins::manager
