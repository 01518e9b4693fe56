/*
 * Keeps files and folders as objects in a bucket, and treats paths as equal when they differ only
 * in letter case. New keys are in lower case, and the spelling of the first write goes into the
 * object's metadata; a created folder is an empty marker object. Since other tools may have used
 * capitals, methods turn a path into a key with Locate, though Get first tries the plain
 * lower-case key. Listings go through PageWalk, and NewBlobStorage wraps the backend with the path
 * filter and root folder.
 */
#include "pkg/infra/filestorage/blob_storage.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/infra/filestorage/wrapper.h"

namespace lumeris::filestorage {
namespace {

constexpr const char* OriginalPathKey = "__zq_original_path__";
constexpr std::string_view FolderMarker = ".___zq_dir_marker___";

// The content types with which other tools make objects that stand for folders.
constexpr std::string_view ForeignFolderType = "application/x-directory; charset=UTF-8";
constexpr std::string_view ForeignPlaceholderType = "text/plain";

std::string KeyOf(const RootedPath& path) {
  return text::ToLower(path.Text);
}

/// Where the key lies in the bucket, or would be written: in lower case, but for the names that other tools have given.
/// Of names that differ only in letter case, the one in lower case is meant, or else the first.
Result<std::string> Locate(const Context& ctx, Bucket& bucket, std::string_view key) {
  // Goes down one level at a time, with a listing for each, since any segment may be spelled with
  // capitals. For docs/a.txt in a bucket that has Docs/, the first round wants docs/ and settles
  // on Docs/, and the second looks for Docs/a.txt.
  std::string located;
  while (!key.empty()) {
    // Up to and including the next delimiter, or the whole rest if there is none: docs/ first,
    // then a.txt.
    const size_t length = std::min(key.find(Delimiter), key.size() - 1) + 1;
    std::string wanted = text::Concat(located, key.substr(0, length));
    key.remove_prefix(length);
    const std::vector<BucketEntry> entries = TRY(bucket.List(ctx, located));
    auto found = std::ranges::find(entries, wanted, &BucketEntry::Key);
    if (found == entries.end()) {
      found = std::ranges::find_if(entries,
                                   [&](const BucketEntry& entry) { return KeyOf({entry.Key}) == KeyOf({wanted}); });
    }
    // A missing name stays as wanted and deeper levels are appended to it, which gives the key for
    // a new object.
    located = found == entries.end() ? std::move(wanted) : found->Key;
  }
  return located;
}

Result<std::string> PrefixOf(const Context& ctx, Bucket& bucket, const RootedPath& folder) {
  return Locate(ctx, bucket, AsPrefix(KeyOf(folder)));
}

std::string MarkerPath(std::string_view folder) {
  return text::Concat(folder, Delimiter, FolderMarker);
}

/// Nothing in place of `ErrObjectNotFound`.
template <class T>
Result<std::optional<T>> IfFound(Result<T> result) {
  if (result.Is(ErrObjectNotFound)) {
    return std::nullopt;
  }
  return std::optional<T>(TRY(std::move(result)));
}

/// The path in the letter case of its first write, which a folder's marker records.
Result<std::optional<std::string>> RecordedFolder(const Context& ctx, Bucket& bucket, std::string_view markerKey) {
  const std::optional<ObjectAttributes> marker = TRY(IfFound(bucket.Attributes(ctx, markerKey)));
  // A marker without the entry counts as no marker: CreateFolder does not stop at it, and
  // AddFolder falls back on the key.
  if (!marker || !marker->Metadata.contains(OriginalPathKey)) {
    return std::nullopt;
  }
  return std::string(GetParentFolderPath(marker->Metadata.at(OriginalPathKey)));
}

/// `unrecordedPath` serves for an object that another tool has written.
StoredFile FileOf(ObjectAttributes attributes, std::string_view unrecordedPath, std::string contents) {
  // Taken out before the metadata is moved into Properties, so callers do not see the internal
  // entry.
  const auto recorded = attributes.Metadata.extract(OriginalPathKey);
  const std::string path(recorded ? recorded.mapped() : unrecordedPath);
  return {.Path = {path},
          .Rest = {FileMetadata{.MimeType = DetectContentType(path, attributes.ContentType),
                                .Modified = attributes.Modified,
                                .Created = attributes.Created,
                                .Size = attributes.Size,
                                .Properties = std::move(attributes.Metadata)},
                   std::move(contents)}};
}

/// The walk that collects one page: depth first, which is the order of the keys when a folder's ends with "/".
class PageWalk {
 public:
  PageWalk(const Context& ctx, const log::Logger& logger, Bucket& bucket, const RootedPath& folder,
           const ListQuery& query)
      : ctx(ctx), logger(logger), bucket(bucket), folder(folder), query(query), cursor(KeyOf(query.After)) {}

