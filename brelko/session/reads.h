#pragma once

// The reads of a session, for the operations that are built on them.

#include "brelko/session/operation.h"

namespace lumeris::brelko {

/// `Session::Find`. It leaves the automatic conditions in the operation's statement.
Result<> FindRows(Operation& operation, records::Ref rows, const Bean& conditions);

/// `Session::Get`.
Result<bool> GetRow(Operation& operation, records::Ref row);

/// Runs a query and reads its first row, if there is one, into a bean of the statement's table.
Result<bool> GetBeanUncached(Operation& operation, builder::Fragment query, records::Ref bean);

/// Runs a query and returns its first value, or 0 without a row.
Result<int64_t> QueryCount(Operation& operation, builder::Fragment query);

/// What a condition bean says about a statement: its table, and its conditions together with the ID.
Result<> ApplyConditionBean(Statement& statement, const Bean& conditions);

/// The element of a list, or the entry of a map under the key, that a new row is read into. A key of several columns
/// needs a map whose keys are lists.
Result<records::Ref> NewRow(records::Ref rows, std::span<const sql::Value> key);

}  // namespace lumeris::brelko
