#pragma once

#include <string>

#include "base/errors/error.h"
#include "pkg/plugins/models.h"
#include "pkg/util/errutil/errutil.h"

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
inline constexpr errors::Named ErrUninstallOutsideOfPluginDir{
    "cannot uninstall a plugin outside of the plugins directory"};
inline constexpr errors::Named ErrPluginNotInstalled{"plugin is not installed"};

// What API clients are told when a back end can't be asked.
inline constexpr auto ErrPluginNotRegistered = errutil::NewBase(errutil::StatusNotFound, "plugin.notRegistered");
inline constexpr auto ErrPluginHealthCheck = errutil::NewBase(errutil::StatusInternal, "plugin.failedHealthCheck");
inline constexpr auto ErrPluginUnavailable = errutil::NewBase(errutil::StatusInternal, "plugin.unavailable");
inline constexpr auto ErrMethodNotImplemented =
    errutil::NewBase(errutil::StatusNotImplemented, "plugin.notImplemented");
inline constexpr auto ErrPluginDownstreamError =
    errutil::NewBase(errutil::StatusInternal, "plugin.downstreamError",
                     errutil::WithPublicMessage("An error occurred within the plugin"));

}  // namespace lumeris::plugins
