#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "brelko/mapping/table.h"

/// What several dialects need for writing types and reading catalogues.
namespace lumeris::brelko::dialects {

/// "(10,2)", "(255)" or nothing.
std::string LengthSuffix(const Column& column);

Result<int> ParseLength(std::string_view digits);

/// Makes a SERIAL column an auto-incrementing primary key.
void MakeSerialKey(Column& column);

/// The index of that name in the database, without columns. A name as `Index::XName` makes it is
/// cut back to the short one, and the index is regular.
Index IndexFromCatalog(std::string_view name, std::string_view tableName, IndexType type);

/// For catalogues that list one row for each column of an index.
void AddIndexColumn(IndexMap& indexes, Index index, std::string_view columnName);

/// Cuts a piece of DDL at the separators that stand outside quotes and parentheses. The pieces are
/// trimmed, empty ones left out.
std::vector<std::string_view> SplitDDL(std::string_view ddl, std::string_view separators);

/// What stands between the first "(" outside quotes and its ")"; empty without such a pair.
std::string_view Parenthesised(std::string_view ddl);

/// A name without the quotes of any dialect around it.
std::string Unquoted(std::string_view name);

/// The names in the first parenthesised list of a CREATE INDEX statement or a key clause, without
/// the words that follow them (DESC, COLLATE).
std::vector<std::string> ListedColumns(std::string_view ddl);

}  // namespace lumeris::brelko::dialects
