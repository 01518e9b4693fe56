#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/sql/driver.h"

/// The driver "sqlite3". Its data source is a path or a "file:" URI with SQLite's own parameters.
///
/// Columns declared DATETIME, DATE or TIMESTAMP give times, unless they hold a text that is none; BOOLEAN gives
/// booleans. A connection waits up to five seconds for a lock that another one holds. A new database gets pages of
/// 16 KiB; an existing one keeps its own.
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

Result<std::unique_ptr<driver::Connector>> NewConnector(std::string_view dataSource);

}  // namespace lumeris::sql::sqlite
