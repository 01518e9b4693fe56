#pragma once

#include <sqlite3.h>

/// Letter case in SQLite, whose own functions know only that of ASCII. Only for the driver.
namespace lumeris::sql::sqlite {

/// Has `lower` and LIKE go by `text::ToLower` on this connection. Everything else is as in SQLite: a blob is like
/// nothing, a text ends at a NUL for LIKE, and the length of patterns is limited. Answers SQLite's result code.
int ReplaceCaseFunctions(sqlite3* database);

}  // namespace lumeris::sql::sqlite
