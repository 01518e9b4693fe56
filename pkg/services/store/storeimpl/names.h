#pragma once

#include <string_view>

#include "base/text/strings.h"

namespace lumeris::store {

// The names of the roots that the server itself brings.
inline constexpr std::string_view RootPublicStatic = "public-static";
inline constexpr std::string_view RootDevEnv = "devenv";
inline constexpr std::string_view RootContent = "content";
inline constexpr std::string_view RootResources = "resources";
inline constexpr std::string_view RootSystem = "system";

/// "a" and "b/c" for "a/b/c" and "/a/b/c".
inline text::Halves SplitFirstSegment(std::string_view path) {
  const std::string_view rest = text::TrimPrefix(path, "/");
  return rest.starts_with("/") ? text::Halves{.Before = rest} : text::Cut(rest, "/");
}

/// Access is decided by a path as it is written, so it must have no second form that leads to the same place. Single
/// slashes at its ends do no harm.
inline bool HasEmptySegment(std::string_view path) {
  return path.contains("//");
}

}  // namespace lumeris::store
