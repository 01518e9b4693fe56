#include "pkg/util/filepath.h"

#include <algorithm>
#include <set>

#include "base/text/path.h"

namespace lumeris::util {
namespace {

constexpr std::string_view DistFolder = "dist";

/// Where an entry is: as reached from the root of the walk, and with the links on the way resolved.
struct Place {
  std::string Path;
  std::string ResolvedPath;

  Place Child(std::string_view name) const { return {path::Join(Path, name), path::Join(ResolvedPath, name)}; }
};

class Walker {
 public:
  Walker(WalkOptions options, const WalkFunc& visit) : options(options), visit(visit) {}

  Result<> Visit(const Place& place, const os::FileInfo& info) {
    const bool isLink = info.Kind == os::FileInfo::Type::Link;
    const Result<> verdict = visit(place.ResolvedPath, info, std::nullopt);
    if (!verdict) {
      return (info.IsDirectory() || isLink) && verdict.Is(ErrWalkSkipDir) ? Result<>() : verdict;
    }
    if (options.FollowLinks && isLink) {
      return FollowLink(place);
    }
    return info.IsDirectory() ? VisitContent(place, info) : Result<>();
  }

 private:
  Result<> FollowLink(const Place& link) {
    if (!TRY(os::Stat(link.ResolvedPath)).IsDirectory()) {
      return {};
    }
    const std::string target = TRY(os::RealPath(link.ResolvedPath));
    if (options.DetectLinkLoops && !followed.insert(target).second) {
      return errors::Format("potential symLink infinite loop, path: %v, link to: %v", link.ResolvedPath, target);
    }
    const os::FileInfo info = TRY(os::StatLink(target));
    return Visit({link.Path, target}, info);
  }

  Result<> VisitContent(const Place& directory, const os::FileInfo& info) {
    // Reading by the unresolved path lets the system's own limit on links end a loop that nobody detects.
    const auto entries = TRY_OR(os::ReadDirectory(directory.Path), visit(directory.ResolvedPath, info, error));
    const auto isDist = [](const os::FileInfo& entry) { return entry.IsDirectory() && entry.Name == DistFolder; };
    if (std::any_of(entries.begin(), entries.end(), isDist)) {
      return Visit(directory.Child(DistFolder), info);
    }
    for (const os::FileInfo& entry : entries) {
      TRY(Visit(directory.Child(entry.Name), entry));
    }
    return {};
  }

  WalkOptions options;
  const WalkFunc& visit;
  std::set<std::string> followed;
};

}  // namespace

Result<> Walk(std::string_view root, WalkOptions options, const WalkFunc& visit) {
  const os::FileInfo info = TRY(os::StatLink(root));
  return Walker(options, visit).Visit({std::string(root), std::string(root)}, info);
}

std::string CleanRelativePath(std::string_view relative) {
  const std::string rooted = path::Join("/", relative);
  return rooted == "/" ? "." : rooted.substr(1);
}

}  // namespace lumeris::util
