#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <optional>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/http/content/media_types.h"
#include "base/http/content/sniff.h"
#include "base/json/json.h"
#include "base/os/staged_file.h"
#include "base/tasks/shared_mutex.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/filestorage/bucket.h"

namespace lumeris::filestorage {

/// The attributes that an object's file cannot hold. They lie in a file beside it, as JSON.
struct Sidecar {
  std::string ContentType;
  ObjectMetadata Metadata;
  std::optional<Time> Created;
};
DESCRIBE(Sidecar, FIELD(ContentType, .json = "contentType"), FIELD(Metadata, .json = "metadata"),
         FIELD(Created, .json = "created"));

namespace {

/// Begins the names of the bucket's own files. No valid path of a storage has a "~", so none of its files can meet one.
constexpr std::string_view OwnPrefix = "~bucket.";

using Names = std::vector<std::string_view>;

Error NotFound(std::string_view key) {
  return errors::Format("%w: %s", Error(ErrObjectNotFound), key);
}

Error NotADirectory(std::string operation, std::string path) {
  return errors::Of(os::SystemError{std::move(operation), std::move(path), ENOTDIR});
}

Result<Names> NamesOf(std::string_view key) {
  Names names = text::SplitViews(text::TrimPrefix(key, "/"), "/");
  for (const std::string_view name : names) {
    if (name.empty() || name == "." || name == ".." || name.starts_with(OwnPrefix) || name.contains('\0')) {
      return errors::Format("%w: %q", Error(ErrInvalidKey), key);
    }
  }
  return names;
}

/// Named by a hash, because the object's own name may leave no room for more.
std::string SidecarPath(std::string_view objectPath) {
  const auto [folder, name] = path::Split(objectPath);
  return text::Concat(folder, OwnPrefix, crypto::Sha1Hex(name), ".json");
}

/// Describes a link instead of following it. Nothing when the path is missing, or too long to exist.
Result<std::optional<os::FileInfo>> Examine(std::string_view path) {
  Result<os::FileInfo> info = os::StatLink(path);
  if (info) {
    return std::move(*info);
  }
  const auto* failure = info.Err().As<os::SystemError>();
  if (failure != nullptr && (failure->Code == ENOENT || failure->Code == ENOTDIR || failure->Code == ENAMETOOLONG)) {
    return std::nullopt;
  }
  return info.Err();
}

Result<Sidecar> ReadSidecar(std::string_view objectPath) {
  const std::string path = SidecarPath(objectPath);
  const std::optional<os::FileInfo> info = TRY(Examine(path));
  if (!info || !info->IsRegular()) {
    return Sidecar();
  }
  const std::string written = TRY(os::ReadFile(path));
  return TRY_OR(json::Unmarshal<Sidecar>(written), errors::Format("reading %s: %w", path, error));
}

/// JSON, SVG and CSS all begin like plain text or XML. Their extensions say more, so no type is recorded for them.
std::string DerivedContentType(std::string_view key, std::string_view data) {
  const std::string_view sniffed = http::DetectContentType(data);
  const bool extensionSaysMore = sniffed.starts_with("text/") && !http::TypeByExtension(path::Ext(key)).empty();
  return std::string(extensionSaysMore ? "" : sniffed);
}

/// Stops at the first object, where `os::ReadDirectory` would examine every entry. A directory that cannot be read may
/// hold one.
bool HoldsAnObject(const std::string& directory) {
  std::error_code failure;
  std::filesystem::recursive_directory_iterator entry(directory, failure);
  for (; !failure && entry != end(entry); entry.increment(failure)) {
    if (is_regular_file(entry->symlink_status(failure)) && !entry->path().filename().native().starts_with(OwnPrefix)) {
      return true;
    }
  }
  return static_cast<bool>(failure);
}

/// A file that will take the place of `target`.
Result<os::StagedFile> Stage(std::string_view target) {
  return os::StagedFile::Create(target, {.Name = text::Concat(OwnPrefix, crypto::RandomText(16), ".tmp")});
}

class DirectoryBucket final : public Bucket {
 public:
  explicit DirectoryBucket(std::string directory) : directory(std::move(directory)) {}

  Result<BucketObject> ReadAll(const Context& ctx, std::string_view key) override {
    BucketObject object;
    std::optional<os::File> file;
    {
      const tasks::SharedMutex::Guard held = TRY(LockToRead(ctx));
      const Place place = TRY(FindObject(key));
      object.Attributes = TRY(AttributesOf(place));
      Result<os::File> opened = os::File::Open(place.Path);
      if (opened.Is(os::ErrNotExist)) {
        return NotFound(key);
      }
      file = TRY(std::move(opened));
    }
    object.Data = TRY(io::ReadAll(*file));
    return object;
  }

  Result<ObjectAttributes> Attributes(const Context& ctx, std::string_view key) override {
    const tasks::SharedMutex::Guard held = TRY(LockToRead(ctx));
    return AttributesOf(TRY(FindObject(key)));
  }

  Result<> Delete(const Context& ctx, std::string_view key) override {
    const tasks::SharedMutex::Guard held = TRY(Lock(ctx));
    const Place object = TRY(FindObject(key));
    TRY(os::Remove(object.Path));
    if (const Result<> removed = os::Remove(SidecarPath(object.Path)); !removed.Is(os::ErrNotExist)) {
      TRY(removed);
    }
    RemoveEmptyDirectories(path::Dir(object.Path));
    return {};
  }

