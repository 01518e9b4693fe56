#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/sql/rows.h"
#include "brelko/beans/field_value.h"
#include "brelko/beans/processors.h"
#include "brelko/session/operation.h"

namespace lumeris::brelko {

/// Turns the rows of one result into beans of one type. Which column goes to which field, and by which conversion,
/// is worked out once. Columns without a field are skipped, and NULL leaves a field as it was.
class Scanner {
 public:
  /// `operation` and `columns` outlive the scanner.
  Scanner(Operation& operation, TablePtr table, std::span<const sql::Column> columns);

  /// Whether `Scan` or `AfterLoad` may run queries of their own, for which the result must let its connection go.
  bool MayQuery() const;

  /// Where the rows have the table's first primary-key column.
  std::optional<size_t> KeyPosition() const;

  /// Fills a bean, with its `Before` closures, `BeforeSet` and `AfterSet` around. A failure leaves it half filled.
  Result<> Scan(std::span<const sql::Value> row, records::Ref bean) const;

  /// Runs the `After` closures and the bean's `AfterLoad`.
  void AfterLoad(records::Ref bean) const;

 private:
  enum class Conversion : uint8_t {
    FromDB,    ///< The field's type converts itself.
    JSON,      ///< The column's type says so.
    ScanHook,  ///< The field's type reads a driver's value.
    Related,   ///< The field stands for a row of another table.
    Plain,     ///< By the kinds of field and value.
  };

  /// A column of the result that has a field.
  struct Target {
    size_t Position;
    const brelko::Column* Column;
    Scanner::Conversion Conversion;
    /// Of the field, or of what an optional field holds.
    records::Kind Kind;
  };

  /// The first of the table's columns of that name that is no target yet; null when there is none.
  const Column* FreeColumn(std::string_view name) const;
  static Conversion ConversionOf(const Column& column);

  Result<> SetFields(std::span<const sql::Value> row, records::Ref bean) const;
  Result<> SetField(const Target& target, records::Ref field, const sql::Value& raw) const;
  Result<> SetPlain(const Target& target, records::Ref field, const sql::Value& raw) const;
  Result<> SetFromJSON(const Target& target, records::Ref field, const sql::Value& raw) const;
  Result<> SetFromText(const Target& target, records::Ref field, const sql::Value& raw) const;
  Result<Time> ReadTime(const Target& target, const sql::Value& raw) const;

  Operation& operation;
  Engine& engine;
  TablePtr table;
  const Processors& processors;
  std::span<const sql::Column> columns;
  std::vector<Target> targets;
  std::vector<BeanClosure> beforeClosures;
  std::vector<BeanClosure> afterClosures;
  CascadeLoader cascade;
};

/// The rows of a query, read from the connection or, after `Buffer`, from memory.
class ResultSet {
 public:
  explicit ResultSet(sql::Rows rows) : rows(std::move(rows)) {}

  const std::vector<sql::Column>& Columns() const { return rows.Columns(); }

  /// Reads all rows and gives the connection back.
  Result<> Buffer();

  Result<bool> Next();
  std::span<const sql::Value> Row() const { return buffered ? (*buffered)[delivered - 1] : rows.Row(); }

  Result<> Close() { return rows.Close(); }

 private:
  sql::Rows rows;
  std::optional<std::vector<sql::Values>> buffered;
  size_t delivered = 0;
};

}  // namespace lumeris::brelko
