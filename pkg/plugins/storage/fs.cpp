#include "pkg/plugins/storage/fs.h"

#include <mutex>

#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/fs/exists.h"
#include "pkg/plugins/errors.h"
#include "pkg/plugins/installer.h"

namespace lumeris::plugins::storage {
namespace {

/// Without links, since a plug-in is found under the path that they lead to.
std::string Resolved(const std::string& folder) {
  return os::RealPath(folder).Or(path::Clean(folder));
}

}  // namespace

void FS::Register(std::string id, std::string directory) {
  const std::lock_guard lock(mutex);
  store.insert_or_assign(std::move(id), std::move(directory));
}

Result<std::string> FS::RemovableDirectory(std::string_view id) const {
  std::string directory;
  {
    const std::shared_lock lock(mutex);
    const auto found = store.find(id);
    if (found == store.end()) {
      return errors::Format("%s does not exist", id);
    }
    directory = Resolved(found->second);
  }
  if (!directory.starts_with(Resolved(pluginsDir) + "/")) {
    return ErrUninstallOutsideOfPluginDir;
  }
  // What can't be looked up counts as there.
  if (!fs::Exists(path::Join(directory, "plugin.json")).Or(true) &&
      !fs::Exists(path::Join(directory, "dist", "plugin.json")).Or(true)) {
    return errors::New("cannot recognize as plugin folder");
  }
  return directory;
}

Result<> FS::Remove(std::string_view id) {
  const std::string directory = TRY(RemovableDirectory(id));
  logger.Info(text::Concat("Uninstalling plugin ", directory));
  if (CheckInstallableID(id)) {
    // Or the next start would load what a crash has left there.
    Report(os::RemoveAll(text::Concat(InstallationDirectory(id), ReplacedSuffix)));
  }
  return os::RemoveAll(directory);
}

}  // namespace lumeris::plugins::storage
