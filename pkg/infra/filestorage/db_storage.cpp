#include "pkg/infra/filestorage/db_storage.h"

#include <ranges>

#include "base/crypto/hash.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/infra/filestorage/wrapper.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::filestorage {

struct FileRow {
  std::string Path;  ///< In the letter case of the first write; a folder's ends with "/".
  std::string PathHash;
  std::string ParentFolderPathHash;
  Bytes Contents;
  std::string ETag;
  std::string CacheControl;
  std::string ContentDisposition;
  Time Updated;
  Time Created;
  int64_t Size = 0;
  std::string MimeType;

  std::string_view TableName() const { return "file"; }
};
DESCRIBE(FileRow, FIELD(Path), FIELD(PathHash), FIELD(ParentFolderPathHash), FIELD(Contents),
         FIELD(ETag, .orm = "etag"), FIELD(CacheControl), FIELD(ContentDisposition), FIELD(Updated), FIELD(Created),
         FIELD(Size), FIELD(MimeType));

struct FileMetaRow {
  std::string PathHash;
  std::string Key;
  std::string Value;

  std::string_view TableName() const { return "file_meta"; }
};
DESCRIBE(FileMetaRow, FIELD(PathHash), FIELD(Key), FIELD(Value));

namespace {

namespace builder = brelko::builder;

/// The hash decides between paths that MySQL takes for equal: those that differ only in trailing spaces.
constexpr std::string_view ListOrder = "path, path_hash";

/// A cursor that is the path of both a file and a folder means the folder, unless it ends with this. Other rows can lie
/// between the two: "a", "a.txt", "a/". No valid path has a "?".
constexpr std::string_view FileCursorMark = "?file";

/// The path of a folder's row, which ends with "/". That of a file's row is its rooted path.
class FolderRowPath {
 public:
  explicit FolderRowPath(const RootedPath& folder) : path(AsPrefix(folder.Text)) {}

  const std::string& Text() const { return path; }

  /// Without the trailing "/", unless that is all.
  RootedPath Folder() const { return {path == Delimiter ? path : std::string(text::TrimSuffix(path, Delimiter))}; }

  FolderRowPath Child(std::string_view name) const { return FolderRowPath({text::Concat(path, name)}); }

 private:
  std::string path;
};

/// What rows are found by, for paths are too long for an index. It is the same in any letter case.
///
/// A folder has two: its own row is found by the hash of its `FolderRowPath`, but the rows in it name it by the hash of
/// its `RootedPath`.
class PathHash {
 public:
  explicit PathHash(const RootedPath& path) : hex(Of(path.Text)) {}
  explicit PathHash(const FolderRowPath& path) : hex(Of(path.Text())) {}

  const std::string& Hex() const { return hex; }
  builder::Cond Condition() const { return builder::Expr("path_hash = ?", hex); }

 private:
  static std::string Of(std::string_view path) { return crypto::Sha1Hex(text::ToLower(path)); }

