#pragma once

#include <optional>
#include <string>
#include <vector>

#include "admin-tools/command/tool.h"
#include "suite/propertyfile/property_file.h"

// The files from which the programs of the suite take their settings.

namespace lumeris::command {

using propertyfile::Properties;

/// Each path is the value of the variable beside it, or else the usual one.
std::string VtrClientPath(const Folders& folders);         ///< VTR_CLIENT_FILE
std::string VtrConfigurationPath(const Folders& folders);  ///< VTR_CONFIGURATION_FILE
std::string VtrCustomizeFilePath(const Folders& folders);  ///< VTR_CUSTOMIZE_FILE

std::string SystemEnvPath(const Folders& folders);
std::string TessalyUserConfPath(const Folders& folders);  ///< Of the web console.

/// What the product's own files say, all in their usual places.
Result<Properties> LoadAllLumerisProperties(const Folders& folders);

// How the files of the two service accounts are left.
inline constexpr propertyfile::Attributes OwnedByArdentix{.User = "ardentix", .Group = "ardentix"};
inline constexpr propertyfile::Attributes OwnedByZephrin{.User = "zephrin", .Group = "zephrin"};

struct FileChange {
  std::string Path;
  Properties Values;
  propertyfile::Attributes Attributes = OwnedByArdentix;
};

/// The changes that let the product be found elsewhere. `publicUri` is where its gateway listens.
FileChange ChangeOfRootUrl(const Folders& folders, std::string_view publicUri);
FileChange ChangeOfHostInfo(const Folders& folders, std::string_view key, std::string_view value);
FileChange ChangeOfVtrUri(const Folders& folders, std::string_view vtrUri);

/// Everything that can be known to fail before the first of several changes is made: missing accounts and folders, and
/// values that no file can hold.
Result<> CheckChanges(const std::vector<FileChange>& changes);

/// Changes the file at once and whole, and then restores its security label.
Result<> MakeChange(const Tool& tool, const FileChange& change);

/// How long the console lets people be idle. While its file says nothing, the sign-on server is told the defaults; the
/// console then has limits of its own.
struct TimeoutConfig {
  Duration IdleTimeout = 20min;
  bool AutoRefresh = true;

  bool operator==(const TimeoutConfig&) const = default;
};

/// Nothing unless the console's file has both settings; the log says why.
std::optional<TimeoutConfig> ReadTimeoutConfig(const Tool& tool);
Result<> SaveTimeoutConfig(const Tool& tool, const TimeoutConfig& config);

/// Whether the product has been connected to a sign-on server.
bool IsRegisteredWithVTR(const Tool& tool);

/// Whether a sign-on server was installed on this machine together with the product.
bool IsLumerisOvf(const Tool& tool);

}  // namespace lumeris::command
