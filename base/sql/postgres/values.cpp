/*
 * Converts arguments into the parallel arrays that libpq takes, and the text cells of a reply back
 * into values. On the way out, one index in types, pointers, lengths and formats describes one
 * argument; bytes travel in binary, everything else as text. On the way in, the column's type
 * number selects the parser, and a number or time that cannot be parsed is kept as text instead of
 * failing the row. Reading expects replies in text format and dates in ISO style, which the
 * connection arranges.
 */
#include "base/sql/postgres/values.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <utility>

#include "base/crypto/random.h"
#include "base/sql/driver.h"
#include "base/sql/postgres/conditions.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"

namespace lumeris::sql::postgres {
namespace {

constexpr int TextFormat = 0;
constexpr int BinaryFormat = 1;
constexpr Oid AnyType = 0;
constexpr Oid Int8Type = 20;

struct BuiltInType {
  Oid id;
  std::string_view name;
  ScanType scan;
};

// The numbers are fixed in the server's catalogue pg_type.
constexpr BuiltInType BuiltInTypes[] = {
    {16, "BOOL", ScanType::Bool},        {17, "BYTEA", ScanType::Bytes},        {18, "CHAR", ScanType::Text},
    {19, "NAME", ScanType::Text},        {20, "INT8", ScanType::Int64},         {21, "INT2", ScanType::Int16},
    {23, "INT4", ScanType::Int32},       {25, "TEXT", ScanType::Text},          {26, "OID", ScanType::Uint32},
    {114, "JSON", ScanType::Text},       {142, "XML", ScanType::Text},          {650, "CIDR", ScanType::Text},
    {700, "FLOAT4", ScanType::Float32},  {701, "FLOAT8", ScanType::Float64},    {705, "UNKNOWN", ScanType::Text},
    {790, "MONEY", ScanType::Text},      {869, "INET", ScanType::Text},         {1042, "BPCHAR", ScanType::Text},
    {1043, "VARCHAR", ScanType::Text},   {1082, "DATE", ScanType::Time},        {1083, "TIME", ScanType::Text},
    {1114, "TIMESTAMP", ScanType::Time}, {1184, "TIMESTAMPTZ", ScanType::Time}, {1186, "INTERVAL", ScanType::Text},
    {1266, "TIMETZ", ScanType::Text},    {1560, "BIT", ScanType::Text},         {1562, "VARBIT", ScanType::Text},
    {1700, "NUMERIC", ScanType::Text},   {2950, "UUID", ScanType::Text},        {3802, "JSONB", ScanType::Text},
};

// A type outside the table, such as an enum that a user has created, gets an empty name and is
// read as text.
BuiltInType TypeOf(const PGresult* result, int column) {
  const Oid id = PQftype(result, column);
  const auto* found = std::ranges::find(BuiltInTypes, id, &BuiltInType::id);
  return found != std::end(BuiltInTypes) ? *found : BuiltInType{id, "", ScanType::Text};
}

// The server adds 4 to the declared sizes and sends -1 where there are none. VARCHAR(20) arrives
// as 24, giving length 20. NUMERIC(10,2) arrives as 655366; less 4 that is 10 * 65536 + 2, so the
// upper half gives precision 10 and the lower half scale 2.
void DescribeSizes(int modifier, Column& column) {
  constexpr int HeaderSize = 4;
  if (modifier < HeaderSize) {
    return;
  }
  const int sizes = modifier - HeaderSize;
  if (column.DatabaseType == "VARCHAR" || column.DatabaseType == "BPCHAR") {
    column.Length = sizes;
  } else if (column.DatabaseType == "NUMERIC") {
    column.Precision = sizes >> 16;
    column.Scale = sizes & 0xFFFF;
  }
}

void ReadBytes(const char* escaped, Value& value) {
  size_t size = 0;
  // libpq allocates the buffer, so PQfreemem has to release it. The input must end with a zero
  // byte, as cells from PQgetvalue do.
  const std::unique_ptr<unsigned char, decltype(&PQfreemem)> bytes(
      PQunescapeBytea(reinterpret_cast<const unsigned char*>(escaped), &size), PQfreemem);
  if (!bytes) {
    throw std::bad_alloc();
  }
  value.SetBytes({reinterpret_cast<const char*>(bytes.get()), size});
}

/// What does not fit its kind, such as the timestamp "infinity", stays a text.
template <class T>
void StoreOrKeepText(Result<T> parsed, std::string_view cell, Value& value) {
  if (parsed.Ok()) {
    value = std::move(*parsed);
  } else {
    value.SetText(cell);
  }
}

void ReadCell(std::string_view cell, ScanType type, Value& value) {
  switch (type) {
    case ScanType::Bool:
      // The server writes booleans as "t" and "f".
      value = cell == "t";
      break;
    case ScanType::Int16:
    case ScanType::Int32:
    case ScanType::Int64:
    case ScanType::Uint32:
      StoreOrKeepText(text::ParseInt(cell), cell, value);
      break;
    case ScanType::Float32:
    case ScanType::Float64:
      StoreOrKeepText(text::ParseFloat(cell), cell, value);
      break;
    case ScanType::Time:
      StoreOrKeepText(Value::ParseTime(cell), cell, value);
      break;
    case ScanType::Bytes:
      ReadBytes(cell.data(), value);
      break;
    default:
      value.SetText(cell);
  }
}

// Texts and bytes do not come here, for they are sent as they are. A null does, but its written
// form is never sent.
std::string Write(const Value& value) {
  switch (value.Kind()) {
    case Kind::Time:
      return driver::FormatTimeArgument(value.Instant(), Zone::Local());
    case Kind::Float:
      return text::FormatFloat(value.Float(), text::FloatLayout::Plain);
    default:
      return value.String();
  }
}

// Left to the server, a number takes the type of the column that it is compared with, and is refused unless it fits.
Oid TypeToDeclare(const Value& value) {
  // Declared as INT8, 3000000000 can be compared with an INTEGER column and simply matches no row.
  // A 5 stays undeclared.
  return value.Kind() == Kind::Int && !std::in_range<int32_t>(value.Int()) ? Int8Type : AnyType;
}

// No encoding admits a zero byte. Invalid UTF-8 passes only when the connection reports another
// encoding; if it reports none, the text counts as refused.
bool ServerTakes(const PGconn* handle, std::string_view content) {
  if (content.contains('\0')) {
    return false;
  }
  if (text::IsValidUtf8(content)) {
    return true;
  }
  const char* encoding = PQparameterStatus(handle, "client_encoding");
  return encoding != nullptr && std::string_view(encoding) != "UTF8";
}

/// Stands in for a text that no row can hold. NULL would not do, for nothing is unequal to it either.
const Value& TextOfNoRow() {
  // Drawn once per process and too random to be met in practice. It has to be static, because
  // `Parameters` keeps a pointer to its text after `EncodeArguments` returns.
  static const Value unheardOf = crypto::RandomText(32);
  return unheardOf;
}

}  // namespace

Result<Parameters> EncodeArguments(const PGconn* handle, std::string_view statement, Args args) {
  TRY(driver::RefuseSpecialArguments(args));
  Parameters parameters;
  // `Pointers` refers to strings in this vector. Growing it would move them and leave earlier
  // pointers dangling, so there is room for one per argument from the start.
  parameters.Written.reserve(args.size());
  for (const Value& given : args) {
    // The number of pointers so far plus one is this argument's place counted from 1, as in $1:
    // for the second argument one pointer is stored, which gives 2. Where the text is not merely
    // used to choose rows, it goes on unchanged and fails below or at the server.
    const bool matchesNothing = given.Kind() == Kind::Text && !ServerTakes(handle, given.Text()) &&
                                OnlyChoosesRows(statement, parameters.Pointers.size() + 1);
    const Value& value = matchesNothing ? TextOfNoRow() : given;
    const bool isBytes = value.Kind() == Kind::Bytes;
    const bool asItIs = isBytes || value.Kind() == Kind::Text;
    const std::string& content = asItIs ? value.Text() : parameters.Written.emplace_back(Write(value));
    // libpq takes lengths as int, so the cast below would overflow.
    if (content.size() > INT_MAX) {
      return errors::New("postgres: an argument is too long");
    }
    // libpq would send only what comes before it.
    if (!isBytes && content.contains('\0')) {
      return errors::New("postgres: a text cannot hold a zero byte");
    }
    parameters.Types.push_back(TypeToDeclare(value));
    // A null pointer is how libpq is told of NULL; an empty text has a pointer and length 0.
    parameters.Pointers.push_back(value.IsNull() ? nullptr : content.c_str());
    parameters.Lengths.push_back(static_cast<int>(content.size()));
    // Binary format makes libpq use the length, so bytes may contain zeros and need no escaping.
    // For texts it reads up to the terminator.
    parameters.Formats.push_back(isBytes ? BinaryFormat : TextFormat);
  }
  // Moving the vectors leaves their strings in place, so the pointers stay valid. A copy would
  // still point into the original.
  return parameters;
}

std::vector<Column> DescribeColumns(const PGresult* result) {
  std::vector<Column> columns(PQnfields(result));
  for (int i = 0; i < std::ssize(columns); i++) {
    const BuiltInType type = TypeOf(result, i);
    columns[i].Name = PQfname(result, i);
    columns[i].DatabaseType = type.name;
    columns[i].Scan = type.scan;
    DescribeSizes(PQfmod(result, i), columns[i]);
  }
  return columns;
}

// The length of `row` decides how many cells are read, so it must match the result's columns.
void ReadRow(const PGresult* result, std::span<Value> row) {
  for (int i = 0; i < std::ssize(row); i++) {
    // Asked first, because PQgetvalue gives an empty string for NULL as well.
    if (PQgetisnull(result, 0, i) != 0) {
      row[i].SetNull();
    } else {
      const std::string_view cell(PQgetvalue(result, 0, i), PQgetlength(result, 0, i));
      ReadCell(cell, TypeOf(result, i).scan, row[i]);
    }
  }
}

}  // namespace lumeris::sql::postgres
