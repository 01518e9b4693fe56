#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/sql/types.h"
#include "base/sql/value.h"
#include "pellow/input.h"

namespace lumeris::pellow {

enum class TypeID : uint8_t {
  Null = 0x1F,
  Image = 0x22,
  Text = 0x23,
  Guid = 0x24,
  VarBinary = 0x25,
  IntN = 0x26,
  VarChar = 0x27,
  DateN = 0x28,
  TimeN = 0x29,
  DateTime2N = 0x2A,
  DateTimeOffsetN = 0x2B,
  Binary = 0x2D,
  Char = 0x2F,
  Int1 = 0x30,
  Bit = 0x32,
  Int2 = 0x34,
  Decimal = 0x37,
  Int4 = 0x38,
  DateTim4 = 0x3A,
  Flt4 = 0x3B,
  Money = 0x3C,
  DateTime = 0x3D,
  Flt8 = 0x3E,
  Numeric = 0x3F,
  Variant = 0x62,
  NText = 0x63,
  BitN = 0x68,
  DecimalN = 0x6A,
  NumericN = 0x6C,
  FltN = 0x6D,
  MoneyN = 0x6E,
  DateTimN = 0x6F,
  Money4 = 0x7A,
  Int8 = 0x7F,
  BigVarBin = 0xA5,
  BigVarChar = 0xA7,
  BigBinary = 0xAD,
  BigChar = 0xAF,
  NVarChar = 0xE7,
  NChar = 0xEF,
  Udt = 0xF0,
  Xml = 0xF1,
  Tvp = 0xF3,
};

struct Collation {
  uint32_t LcidAndFlags = 0;
  uint8_t SortId = 0;
};

struct UdtInfo {
  std::string DBName;
  std::string SchemaName;
  std::string TypeName;
  std::string AssemblyQualifiedName;
};

struct XmlInfo {
  uint8_t SchemaPresent = 0;
  std::string DBName;
  std::string OwningSchema;
  std::string XmlSchemaCollection;
};

/// The type of a column or a parameter.
struct TypeInfo {
  TypeID Id = TypeID::Null;
  /// The longest value in bytes; 0xFFFF where the type has no limit. For writing, the length of the value.
  int64_t Size = 0;
  uint8_t Scale = 0;
  uint8_t Prec = 0;
  pellow::Collation Collation;
  pellow::UdtInfo UdtInfo;  ///< Of a table type too.
  pellow::XmlInfo XmlInfo;
};

Result<TypeInfo> ReadTypeInfo(Input& in);

/// Reads one value of the type. The memory of the last value in `out` is used again. Decimals and money are bytes with
/// the number's text; times without a zone are zone-less.
Result<> ReadValue(const TypeInfo& type, Input& in, sql::Value& out);

/// Throws for a type that can't be declared, or not with its size.
void AppendTypeInfo(std::string& out, const TypeInfo& type);

/// A value in the type's own encoding; nothing is NULL.
void AppendValue(std::string& out, const TypeInfo& type, std::optional<std::string_view> value);

/// Whether a value of the type can be NULL. Those of the fixed types can't.
bool HasNullForm(const TypeInfo& type);

/// What a column of the type reports, except for its name and whether it may be NULL.
sql::Column DescribeType(const TypeInfo& type);

/// As a statement declares a parameter: "nvarchar(10)". Fails for a type that no parameter has.
Result<std::string> MakeDecl(const TypeInfo& type);

}  // namespace lumeris::pellow
