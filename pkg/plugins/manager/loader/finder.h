#pragma once

#include <string>
#include <vector>

#include "pkg/infra/log/log.h"

namespace lumeris::plugins::loader {

/// Finds manifests.
class Finder {
 public:
  /// The absolute paths of the files "plugin.json" in and below the folders, but for those of plug-ins that this server
  /// doesn't offer. A missing or unreadable folder is logged, and no failure.
  Result<std::vector<std::string>> Find(const std::vector<std::string>& folders) const;

 private:
  const log::Logger logger = log::New("plugin.finder");
};

}  // namespace lumeris::plugins::loader
