#pragma once

#include <sqlite3.h>

#include <span>
#include <vector>

#include "base/sql/types.h"
#include "base/sql/value.h"

/// Values to and from SQLite's statements. Only for the driver.
namespace lumeris::sql::sqlite {

/// Returns SQLite's result code. With SQLITE_STATIC the arguments must outlive the statement's run.
int Bind(sqlite3_stmt* statement, Args args, sqlite3_destructor_type ownership);

std::vector<Column> DescribeColumns(sqlite3_stmt* statement);

void ReadRow(sqlite3_stmt* statement, std::span<const Column> columns, std::span<Value> row);

}  // namespace lumeris::sql::sqlite
