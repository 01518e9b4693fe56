#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "brelko/builder/cond.h"
#include "brelko/mapping/table.h"

namespace lumeris::brelko {

class ContextCache;
class Engine;

inline constexpr errors::Named ErrIDWithoutTable{"ID condition needs a bean that describes the table"};

/// Column names in the order in which they were added, each once, compared in any letter case.
class ColumnSet {
 public:
  /// Adds the names of a comma-separated list, without their quotes and spaces.
  void Add(std::string_view list);

  bool Empty() const { return names.empty(); }
  bool Contains(std::string_view name) const { return !names.empty() && Search(name); }
  const std::vector<std::string>& Names() const { return names; }

 private:
  bool Search(std::string_view name) const;

  std::vector<std::string> names;
};

/// A column that an insert or update computes, as `Session::Incr`, `Decr` or `SetExpr` asked.
struct ComputedColumn {
  enum class Operator : uint8_t { Add, Subtract, Assign };

  std::string Name;
  Operator Op;
  /// The amount, or the whole expression.
  builder::Fragment Operand;

  bool Sets(std::string_view column) const;
};

/// The query under construction: what the chain methods of a session have said. An operation takes it out of the
/// session, completes it from its bean, and turns it into SQL (brelko/statement/statement_sql.h).
struct Statement {
  explicit Statement(brelko::Engine& engine) : Engine(&engine) {}

  brelko::Engine* Engine;
  /// The error of a chain method, which the operation at the end of the chain reports.
  std::optional<Error> LastError;

  /// The description of the table, once a bean has given one.
  TablePtr RefTable;
  /// The name that `Session::Table` gave. It wins over the bean's.
  std::string AltTableName;
  std::string BeanTableName;
  std::string TableAlias;
  builder::Fragment Joins;
  /// Replaces everything else, unless its text is empty.
  builder::Fragment RawSQL;

  builder::Cond Cond;
  std::optional<PK> IdParam;
  bool NoAutoCondition = false;
  bool Unscoped = false;

  std::string SelectStr;
  ColumnSet Cols;
  ColumnSet OmitCols;
  ColumnSet MustCols;
  ColumnSet NullableCols;
  std::vector<ComputedColumn> Computed;
  bool UseAllCols = false;
  bool AllUseBool = false;
  bool IsDistinct = false;

  std::string GroupByStr;
  std::string HavingStr;
  std::string OrderStr;
  std::optional<int64_t> LimitN;
  int64_t Start = 0;
  int64_t BufferSize = 0;

  bool IsForUpdate = false;
  bool UseAutoTime = true;
  bool UseCascade = true;
  bool UseCache = true;
  brelko::ContextCache* ContextCache = nullptr;

  // `StoreEngine` and `Charset` outlast an operation.
  std::string StoreEngine;
  std::string Charset;

  const std::string& TableName() const { return AltTableName.empty() ? BeanTableName : AltTableName; }
  /// The alias, or else the name.
  const std::string& Qualifier() const { return TableAlias.empty() ? TableName() : TableAlias; }
  bool HasJoins() const { return !Joins.Text.empty(); }
  bool IsRaw() const { return !RawSQL.Text.empty(); }

  /// The error of the chain, if there is one.
  Result<> Check() const;
  Result<> RequireTableName() const;

  /// Takes the table's description and name from a record, or from a new one of a type.
  Result<> SetRefBean(records::ConstRef bean);
  Result<> SetRefType(const records::Type& record);

  /// The quoted name of a column; in a join with the table's in front.
  std::string ColName(const Column& column) const;

  /// Whether `Omit` named the column, or `Cols` named only others.
  bool Excludes(const Column& column) const {
    return OmitCols.Contains(column.Name) || (!Cols.Empty() && !Cols.Contains(column.Name));
  }

  bool Computes(const Column& column) const {
    for (const ComputedColumn& computed : Computed) {
      if (computed.Sets(column.Name)) {
        return true;
      }
    }
    return false;
  }

  /// Whether `Nullable` asked for NULL in place of this column's zero value.
  bool WritesZeroAsNull(const Column& column) const { return column.Nullable && NullableCols.Contains(column.Name); }

  /// The conditions of a bean's set fields, with the soft-delete filter, over the statement's table or, where that is
  /// known only by name, the bean's.
  Result<builder::Cond> BuildConds(records::ConstRef bean, bool qualified) const;

  /// The soft-delete filter alone; empty where none applies.
  builder::Cond NotDeleted() const;

  /// Turns the values of `Session::ID` into conditions on the primary key.
  Result<> ProcessIDParam();

  /// Adds the conditions of a bean, unless they are switched off, and those of the ID.
  Result<> MergeConds(records::ConstRef bean);
};

}  // namespace lumeris::brelko
