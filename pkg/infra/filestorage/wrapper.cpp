/*
 * Stands between callers and a back end: a caller's path is validated and put under the root
 * folder on the way in, and entries lose the root again on the way out. The public operations
 * begin with `Rooted`, `Get` and `List` share the look-up in `Find`, and `ForCaller` builds what
 * they return. A path that the filter refuses looks missing to `Get`, is a silent success in
 * `Delete`, `Upsert` and `CreateFolder`, and is an error in `DeleteFolder`.
 */
#include "pkg/infra/filestorage/wrapper.h"

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/services/accesscontrol/filter.h"

namespace lumeris::filestorage {
namespace {

class Wrapper final : public FileStorage {
 public:
  Wrapper(log::Logger logger, std::unique_ptr<Backend> wrapped, PathFilterPtr filter, std::string_view rootFolder)
      : logger(std::move(logger)), wrapped(std::move(wrapped)), root(rootFolder), filter(root, std::move(filter)) {}

  Result<std::optional<File>> Get(const Context& ctx, std::string_view path, const GetFileOptions& options) override {
    std::optional<StoredFile> found = TRY(Find(ctx, TRY(Rooted(path)), filter, options));
    if (!found) {
      return std::nullopt;
    }
    return ForCaller(std::move(*found));
  }

  Result<> Delete(const Context& ctx, std::string_view path) override {
    const RootedPath rooted = TRY(Rooted(path));
    return MayBeAFile(rooted, filter) ? wrapped->Delete(ctx, rooted) : Result<>();
  }

  Result<> Upsert(const Context& ctx, UpsertFileCommand command) override {
    const RootedPath rooted = TRY(Rooted(command.Path));
    // Tested before the filter, so writing to the root is an error even where the filter would
    // have dropped the write silently.
    if (command.Path == Delimiter) {
      return ErrPathEndsWithDelimiter;
    }
    if (!filter.IsAllowed(rooted)) {
      return {};
    }
    const std::string_view folder = GetParentFolderPath(command.Path);
    logger.Info("Creating folder before upserting file", "file", command.Path, "folder", folder);
    // The parent passes the filter on its own: where the file is allowed but its folder is
    // refused, no folder is made and the file is still written.
    TRY(CreateFolder(ctx, folder));
    // A type is derived just for new contents. A command without contents reaches the back end
    // with its type as given.
    if (command.Contents && command.MimeType.empty()) {
      command.MimeType = DetectContentType(command.Path, "");
    }
    return wrapped->Upsert(ctx, rooted, command);
  }

  Result<ListResponse> List(const Context& ctx, std::string_view folderPath, const Paging& paging,
                            const ListOptions& options) override {
    const RootedPath rooted = TRY(Rooted(folderPath));
    const ListQuery query = QueryOf(paging, options);
    StoredPage page = TRY(wrapped->List(ctx, rooted, query));
    if (page.Files.empty() && query.WithFiles) {
      // The path may be a file's. The listing has its answer already, so a failed look-up only means "no file".
      if (auto file = Find(ctx, rooted, query.Filter, {.WithContents = query.WithContents}).Or(std::nullopt)) {
        page.Files.push_back(std::move(*file));
      }
    }
    return ForCaller(std::move(page));
  }

  Result<> CreateFolder(const Context& ctx, std::string_view path) override {
    const RootedPath rooted = TRY(Rooted(path));
    return filter.IsAllowed(rooted) ? wrapped->CreateFolder(ctx, rooted) : Result<>();
  }

  Result<> DeleteFolder(const Context& ctx, std::string_view path, const DeleteFolderOptions& options) override {
    const RootedPath rooted = TRY(Rooted(path));
    // The storage's filter and the caller's must both agree. A forced removal hands the pair on,
    // to be applied to the contents as well.
    const WrappedPathFilter access = filter.And(options.AccessFilter);
    if (!access.IsAllowed(rooted)) {
      return errors::Format("delete folder unauthorized - no access to %s", rooted.Text);
    }
    if (options.Force) {
      return wrapped->ForceDeleteFolder(ctx, rooted, access);
    }
    const ListOptions anything{.Recursive = true, .WithFiles = true, .WithFolders = true};
    // One entry is enough to refuse. `options.AccessFilter` is not passed on, so entries which it
    // rejects still count as contents. A path that names a file is refused here too when `List`
    // finds that file.
    const ListResponse held = TRY(List(ctx, path, {.First = 1}, anything));
    if (!held.Files->empty()) {
      return errors::Format("folder %s is not empty - cant remove it", path);
    }
    return wrapped->DeleteEmptyFolder(ctx, rooted);
  }

 private:
  /// The one way from a caller's path to the back end.
  Result<RootedPath> Rooted(std::string_view path) const {
    if (const Result<> valid = ValidatePath(path); !valid) {
      logger.Error("Path failed validation", "path", path, "error", valid.Err());
      return valid.Err();
    }
    return root.Add(path);
  }