  Result<StoredPage> Run() {
    TRY(Visit(TRY(PrefixOf(ctx, bucket, folder))));
    return StoredPage::Of(std::move(found), query.PageSize);
  }

 private:
  Result<> Visit(std::string_view prefix) {
    const std::map<std::string, BucketEntry> entries = TRY(EntriesByLowerKey(prefix));
    // A page can end with a folder, whose path has no closing delimiter. After /docs, the key
    // /docs/ would sort behind the cursor and the folder come twice; with the cursor at /docs/
    // only its contents and what follows remain.
    if (entries.contains(AsPrefix(cursor))) {
      cursor = AsPrefix(cursor);  // It names a folder.
    }
    for (const auto& [key, entry] : entries) {
      // The filter decides only what is added; a folder that it refuses is still entered, and what
      // it allows further down is found.
      if (key > cursor && query.Filter.IsAllowed({key})) {
        TRY(entry.IsDirectory ? AddFolder(entry) : AddFile(entry));
      }
      // With the cursor at /b/c.txt, the folder /a/ is skipped, /b/ is entered because the cursor
      // lies in it, and /d/ because it comes later.
      const bool reachesPastCursor = key > cursor || cursor.starts_with(key);
      if (entry.IsDirectory && query.Recursive && reachesPastCursor && !IsFull()) {
        TRY(Visit(entry.Key));
      }
      if (IsFull()) {
        break;
      }
    }
    return {};
  }

  /// One more than a page tells that there is another.
  bool IsFull() const { return found.size() > query.PageSize; }

  /// The cursor is in lower case, so the order must be too: in the bucket's own, another tool's README would stand
  /// before a.txt and yet come again on every later page. Of keys that differ only in case, `Locate` finds the same.
  Result<std::map<std::string, BucketEntry>> EntriesByLowerKey(std::string_view prefix) const {
    Result<std::vector<BucketEntry>> listed = bucket.List(ctx, prefix);
    if (!listed) {
      logger.Error("Failed while iterating over files", "err", listed.Err());
      return listed.Err();
    }
    std::map<std::string, BucketEntry> entries;
    for (const BucketEntry& entry : *listed) {
      const std::string name = entry.Key.substr(prefix.size());
      std::string key = KeyOf({entry.Key});
      // Only the name below the prefix is compared, since the prefix itself may hold capitals. The
      // lower-case spelling replaces one listed earlier; otherwise the first stays.
      if (!entries.contains(key) || name == text::ToLower(name)) {
        entries[std::move(key)] = entry;
      }
    }
    return entries;
  }

  Result<> AddFolder(const BucketEntry& entry) {
    if (!query.WithFolders) {
      return {};
    }
    std::string path = TRY(RecordedFolder(ctx, bucket, text::Concat(entry.Key, FolderMarker))).value_or("");
    if (path.empty()) {
      path = text::TrimSuffix(entry.Key, Delimiter);
    }
    found.push_back({.Path = {std::move(path)}, .Rest = {FileMetadata{.MimeType = std::string(DirectoryMimeType)}}});
    return {};
  }

  Result<> AddFile(const BucketEntry& entry) {
    if (!query.WithFiles || entry.Key.ends_with(FolderMarker)) {
      return {};
    }
    ObjectAttributes attributes = TRY(AttributesOf(entry));
    if (StandsForAFolder(entry, attributes)) {
      return {};
    }
    std::string contents;
    if (query.WithContents) {
      // An object deleted since its attributes were read gives empty contents instead of failing
      // the page.
      contents = TRY(IfFound(bucket.ReadAll(ctx, entry.Key))).value_or(BucketObject()).Data;
    }
    found.push_back(FileOf(std::move(attributes), text::TrimSuffix(entry.Key, Delimiter), std::move(contents)));
    return {};
  }

