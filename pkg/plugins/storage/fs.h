#pragma once

#include <map>
#include <shared_mutex>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "pkg/infra/log/log.h"

namespace lumeris::plugins::storage {

/// The folder into which plug-ins are installed. Safe to use from any thread.
class FS {
 public:
  FS(std::string pluginsDir, log::Logger logger) : pluginsDir(std::move(pluginsDir)), logger(std::move(logger)) {}

  /// Tells where a plug-in lies.
  void Register(std::string id, std::string directory);

  /// Fails when `Remove` would refuse the plug-in.
  Result<> CheckRemovable(std::string_view id) const { return RemovableDirectory(id).Status(); }

  /// Deletes the folder of a registered plug-in. Refuses one that isn't below the folder for plug-ins, or isn't a
  /// plug-in's.
  Result<> Remove(std::string_view id);

 private:
  Result<std::string> RemovableDirectory(std::string_view id) const;

  const std::string pluginsDir;
  const log::Logger logger;
  mutable std::shared_mutex mutex;
  std::map<std::string, std::string, std::less<>> store;  ///< Folders by id.
};

}  // namespace lumeris::plugins::storage
