#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/sql/driver.h"

/// The driver "sqlite3". Its data source is a path or a "file:" URI with SQLite's own parameters.
///
/// Columns declared DATETIME, DATE or TIMESTAMP give times, unless they hold a text that is none; BOOLEAN gives
/// booleans. A new database gets pages of 16 KiB; an existing one keeps its own. A commit is on the disk before it is
/// answered. `lower` and LIKE know the letter case of every alphabet, by `text::ToLower`.
///
/// The writers of one pool, transactions and lone statements alike, take turns in order of arrival. A wait for a lock
/// fails as busy when one holder has made it last five seconds.
namespace lumeris::sql::sqlite {

inline constexpr int Busy = 5;
inline constexpr int Locked = 6;
inline constexpr int ConstraintUnique = 2067;  ///< An extended code.

/// The payload of what SQLite refuses.
struct EngineError {
  int Code = 0;
  int ExtendedCode = 0;
  std::string Message;

  std::string Text() const { return Message; }
};

/// Whether another connection's lock is the cause, so that trying again may help.
bool IsBusyOrLocked(const Error& error);

/// Changes a database file over to the write-ahead log, for good, so that readers and the writer no longer wait for
/// each other. After a failure it has its old journal. A database in memory is left as it is.
Result<> UseWriteAheadLog(const Context& ctx, std::string_view dataSource);

/// Gives SQLite room for its temporary files, without which many changes of rows and schemas fail. If there is none for
/// a megabyte in the place that SQLite has chosen, all further ones of this process go into `folder`.
void EnsureTemporaryFiles(const Context& ctx, std::string_view folder);

Result<std::unique_ptr<driver::Connector>> NewConnector(std::string_view dataSource);

}  // namespace lumeris::sql::sqlite