  Result<> WriteAll(const Context& ctx, std::string_view key, std::string_view data,
                    const ObjectMetadata& metadata) override {
    const Names names = TRY(NamesOf(key));
    const std::string target = path::Join(directory, key);
    std::optional<os::StagedFile> object;
    std::optional<os::StagedFile> sidecar;
    {
      const tasks::SharedMutex::Guard held = TRY(Lock(ctx));
      TRY(MakeDirectoriesAbove(names));
      object.emplace(TRY(Stage(target)));
      sidecar.emplace(TRY(Stage(SidecarPath(target))));
    }
    const Time written = TRY(object->Fill(data)).Modified;
    const Result<ObjectAttributes> replaced = Attributes(ctx, key);
    const Sidecar described{.ContentType = DerivedContentType(key, data),
                            .Metadata = metadata,
                            .Created = replaced ? replaced->Created : written};
    TRY(sidecar->Fill(TRY(json::Marshal(described))));

    const tasks::SharedMutex::Guard held = TRY(Lock(ctx));
    TRY(object->Publish());
    return sidecar->Publish();
  }

  Result<std::vector<BucketEntry>> List(const Context& ctx, std::string_view prefix) override {
    TRY(ctx.Check());
    const std::vector<os::FileInfo> found = TRY(ReadDirectoryOf(prefix));
    std::vector<BucketEntry> entries;
    for (const os::FileInfo& info : found) {
      if (info.Name.starts_with(OwnPrefix)) {
        continue;
      }
      if (info.IsRegular()) {
        entries.push_back({.Key = text::Concat(prefix, info.Name)});
      } else if (info.IsDirectory() && HoldsAnObject(path::Join(directory, prefix, info.Name))) {
        entries.push_back({.Key = text::Concat(prefix, info.Name, "/"), .IsDirectory = true});
      }
    }
    std::ranges::sort(entries, {}, &BucketEntry::Key);  // With its "/", the directory a comes after a.txt.
    return entries;
  }

 private:
  struct Place {
    std::string Path;
    os::FileInfo Info;
  };

  static Result<ObjectAttributes> AttributesOf(const Place& object) {
    Sidecar sidecar = TRY(ReadSidecar(object.Path));
    return ObjectAttributes{.ContentType = std::move(sidecar.ContentType),
                            .Metadata = std::move(sidecar.Metadata),
                            .Created = sidecar.Created.value_or(object.Info.Modified),
                            .Modified = object.Info.Modified,
                            .Size = object.Info.Size};
  }

  Result<tasks::SharedMutex::Guard> Lock(const Context& ctx) {
    TRY(ctx.Check());
    return layout.Lock(ctx);
  }

  Result<tasks::SharedMutex::Guard> LockToRead(const Context& ctx) {
    TRY(ctx.Check());
    return layout.LockShared(ctx);
  }

  /// Goes name by name, so as to pass through no link.
  Result<std::optional<Place>> Find(const Names& names) const {
    Place place{.Path = directory, .Info = {.Kind = os::FileInfo::Type::Directory}};
    for (const std::string_view name : names) {
      if (!place.Info.IsDirectory()) {
        return std::nullopt;
      }
      place.Path = path::Join(place.Path, name);
      std::optional<os::FileInfo> info = TRY(Examine(place.Path));
      if (!info) {
        return std::nullopt;
      }
      place.Info = std::move(*info);
    }
    return place;
  }

  Result<Place> FindObject(std::string_view key) const {
    std::optional<Place> place = TRY(Find(TRY(NamesOf(key))));
    if (!place || !place->Info.IsRegular()) {
      return NotFound(key);
    }
    return std::move(*place);
  }

  /// Nothing when the prefix names no directory.
  Result<std::vector<os::FileInfo>> ReadDirectoryOf(std::string_view prefix) const {
    const std::string_view key = text::TrimSuffix(prefix, "/");
    const std::optional<Place> place = TRY(Find(key.empty() ? Names() : TRY(NamesOf(key))));
    if (!place || !place->Info.IsDirectory()) {
      return {};
    }
    Result<std::vector<os::FileInfo>> found = os::ReadDirectory(place->Path);
    if (found.Is(os::ErrNotExist) && !key.empty()) {
      return {};  // Its last object has just been deleted.
    }
    return found;
  }

  Result<> MakeDirectoriesAbove(const Names& names) const {
    std::string folder = directory;
    for (const std::string_view name : std::span(names).first(names.size() - 1)) {
      folder = path::Join(folder, name);
      const std::optional<os::FileInfo> info = TRY(Examine(folder));
      if (info && !info->IsDirectory()) {
        return NotADirectory("mkdir", folder);
      }
      TRY(os::MakeDirectories(folder));
    }
    return {};
  }

  /// Upwards until one is not empty. A left-over directory would keep an object from taking its name.
  void RemoveEmptyDirectories(std::string folder) const {
    while (folder != directory && os::Remove(folder)) {
      folder = path::Dir(folder);
    }
  }

  const std::string directory;  ///< Absolute and clean.

  /// Keeps an object's file and its sidecar in step, and a directory from being removed before a draft is in it. It is
  /// not held while data are read or written.
  tasks::SharedMutex layout;
};

}  // namespace

Result<std::unique_ptr<Bucket>> OpenDirectoryBucket(std::string_view directory) {
  std::string resolved = TRY(os::RealPath(directory));
  const os::FileInfo info = TRY(os::Stat(resolved));
  if (!info.IsDirectory()) {
    return NotADirectory("open", std::string(directory));
  }
  return std::make_unique<DirectoryBucket>(std::move(resolved));
}

}  // namespace lumeris::filestorage