  std::string hex;
};

struct DeletedCounts {
  int64_t Files = 0;
  int64_t Meta = 0;
};

std::string ColumnsToRead(bool withContents) {
  return text::Concat(withContents ? "contents, " : "",
                      "path, path_hash, parent_folder_path_hash, etag, cache_control, content_disposition, updated, "
                      "created, size, mime_type");
}

/// The folder's own row and all rows below it.
builder::Cond InSubtree(const migrator::Dialect& dialect, const FolderRowPath& folder) {
  const migrator::LikeLiteral prefix = dialect.EscapeLike(text::ToLower(folder.Text()));
  return builder::Expr("LOWER(path) LIKE ?" + prefix.EscapeClause, prefix.Pattern + "%");
}

builder::Cond AllowedBy(const migrator::Dialect& dialect, const WrappedPathFilter& filter) {
  accesscontrol::SQLFilter condition = filter.AsSQLFilter(dialect);
  return builder::Expr(condition.Where, std::move(condition.Args));
}

builder::Cond DeniedBy(const migrator::Dialect& dialect, const WrappedPathFilter& filter) {
  accesscontrol::SQLFilter condition = filter.AsSQLFilter(dialect);
  return builder::Expr("NOT (" + condition.Where + ")", std::move(condition.Args));
}

bool IsFolder(const FileRow& row) {
  return row.Path.ends_with(Delimiter);
}

StoredFile FileOf(FileRow row, PropertyMap properties) {
  return {.Path = {std::string(text::TrimSuffix(row.Path, Delimiter))},
          .Rest = {FileMetadata{.MimeType = std::move(row.MimeType),
                                .Modified = row.Updated,
                                .Created = row.Created,
                                .Size = row.Size,
                                .Properties = std::move(properties)},
                   std::string(AsText(row.Contents))}};
}

/// A row with all that a command gives, but without its place in the tree.
FileRow RowOf(const UpsertFileCommand& command, const Time& now) {
  const std::string_view contents = command.Contents ? std::string_view(*command.Contents) : "";
  return {.Contents = ToBytes(contents),
          .ETag = crypto::Md5Hex(contents),
          .CacheControl = command.CacheControl,
          .ContentDisposition = command.ContentDisposition,
          .Updated = now,
          .Created = now,
          .Size = std::ssize(contents),
          .MimeType = command.MimeType};
}

Result<> InsertFile(db::DBSession& session, const RootedPath& path, FileRow row) {
  row.Path = path.Text;
  row.PathHash = PathHash(path).Hex();
  row.ParentFolderPathHash = PathHash(RootedPath{std::string(GetParentFolderPath(path.Text))}).Hex();
  return session.Insert(row).Status();
}

Result<> InsertFolder(db::DBSession& session, const FolderRowPath& path, const FolderRowPath& parent, const Time& now) {
  FileRow row = RowOf({.MimeType = std::string(DirectoryMimeType)}, now);
  row.Path = path.Text();
  row.PathHash = PathHash(path).Hex();
  row.ParentFolderPathHash = PathHash(parent.Folder()).Hex();
  return session.Insert(row).Status();
}

/// Named one by one, because an update would skip emptied contents.
std::vector<std::string_view> ColumnsToUpdate(const UpsertFileCommand& command) {
  if (!command.Contents) {
    return {"updated"};
  }
  std::vector<std::string_view> columns{"updated", "contents", "etag", "size"};
  const auto addUnlessEmpty = [&](std::string_view column, const std::string& value) {
    if (!value.empty()) {
      columns.push_back(column);
    }
  };
  addUnlessEmpty("mime_type", command.MimeType);
  addUnlessEmpty("cache_control", command.CacheControl);
  addUnlessEmpty("content_disposition", command.ContentDisposition);
  return columns;
}

/// The properties of files, by the hashes of their rows.
Result<std::map<std::string, PropertyMap>> GetProperties(db::DBSession& session,
                                                         const std::vector<std::string>& hashes) {
  std::map<std::string, PropertyMap> properties;
  TRY(sqlstore::Batch(hashes, [&](const std::vector<std::string>& batch) -> Result<> {
    std::vector<FileMetaRow> rows = TRY(session.In("path_hash", batch).Find<FileMetaRow>());
    for (FileMetaRow& row : rows) {
      properties[row.PathHash].emplace(std::move(row.Key), std::move(row.Value));
    }
    return {};
  }));
  return properties;
}

// The key may be there although the old ones are gone: MySQL takes two that differ only in case for the same.
Result<> UpsertProperty(db::DBSession& session, const FileMetaRow& property) {
  const builder::Cond sameKey =
      builder::Expr("path_hash = ?", property.PathHash)
          .And(builder::Expr(text::Format("%s = ?", session.GetDialect().Quote("key")), property.Key));
  const bool found = TRY(session.Where(sameKey).Exist(FileMetaRow{}));
  return (found ? session.Where(sameKey).Cols("value").Update(property) : session.Insert(property)).Status();
}

Result<> UpsertProperties(db::DBSession& session, const PathHash& hash, const PropertyMap& properties) {
  TRY(session.Where(hash.Condition()).Delete(FileMetaRow{}));
  for (const auto& [key, value] : properties) {
    TRY(UpsertProperty(session, {.PathHash = hash.Hex(), .Key = key, .Value = value}));
  }
  return {};
}

/// Ends the transaction at once, so that a caller who owns it cannot commit half of the work.
Error RolledBack(db::DBSession& session, const Error& failure) {
  TRY_OR(session.Rollback(), errors::Format("failed to roll back transaction due to error: %s: %w", error, failure));
  return failure;
}

Result<DeletedCounts> DeleteRows(db::DBSession& session, const builder::Cond& hashCondition) {
  DeletedCounts deleted;
  deleted.Files = TRY(session.Where(hashCondition).Delete(FileRow{}));
  deleted.Meta = TRY_OR(session.Where(hashCondition).Delete(FileMetaRow{}), RolledBack(session, error));
  return deleted;
}

/// Drivers give the column as a text or as bytes.
Result<std::string> HashText(const sql::Value& hash) {
  const auto invalid = [](std::string_view type) { return errors::Format("invalid hash type: %s", type); };
  switch (hash.Kind()) {
    case sql::Kind::Text:
    case sql::Kind::Bytes:
      return hash.Text();
    case sql::Kind::Int:
      return invalid("integer");
    case sql::Kind::Float:
      return invalid("float");
    case sql::Kind::Bool:
      return invalid("boolean");
    case sql::Kind::Time:
      return invalid("time");
    case sql::Kind::Null:
    case sql::Kind::Special:
      break;
  }
  return invalid("null");
}

/// Only the columns by which a listing is ordered.
Result<std::optional<FileRow>> PlaceOf(db::DBSession& session, const PathHash& hash) {
  return session.Cols("path, path_hash").Where(hash.Condition()).Get<FileRow>();
}

/// What the cursor behind a page's last row needs beyond that row's path.
Result<std::string_view> CursorMarkOf(db::DBSession& session, const FileRow& last) {
  const bool hasAFoldersName =
      !IsFolder(last) && TRY(session.Where(PathHash(FolderRowPath({last.Path})).Condition()).Exist(FileRow{}));
  return hasAFoldersName ? FileCursorMark : "";
}

/// The rows behind a cursor. Where its own row still exists the stored path counts, whose root may have capitals.
Result<builder::Cond> Behind(db::DBSession& session, const RootedPath& cursor) {
  const RootedPath path{std::string(text::TrimSuffix(cursor.Text, FileCursorMark))};
  std::optional<FileRow> row;
  if (!cursor.Text.ends_with(FileCursorMark)) {
    row = TRY(PlaceOf(session, PathHash(FolderRowPath(path))));
  }
  if (!row) {
    row = TRY(PlaceOf(session, PathHash(path)));
  }
  const FileRow last = row.value_or(FileRow{.Path = path.Text, .PathHash = PathHash(path).Hex()});
  return builder::Expr("path >= ? AND (path > ? OR path_hash > ?)", last.Path, last.Path, last.PathHash);
}

Result<builder::Cond> ListCondition(db::DBSession& session, const FolderRowPath& folder, const ListQuery& query) {
  builder::Cond inFolder = builder::Expr("parent_folder_path_hash = ?", PathHash(folder.Folder()).Hex());
  if (query.Recursive) {
    inFolder.OrWith(InSubtree(session.GetDialect(), folder));
  }
  builder::Cond condition = builder::Expr("path_hash != ?", PathHash(folder).Hex()).And(inFolder);
  if (query.WithFiles != query.WithFolders) {
    condition.AndWith(builder::Expr(query.WithFiles ? "path NOT LIKE ?" : "path LIKE ?", "%/"));
  }
  condition.AndWith(AllowedBy(session.GetDialect(), query.Filter));
  if (!query.After.Text.empty()) {
    condition.AndWith(TRY(Behind(session, query.After)));
  }
  return condition;
}

class DBFileStorage final : public Backend {
 public:
  DBFileStorage(log::Logger logger, db::DB& db, const tasks::Clock& clock)
      : logger(std::move(logger)), db(db), clock(clock) {}

