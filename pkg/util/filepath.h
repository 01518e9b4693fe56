#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/os/file.h"

namespace lumeris::util {

/// What a `WalkFunc` returns for a directory whose content it does not want, or for a link that it does not want
/// followed.
inline constexpr errors::Named ErrWalkSkipDir{"skip this directory"};

/// Called for each entry, and once more, with the error, for a directory that can't be read. Its failure ends the walk.
using WalkFunc =
    std::function<Result<>(const std::string& path, const os::FileInfo& info, const std::optional<Error>& error)>;

struct WalkOptions {
  /// A link to a directory is reported, and then walked under the path of its target.
  bool FollowLinks = false;
  /// Fails when a second link leads to the same directory.
  bool DetectLinkLoops = false;
};

/// Visits `root` and all below it, parents first and in the order of names. Of a directory that holds one named
/// "dist", as the sources of a built plug-in do, only that is visited.
Result<> Walk(std::string_view root, WalkOptions options, const WalkFunc& visit);

/// The path cleaned as if it began at a root, and relative to that: it can't climb out. "." when nothing is left.
std::string CleanRelativePath(std::string_view relative);

}  // namespace lumeris::util
