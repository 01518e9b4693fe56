/*
 * Gets the place of an SQLite database ready before the engine opens it. PrepareSQLiteFile splits
 * the connection text into path and mode, returns early for databases in memory, checks or creates
 * the file if the text is a URI, and then offers the file's folder for temporary files. The file
 * has to come first, because a link to a missing file can be resolved only once its target exists.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/sqlite_file.h"

#include <fcntl.h>

#include "base/os/file.h"
#include "base/sql/sqlite/sqlite.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/url/escape.h"

namespace lumeris::sqlstore {
namespace {

constexpr unsigned Permissions = 0640;

// The mode is a view into the connection text, which must outlive it. A URI that names no mode
// counts as "rwc", so its file is created.
struct FileURI {
  std::string path;
  std::string_view mode = "rwc";
};

/// Reads what follows "file:" as SQLite does.
FileURI ReadURI(std::string_view uri) {
  auto [path, query, hasQuery] = text::Cut(text::Cut(uri, "#").Before, "?");
  if (text::ConsumePrefix(path, "//")) {
    path = text::TrimPrefix(path, "localhost");
  }
  // Decoded only after the text is split, so an escaped "?" or "#" stays part of the name. A
  // malformed escape leaves the path as written.
  FileURI parsed{url::PathUnescape(path).Or(std::string(path))};
  for (std::string_view parameter : text::SplitViews(query, "&")) {
    if (text::ConsumePrefix(parameter, "mode=")) {
      parsed.mode = parameter;
    }
  }
  return parsed;
}

Result<> WarnOfWidePermissions(const std::string& path, const logging::Logger& logger) {
  const os::FileInfo info =
      TRY_OR(os::StatLink(path), errors::Format("failed to stat SQLite database file %q: %w", path, error));
  // Only bits beyond 0640 matter: 0644 leaves 0004 and warns, while the narrower 0600 leaves
  // nothing.
  if ((info.Permissions & 0777 & ~Permissions) != 0) {
    logger.Warn("SQLite database file has broader permissions than it should", "path", path, "mode",
                text::Format("%04o", info.Permissions), "expected", text::Format("%04o", Permissions));
  }
  return {};
}

Result<> Create(const std::string& path) {
  // Without O_EXCL or O_TRUNC, a file that appeared since the check is opened and keeps its
  // content.
  return TRY(os::File::Open(path, O_RDWR | O_CREAT, Permissions)).Close();
}

Result<> CheckOrCreate(const std::string& path, std::string_view mode, const logging::Logger& logger) {
  const Result<os::FileInfo> found = os::Stat(path);
  if (found) {
    return WarnOfWidePermissions(path, logger);
  }
  if (!found.Is(os::ErrNotExist)) {
    return errors::Format("can't check for existence of %q: %w", path, found.Err());
  }
  if (mode == "rwc") {
    logger.Info("Creating SQLite database file", "path", path);
    TRY_OR(Create(path), errors::Format("failed to create SQLite database file %q: %w", path, error));
  }
  return {};
}

/// The folder of the file itself, not of a link to it: SQLite follows links before it makes files beside a database.
Result<std::string> FolderOf(const std::string& path) {
  // A plain path may name a file that doesn't exist yet. It can't be resolved then, so the path
  // itself supplies the folder.
  return os::RealPath(path::Dir(os::RealPath(path).Or(path)));
}

}  // namespace

Result<> PrepareSQLiteFile(std::string_view connectionString, const logging::Logger& logger) {
  const bool isURI = text::ConsumePrefix(connectionString, "file:");
  const auto [path, mode] = isURI ? ReadURI(connectionString) : FileURI{std::string(connectionString)};
  if (path.empty() || path.starts_with(":memory:") || mode == "memory") {
    return {};
  }
  if (isURI) {
    TRY(CheckOrCreate(path, mode, logger));
  }
  if (const Result<std::string> folder = FolderOf(path)) {
    sql::sqlite::EnsureTemporaryFiles(Context(), *folder);
  }
  return {};
}

}  // namespace lumeris::sqlstore
