#pragma once

#include <string>

#include "base/errors/error.h"
#include "pkg/plugins/models.h"

namespace lumeris::plugins {

/// The payload of a look-up's failure.
struct NotFoundError {
  std::string PluginID;

  std::string Text() const;  ///< "plugin with ID '...' not found"
};

struct DuplicateError {
  std::string PluginID;
  std::string ExistingPluginDir;

  std::string Text() const;  ///< "plugin with ID '...' already exists in '...'"
};

/// Why a plug-in's signature keeps it from being loaded.
struct SignatureError {
  std::string PluginID;
  plugins::SignatureStatus SignatureStatus;

  std::string Text() const;

  /// "signatureInvalid", "signatureModified", "signatureMissing" or "".
  std::string AsErrorCode() const;
};

inline constexpr errors::Named ErrInstallCorePlugin{"cannot install a Core plugin"};
inline constexpr errors::Named ErrUninstallCorePlugin{"cannot uninstall a Core plugin"};
inline constexpr errors::Named ErrPluginNotInstalled{"plugin is not installed"};

}  // namespace lumeris::plugins
