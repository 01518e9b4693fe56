#pragma once

#include <span>
#include <string>
#include <string_view>

#include "brelko/builder/cond.h"
#include "brelko/mapping/table.h"

namespace lumeris::brelko {

class Engine;

/// The switches of a statement that decide which fields of a condition bean count.
struct CondOptions {
  bool AllUseBool = false;
  bool UseAllCols = false;
  bool Unscoped = false;
  /// Columns that count even when zero, in any letter case.
  std::span<const std::string> MustColumns;
  /// The alias or table name to put before every column, as a join needs; empty for none.
  std::string_view Qualifier;
};

/// One equality for each field of the bean that is set, and the soft-delete filter, joined by AND. The bean may be of
/// another type than the table's: columns for which it has no field are skipped. A field whose value cannot be
/// encoded is an error, since leaving it out would select more rows than were asked for.
Result<builder::Cond> BuildConds(Engine& engine, const Table& table, records::ConstRef bean,
                                 const CondOptions& options);

/// The condition that a row is not soft-deleted; `name` is the deleted column as the statement must write it.
builder::Cond CondDeleted(const Engine& engine, const Column& column, std::string_view name);

}  // namespace lumeris::brelko
