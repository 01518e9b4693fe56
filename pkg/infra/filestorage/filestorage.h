#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/time/time.h"
#include "pkg/infra/filestorage/path_filter.h"

/// A tree of files and folders with absolute, "/"-separated paths, kept in the database (db_storage.h) or in a bucket
/// (blob_storage.h).
namespace lumeris::filestorage {

inline constexpr std::string_view DirectoryMimeType = "directory";
inline constexpr int DefaultPageSize = 100;

using PropertyMap = std::map<std::string, std::string>;

struct FileMetadata {
  std::string Name;      ///< The last part of the path.
  std::string FullPath;  ///< In the letter case of the first write.
  std::string MimeType;
  Time Modified;
  Time Created;
  int64_t Size = 0;
  PropertyMap Properties;
};

struct File : FileMetadata {
  std::string Contents;  ///< Empty unless they were asked for.

  bool IsFolder() const { return MimeType == DirectoryMimeType; }
};

struct UpsertFileCommand {
  std::string Path;

  // These three are stored only by the database. There, a file that exists takes those that are not empty, and only
  // together with new contents.
  std::string MimeType;  ///< When empty, contents get the type of the path's extension.
  std::string CacheControl;
  std::string ContentDisposition;

  /// Absent leaves the stored contents alone.
  std::optional<std::string> Contents;
  /// They replace all stored properties. Absent leaves those alone; so does empty in the database, but not in a bucket.
  std::optional<PropertyMap> Properties;
};

struct GetFileOptions {
  bool WithContents = false;
};

struct ListOptions {
  bool Recursive = false;
  bool WithFiles = false;  ///< Asking for neither files nor folders lists files.
  bool WithFolders = false;
  bool WithContents = false;
  PathFilterPtr Filter;  ///< Narrows the storage's own filter. May be null.
};

struct Paging {
  std::string After;  ///< The `LastPath` of the previous page; empty for the first.
  int First = 0;      ///< The size of the page; `DefaultPageSize` when 0 or less.
};

struct ListResponse {
  std::optional<std::vector<File>> Files;  ///< Present in every answer of `List`.
  bool HasMore = false;
  /// The cursor for the next page: the last entry's `FullPath`, with a mark behind it when that is a file which has the
  /// name of a folder and more follows. Empty for an empty page.
  std::string LastPath;
};

/// The form for logs. The response may be null.
std::string String(const ListResponse* response);

struct DeleteFolderOptions {
  bool Force = false;          ///< Deletes all that the folder holds, or nothing when a filter refuses some of it.
  PathFilterPtr AccessFilter;  ///< Narrows the storage's own filter. May be null.
};

/// Safe to use from any thread. Destroying a storage closes its back end.
///
/// Paths ignore letter case. Every operation fails for a path that `ValidatePath` (paths.h) refuses. A path that the
/// storage's filter refuses is not found and not listed; `Upsert`, `Delete` and `CreateFolder` succeed for it and do
/// nothing, so a caller who must report a refusal asks the filter first.
class FileStorage {
 public:
  virtual ~FileStorage() = default;

  /// Nothing when there is no such file. A folder is no file.
  virtual Result<std::optional<File>> Get(const Context& ctx, std::string_view path,
                                          const GetFileOptions& options = {.WithContents = true}) = 0;

  /// A missing file is fine.
  virtual Result<> Delete(const Context& ctx, std::string_view path) = 0;

  /// Creates the missing folders above the file first. Fails for "/".
  virtual Result<> Upsert(const Context& ctx, UpsertFileCommand command) = 0;

  /// In the order of the paths, a folder directly followed by what it holds. The path of a file lists that file, and a
  /// missing one nothing.
  virtual Result<ListResponse> List(const Context& ctx, std::string_view folderPath, const Paging& paging = {},
                                    const ListOptions& options = {}) = 0;

  /// With the missing folders above it. One that exists is fine.
  virtual Result<> CreateFolder(const Context& ctx, std::string_view path) = 0;

  /// Fails for a folder that the filters refuse and, without `Force`, for one in which the storage lists anything.
  virtual Result<> DeleteFolder(const Context& ctx, std::string_view path, const DeleteFolderOptions& options = {}) = 0;
};

}  // namespace lumeris::filestorage
