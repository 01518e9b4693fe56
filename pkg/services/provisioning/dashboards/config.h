#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::provisioning::dashboards {

/// A provider: a directory of dashboard files, and what becomes of them.
struct Config {
  std::string Name;
  std::string Type;
  int64_t OrgID = 0;      ///< Once the files are checked, 0 stands for an organisation that doesn't exist.
  std::string Folder;     ///< The title of the folder for the dashboards; empty: the root.
  std::string FolderUID;  ///< For that folder, when it is made.
  json::Value Options;
  bool DisableDeletion = false;  ///< When a file disappears, its dashboard becomes an ordinary one.
  int64_t UpdateIntervalSeconds = 0;
  bool AllowUIUpdates = false;
};

/// What a configuration file says, whatever its version.
struct Configs {
  bool IsDeprecated = false;
  std::vector<Config> Providers;  ///< No two of one name.
};

Result<Configs> ParseConfigs(std::string_view text);

}  // namespace lumeris::provisioning::dashboards
