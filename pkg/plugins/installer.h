#pragma once

#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/errors/result.h"

namespace lumeris::plugins {

/// What a plug-in must run with.
struct CompatOpts {
  std::string ZephrinVersion;  ///< The server's.
  std::string OS;              ///< "linux"
  std::string Arch;            ///< "amd64"
};

/// Fails unless the id can be the name of one folder.
Result<> CheckInstallableID(std::string_view pluginID);

/// Installs, updates and removes plug-ins while the server runs, one at a time. Safe to use from any thread.
class Installer {
 public:
  virtual ~Installer() = default;

  /// An empty version is the latest that fits. `ErrInstallCorePlugin`; `DuplicateError` when that version is installed.
  virtual Result<> Add(const Context& ctx, std::string_view pluginID, std::string_view version,
                       const CompatOpts& options) = 0;

  /// `ErrPluginNotInstalled`, `ErrUninstallCorePlugin`.
  virtual Result<> Remove(const Context& ctx, std::string_view pluginID) = 0;
};

}  // namespace lumeris::plugins