  Result<std::optional<StoredFile>> Get(const Context& ctx, const RootedPath& path,
                                        const GetFileOptions& options) override {
    const PathHash hash(path);
    return db.FromReadTransaction(ctx, [&](db::DBSession& session) -> Result<std::optional<StoredFile>> {
      std::optional<FileRow> row =
          TRY(session.Cols(ColumnsToRead(options.WithContents)).Where(hash.Condition()).Get<FileRow>());
      if (!row) {
        return std::nullopt;
      }
      auto properties = TRY(GetProperties(session, {hash.Hex()}));
      return FileOf(std::move(*row), std::move(properties[hash.Hex()]));
    });
  }

  Result<> Delete(const Context& ctx, const RootedPath& path) override {
    return DeleteRow(ctx, PathHash(path), path.Text);
  }

  Result<> Upsert(const Context& ctx, const RootedPath& path, const UpsertFileCommand& command) override {
    const PathHash hash(path);
    const FileRow row = RowOf(command, clock.Now());
    return db.WithTransactionalDbSession(ctx, [&](db::DBSession& session) -> Result<> {
      if (TRY(session.Where(hash.Condition()).Exist(FileRow{}))) {
        TRY(session.Where(hash.Condition()).Cols(ColumnsToUpdate(command)).Update(row));
      } else {
        TRY(InsertFile(session, path, row));
      }
      if (!command.Properties || command.Properties->empty()) {
        return {};
      }
      Result<> replaced = UpsertProperties(session, hash, *command.Properties);
      if (!replaced && !session.Rollback()) {
        logger.Error("failed while rolling back upsert", "path", path.Text);
      }
      return replaced;
    });
  }

