#pragma once

#include <functional>
#include <map>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/models.h"

namespace lumeris::zip {
class Archive;
}

namespace lumeris::plugins::storage {

/// The payload of the failure to write below the folder for plug-ins.
struct ErrPermissionDenied {
  std::string Path;

  std::string Text() const;
};

/// What has been installed.
struct ExtractedPluginArchive {
  std::string ID;  ///< As its plugin.json says.
  std::string Version;
  std::vector<Dependency> Dependencies;
  std::string Path;                    ///< Its folder.
  std::vector<std::string> Elsewhere;  ///< Its files outside of that, relative to the folder for plug-ins.
};

// How folders are called in the folder for plug-ins while an installation goes on, and after a crash.

/// Holds no whole plug-in, but one that is being extracted or deleted. A start passes it by.
inline constexpr std::string_view PartialSuffix = "~partial";
/// The version that is being replaced. A start finds it after the new one, and takes it if that can't be loaded.
inline constexpr std::string_view ReplacedSuffix = "~";

/// The folder into which plug-ins are installed. Safe to use from any thread.
class FS {
 public:
  FS(std::string pluginsDir, log::Logger logger) : pluginsDir(std::move(pluginsDir)), logger(std::move(logger)) {}

  using Acceptance = std::function<Result<>(const ExtractedPluginArchive&)>;

  /// Extracts an archive as the plug-in of that id, in place of what its folder holds. Members come without their
  /// topmost folder; one that lies in none lands directly in the folder for plug-ins. Nothing is written outside of
  /// that. After a failure nothing is left of it, and an earlier version is as it was.
  ///
  /// `accept` sees the plug-in in its place and can still refuse it. `earlier` is where the version lies that it
  /// replaces, if that may be another folder. Even if the process is killed meanwhile, one version is there as a whole.
  Result<ExtractedPluginArchive> Add(std::string_view id, const zip::Archive& archive, std::string_view earlier = "",
                                     const Acceptance& accept = nullptr) const;

  /// Takes back an `Add`.
  void Discard(const ExtractedPluginArchive& extracted) const;

  /// Where `Add` puts a plug-in.
  std::string InstallationDirectory(std::string_view id) const;

  /// Tells where a plug-in lies.
  void Register(std::string id, std::string directory);

  /// Fails when `Remove` would refuse the plug-in.
  Result<> CheckRemovable(std::string_view id) const { return RemovableDirectory(id).Status(); }

  /// Deletes the folder of a registered plug-in. Refuses one that isn't below the folder for plug-ins, or isn't a
  /// plug-in's.
  Result<> Remove(std::string_view id);

 private:
  Result<> Extract(std::string_view id, const zip::Archive& archive, ExtractedPluginArchive& extracted) const;
  Result<> Replace(std::string_view id, std::string_view earlier, ExtractedPluginArchive& extracted,
                   const Acceptance& accept) const;
  void Report(const Result<>& cleaned) const;
  Result<std::string> RemovableDirectory(std::string_view id) const;

  const std::string pluginsDir;
  const log::Logger logger;
  mutable std::shared_mutex mutex;
  std::map<std::string, std::string, std::less<>> store;  ///< Folders by id.
};

}  // namespace lumeris::plugins::storage
