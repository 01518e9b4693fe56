/*
 * Moves values between `Value` and the `MYSQL_BIND` records of prepared statements. `Parameters`
 * binds each argument either to the argument's own memory or to a cell. For results, `RowBuffer`
 * describes the columns, and the `ScanType` chosen there decides both how a column is bound and
 * how `ReadCell` interprets it, so the two must agree. `Bind` comes before the first fetch and
 * `Read` after each one. The bindings point into the cells, so the cells must not move once they
 * are bound.
 */
#include "base/sql/mysql/values.h"

#include <algorithm>
#include <memory>

#include "base/sql/driver.h"
#include "base/text/numbers.h"

namespace lumeris::sql::mysql {
namespace {

constexpr unsigned BinaryCharset = 63;
/// Enough for any number or time as text. A buffer grows when a longer value comes.
constexpr size_t FirstBufferSize = 256;

struct TypeDescription {
  std::string_view name;
  ScanType scan;
};

TypeDescription DescribeType(const MYSQL_FIELD& field, bool parseTime) {
  const auto integer = [&](std::string_view name, ScanType withSign, ScanType withoutSign) {
    return TypeDescription{name, (field.flags & UNSIGNED_FLAG) != 0 ? withoutSign : withSign};
  };
  // The protocol uses the same type codes for TEXT and BLOB, and for CHAR and BINARY; only the
  // character set tells them apart.
  const auto string = [&](std::string_view asText, std::string_view asBytes) {
    const bool binary = field.charsetnr == BinaryCharset;
    return TypeDescription{binary ? asBytes : asText, binary ? ScanType::Bytes : ScanType::Text};
  };
  const ScanType time = parseTime ? ScanType::Time : ScanType::Text;

  switch (field.type) {
    case MYSQL_TYPE_TINY:
      return integer("TINYINT", ScanType::Int8, ScanType::Uint8);
    case MYSQL_TYPE_SHORT:
      return integer("SMALLINT", ScanType::Int16, ScanType::Uint16);
    case MYSQL_TYPE_YEAR:
      return integer("YEAR", ScanType::Int16, ScanType::Uint16);
    case MYSQL_TYPE_INT24:
      return integer("MEDIUMINT", ScanType::Int32, ScanType::Uint32);
    case MYSQL_TYPE_LONG:
      return integer("INT", ScanType::Int32, ScanType::Uint32);
    case MYSQL_TYPE_LONGLONG:
      return integer("BIGINT", ScanType::Int64, ScanType::Uint64);
    case MYSQL_TYPE_FLOAT:
      return {"FLOAT", ScanType::Float32};
    case MYSQL_TYPE_DOUBLE:
      return {"DOUBLE", ScanType::Float64};
    case MYSQL_TYPE_DECIMAL:
    case MYSQL_TYPE_NEWDECIMAL:
      return {"DECIMAL", ScanType::Text};
    case MYSQL_TYPE_DATE:
      return {"DATE", time};
    case MYSQL_TYPE_DATETIME:
      return {"DATETIME", time};
    case MYSQL_TYPE_TIMESTAMP:
      return {"TIMESTAMP", time};
    // A TIME can be negative or run to 838 hours, which is no time of day, so it stays text even
    // with parseTime.
    case MYSQL_TYPE_TIME:
      return {"TIME", ScanType::Text};
    case MYSQL_TYPE_JSON:
      return {"JSON", ScanType::Text};
    case MYSQL_TYPE_BIT:
      return {"BIT", ScanType::Bytes};
    case MYSQL_TYPE_STRING:
      return string("CHAR", "BINARY");
    case MYSQL_TYPE_VARCHAR:
    case MYSQL_TYPE_VAR_STRING:
      return string("VARCHAR", "VARBINARY");
    case MYSQL_TYPE_TINY_BLOB:
    case MYSQL_TYPE_BLOB:
    case MYSQL_TYPE_MEDIUM_BLOB:
    case MYSQL_TYPE_LONG_BLOB:
      return string("TEXT", "BLOB");
    default:
      return string("", "");
  }
}

Column Describe(const MYSQL_FIELD& field, bool parseTime) {
  const TypeDescription type = DescribeType(field, parseTime);
  // Whether it can be NULL is not known: the server flags columns as NOT NULL to which WITH ROLLUP adds one.
  Column column{.Name = std::string(field.name), .DatabaseType = std::string(type.name), .Scan = type.scan};
  if (type.name == "DECIMAL") {
    // The length counts the point and the sign too.
    const int marks = (field.decimals > 0 ? 1 : 0) + ((field.flags & UNSIGNED_FLAG) == 0 ? 1 : 0);
    // A signed DECIMAL(10,2) has the length 12; less the point and the sign, that is a precision
    // of 10.
    column.Precision = static_cast<int>(field.length) - marks;
    column.Scale = static_cast<int>(field.decimals);
  }
  return column;
}

// Relies on `ScanType` listing the signed integers and then the unsigned ones, with nothing else
// between them. `BindColumn` relies on the same order.
bool IsInteger(ScanType type) {
  return type >= ScanType::Int8 && type <= ScanType::Uint64;
}

MYSQL_BIND Binding(enum_field_types type, const void* buffer, size_t size) {
  MYSQL_BIND binding{};
  binding.buffer_type = type;
  // The library's field isn't const because results are written through it too; arguments are only
  // read.
  binding.buffer = const_cast<void*>(buffer);
  binding.buffer_length = size;
  return binding;
}

MYSQL_BIND BindArgument(const Value& value, const Zone& zone, Cell& cell) {
  switch (value.Kind()) {
    case Kind::Int:
    case Kind::Bool:
      cell.Integer = value.Int();
      return Binding(MYSQL_TYPE_LONGLONG, &cell.Integer, sizeof cell.Integer);
    case Kind::Float:
      cell.Real = value.Float();
      return Binding(MYSQL_TYPE_DOUBLE, &cell.Real, sizeof cell.Real);
    case Kind::Text:
      return Binding(MYSQL_TYPE_STRING, value.Text().data(), value.Text().size());
    case Kind::Bytes:
      return Binding(MYSQL_TYPE_BLOB, value.Text().data(), value.Text().size());
    case Kind::Time:
      // The formatted text is new, so the cell has to own it until the statement has been
      // executed.
      cell.Text = driver::FormatTimeArgument(value.Instant(), zone);
      return Binding(MYSQL_TYPE_STRING, cell.Text.data(), cell.Text.size());
    default:
      return Binding(MYSQL_TYPE_NULL, nullptr, 0);
  }
}

MYSQL_BIND BindColumn(ScanType type, Cell& cell, char* firstBuffer) {
  MYSQL_BIND binding;
  if (IsInteger(type)) {
    // Every width is fetched as 64 bits, and the library widens the value. It has to know the sign
    // for that: an unsigned TINYINT of 255 must not become -1.
    binding = Binding(MYSQL_TYPE_LONGLONG, &cell.Integer, sizeof cell.Integer);
    binding.is_unsigned = type >= ScanType::Uint8 ? 1 : 0;
  } else if (type == ScanType::Float32) {
    binding = Binding(MYSQL_TYPE_FLOAT, &cell.ShortReal, sizeof cell.ShortReal);
  } else if (type == ScanType::Float64) {
    binding = Binding(MYSQL_TYPE_DOUBLE, &cell.Real, sizeof cell.Real);
  } else {
    // Asked for a string, the library writes decimals and times as text itself.
    binding = Binding(MYSQL_TYPE_STRING, firstBuffer, FirstBufferSize);
  }
  binding.length = &cell.Length;
  binding.is_null = &cell.IsNull;
  return binding;
}

void ReadCell(const Cell& cell, const MYSQL_BIND& binding, ScanType type, Value& value) {
  // `Length` is that of the whole value, which can exceed the buffer. The view means nothing for
  // numbers, whose branches don't use it.
  const std::string_view content(static_cast<const char*>(binding.buffer),
                                 std::min(cell.Length, binding.buffer_length));
  // The 64 bits were stored in a signed integer, so anything from 2^63 on looks negative:
  // 18446744073709551615 arrives as -1. Smaller values stay integers.
  if (type == ScanType::Uint64 && cell.Integer < 0) {
    value.SetText(text::FormatUint(static_cast<uint64_t>(cell.Integer)));
  } else if (IsInteger(type)) {
    value.SetInt(cell.Integer);
  } else if (type == ScanType::Float32) {
    value.SetFloat(text::WidenFloat(cell.ShortReal));
  } else if (type == ScanType::Float64) {
    value.SetFloat(cell.Real);
  } else if (type == ScanType::Bytes) {
    value.SetBytes(content);
  } else if (type == ScanType::Time) {
    // The prefix covers a zero DATETIME as well as a zero DATE. What doesn't parse as a time is
    // passed on as it came.
    value = content.starts_with("0000-00-00") ? Value::Zoneless(Time()) : Value::ParseTime(content).Or(content);
  } else {
    value.SetText(content);
  }
}

}  // namespace

// The cells get their final number first, because each binding may hold the address of its cell.
Parameters::Parameters(Args args, const Zone& zone) : cells(args.size()) {
  bindings.reserve(args.size());
  for (size_t i = 0; i < args.size(); i++) {
    bindings.push_back(BindArgument(args[i], zone, cells[i]));
  }
}

RowBuffer::RowBuffer(MYSQL_STMT* statement, bool parseTime)
    : statement(statement),
      cells(mysql_stmt_field_count(statement)),
      firstBuffers(std::make_unique_for_overwrite<char[]>(cells.size() * FirstBufferSize)) {
  columns->reserve(cells.size());
  bindings.reserve(cells.size());
  for (const MYSQL_FIELD& field : std::span(mariadb_stmt_fetch_fields(statement), cells.size())) {
    const size_t i = bindings.size();
    columns->push_back(Describe(field, parseTime));
    // Column i has the 256 bytes from i * 256 on, so the third column starts at 512.
    bindings.push_back(BindColumn(columns->back().Scan, cells[i], &firstBuffers[i * FirstBufferSize]));
  }
}

bool RowBuffer::Bind() {
  // A statement without a result has no columns, and there is nothing to bind.
  return bindings.empty() || mysql_stmt_bind_result(statement, bindings.data()) == 0;
}

bool RowBuffer::Read(std::span<Value> row) {
  bool grown = false;
  for (unsigned i = 0; i < row.size(); i++) {
    if (cells[i].IsNull != 0) {
      row[i].SetNull();
      continue;
    }
    // A text of 300 bytes doesn't fit the first 256 and is fetched again into 300. That buffer
    // then serves later rows up to this size, and one of 400 makes it grow once more. Numbers have
    // buffers of fixed size and are left out.
    if (bindings[i].buffer_type == MYSQL_TYPE_STRING && cells[i].Length > bindings[i].buffer_length) {
      grown = true;
      if (!FetchWhole(i)) {
        return false;
      }
    }
    ReadCell(cells[i], bindings[i], (*columns)[i].Scan, row[i]);
  }
  // Only now: binding makes the library forget where the columns of this row lie.
  return !grown || Bind();
}

// Resizing can free the memory that the library was told to write to, so `Read` must bind again
// before the next fetch. The column is read from offset 0, which replaces the part that had
// arrived.
bool RowBuffer::FetchWhole(unsigned column) {
  Cell& cell = cells[column];
  cell.Text.resize(cell.Length);
  bindings[column].buffer = cell.Text.data();
  bindings[column].buffer_length = cell.Text.size();
  MYSQL_BIND once = bindings[column];  // The library leaves pointers of its own in it.
  return mysql_stmt_fetch_column(statement, &once, column, 0) == 0;
}

}  // namespace lumeris::sql::mysql