  /// Never the root, under whose path a back end may keep the record of that folder.
  bool MayBeAFile(const RootedPath& path, const WrappedPathFilter& access) const {
    return path.Text != root.Text() && access.IsAllowed(path);
  }

  // Answers the root and a refused path like a missing file, without asking the back end.
  Result<std::optional<StoredFile>> Find(const Context& ctx, const RootedPath& path, const WrappedPathFilter& access,
                                         const GetFileOptions& options) const {
    if (!MayBeAFile(path, access)) {
      return std::nullopt;
    }
    return wrapped->Get(ctx, path, options);
  }

  ListQuery QueryOf(const Paging& paging, const ListOptions& options) const {
    // Asking for neither files nor folders lists files, while asking for folders alone leaves
    // files out. An empty `After` must stay empty, because `Add` would turn it into the root
    // folder's path. A `First` of 0 or less becomes the default, so the cast gets no negative
    // number.
    return {.Recursive = options.Recursive,
            .WithFiles = options.WithFiles || !options.WithFolders,
            .WithFolders = options.WithFolders,
            .WithContents = options.WithContents,
            .Filter = filter.And(options.Filter),
            .After = paging.After.empty() ? RootedPath() : root.Add(paging.After),
            .PageSize = static_cast<size_t>(paging.First > 0 ? paging.First : DefaultPageSize)};
  }

  File ForCaller(StoredFile stored) const {
    File file = std::move(stored.Rest);
    file.FullPath = root.Remove(stored.Path);
    // Taken from the path without the root, so it has to follow the line above: "/1/files/a/b"
    // under "/1/files/" gives "/a/b" and then "b".
    file.Name = GetName(file.FullPath);
    return file;
  }

  ListResponse ForCaller(StoredPage page) const {
    std::vector<File> files;
    files.reserve(page.Files.size());
    for (StoredFile& stored : page.Files) {
      files.push_back(ForCaller(std::move(stored)));
    }
    // Read before `files` is moved away below. The caller sends this text back as `After`, where
    // `QueryOf` puts it under the root again with the mark still at its end.
    std::string lastPath = files.empty() ? "" : files.back().FullPath + page.CursorMark;
    return {.Files = std::move(files), .HasMore = page.HasMore, .LastPath = std::move(lastPath)};
  }

  const log::Logger logger;
  const std::unique_ptr<Backend> wrapped;
  // Must stay declared before `filter`, whose initialiser copies it: members are initialised in
  // the order of declaration.
  const RootFolder root;
  const WrappedPathFilter filter;
};

}  // namespace

RootFolder::RootFolder(std::string_view folder) : folder(AsPrefix(text::ToLower(folder))) {}

RootedPath RootFolder::Add(std::string_view callersPath) const {
  return {text::Concat(folder, text::TrimPrefix(callersPath, Delimiter))};
}

std::string RootFolder::Remove(const RootedPath& path) const {
  // A storage with a wider root may have written this one's folder with capitals.
  const size_t rootLength = text::AsciiStartsWithFold(path.Text, folder) ? folder.size() : 0;
  // A path outside the root is not cut, as `rootLength` is 0 for it.
  return Join({std::string_view(path.Text).substr(rootLength)});
}

WrappedPathFilter WrappedPathFilter::And(const PathFilterPtr& further) const {
  // Both filters are joined under the one root, so the further one also judges paths in the
  // caller's form.
  return {root, further ? AllOfPathFilter({filter, further}) : filter};
}

bool WrappedPathFilter::IsAllowed(const RootedPath& path) const {
  return filter->IsAllowed(root.Remove(path));
}

accesscontrol::SQLFilter WrappedPathFilter::AsSQLFilter(const migrator::Dialect& dialect) const {
  // `IsAllowed` takes the root off the path, whereas here the filter is told the root instead.
  return filter->AsSQLFilter(dialect, root.Text());
}

StoredPage StoredPage::Of(std::vector<StoredFile> found, size_t pageSize) {
  // The extra entry just proves that there is more. For a page size of 2, 3 entries give a page of
  // 2 with `HasMore`, and exactly 2 give a last page.
  const bool hasMore = found.size() > pageSize;
  if (hasMore) {
    found.resize(pageSize);
  }
  return {.Files = std::move(found), .HasMore = hasMore};
}

std::unique_ptr<FileStorage> NewWrapper(log::Logger logger, std::unique_ptr<Backend> backend, PathFilterPtr filter,
                                        std::string_view rootFolder) {
  // Replacing null here lets `WrappedPathFilter` call its filter without a check.
  return std::make_unique<Wrapper>(std::move(logger), std::move(backend),
                                   filter ? std::move(filter) : AllowAllPathFilter(), rootFolder);
}

}  // namespace lumeris::filestorage
