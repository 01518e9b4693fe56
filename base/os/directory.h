#pragma once

#include <optional>

#include "base/os/file.h"

namespace lumeris::os {

/// An open folder, for writing what somebody else has named. Its operations follow no link below it and refuse "..", so
/// they never reach anything outside. Paths are relative to it.
class Directory {
 public:
  /// The way to the folder itself may lead through links.
  static Result<Directory> Open(std::string_view path);

  /// Makes a folder and the missing ones above it. One that exists is fine.
  Result<> MakeDirectories(std::string_view path, unsigned permissions = 0755) const;

  /// With the flags of open(2).
  Result<File> OpenFile(std::string_view path, int flags, unsigned permissions) const;

  Result<> MakeLink(std::string_view path, std::string_view target) const;

  /// Removes a file or a link.
  Result<> Remove(std::string_view path) const;

 private:
  Directory(Descriptor descriptor, std::string path) : descriptor(std::move(descriptor)), path(std::move(path)) {}

  struct Place;

  /// Makes what is missing on the way when it is told the permissions.
  Result<Directory> Descend(std::string_view relative, std::optional<unsigned> madeWith) const;
  Result<Place> Find(std::string_view relative) const;

  Descriptor descriptor;
  std::string path;
};

struct Directory::Place {
  Directory Folder;
  std::string Name;
};

}  // namespace lumeris::os