  Result<ObjectAttributes> AttributesOf(const BucketEntry& entry) const {
    Result<ObjectAttributes> attributes = bucket.Attributes(ctx, entry.Key);
    if (!attributes) {
      logger.Error("Failed while retrieving attributes", "path", entry.Key, "err", attributes.Err());
    }
    return attributes;
  }

  // An empty text/plain object is taken for a folder only if its key is the listed folder's own
  // path with the delimiter, as /docs/ when /docs is listed; elsewhere it is an ordinary file.
  bool StandsForAFolder(const BucketEntry& entry, const ObjectAttributes& attributes) const {
    return attributes.ContentType == ForeignFolderType || (attributes.ContentType == ForeignPlaceholderType &&
                                                           attributes.Size == 0 && entry.Key == AsPrefix(folder.Text));
  }

  const Context& ctx;
  const log::Logger& logger;
  Bucket& bucket;
  const RootedPath& folder;
  const ListQuery& query;
  std::string cursor;  ///< The page begins behind this key.
  std::vector<StoredFile> found;
};

class BlobFileStorage final : public Backend {
 public:
  BlobFileStorage(log::Logger logger, std::unique_ptr<Bucket> bucket)
      : logger(std::move(logger)), bucket(std::move(bucket)) {}

  Result<std::optional<StoredFile>> Get(const Context& ctx, const RootedPath& path,
                                        const GetFileOptions& options) override {
    // The lower-case key is tried first because it takes a single read, while Locate lists each
    // level on the way.
    std::optional<StoredFile> file = TRY(IfFound(Read(ctx, path, KeyOf(path), options)));
    if (!file) {
      file = TRY(IfFound(Read(ctx, path, TRY(Locate(ctx, *bucket, KeyOf(path))), options)));
    }
    return file;
  }

  Result<> Delete(const Context& ctx, const RootedPath& path) override {
    const Result<> deleted = bucket->Delete(ctx, TRY(Locate(ctx, *bucket, KeyOf(path))));
    return deleted.Is(ErrObjectNotFound) ? Result<>() : deleted;
  }

  Result<> Upsert(const Context& ctx, const RootedPath& path, const UpsertFileCommand& command) override {
    const std::string key = TRY(Locate(ctx, *bucket, KeyOf(path)));
    // The object is written whole, so whatever the command leaves out must be read first; the old
    // contents are fetched only when the command brings none.
    const StoredFile before =
        TRY(IfFound(Read(ctx, path, key, {.WithContents = !command.Contents}))).value_or(StoredFile{path});
    ObjectMetadata metadata = command.Properties.value_or(before.Rest.Properties);
    // Keeps the spelling of the first write: a file made as /Docs/A.txt keeps that path when
    // /docs/a.txt is written later. Set last, so that the command's properties cannot replace it.
    metadata[OriginalPathKey] = before.Path.Text;
    return bucket->WriteAll(ctx, key, command.Contents ? *command.Contents : before.Rest.Contents, metadata);
  }

  Result<StoredPage> List(const Context& ctx, const RootedPath& folder, const ListQuery& query) override {
    return PageWalk(ctx, logger, *bucket, folder, query).Run();
  }

  Result<> CreateFolder(const Context& ctx, const RootedPath& folder) override {
    logger.Info("Creating folder", "path", folder.Text);
    const std::vector<std::string_view> folders = PrecedingFolders(text::TrimSuffix(folder.Text, Delimiter));

    // The folders above the deepest one that exists are taken to exist too.
    size_t firstMissing = folders.size();
    std::optional<std::string> recordedParent;
    // Searches from the deepest folder upwards. Given /a, /a/b and /a/b/c with a marker in /a
    // alone, it stops with firstMissing at 1, and the last two get markers. If none has one, it
    // ends at 0 and all are written.
    for (; firstMissing > 0; --firstMissing) {
      const std::string marker = KeyOf({MarkerPath(folders[firstMissing - 1])});
      recordedParent = TRY(RecordedFolder(ctx, *bucket, TRY(Locate(ctx, *bucket, marker))));
      if (recordedParent) {
        break;
      }
    }
    for (const std::string_view missing : std::span(folders).subspan(firstMissing)) {
      // Only the first new folder takes on its parent's recorded case.
      const std::optional<std::string> parent = std::exchange(recordedParent, std::nullopt);
      // With /A recorded for /a, the new /a/b is written as /A/b, but /a/b/c below it as it was
      // asked for.
      TRY(WriteMarker(ctx, parent ? text::Concat(*parent, Delimiter, GetName(missing)) : std::string(missing)));
    }
    return {};
  }

