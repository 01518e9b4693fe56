/*
 * Serves a fixed set of template files from a map in memory. Both lookups first bring the path
 * into the absolute, cleaned form that the map's keys have. Folders have no entries of their own:
 * ReadDirectory derives them from the paths of the files.
 */
#include "alertmanager/asset/asset.h"

#include <cerrno>
#include <map>
#include <set>

#include "base/os/error.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::alertmanager::asset {
namespace {

const std::map<std::string, std::string_view, std::less<>>& Files() {
  static const std::map<std::string, std::string_view, std::less<>> files{{
                                                                              "/templates/default.tmpl",
#include <alertmanager/asset/templates/default.tmpl.inc>
                                                                          },
                                                                          {
                                                                              "/templates/email.tmpl",
#include <alertmanager/asset/templates/email.tmpl.inc>
                                                                          }};
  return files;
}

// The slash goes in front before cleaning, so ".." can't climb above the root: "../templates"
// becomes "/templates".
std::string FromRoot(std::string_view path) {
  return path::Clean(text::Concat("/", path));
}

Error Missing(const std::string& path) {
  return errors::Of(os::SystemError{"open", path, ENOENT});
}

}  // namespace

Result<std::string_view> FileSystem::Open(std::string_view path) const {
  const std::string whole = FromRoot(path);
  const auto file = Files().find(whole);
  if (file == Files().end()) {
    return Missing(whole);
  }
  return file->second;
}

Result<std::vector<std::string>> FileSystem::ReadDirectory(std::string_view path) const {
  const std::string folder = FromRoot(path);
  std::set<std::string_view> names;
  for (const auto& [file, content] : Files()) {
    std::string_view rest = file;
    // The second prefix makes the folder match as a whole name: "/temp" leaves
    // "lates/default.tmpl", which has no slash in front. For the root the first prefix is empty,
    // or it would use up that slash.
    if (text::ConsumePrefix(rest, folder == "/" ? "" : folder) && text::ConsumePrefix(rest, "/")) {
      // Only the next part of the path counts, and the set merges repeats: for "/" both files give
      // "templates".
      names.insert(rest.substr(0, rest.find('/')));
    }
  }
  if (names.empty()) {
    return Missing(folder);
  }
  return std::vector<std::string>(names.begin(), names.end());
}

}  // namespace lumeris::alertmanager::asset
