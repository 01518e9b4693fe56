/*
 * Words types, index statements and checks for SQLite and recognises the engine's errors by their
 * extended code. It needs no data source, and SQLType reduces the portable types to the few that
 * SQLite tells apart.
 */
#include "base/sql/sqlite/sqlite.h"
#include "base/text/format.h"
#include "pkg/services/sqlstore/migrator/server_dialects.h"

namespace lumeris::migrator {
namespace {

class SQLite3 final : public Dialect {
 public:
  std::string_view DriverName() const override { return SQLite; }

  std::string DateTimeFunc(std::string_view value) const override { return text::Format("datetime(%s)", value); }

  // The primary result code is the same for all constraint failures; only the extended code tells
  // a unique index from, say, NOT NULL.
  bool IsUniqueConstraintViolation(const Error& error) const override {
    const auto* failure = error.As<sql::sqlite::EngineError>();
    return failure != nullptr && failure->ExtendedCode == sql::sqlite::ConstraintUnique;
  }

  bool IsDeadlock(const Error&) const override { return false; }

  std::string ErrorMessage(const Error& error) const override {
    const auto* failure = error.As<sql::sqlite::EngineError>();
    return failure != nullptr ? failure->Message : "";
  }

  std::string SQLType(const Column& column) const override {
    const ColumnType& type = column.Type;
    if (IsOneOf(type, {Date, DateTime, TimeOfDay, Timestamp})) {
      return "DATETIME";
    }
    if (IsOneOf(type, {Char, Varchar, NVarchar, TinyText, Text, MediumText, LongText, TimestampZ})) {
      return "TEXT";
    }
    // AUTOINCREMENT is accepted only on a column declared exactly INTEGER PRIMARY KEY, so even
    // BigInt, the default type of IdColumn, must become INTEGER without a length.
    if (IsOneOf(type, {Bit, Bool, TinyInt, SmallInt, MediumInt, Int, Integer, BigInt, Serial, BigSerial})) {
      return "INTEGER";
    }
    if (IsOneOf(type, {Float, Double, Real})) {
      return "REAL";
    }
    if (IsOneOf(type, {Decimal, Numeric})) {
      return "NUMERIC";
    }
    if (IsOneOf(type, {Binary, VarBinary, Bytea, TinyBlob, Blob, MediumBlob, LongBlob})) {
      return "BLOB";
    }
    // Of the words in schema.h only Uuid gets this far.
    return std::string(type.Word);
  }

  std::string AutoIncrStr() const override { return "AUTOINCREMENT"; }

  std::string DropIndexSQL(std::string_view tableName, const Index& index) const override {
    return "DROP INDEX " + Quote(index.XName(tableName));
  }

  // An SQL comment, so running it changes nothing. SQLite has no statement to alter a column's
  // type, and ordinary tables don't enforce declared lengths.
  std::string UpdateTableSQL(std::string_view, const std::vector<Column>&) const override { return "-- NOT REQUIRED"; }

  // For an index, tbl_name holds the table it belongs to.
  CheckQuery IndexCheckSQL(std::string_view tableName, std::string_view indexName) const override {
    return {"SELECT 1 FROM `sqlite_master` WHERE `type`='index' AND `tbl_name`=? AND `name`=?", {tableName, indexName}};
  }
};

}  // namespace

std::unique_ptr<Dialect> NewSQLite3Dialect() {
  return std::make_unique<SQLite3>();
}

}  // namespace lumeris::migrator
