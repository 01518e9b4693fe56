#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// The files that the program carries: the default templates of notifications.
namespace lumeris::alertmanager::asset {

/// A tree of files in memory. Paths start at its root, with or without a "/", and never leave it. What doesn't exist is
/// `os::ErrNotExist`.
class FileSystem {
 public:
  /// The content of a file.
  Result<std::string_view> Open(std::string_view path) const;

  /// The names of a folder's entries in byte order.
  Result<std::vector<std::string>> ReadDirectory(std::string_view path) const;
};

inline constexpr FileSystem AssetFS;

}  // namespace lumeris::alertmanager::asset
