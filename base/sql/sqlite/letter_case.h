#pragma once

#include <sqlite3.h>

#include "base/context/context.h"

/// Letter case in SQLite, whose own functions know only that of ASCII. Only for the driver.
namespace lumeris::sql::sqlite {

/// Has `lower` and LIKE go by `text::ToLower` on this connection. Everything else is as in SQLite: a blob is like
/// nothing, a text ends at a NUL for LIKE, and the length of patterns is limited. Returns SQLite's result code.
///
/// `statement` holds the context of what the connection is running, or null, and is read for as long as it is open.
/// Once that context has ended LIKE gives up, which interrupts the statement.
int ReplaceCaseFunctions(sqlite3* database, const Context** statement);

}  // namespace lumeris::sql::sqlite
