/*
 * Carries values into SQLite's statements and rows out of them. `Bind` fills the placeholders
 * before a run. `DescribeColumns` turns the declared types into scan types, which `ReadRow` then
 * needs for its cells. The type stored in a cell decides how it is read; the declared one only
 * refines integers and text, since SQLite lets a column hold values of other types than it
 * declares.
 */
#include "base/sql/sqlite/values.h"

#include "base/sql/driver.h"
#include "base/text/strings.h"

namespace lumeris::sql::sqlite {
namespace {

int BindOne(sqlite3_stmt* statement, int position, const Value& value, sqlite3_destructor_type ownership) {
  switch (value.Kind()) {
    case Kind::Null:
      return sqlite3_bind_null(statement, position);
    case Kind::Int:
    case Kind::Bool:
      return sqlite3_bind_int64(statement, position, value.Int());
    case Kind::Float:
      return sqlite3_bind_double(statement, position, value.Float());
    case Kind::Text:
      return sqlite3_bind_text64(statement, position, value.Text().data(), value.Text().size(), ownership, SQLITE_UTF8);
    case Kind::Bytes:
      return sqlite3_bind_blob64(statement, position, value.Text().data(), value.Text().size(), ownership);
    case Kind::Time:
      // The text is a temporary that dies with this statement, so SQLite must copy it, whatever
      // `ownership` the caller has chosen for its own arguments.
      return BindOne(statement, position, driver::FormatTimeArgument(value.Instant(), Zone::UTC()), SQLITE_TRANSIENT);
    case Kind::Special:
      break;
  }
  return SQLITE_MISUSE;
}

// Apart from times and booleans, these are SQLite's own rules for the affinity of a declared type.
ScanType ScanTypeOf(std::string_view declared) {
  // These names must match in full, while the ones below may be part of a longer name.
  if (declared == "DATETIME" || declared == "DATE" || declared == "TIMESTAMP") {
    return ScanType::Time;
  }
  if (declared == "BOOLEAN") {
    return ScanType::Bool;
  }
  // The order counts: "FLOATING POINT" is an integer type, because "POINT" contains "INT" and is
  // found before "FLOA".
  if (declared.contains("INT")) {
    return ScanType::Int64;
  }
  if (declared.contains("TEXT") || declared.contains("CHAR") || declared.contains("CLOB")) {
    return ScanType::Text;
  }
  if (declared.contains("BLOB")) {
    return ScanType::Bytes;
  }
  if (declared.contains("REAL") || declared.contains("FLOA") || declared.contains("DOUB")) {
    return ScanType::Float64;
  }
  return ScanType::Any;
}

std::string_view OrEmpty(const char* text) {
  return text != nullptr ? text : "";
}

// A time is stored as Unix seconds, so 86400 gives 1970-01-02 00:00 UTC. For a boolean, every
// number but 0 is true.
void ReadInteger(int64_t number, ScanType type, Value& value) {
  if (type == ScanType::Time) {
    value = Time::FromUnix(number).UTC();
  } else if (type == ScanType::Bool) {
    value = number != 0;
  } else {
    value.SetInt(number);
  }
}

void ReadText(std::string_view stored, ScanType type, Value& value) {
  if (type == ScanType::Time) {
    // Text that is no time falls through and is given as it stands, so one odd cell doesn't make
    // the row fail.
    if (auto time = Value::ParseTime(stored)) {
      value = std::move(*time);
      return;
    }
  }
  value.SetText(stored);
}

// The pointer must be taken before the length, since taking it may convert the value.
std::string_view Content(sqlite3_value* cell, const void* start) {
  // SQLite gives a null pointer for a blob of length zero. Otherwise the view points into SQLite's
  // memory, which lasts only until the statement moves on.
  return start != nullptr ? std::string_view(static_cast<const char*>(start), sqlite3_value_bytes(cell)) : "";
}

}  // namespace

// Placeholders count from 1. The first failure ends the loop, with the earlier arguments already
// bound. Too many arguments fail with SQLite's range error; too few go unnoticed here, and the
// remaining placeholders keep what they had, NULL in a fresh statement.
int Bind(sqlite3_stmt* statement, Args args, sqlite3_destructor_type ownership) {
  int position = 1;
  for (const Value& value : args) {
    if (const int code = BindOne(statement, position++, value, ownership); code != SQLITE_OK) {
      return code;
    }
  }
  return SQLITE_OK;
}

std::vector<Column> DescribeColumns(sqlite3_stmt* statement) {
  std::vector<Column> columns(sqlite3_column_count(statement));
  for (int i = 0; i < std::ssize(columns); i++) {
    // An expression has no declared type. SQLite answers null for it, and the column becomes
    // `ScanType::Any`.
    const std::string_view declared = OrEmpty(sqlite3_column_decltype(statement, i));
    columns[i].Name = OrEmpty(sqlite3_column_name(statement, i));
    // The length is cut off before the comparison: "varchar(20)" becomes "VARCHAR" and so text.
    // Without a parenthesis, `find` gives npos and the whole name stays.
    columns[i].DatabaseType = text::AsciiUpper(declared.substr(0, declared.find('(')));
    columns[i].Scan = ScanTypeOf(columns[i].DatabaseType);
  }
  return columns;
}

void ReadRow(sqlite3_stmt* statement, std::span<const Column> columns, std::span<Value> row) {
  // The row sets the number of cells, so `columns` must be at least as long.
  for (size_t i = 0; i < row.size(); i++) {
    // One look-up for each cell. Reading it directly is safe, as no other thread uses the connection meanwhile.
    sqlite3_value* cell = sqlite3_column_value(statement, static_cast<int>(i));
    switch (sqlite3_value_type(cell)) {
      case SQLITE_INTEGER:
        ReadInteger(sqlite3_value_int64(cell), columns[i].Scan, row[i]);
        break;
      case SQLITE_FLOAT:
        row[i].SetFloat(sqlite3_value_double(cell));
        break;
      case SQLITE_TEXT:
        ReadText(Content(cell, sqlite3_value_text(cell)), columns[i].Scan, row[i]);
        break;
      case SQLITE_BLOB:
        row[i].SetBytes(Content(cell, sqlite3_value_blob(cell)));
        break;
      default:
        row[i].SetNull();
    }
  }
}

}  // namespace lumeris::sql::sqlite
