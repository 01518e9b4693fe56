#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/infra/log/log.h"

namespace lumeris::alertmanager::cluster {
class State;
}

namespace lumeris::ngalert::notifier {

/// What an organisation's alert manager keeps over a restart, by these names: in the key-value store, and, for the
/// moment of the start, as files in the working directory.
inline constexpr std::string_view NotificationLogFilename = "notifications";
inline constexpr std::string_view SilencesFilename = "silences";

inline constexpr std::string_view KVNamespace = "alertmanager";

/// The folder in the data path that holds the working directories, each named by its organisation's id.
std::string WorkingDirsPath(std::string_view dataPath);

class FileStore {
 public:
  FileStore(int64_t orgID, kvstore::KVStore& store, std::string_view dataPath);

  struct StateFile {
    std::string Path;
    bool IsSaved = false;                  ///< It was written from the key-value store.
    std::optional<std::string> Unwritten;  ///< The state itself, in place of a path, if the disk refuses the file.
  };
  /// Where the state of that name can be read. Without a saved one, a file may be there all the same. If the server may
  /// not even look for that, the state is empty.
  Result<StateFile> FilepathFor(const Context& ctx, std::string_view filename) const;

  /// Saves the state, and returns how many bytes it has. Before that the state takes in what is saved and new to it:
  /// other instances save here too, and may know what this one was never told.
  Result<size_t> Persist(const Context& ctx, std::string_view filename, alertmanager::cluster::State& state) const;

  /// Removes the working directory.
  void CleanUp() const;

  const std::string& WorkingDirPath() const { return workingDirPath; }

 private:
  Result<> WriteFileToDisk(const std::string& path, std::string_view content) const;

  const kvstore::NamespacedKVStore kv;
  const std::string workingDirPath;
  const log::Logger logger;
};

}  // namespace lumeris::ngalert::notifier
