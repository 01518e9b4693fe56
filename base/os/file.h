#pragma once

// Files and folders. Failures carry a `SystemError` that names the operation and the path. A path that holds a NUL
// byte is refused, never cut short.

#include <string>
#include <vector>

#include "base/io/io.h"
#include "base/os/descriptor.h"
#include "base/os/error.h"
#include "base/time/time.h"

namespace lumeris::os {

struct FileInfo {
  enum class Type { Regular, Directory, Link, Other };

  std::string Name;  ///< The last element of the path.
  Type Kind = Type::Other;
  int64_t Size = 0;
  unsigned Permissions = 0;  ///< As in chmod: 0640.
  Time Modified;

  bool IsDirectory() const { return Kind == Type::Directory; }
  bool IsRegular() const { return Kind == Type::Regular; }
};

/// An open file, unbuffered, and not inherited by child processes.
class File final : public io::Reader, public io::Writer {
 public:
  /// For reading.
  static Result<File> Open(std::string_view path);

  /// With the flags of open(2); `permissions` count when the file is made, less the umask.
  static Result<File> Open(std::string_view path, int flags, unsigned permissions);

  /// For writing, made or emptied.
  static Result<File> Create(std::string_view path, unsigned permissions);

  /// For reading and writing, without a name, in the temporary folder; it vanishes when it is closed.
  static Result<File> CreateAnonymous();

  Result<size_t> Read(std::span<char> buffer) override;
  Result<> Write(std::string_view data) override;

  /// Reads without moving the position; 0 at the end.
  Result<size_t> ReadAt(std::span<char> buffer, int64_t offset) const;

  Result<> SeekTo(int64_t offset);

  /// Removes its content, and goes back to its start.
  Result<> Empty();

  Result<FileInfo> Stat() const;
  Result<> Sync();

  /// Closes it now, to learn of a failure that the destructor would keep to itself.
  Result<> Close();

  const std::string& Path() const { return path; }
  int GetDescriptor() const { return descriptor.Get(); }

 private:
  friend class Directory;

  File(Descriptor descriptor, std::string path) : descriptor(std::move(descriptor)), path(std::move(path)) {}

  Descriptor descriptor;
  std::string path;
};

Result<std::string> ReadFile(std::string_view path);
Result<> WriteFile(std::string_view path, std::string_view content, unsigned permissions = 0644);

Result<FileInfo> Stat(std::string_view path);

/// Like `Stat`, but describes a link instead of following it.
Result<FileInfo> StatLink(std::string_view path);

/// The entries of a folder in byte order of their names. Links are not followed.
Result<std::vector<FileInfo>> ReadDirectory(std::string_view path);

/// The names of a folder's entries, in byte order.
Result<std::vector<std::string>> ReadNames(std::string_view path);

/// The paths that a shell's pattern, such as "mail/*.txt", matches below a folder, in byte order. What can't be read
/// matches nothing.
std::vector<std::string> Glob(std::string_view folder, std::string_view pattern);

/// Makes a folder and the missing ones above it. One that exists is fine.
Result<> MakeDirectories(std::string_view path, unsigned permissions = 0755);

/// Removes a file or an empty folder.
Result<> Remove(std::string_view path);

/// Removes a file, or a folder with all that it holds. A missing one is fine.
Result<> RemoveAll(std::string_view path);

Result<> Rename(std::string_view from, std::string_view to);
Result<> ChangePermissions(std::string_view path, unsigned permissions);

/// The absolute path with every link resolved.
Result<std::string> RealPath(std::string_view path);

/// The path from the root, cleaned, without looking at the disk.
Result<std::string> AbsolutePath(std::string_view path);

Result<std::string> WorkingDirectory();

/// $TMPDIR, or /tmp.
std::string TemporaryDirectory();

}  // namespace lumeris::os
