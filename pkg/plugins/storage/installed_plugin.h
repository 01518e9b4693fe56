#pragma once

#include <optional>
#include <string>

#include "base/errors/result.h"
#include "pkg/plugins/models.h"

namespace lumeris::plugins::storage {

/// What a plugin.json says of a plug-in that need not be loaded.
struct InstalledPlugin {
  std::string ID;  ///< Empty when the file has none, and then it is no plug-in.
  plugins::Info Info;
  plugins::Dependencies Dependencies;
};
RECORD(InstalledPlugin);

/// Reads the plugin.json in a plug-in's folder; one in dist/ comes first. Nothing when neither can be read. A plug-in
/// without a version has "0.0.0".
Result<std::optional<InstalledPlugin>> ReadInstalled(const std::string& directory);

}  // namespace lumeris::plugins::storage