  Result<StoredPage> List(const Context& ctx, const RootedPath& folder, const ListQuery& query) override {
    return db.FromReadTransaction(ctx, [&](db::DBSession& session) -> Result<StoredPage> {
      const builder::Cond condition = TRY(ListCondition(session, FolderRowPath(folder), query));
      std::vector<FileRow> rows = TRY(session.Cols(ColumnsToRead(query.WithContents))
                                          .Where(condition)
                                          .OrderBy(ListOrder)
                                          .Limit(static_cast<int64_t>(query.PageSize) + 1)
                                          .Find<FileRow>());
      const std::string_view cursorMark =
          rows.size() > query.PageSize ? TRY(CursorMarkOf(session, rows[query.PageSize - 1])) : "";
      std::vector<std::string> fileHashes;
      for (const FileRow& row : rows | std::views::take(query.PageSize)) {
        if (!IsFolder(row)) {
          fileHashes.push_back(row.PathHash);
        }
      }
      auto properties = TRY(GetProperties(session, fileHashes));
      std::vector<StoredFile> found;
      found.reserve(rows.size());
      for (FileRow& row : rows) {
        PropertyMap& own = properties[row.PathHash];
        found.push_back(FileOf(std::move(row), std::move(own)));
      }
      StoredPage page = StoredPage::Of(std::move(found), query.PageSize);
      page.CursorMark = cursorMark;
      return page;
    });
  }

  Result<> CreateFolder(const Context& ctx, const RootedPath& folder) override {
    const std::vector<std::string_view> folders = PrecedingFolders(folder.Text);
    Result<> created = EnsureFolders(ctx, folders);
    // Others may be making the same folders. Each time that somebody was quicker, one more of them exists.
    for (size_t missing = folders.size();
         missing > 1 && !created && db.GetDialect().IsUniqueConstraintViolation(created.Err()); --missing) {
      created = EnsureFolders(ctx, folders);
    }
    return created;
  }

  Result<> DeleteEmptyFolder(const Context& ctx, const RootedPath& folder) override {
    const FolderRowPath path(folder);
    return DeleteRow(ctx, PathHash(path), text::ToLower(path.Text()));
  }

