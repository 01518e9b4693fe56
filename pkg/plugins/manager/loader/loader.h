#pragma once

#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/plugins/error_resolver.h"
#include "pkg/plugins/manager/loader/finder.h"
#include "pkg/plugins/manager/loader/initializer.h"
#include "pkg/plugins/manager/process/manager.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/manager/signature/validator.h"
#include "pkg/plugins/storage/fs.h"

namespace lumeris::metrics {
class Catalogue;
}

namespace lumeris::plugins::loader {

/// What the loader works with.
struct Services {
  const config::Cfg& Cfg;
  registry::InMemory& Registry;
  BackendFactoryProvider BackEnds;
  signature::Calculator Signatures;
  process::Manager& Processes;
  storage::FS& Storage;
  metrics::Catalogue& Metrics;
};

/// Turns folders with plug-ins into registered, running plug-ins. Loads and unloads come one at a time.
class Loader final : public ErrorResolver {
 public:
  explicit Loader(const Services& services);

  /// Loads what lies in and below the folders. A plug-in that can't be read, whose id is taken or whose signature is
  /// refused is logged and left out. Returns all others, also those whose back end didn't start.
  Result<std::vector<std::shared_ptr<Plugin>>> Load(const Context& ctx, const Class& origin,
                                                    const std::vector<std::string>& folders);

  /// Stops a plug-in and all that came with it, as far as they are registered. Their folder stays.
  Result<> Stop(const std::shared_ptr<Plugin>& plugin);

  /// Stops an installed plug-in and all that came with it, and deletes its folder. `ErrPluginNotInstalled`,
  /// `ErrUninstallCorePlugin`.
  Result<> Unload(const Context& ctx, std::string_view id);

  /// The plug-ins that their signatures kept out.
  std::vector<LoadingError> PluginErrors() const override;

 private:
  using Found = std::vector<std::shared_ptr<Plugin>>;

  Found ReadPlugins(const Class& origin, const std::vector<std::string>& manifests) const;
  void CalculateSignatures(Found& plugins) const;
  bool MayLoad(Plugin& plugin);
  Result<> Register(const std::shared_ptr<Plugin>& plugin);
  void ReportStart(const Plugin& plugin, const Result<>& outcome) const;

  const Services services;
  const Finder pluginFinder;
  const Initializer pluginInitializer;
  const signature::Validator signatureValidator;
  const log::Logger logger = log::New("plugin.loader");
  mutable std::mutex mutex;
  std::map<std::string, SignatureError, std::less<>> refused;  ///< By id.
};

}  // namespace lumeris::plugins::loader
