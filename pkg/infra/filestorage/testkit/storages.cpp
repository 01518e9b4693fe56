/*
 * Fills a storage with test data and reads it back, failing at once on an error or on a result
 * that breaks the paging rules. `ListAll` asks for page after page, has `PathsOf` turn each into
 * plain paths, and feeds the last path of one page into the next request.
 */
#include "pkg/infra/filestorage/testkit/storages.h"

#include <set>

#include "base/text/strings.h"

namespace lumeris::filestorage::testkit {

void Fill(FileStorage& storage, const Paths& paths) {
  for (const std::string& path : paths) {
    MUST(path.ends_with('/') ? storage.CreateFolder({}, text::TrimSuffix(path, "/"))
                             : storage.Upsert({}, {.Path = path, .Contents = path}));
  }
}

Paths PathsOf(const ListResponse& page) {
  Paths paths;
  for (const File& file : page.Files.value()) {
    paths.push_back(file.FullPath + (file.IsFolder() ? "/" : ""));
  }
  return paths;
}

Paths ListAll(FileStorage& storage, std::string_view folder, const ListOptions& options, int pageSize) {
  Paths all;
  std::set<std::string> seen;
  for (Paging paging{.First = pageSize};;) {
    const ListResponse page = MUST(storage.List({}, folder, paging, options));
    const Paths paths = PathsOf(page);
    // With 5 entries and a page size of 2, the pages must hold 2, 2 and 1. Only the first page may
    // be empty, as a later one was promised by `HasMore`.
    if (std::ssize(paths) > pageSize || (page.HasMore && std::ssize(paths) < pageSize) ||
        (paths.empty() && !all.empty())) {
      errors::Fail("a wrong page after %q: %s", paging.After, String(&page));
    }
    for (const std::string& path : paths) {
      // This also ends the loop when the cursor stands still.
      if (!seen.insert(path).second) {
        errors::Fail("%s is listed again after %q", path, paging.After);
      }
      all.push_back(path);
    }
    if (!page.HasMore) {
      return all;
    }
    paging.After = page.LastPath;
  }
}

File Read(FileStorage& storage, std::string_view path) {
  std::optional<File> file = MUST(storage.Get({}, path));
  if (!file) {
    errors::Fail("%s is not found", path);
  }
  return std::move(*file);
}

}  // namespace lumeris::filestorage::testkit