  Result<> DeleteEmptyFolder(const Context& ctx, const RootedPath& folder) override {
    // Removes the marker alone and does not look for other objects in the folder. Unlike Delete,
    // it passes on the error for an object that is not found.
    return bucket->Delete(ctx, text::Concat(TRY(PrefixOf(ctx, *bucket, folder)), FolderMarker));
  }

  Result<> ForceDeleteFolder(const Context& ctx, const RootedPath& folder, const WrappedPathFilter& access) override {
    const Result<std::vector<std::string>> keys = KeysBelow(ctx, TRY(PrefixOf(ctx, *bucket, folder)));
    if (!keys) {
      logger.Error("force folder delete: failed to retrieve next object", "err", keys.Err());
      return keys.Err();
    }
    // All keys are checked before the first is deleted, so one refusal leaves the folder whole.
    for (const std::string& key : *keys) {
      if (!access.IsAllowed({key})) {
        logger.Error("force folder delete: unauthorized access", "path", key);
        return errors::Format("force folder delete error, unauthorized access to %s", key);
      }
    }
    // After a failure the remaining keys are still tried, and the caller gets only the last error.
    Result<> lastFailure;
    for (const std::string& key : *keys) {
      if (const Result<> deleted = bucket->Delete(ctx, key); !deleted) {
        logger.Error("force folder delete: failed while deleting a file", "err", deleted.Err(), "path", key);
        lastFailure = deleted;
      }
    }
    return lastFailure;
  }

 private:
  Result<StoredFile> Read(const Context& ctx, const RootedPath& path, const std::string& key,
                          const GetFileOptions& options) const {
    BucketObject object;
    if (options.WithContents) {
      object = TRY(bucket->ReadAll(ctx, key));
    } else {
      object.Attributes = TRY(bucket->Attributes(ctx, key));
    }
    // Without metadata, the caller's spelling is returned if the object lies at the plain
    // lower-case key: /A.txt for /a.txt. Otherwise the key stands. Neither string belongs to the
    // object, whose parts are moved away below.
    const std::string& unrecordedPath = object.Attributes.Metadata.empty() && key == KeyOf(path) ? path.Text : key;
    return FileOf(std::move(object.Attributes), unrecordedPath, std::move(object.Data));
  }

  Result<> WriteMarker(const Context& ctx, std::string_view folder) const {
    std::string marker = MarkerPath(folder);
    const std::string key = TRY(Locate(ctx, *bucket, KeyOf({marker})));
    // The key has capitals when a folder on the way is so named: /docs/new under an existing
    // /Docs/ gives /Docs/new/, and the marker then records that spelling.
    if (key != KeyOf({marker})) {
      marker = key;  // Another tool has named the folder.
    }
    TRY(bucket->WriteAll(ctx, key, "", {{OriginalPathKey, marker}}));
    logger.Info("Created folder", "path", folder, "marker", marker);
    return {};
  }

  /// Of every depth, the markers included.
  Result<std::vector<std::string>> KeysBelow(const Context& ctx, std::string_view prefix) const {
    // A listing shows one level, so folders are followed by recursion.
    const std::vector<BucketEntry> entries = TRY(bucket->List(ctx, prefix));
    std::vector<std::string> keys;
    for (const BucketEntry& entry : entries) {
      if (entry.IsDirectory) {
        std::vector<std::string> deeper = TRY(KeysBelow(ctx, entry.Key));
        std::ranges::move(deeper, std::back_inserter(keys));
      } else {
        keys.push_back(entry.Key);
      }
    }
    return keys;
  }

  const log::Logger logger;
  const std::unique_ptr<Bucket> bucket;
};

}  // namespace

std::unique_ptr<FileStorage> NewBlobStorage(log::Logger logger, std::unique_ptr<Bucket> bucket, PathFilterPtr filter,
                                            std::string_view rootFolder) {
  return NewWrapper(logger, std::make_unique<BlobFileStorage>(logger, std::move(bucket)), std::move(filter),
                    rootFolder);
}

}  // namespace lumeris::filestorage
