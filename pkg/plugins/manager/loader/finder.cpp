/*
 * Walks the given folders and collects the absolute paths of plug-in manifests. Folders that are
 * missing or can't be read are logged and passed over, while other errors end the search. Entries
 * are filtered during the walk, by name and, for hidden plug-ins, by the last two folders of the
 * path.
 */
#include "pkg/plugins/manager/loader/finder.h"

#include <algorithm>

#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/infra/fs/exists.h"
#include "pkg/plugins/storage/fs.h"
#include "pkg/util/filepath.h"

namespace lumeris::plugins::loader {
namespace {

/// The last two folders of a path.
struct Location {
  std::string_view Parent;
  std::string_view Folder;

  bool operator==(const Location&) const = default;
};

constexpr Location Hidden[] = {
    {"datasource", "alertmanager"},
    {"datasource", "cloud-monitoring"},
    {"datasource", "cloudwatch"},
    {"datasource", "zephrinlog"},
    {"datasource", "jaeger"},
    {"datasource", "strevo"},
    {"datasource", "zipkin"},
    {"datasource", "zephrin-azure-monitor-datasource"},
    {"panel", "canvas"},
    {"panel", "geomap"},
    {"panel", "news"},
    {"panel", "logs"},
    {"panel", "nodeGraph"},
    {"panel", "traces"},
    {"panel", "welcome"},
};

bool IsHidden(std::string_view manifest) {
  // Only the last two folders count, wherever they are: "/a/panel/news/plugin.json" gives "panel"
  // and "news" and is hidden, "/a/news/plugin.json" is not.
  const std::string folder = path::Dir(manifest);
  const std::string parent = path::Dir(folder);
  return std::ranges::count(Hidden, Location{path::Base(parent), path::Base(folder)}) != 0;
}

}  // namespace

Result<std::vector<std::string>> Finder::Find(const std::vector<std::string>& folders) const {
  std::vector<std::string> manifests;
  for (const std::string& folder : folders) {
    const Result<bool> exists = fs::Exists(folder);
    if (!exists.Ok()) {
      logger.Warn("Error occurred when checking if plugin directory exists", "path", folder, "err", exists.Err());
    }
    // A check that failed counts as "doesn't exist", so such a folder is logged twice and skipped.
    if (!exists.Or(false)) {
      logger.Warn("Skipping finding plugins as directory does not exist", "path", folder);
      continue;
    }

    const std::string root = TRY(os::AbsolutePath(folder));
    const auto visit = [&](const std::string& path, const os::FileInfo& info,
                           const std::optional<Error>& error) -> Result<> {
      if (error) {
        if (error->Is(os::ErrNotExist)) {
          logger.Error("Couldn't scan directory since it doesn't exist", "pluginDir", root, "err", *error);
          return {};
        }
        if (error->Is(os::ErrPermission)) {
          logger.Error("Couldn't scan directory due to lack of permissions", "pluginDir", root, "err", *error);
          // Success lets the walk go on with the remaining entries; an error returned from here
          // would end `Find` for all folders.
          return {};
        }
        return errors::Format("filepath.Walk reported an error for %q: %w", path, *error);
      }
      // Keeps versions that are still being written from being loaded. A regular file with such a
      // name is no reason to skip anything.
      if ((info.Name == "node_modules" || info.Name.ends_with(storage::PartialSuffix)) && !info.IsRegular()) {
        return util::ErrWalkSkipDir;
      }
      if (info.Name == "plugin.json" && !info.IsDirectory() && !IsHidden(path)) {
        // Overlapping folders can yield the same path twice; the loader drops the repetition.
        manifests.push_back(path);
      }
      return {};
    };
    TRY(util::Walk(root, {.FollowLinks = true, .DetectLinkLoops = true}, visit));
  }
  return manifests;
}

}  // namespace lumeris::plugins::loader
