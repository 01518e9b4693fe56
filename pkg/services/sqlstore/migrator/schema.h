#pragma once

#include <string>
#include <string_view>
#include <vector>

/// The schema as the migrations describe it. Descriptors are plain values, written as data:
///
///     const Table star{
///         .Name = "star",
///         .Columns = {IdColumn(),
///                     Column("user_id", BigInt),
///                     Column("note", NVarchar(190)).Null(),
///                     Column("pinned", Bool).WithDefault("0")},
///         .Indices = {UniqueIndex({"user_id", "note"}), PlainIndex({"pinned"}).Named("pins")},
///     };
namespace lumeris::migrator {

/// A type word with its lengths; every dialect maps it to a type of its server.
struct ColumnType {
  std::string_view Word;
  int Length = 0;   ///< length or precision; 0 means none
  int Length2 = 0;  ///< scale; 0 means none

  /// The same word with lengths: `NVarchar(190)`, `Decimal(10, 2)`.
  constexpr ColumnType operator()(int length, int scale = 0) const { return {Word, length, scale}; }

  /// Whether both have the same word, whatever their lengths.
  constexpr bool Is(const ColumnType& other) const { return Word == other.Word; }
};

inline constexpr ColumnType BigInt{"BIGINT"};
inline constexpr ColumnType BigSerial{"BIGSERIAL"};
inline constexpr ColumnType Binary{"BINARY"};
inline constexpr ColumnType Bit{"BIT"};
inline constexpr ColumnType Blob{"BLOB"};
inline constexpr ColumnType Bool{"BOOL"};
inline constexpr ColumnType Bytea{"BYTEA"};
inline constexpr ColumnType Char{"CHAR"};
inline constexpr ColumnType Date{"DATE"};
inline constexpr ColumnType DateTime{"DATETIME"};
inline constexpr ColumnType Decimal{"DECIMAL"};
inline constexpr ColumnType Double{"DOUBLE"};
inline constexpr ColumnType Float{"FLOAT"};
inline constexpr ColumnType Int{"INT"};
inline constexpr ColumnType Integer{"INTEGER"};
inline constexpr ColumnType LongBlob{"LONGBLOB"};
inline constexpr ColumnType LongText{"LONGTEXT"};
inline constexpr ColumnType MediumBlob{"MEDIUMBLOB"};
inline constexpr ColumnType MediumInt{"MEDIUMINT"};
inline constexpr ColumnType MediumText{"MEDIUMTEXT"};
inline constexpr ColumnType NVarchar{"NVARCHAR"};
inline constexpr ColumnType Numeric{"NUMERIC"};
inline constexpr ColumnType Real{"REAL"};
inline constexpr ColumnType Serial{"SERIAL"};
inline constexpr ColumnType SmallInt{"SMALLINT"};
inline constexpr ColumnType Text{"TEXT"};
inline constexpr ColumnType TimeOfDay{"TIME"};
inline constexpr ColumnType Timestamp{"TIMESTAMP"};
inline constexpr ColumnType TimestampZ{"TIMESTAMPZ"};
inline constexpr ColumnType TinyBlob{"TINYBLOB"};
inline constexpr ColumnType TinyInt{"TINYINT"};
inline constexpr ColumnType TinyText{"TINYTEXT"};
inline constexpr ColumnType Uuid{"UUID"};
inline constexpr ColumnType VarBinary{"VARBINARY"};
inline constexpr ColumnType Varchar{"VARCHAR"};

/// A column; NOT NULL and without a default unless it says otherwise.
struct Column {
  Column(std::string name, ColumnType type);

  [[nodiscard]] Column Null() const;
  [[nodiscard]] Column PrimaryKey() const;
  [[nodiscard]] Column AutoIncrement() const;
  /// `sql` goes into the column definition verbatim: "0", "''".
  [[nodiscard]] Column WithDefault(std::string sql) const;

  std::string Name;
  ColumnType Type;
  bool Nullable = false;
  bool IsPrimaryKey = false;
  bool IsAutoIncrement = false;
  std::string Default;
};

/// The usual first column: "id", an auto-increment primary key.
Column IdColumn(ColumnType type = BigInt);

enum class IndexType { Plain = 1, Unique = 2 };

/// Made by `PlainIndex` and `UniqueIndex`.
struct Index {
  Index(IndexType type, std::vector<std::string> columns);

  std::string Name;  ///< empty stands for the columns joined by "_"
  IndexType Type;
  std::vector<std::string> Cols;

  [[nodiscard]] Index Named(std::string name) const;

  /// The name under which the database knows the index, such as "UQE_user_org_id_login".
  std::string XName(std::string_view tableName) const;
};

Index PlainIndex(std::initializer_list<std::string> columns);
Index UniqueIndex(std::initializer_list<std::string> columns);

struct Table {
  std::string Name;
  std::vector<Column> Columns = {};
  std::vector<std::string> PrimaryKeys = {};  ///< AddTableMigration appends the columns flagged as keys
  std::vector<Index> Indices = {};            ///< not created with the table: each needs its own migration
};

}  // namespace lumeris::migrator