  Result<> ForceDeleteFolder(const Context& ctx, const RootedPath& folder, const WrappedPathFilter& access) override {
    const FolderRowPath path({text::ToLower(folder.Text)});
    const DeletedCounts deleted = TRY(db.FromTransaction(ctx, [&](db::DBSession& session) -> Result<DeletedCounts> {
      const sql::Values hashes = TRY(DeletableHashes(session, path, access));
      DeletedCounts total;
      TRY(sqlstore::Batch(hashes, [&](const sql::Values& batch) -> Result<> {
        const DeletedCounts counts = TRY(DeleteRows(session, builder::In("path_hash", batch)));
        total.Files += counts.Files;
        total.Meta += counts.Meta;
        return {};
      }));
      return total;
    }));
    logger.Info("Force deleted folder", "path", deleted.Files == 0 ? path.Text() : folder.Text, "deletedFilesCount",
                deleted.Files, "deletedMetaCount", deleted.Meta);
    return {};
  }

 private:
  Result<> DeleteRow(const Context& ctx, const PathHash& hash, std::string_view loggedPath) const {
    const DeletedCounts deleted =
        TRY(db.FromTransaction(ctx, [&](db::DBSession& session) { return DeleteRows(session, hash.Condition()); }));
    logger.Info("Deleted file", "path", loggedPath, "deletedMetaCount", deleted.Meta, "deletedFilesCount",
                deleted.Files);
    return {};
  }

  Result<> EnsureFolders(const Context& ctx, const std::vector<std::string_view>& folders) const {
    const Time now = clock.Now();
    return db.WithTransactionalDbSession(ctx, [&](db::DBSession& session) -> Result<> {
      session.MustLogSQL();
      FolderRowPath parent({std::string(Delimiter)});
      for (const std::string_view folder : folders) {
        parent = TRY(EnsureFolder(session, parent, GetName(folder), now));
      }
      return {};
    });
  }

  /// Returns the path as it is stored, so that the case of an existing folder carries on into new ones below it.
  Result<FolderRowPath> EnsureFolder(db::DBSession& session, const FolderRowPath& parent, std::string_view name,
                                     const Time& now) const {
    FolderRowPath path = parent.Child(name);
    if (const std::optional<FileRow> row = TRY(session.Cols("path").Where(PathHash(path).Condition()).Get<FileRow>())) {
      return FolderRowPath({row->Path});
    }
    TRY(InsertFolder(session, path, parent, now));
    logger.Info("Created folder", "markerPath", path.Text(), "parent", parent.Folder().Text);
    return path;
  }

  /// The hashes of the folder's row and of all below it, provided that `access` allows every one of them.
  Result<sql::Values> DeletableHashes(db::DBSession& session, const FolderRowPath& folder,
                                      const WrappedPathFilter& access) const {
    const builder::Cond subtree = InSubtree(session.GetDialect(), folder);
    sql::Values hashes = TRY(session.Table(FileRow{}).Cols("path_hash").Where(subtree).Find<sql::Value>());
    if (hashes.empty()) {
      return hashes;
    }
    // Counts the denied rows rather than comparing two totals: somebody else may be adding or deleting files.
    const int64_t denied = TRY(session.Where(subtree).And(DeniedBy(session.GetDialect(), access)).Count(FileRow{}));
    if (denied != 0) {
      logger.Error("force folder delete: unauthorized access", "path", folder.Text(), "expectedAccessibleFilesCount",
                   hashes.size(), "actualAccessibleFilesCount", std::ssize(hashes) - denied);
      return errors::Format("force folder delete: unauthorized access for path %s", folder.Text());
    }
    for (sql::Value& hash : hashes) {
      hash = TRY(HashText(hash));
    }
    return hashes;
  }

  const log::Logger logger;
  db::DB& db;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<FileStorage> NewDBStorage(log::Logger logger, db::DB& db, const tasks::Clock& clock,
                                          PathFilterPtr filter, std::string_view rootFolder) {
  // Folders' rows have absolute paths, so a file's must have one too, or no listing would find both.
  return NewWrapper(logger, std::make_unique<DBFileStorage>(logger, db, clock), std::move(filter), Join({rootFolder}));
}

}  // namespace lumeris::filestorage
