#pragma once

// Between the package's callers and its back ends. Nothing outside the package needs this header.

#include <memory>

#include "pkg/infra/filestorage/filestorage.h"
#include "pkg/infra/log/log.h"

namespace lumeris::filestorage {

/// A path inside a back end: the root folder, then the caller's path without its leading "/". The caller's "/a/b" is
/// "/1/files/a/b" under the root "/1/files/", and "a/b" under the empty one; the caller's "/" is the root folder.
struct RootedPath {
  std::string Text;
};

/// The folder of a back end to which a storage confines its callers.
class RootFolder {
 public:
  /// `folder` is empty or ends with "/", which is added where it is missing.
  explicit RootFolder(std::string_view folder);

  /// In lower case, as the filters' SQL form needs it.
  const std::string& Text() const { return folder; }

  RootedPath Add(std::string_view callersPath) const;

  /// The caller's form. A trailing "/" stays.
  std::string Remove(const RootedPath& path) const;

 private:
  std::string folder;
};

/// A filter whose rules are written for the caller's paths, put to those of a back end.
class WrappedPathFilter {
 public:
  WrappedPathFilter(RootFolder root, PathFilterPtr filter) : root(std::move(root)), filter(std::move(filter)) {}

  /// With a further filter that must agree, unless that is null.
  WrappedPathFilter And(const PathFilterPtr& further) const;

  bool IsAllowed(const RootedPath& path) const;
  accesscontrol::SQLFilter AsSQLFilter(const migrator::Dialect& dialect) const;

 private:
  RootFolder root;
  PathFilterPtr filter;
};

/// A file or folder as a back end has it.
struct StoredFile {
  RootedPath Path;  ///< In the letter case of the first write; a folder's without a trailing "/".
  File Rest;        ///< Without `Name` and `FullPath`, which the wrapper makes of `Path`.
};

/// What to list of a folder.
struct ListQuery {
  bool Recursive = false;
  bool WithFiles = false;
  bool WithFolders = false;
  bool WithContents = false;
  WrappedPathFilter Filter;
  RootedPath After;     ///< Empty for the first page. It has not been validated.
  size_t PageSize = 0;  ///< At least 1.
};

struct StoredPage {
  std::vector<StoredFile> Files;
  bool HasMore = false;
  /// For a back end to which the last entry's path does not tell where to go on. It comes back at the end of `After`.
  std::string CursorMark{};

  /// The page of a listing that went on to one entry more than `pageSize`, if there was one.
  static StoredPage Of(std::vector<StoredFile> found, size_t pageSize);
};

/// Where files are kept: the operations of `FileStorage`, for paths that are valid, rooted and allowed. Called from any
/// thread.
class Backend {
 public:
  virtual ~Backend() = default;

  virtual Result<std::optional<StoredFile>> Get(const Context& ctx, const RootedPath& path,
                                                const GetFileOptions& options) = 0;
  virtual Result<> Delete(const Context& ctx, const RootedPath& path) = 0;

  /// Writes to `path`; the command's own is still the caller's.
  virtual Result<> Upsert(const Context& ctx, const RootedPath& path, const UpsertFileCommand& command) = 0;

  virtual Result<StoredPage> List(const Context& ctx, const RootedPath& folder, const ListQuery& query) = 0;
  virtual Result<> CreateFolder(const Context& ctx, const RootedPath& folder) = 0;

  /// Removes only the record of the folder itself.
  virtual Result<> DeleteEmptyFolder(const Context& ctx, const RootedPath& folder) = 0;

  /// Removes the folder with all that it holds, or nothing when `access` refuses some of that.
  virtual Result<> ForceDeleteFolder(const Context& ctx, const RootedPath& folder, const WrappedPathFilter& access) = 0;
};

/// The storage that validates, filters and roots every path before the back end sees it. A null filter allows all.
std::unique_ptr<FileStorage> NewWrapper(log::Logger logger, std::unique_ptr<Backend> backend, PathFilterPtr filter,
                                        std::string_view rootFolder);

}  // namespace lumeris::filestorage
