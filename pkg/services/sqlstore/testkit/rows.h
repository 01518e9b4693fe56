#pragma once

#include <string_view>

#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"

namespace lumeris::sqlstore::testkit {

/// Inserts a row into any table, and makes up the required columns that the test does not care about: texts and ids
/// that no other row has, 0 and false.
void InsertRow(SQLStore& store, std::string_view table, brelko::ValueMap values);

/// The rows of a table for which the condition holds; all of them without one.
int64_t CountRows(SQLStore& store, std::string_view table, std::string_view condition = "",
                  const sql::Values& args = {});

}  // namespace lumeris::sqlstore::testkit
