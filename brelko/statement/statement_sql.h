#pragma once

// The SELECT texts of a statement in its engine's dialect, with "?" placeholders. Each function takes the conditions
// as they stand, so the ID and a bean's conditions are merged into the statement first.

#include <span>
#include <string>
#include <string_view>

#include "brelko/statement/statement.h"

namespace lumeris::brelko {

/// The quoted names of the table's columns that are read and not omitted, with commas between them.
std::string ReadColumns(const Engine& engine, const Table& table, const ColumnSet& omitted = {});

/// The rows that the statement describes, in its order and within its limit.
Result<builder::Fragment> GenSelectSQL(const Statement& statement);

/// The number of rows that the statement describes, without order and limit.
Result<builder::Fragment> GenCountSQL(const Statement& statement);

Result<builder::Fragment> GenSumSQL(const Statement& statement, std::span<const std::string> columns);

/// Any one row that meets the joins and conditions.
Result<builder::Fragment> GenExistSQL(const Statement& statement);

/// The SELECT of the primary keys of the rows that a SELECT or DELETE text reaches; empty when it has no such form.
std::string ConvertIDSQL(const Statement& statement, std::string_view text);

/// Appends `keyword` and a condition, if there is one.
Result<> AppendCond(builder::Fragment& out, std::string_view keyword, const builder::Cond& cond);

}  // namespace lumeris::brelko
