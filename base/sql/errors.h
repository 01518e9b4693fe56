#pragma once

#include "base/errors/error.h"

/// The errors of the access layer. What a database itself refuses carries its driver's payload:
/// `sqlite::EngineError`, `postgres::ServerError` or `mysql::ServerError`.
namespace lumeris::sql {

inline constexpr errors::Named ErrNoRows{"sql: no rows in result set"};
inline constexpr errors::Named ErrClosed{"sql: database is closed"};
inline constexpr errors::Named ErrTxDone{"sql: transaction has already been committed or rolled back"};
/// The database has given the transaction up after an earlier failure; nothing of it is stored.
inline constexpr errors::Named ErrTxAborted{"sql: transaction was rolled back after an earlier failure"};
/// A transaction has one connection, and that runs one statement at a time.
inline constexpr errors::Named ErrRowsOpen{"sql: the rows of an earlier query are still being read"};
/// The connection was lost, or given up when a statement was cancelled.
inline constexpr errors::Named ErrBadConnection{"sql: bad connection"};
/// The server, or the share of it that this user or database has, takes no further connection for now.
inline constexpr errors::Named ErrServerFull{"sql: the server has no connection to spare"};

}  // namespace lumeris::sql
