#pragma once

#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/sql/value.h"
#include "brelko/mapping/field_path.h"
#include "brelko/mapping/sql_type.h"

namespace lumeris {
class Zone;
}

/// The description of a table, made from a record type (brelko/mapping/mapping.h) or read from a database's catalogue.
namespace lumeris::brelko {

class Dialect;

/// The values of a row's primary key, in the order of `Table::PrimaryKeys`.
using PK = std::vector<sql::Value>;

enum class IndexType { Index = 1, Unique = 2 };

struct Index {
  /// Whether `Name` is the short name, from which `XName` makes the one in the database.
  bool IsRegular = true;
  std::string Name;
  IndexType Type = IndexType::Index;
  std::vector<std::string> Cols;

  /// IDX_user_login or UQE_user_login for the index login of the table user.
  std::string XName(std::string_view tableName) const;

  /// The name under which an index that exists is dropped.
  std::string NameInDatabase(std::string_view tableName) const { return IsRegular ? XName(tableName) : Name; }

  /// The same type over the same columns, in any order.
  bool Equal(const Index& other) const;
};

using IndexMap = std::map<std::string, Index>;

enum class MapType {
  TwoSides = 1,
  OnlyToDB = 2,    ///< Written, never read.
  OnlyFromDB = 3,  ///< Read, never written.
};

struct Column {
  /// The options of an ENUM or SET with their positions.
  using Options = std::map<std::string, int>;

  std::string Name;
  /// The field's name, behind those of the records that it is nested in: "Address.City".
  std::string FieldName;
  /// The way to that field.
  FieldPath Field;
  brelko::SQLType SQLType;
  int Length = 0;
  int Length2 = 0;
  bool Nullable = true;
  /// An SQL literal or expression.
  std::string Default;
  std::map<std::string, IndexType> Indexes;
  bool IsPrimaryKey = false;
  bool IsAutoIncrement = false;
  brelko::MapType MapType = brelko::MapType::TwoSides;
  bool IsCreated = false;
  bool IsUpdated = false;
  bool IsDeleted = false;
  bool IsVersion = false;
  bool DefaultIsEmpty = true;
  Options EnumOptions;
  Options SetOptions;
  /// Null where the engine's database zone applies.
  const Zone* TimeZone = nullptr;
  std::string Comment;

  /// The column's field in a bean of any type, found by name when that is not the mapped type. For beans of the
  /// mapped type `Field.In(bean)` gives the same and cannot fail.
  Result<records::Ref> ValueOf(records::Ref bean) const;
  Result<records::ConstRef> ValueOf(records::ConstRef bean) const;

  /// The column's definition in DDL, with and without the words that make it the primary key. It ends in a space.
  std::string String(const Dialect& dialect) const;
  std::string StringNoPk(const Dialect& dialect) const;
};

/// Names of columns are looked up in any letter case; several columns may share one. A pointer to a column is good
/// until another is added.
class Table {
 public:
  std::string Name;
  /// Null for a table that was read from the database.
  const records::Type* Type = nullptr;
  IndexMap Indexes;
  std::vector<std::string> PrimaryKeys;
  // The names of the automatic columns; empty where there is none.
  std::string AutoIncrement;
  std::set<std::string> Created;
  std::string Updated;
  std::string Deleted;
  std::string Version;
  std::string StoreEngine;
  std::string Charset;
  std::string Comment;
  /// The quoted names of all columns that are read, as a SELECT lists them. Only `Engine::AutoMapType` fills it in.
  std::string SelectList;

  /// Also notes the column as a key or an automatic column.
  void AddColumn(Column column);
  void AddIndex(Index index);

  const std::vector<Column>& Columns() const { return columns; }
  const std::vector<std::string>& ColumnsSeq() const { return columnsSeq; }

  /// The first, or the n-th (from 0), column of that name; null when there is none.
  const Column* GetColumn(std::string_view name) const { return GetColumnIdx(name, 0); }
  const Column* GetColumnIdx(std::string_view name, size_t occurrence) const;
  Column* GetColumn(std::string_view name);

  std::vector<const Column*> PKColumns() const;
  const Column* AutoIncrColumn() const { return GetColumn(AutoIncrement); }
  const Column* VersionColumn() const { return GetColumn(Version); }
  const Column* UpdatedColumn() const { return GetColumn(Updated); }
  const Column* DeletedColumn() const { return GetColumn(Deleted); }

  /// The type of the record's field of that name; null when there is none.
  const records::Type* ColumnType(std::string_view fieldName) const;

 private:
  std::vector<std::string> columnsSeq;
  std::vector<Column> columns;
};

/// The description of a record type, shared by all sessions of an engine.
using TablePtr = std::shared_ptr<const Table>;

}  // namespace lumeris::brelko
