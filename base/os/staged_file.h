#pragma once

#include <optional>

#include "base/os/file.h"

namespace lumeris::os {

struct Owner {
  unsigned User = 0;
  unsigned Group = 0;
};

struct Staging {
  /// As in chmod, whatever the umask. Without it the file gets 0644 less the umask.
  std::optional<unsigned> Permissions;
  std::optional<Owner> NewOwner;
  /// Of the staging file, which lies beside its target. Writers that share a name must take turns. Without one each
  /// takes the target's with a random end.
  std::string Name;
};

/// A file in the making, which takes its target's place at once and whole, or vanishes. Readers of the target find the
/// old content or the new one, also after the machine has lost its power.
class StagedFile {
 public:
  /// A file that was left over under the staging file's name is removed, and a link there is not followed.
  static Result<StagedFile> Create(std::string_view target, const Staging& staging = {});
  StagedFile(StagedFile&& other) noexcept
      : file(std::move(other.file)), target(std::move(other.target)), staged(std::exchange(other.staged, false)) {}
  StagedFile& operator=(StagedFile&&) = delete;
  ~StagedFile();

  /// Writes its whole content to the disk, once, and describes the finished file.
  Result<FileInfo> Fill(std::string_view content);

  /// Replaces the target. That takes no time, so it may happen under a lock.
  Result<> Publish();

 private:
  StagedFile(File file, std::string_view target) : file(std::move(file)), target(target) {}

  File file;
  std::string target;
  bool staged = true;
};

/// Replaces a file by a `StagedFile`, or makes it, and syncs its folder too: what has succeeded lasts. Only a failure
/// of that last step comes after the file was replaced.
Result<> ReplaceFile(std::string_view path, std::string_view content, const Staging& staging = {});

}  // namespace lumeris::os
