#pragma once

#include <string>
#include <vector>

#include "pkg/infra/filestorage/filestorage.h"

namespace lumeris::filestorage::testkit {

using Paths = std::vector<std::string>;

inline const ListOptions Everything{.Recursive = true, .WithFiles = true, .WithFolders = true};

/// Makes a folder of each path that ends with "/", and of each other a file that holds its own path.
void Fill(FileStorage& storage, const Paths& paths);

/// The paths of a page, those of folders with a trailing "/".
Paths PathsOf(const ListResponse& page);

/// The paths of all pages. Throws when a page is too long, is short but not the last, or repeats a path.
Paths ListAll(FileStorage& storage, std::string_view folder = "/", const ListOptions& options = Everything,
              int pageSize = DefaultPageSize);

/// A file that must exist, with its contents.
File Read(FileStorage& storage, std::string_view path);

}  // namespace lumeris::filestorage::testkit
