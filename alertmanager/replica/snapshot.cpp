/*
 * Loads and saves the file of a state; with an empty path both do nothing and succeed.
 */
#include "alertmanager/replica/snapshot.h"

#include "alertmanager/cluster/cluster_peer.h"
#include "base/os/staged_file.h"

namespace lumeris::alertmanager::replica {

Result<std::string> ReadSnapshot(const std::string& path) {
  if (path.empty()) {
    return std::string();
  }
  Result<std::string> content = os::ReadFile(path);
  // Other read errors reach the caller.
  return content.Is(os::ErrNotExist) ? std::string() : content;
}

Result<size_t> WriteSnapshot(const std::string& path, const cluster::State& state) {
  if (path.empty()) {
    return 0;
  }
  // Marshalled first, so that a failure here leaves the previous file untouched.
  const std::string content = TRY(state.MarshalBinary());
  TRY(os::ReplaceFile(path, content));
  return content.size();
}

}  // namespace lumeris::alertmanager::replica
