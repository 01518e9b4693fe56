/*
 * Reads, writes and describes TDS types and their values. `Rows` holds how a type's values tell
 * their length, which fields follow its number and how it is reported and declared; the functions
 * mostly branch on that. ReadTypeInfo comes before ReadValue, which gathers a value's bytes,
 * partly in the input's `Scratch`, and leaves their meaning to Decode. AppendTypeInfo and
 * AppendValue need the same TypeInfo, as its size decides whether the value goes in chunks. Bad
 * input comes back as an error, while a type or value that can't be written throws.
 */
#include "pellow/type_info.h"

#include <array>

#include "base/text/byte_order.h"
#include "base/text/numbers.h"
#include "pellow/date_times.h"
#include "pellow/decimal.h"
#include "pellow/decoding.h"
#include "pellow/errors.h"
#include "pellow/query_text.h"
#include "pellow/requests.h"
#include "pellow/unique_identifier.h"

namespace lumeris::pellow {
namespace {

/// How a value tells its length.
enum class Form : uint8_t {
  Fixed,    ///< Not at all.
  Byte,     ///< In a byte, 0 for NULL.
  Short,    ///< In two bytes, or as `Chunks` when the type has no limit.
  Long,     ///< In four bytes, after a pointer that nobody needs any more.
  Chunks,   ///< Piece by piece.
  Variant,  ///< In four bytes. The value brings a type of its own.
};
using enum Form;

enum Trait : uint8_t {
  // What follows the longest length where a type is declared.
  HasPrecision = 1,
  HasScale = 2,
  HasCollation = 4,
  // A sql_variant may hold the type.
  InVariant = 8,
};
// Masking with both bits tells the decimals, which have both, from the time types, which have a
// scale alone.
constexpr uint8_t Exact = HasPrecision | HasScale;

struct Row {
  TypeID Id;
  pellow::Form Form;
  uint8_t ValueSize;  ///< Where the type fixes it.
  uint8_t SizeBytes;  ///< The bytes that declare the longest length.
  uint8_t Traits;

  // What a column reports. A type without a name reports nothing.
  std::string_view Name;
  sql::ScanType Scan;
  uint8_t BytesPerCharacter;  ///< 0 where the type has no length.
  int64_t Longest;            ///< The length where the type has no limit.

  /// For a statement: N is the longest value in bytes, C in characters, P the precision and S the scale.
  std::string_view Declaration;
};

constexpr sql::ScanType Any = sql::ScanType::Any;
constexpr sql::ScanType Int = sql::ScanType::Int64;
constexpr sql::ScanType Real = sql::ScanType::Float64;
constexpr sql::ScanType Bool = sql::ScanType::Bool;
constexpr sql::ScanType Text = sql::ScanType::Text;
constexpr sql::ScanType Bytes = sql::ScanType::Bytes;
constexpr sql::ScanType Moment = sql::ScanType::Time;

// The declared length that means "no limit". ReadTypeInfo keeps it in `Size` as it is, and
// ReadValue tells by it that chunks follow.
constexpr int64_t Unlimited = 0xFFFF;
constexpr int64_t LongestShort = 8000;
constexpr int64_t LongestChunked = 2147483645;
constexpr int64_t LongestLong = 2147483647;

// The same bits as `Unlimited`, but in front of a value, where they mean NULL. A value of 65535
// bytes can't be told from it.
constexpr uint16_t ShortNull = UINT16_MAX;
constexpr uint32_t LongNull = UINT32_MAX;
constexpr uint64_t ChunksNull = UINT64_MAX;
// Written for every chunked value that isn't NULL. The reader finds the end by the chunk of length
// 0, not by a total.
constexpr uint64_t ChunksOfUnknownLength = UINT64_MAX - 1;

// Four bytes of `LcidAndFlags` and one of `SortId`, as ReadCollation takes them.
constexpr size_t CollationSize = 5;
constexpr size_t TextPointerSize = 16;
constexpr size_t TimestampSize = 8;

// The order of the rows is free, but each number may appear once, since a later row would replace
// an earlier one in `RowsByID`. An empty declaration makes MakeDecl fail for the type.
constexpr Row Rows[] = {
    {TypeID::Null, Fixed, 0, 0, 0, "", Any, 0, 0, "nvarchar(1)"},
    {TypeID::Int1, Fixed, 1, 0, InVariant, "TINYINT", Int, 0, 0, "tinyint"},
    {TypeID::Bit, Fixed, 1, 0, InVariant, "BIT", Bool, 0, 0, "bit"},
    {TypeID::Int2, Fixed, 2, 0, InVariant, "SMALLINT", Int, 0, 0, "smallint"},
    {TypeID::Int4, Fixed, 4, 0, InVariant, "INT", Int, 0, 0, "int"},
    {TypeID::DateTim4, Fixed, 4, 0, InVariant, "SMALLDATETIME", Moment, 0, 0, "smalldatetime"},
    {TypeID::Flt4, Fixed, 4, 0, InVariant, "REAL", Real, 0, 0, "real"},
    {TypeID::Money, Fixed, 8, 0, InVariant, "MONEY", Bytes, 0, 0, "money"},
    {TypeID::DateTime, Fixed, 8, 0, InVariant, "DATETIME", Moment, 0, 0, "datetime"},
    {TypeID::Flt8, Fixed, 8, 0, InVariant, "FLOAT", Real, 0, 0, "float"},
    {TypeID::Money4, Fixed, 4, 0, InVariant, "SMALLMONEY", Bytes, 0, 0, "smallmoney"},
    {TypeID::Int8, Fixed, 8, 0, InVariant, "BIGINT", Int, 0, 0, "bigint"},

    {TypeID::Guid, Byte, 0, 1, InVariant, "UNIQUEIDENTIFIER", Bytes, 0, 0, "uniqueidentifier"},
    {TypeID::VarBinary, Byte, 0, 1, 0, "", Any, 0, 0, ""},
    // These four report and declare the fixed type of their length.
    {TypeID::IntN, Byte, 0, 1, 0, "", Any, 0, 0, ""},
    {TypeID::FltN, Byte, 0, 1, 0, "", Any, 0, 0, ""},
    {TypeID::MoneyN, Byte, 0, 1, 0, "", Any, 0, 0, ""},
    {TypeID::DateTimN, Byte, 0, 1, 0, "", Any, 0, 0, ""},
    {TypeID::VarChar, Byte, 0, 1, 0, "VARCHAR", Text, 1, LongestChunked, "varchar(N)"},
    {TypeID::DateN, Byte, DateSize, 0, InVariant, "DATE", Moment, 0, 0, "date"},
    {TypeID::TimeN, Byte, 0, 0, HasScale | InVariant, "TIME", Moment, 0, 0, "time"},
    {TypeID::DateTime2N, Byte, 0, 0, HasScale | InVariant, "DATETIME2", Moment, 0, 0, "datetime2(S)"},
    {TypeID::DateTimeOffsetN, Byte, 0, 0, HasScale | InVariant, "DATETIMEOFFSET", Moment, 0, 0, "datetimeoffset(S)"},
    {TypeID::Binary, Byte, 0, 1, 0, "", Any, 0, 0, ""},
    {TypeID::Char, Byte, 0, 1, 0, "", Any, 0, 0, "char(N)"},
    {TypeID::Decimal, Byte, 0, 1, Exact, "", Any, 0, 0, "decimal(P, S)"},
    {TypeID::Numeric, Byte, 0, 1, Exact, "", Any, 0, 0, "numeric(P, S)"},
    {TypeID::BitN, Byte, 0, 1, 0, "BIT", Bool, 0, 0, "bit"},
    {TypeID::DecimalN, Byte, 0, 1, Exact | InVariant, "DECIMAL", Bytes, 0, 0, "decimal(P, S)"},
    {TypeID::NumericN, Byte, 0, 1, Exact | InVariant, "DECIMAL", Bytes, 0, 0, "numeric(P, S)"},

    {TypeID::BigVarBin, Short, 0, 2, InVariant, "VARBINARY", Bytes, 1, LongestChunked, "varbinary(N)"},
    {TypeID::BigVarChar, Short, 0, 2, HasCollation | InVariant, "VARCHAR", Text, 1, LongestChunked, "varchar(N)"},
    {TypeID::BigBinary, Short, 0, 2, InVariant, "BINARY", Bytes, 0, 0, "binary(N)"},
    {TypeID::BigChar, Short, 0, 2, HasCollation | InVariant, "CHAR", Text, 1, 0, "char(N)"},
    {TypeID::NVarChar, Short, 0, 2, HasCollation | InVariant, "NVARCHAR", Text, 2, LongestChunked / 2, "nvarchar(C)"},
    {TypeID::NChar, Short, 0, 2, HasCollation | InVariant, "NCHAR", Text, 2, 0, "nchar(C)"},

    {TypeID::Udt, Chunks, 0, 2, 0, "", Any, 0, 0, ""},
    {TypeID::Xml, Chunks, 0, 0, 0, "XML", Text, 2, LongestChunked / 2, ""},
    {TypeID::Image, Long, 0, 4, 0, "IMAGE", Bytes, 1, LongestLong, ""},
    {TypeID::Text, Long, 0, 4, HasCollation, "TEXT", Text, 1, LongestLong, "text"},
    {TypeID::NText, Long, 0, 4, HasCollation, "NTEXT", Text, 2, LongestLong / 2, "ntext"},
    {TypeID::Variant, Variant, 0, 4, 0, "SQL_VARIANT", Any, 0, 0, ""},
    {TypeID::Tvp, Fixed, 0, 0, 0, "", Any, 0, 0, ""},
};

// Built at compile time, with a place for each value of a byte, so a number straight from the
// stream is a valid index. Places without a row stay null.
constexpr auto RowsByID = [] {
  std::array<const Row*, 256> rows{};
  for (const Row& row : Rows) {
    rows[static_cast<uint8_t>(row.Id)] = &row;
  }
  return rows;
}();

/// Null for a number that is no type.
const Row* Find(TypeID id) {
  return RowsByID[static_cast<uint8_t>(id)];
}

Result<> CheckScale(const Row& row, uint8_t scale) {
  if ((row.Traits & HasPrecision) != 0 && scale > MaxDecimalScale) {
    return BrokenStream("Invalid scale for DECIMAL type: %d", scale);
  }
  // DECIMAL has the scale bit too, so testing that bit alone would hold it to the limit of the
  // time types and refuse a scale such as 38.
  if ((row.Traits & Exact) == HasScale && scale > MaxTimeScale) {
    return BrokenStream("Invalid scale for TIME/DATETIME2/DATETIMEOFFSET type");
  }
  return {};
}

// The number comes with its low byte first: 09 04 D0 00 34 gives 0x00D00409 and the sort ID 0x34.
Result<Collation> ReadCollation(Input& in) {
  const uint32_t lcidAndFlags = TRY(in.Uint32());
  const uint8_t sortID = TRY(in.Byte());
  return Collation{lcidAndFlags, sortID};
}

// Called before the bytes are taken: 8 bytes in an INTN column of 4 are an error, although INTN as
// such knows that length.
Result<> CheckLength(const TypeInfo& type, size_t length) {
  if (static_cast<int64_t>(length) > type.Size) {
    return BrokenStream("Invalid size of a value: %d in a column of %d", length, type.Size);
  }
  return {};
}

/// The bytes of a value that comes in chunks; nothing for NULL.
Result<std::optional<std::string_view>> ReadChunks(Input& in) {
  // The length that comes first may be unknown, and is of no use otherwise.
  if (TRY(in.Uint64()) == ChunksNull) {
    return std::nullopt;
  }
  in.Scratch.clear();
  // A chunk of length 0 ends the value. The others are joined before anything is decoded, so a
  // character may be split between two of them.
  while (const uint32_t length = TRY(in.Uint32())) {
    // The text names the step that failed, and the error itself goes along, so that a caller can
    // still find a cause such as an unexpected end.
    TRY_OR(in.Append(length, in.Scratch),
           errors::Of(StreamError{text::Format("Invalid TDS stream: Reading PLP type failed: %s", error), error}));
  }
  // The result points into `Scratch`, so it has to be decoded before the next value clears that.
  return in.Scratch;
}

Result<std::optional<std::string_view>> ReadLong(Input& in) {
  const uint8_t pointerSize = TRY(in.Byte());
  if (pointerSize == 0) {
    return std::nullopt;
  }
  // A pointer size of 16 means 24 bytes to skip, as the timestamp isn't counted in it.
  TRY(in.Skip(pointerSize + TimestampSize));
  const uint32_t length = TRY(in.Uint32());
  // The second way to say NULL, next to a pointer of size 0. A length of 0 is an empty value
  // instead.
  if (length == LongNull) {
    return std::nullopt;
  }
  in.Scratch.clear();
  TRY(in.Append(length, in.Scratch));
  return in.Scratch;
}

Result<> ReadVariant(Input& in, sql::Value& out) {
  const uint32_t size = TRY(in.Uint32());
  if (size == 0) {
    out.SetNull();
    return {};
  }
  in.Scratch.clear();
  // The whole value leaves the outer input first. What is inside is then parsed by an input of its
  // own, which can't run on into the next column.
  TRY(in.Append(size, in.Scratch));

  // The type, the number of bytes that describe it, those, and the value.
  Input content(in.Scratch);
  const uint8_t id = TRY(content.Byte());
  Meaning type{.Id = static_cast<TypeID>(id)};
  const Row* row = Find(type.Id);
  // A known type isn't enough: INTN has a row, but a variant has to name the fixed type, such as
  // INT.
  if (row == nullptr || (row->Traits & InVariant) == 0) {
    return BrokenStream("Invalid variant typeid");
  }
  const size_t precisionSize = (row->Traits & HasPrecision) != 0 ? 1 : 0;
  const size_t scaleSize = (row->Traits & HasScale) != 0 ? 1 : 0;
  const size_t collationSize = (row->Traits & HasCollation) != 0 ? CollationSize : 0;
  const size_t limitSize = row->Form == Short ? 2 : 0;
  // Where the value begins, counting the type's number and the count byte. For NVARCHAR that is 2
  // + 5 + 2 = 9, and the count byte must say 7.
  const size_t valueAt = 2 + precisionSize + scaleSize + collationSize + limitSize;
  // The order matters: once `size` is known to reach `valueAt`, the count byte exists and the
  // unsigned subtraction can't wrap around. An INT needs exactly 4 bytes after its 2.
  if (size < valueAt || TRY(content.Byte()) != valueAt - 2 ||
      (row->Form == Fixed && size - valueAt != row->ValueSize)) {
    return BrokenStream("Invalid size of a sql_variant: %d", size);
  }

  // Decoding needs the scale but not the precision.
  TRY(content.Skip(precisionSize));
  if (scaleSize != 0) {
    type.Scale = TRY(content.Byte());
    TRY(CheckScale(*row, type.Scale));
  }
  if (collationSize != 0) {
    type.Collation = TRY(ReadCollation(content));
  }
  if (type.Id == TypeID::Flt4) {
    type.Id = TypeID::FltN;  // Unlike in a column of its own, the number is widened bit by bit.
  }
  // The value is cut out by position, because the two limit bytes of a `Short` type are still
  // unread in `content`.
  return Decode(type, std::string_view(in.Scratch).substr(valueAt), out);
}

/// Whether a type of the form `Short` is written in chunks.
bool IsUnlimited(const TypeInfo& type) {
  // For writing and declaring, where a size of 0 or of 8001 counts as unlimited just as 0xFFFF
  // does. ReadValue goes by 0xFFFF alone.
  return type.Size < 1 || type.Size > LongestShort;
}

/// The fixed type that a type of several lengths stands for; other types themselves.
const Row& ReportedRow(const TypeInfo& type) {
  // INTN with a size of 4 becomes the row of INT. A size that isn't listed, such as 3, falls
  // through to INTN's own row, which has neither a name nor a declaration.
  struct Length {
    TypeID Id;
    int64_t Size;
    TypeID Fixed;
  };
  static constexpr Length Lengths[] = {
      {TypeID::IntN, 1, TypeID::Int1},         {TypeID::IntN, 2, TypeID::Int2},
      {TypeID::IntN, 4, TypeID::Int4},         {TypeID::IntN, 8, TypeID::Int8},
      {TypeID::FltN, 4, TypeID::Flt4},         {TypeID::FltN, 8, TypeID::Flt8},
      {TypeID::MoneyN, 4, TypeID::Money4},     {TypeID::MoneyN, 8, TypeID::Money},
      {TypeID::DateTimN, 4, TypeID::DateTim4}, {TypeID::DateTimN, 8, TypeID::DateTime},
  };
  for (const Length& length : Lengths) {
    if (length.Id == type.Id && length.Size == type.Size) {
      return *Find(length.Fixed);
    }
  }
  return *Find(type.Id);
}

Error NoDeclaration(TypeID id) {
  // The first four come here only when ReportedRow found no fixed type for their size. The rest
  // have no declaration at any size.
  switch (id) {
    case TypeID::IntN:
      return errors::New("invalid size of INTNTYPE");
    case TypeID::FltN:
      return errors::New("invalid size of FLNNTYPE");
    case TypeID::MoneyN:
      return errors::New("invalid size of MONEYNTYPE");
    case TypeID::DateTimN:
      return errors::New("invalid size of DATETIMNTYPE");
    default:
      return errors::Format("not implemented makeDecl for type %#x", static_cast<int>(id));
  }
}

}  // namespace

Result<TypeInfo> ReadTypeInfo(Input& in) {
  TypeInfo type;
  type.Id = static_cast<TypeID>(TRY(in.Byte()));
  const Row* row = Find(type.Id);
  // A table type has a row so that it can be written, but it is refused as the type of a column
  // that is read.
  if (row == nullptr || type.Id == TypeID::Tvp) {
    return BrokenStream("Invalid type %d", static_cast<int>(type.Id));
  }

  // Stands for types that declare no length; otherwise the declared one replaces it.
  type.Size = row->ValueSize;
  if (row->SizeBytes == 1) {
    type.Size = TRY(in.Byte());
  } else if (row->SizeBytes == 2) {
    type.Size = TRY(in.Uint16());
  } else if (row->SizeBytes == 4) {
    type.Size = static_cast<int32_t>(TRY(in.Uint32()));
  }
  if ((row->Traits & HasPrecision) != 0) {
    type.Prec = TRY(in.Byte());
  }
  if ((row->Traits & HasScale) != 0) {
    type.Scale = TRY(in.Byte());
    TRY(CheckScale(*row, type.Scale));
  }
  // The time types send a scale in place of a length. Without this their size would stay 0, and
  // CheckLength would refuse every value. TIME(2), for example, takes 3 bytes.
  if (const size_t size = SizeOfTime(type.Id, type.Scale)) {
    type.Size = static_cast<int64_t>(size);
  }
  if ((row->Traits & HasCollation) != 0) {
    type.Collation = TRY(ReadCollation(in));
  }

  if (row->Form == Long) {
    // The table that the column comes from.
    for (int parts = TRY(in.Byte()); parts > 0; --parts) {
      // The names aren't kept, but they have to be read, since the next part of the stream starts
      // right behind them.
      TRY(in.UsVarChar());
    }
  } else if (type.Id == TypeID::Udt) {
    type.UdtInfo.DBName = TRY(in.BVarChar());
    type.UdtInfo.SchemaName = TRY(in.BVarChar());
    type.UdtInfo.TypeName = TRY(in.BVarChar());
    type.UdtInfo.AssemblyQualifiedName = TRY(in.UsVarChar());
  } else if (type.Id == TypeID::Xml) {
    // The three names follow only if this byte isn't 0; reading them regardless would eat into
    // what comes next.
    type.XmlInfo.SchemaPresent = TRY(in.Byte());
    if (type.XmlInfo.SchemaPresent != 0) {
      type.XmlInfo.DBName = TRY(in.BVarChar());
      type.XmlInfo.OwningSchema = TRY(in.BVarChar());
      type.XmlInfo.XmlSchemaCollection = TRY(in.UsVarChar());
    }
  }
  return type;
}

// The type must come from ReadTypeInfo, which has made sure that it has a row. Until a branch sets
// `bytes`, the value is NULL; an empty value sets it to an empty view.
Result<> ReadValue(const TypeInfo& type, Input& in, sql::Value& out) {
  const Row& row = *Find(type.Id);
  std::optional<std::string_view> bytes;
  switch (row.Form) {
    case Fixed:
      // The type `Null` has size 0: nothing is read, and the value stays NULL.
      if (row.ValueSize > 0) {
        bytes = TRY(in.Take(row.ValueSize));
      }
      break;
    case Byte:
      // A length of 0 is NULL here, so a type of this form has no way to send an empty value.
      if (const uint8_t length = TRY(in.Byte())) {
        TRY(CheckLength(type, length));
        bytes = TRY(in.Take(length));
      }
      break;
    case Short:
      if (type.Size == Unlimited) {
        bytes = TRY(ReadChunks(in));
      } else if (const uint16_t length = TRY(in.Uint16()); length != ShortNull) {
        TRY(CheckLength(type, length));
        bytes = TRY(in.Take(length));
      }
      break;
    case Long:
      bytes = TRY(ReadLong(in));
      break;
    case Chunks:
      bytes = TRY(ReadChunks(in));
      break;
    case Variant:
      // Leaves at once, since the type to decode by is inside the value and not in `type`.
      return ReadVariant(in, out);
  }
  if (!bytes) {
    out.SetNull();
    return {};
  }
  return Decode({type.Id, type.Scale, type.Collation}, *bytes, out);
}

// The fields go out in the order in which ReadTypeInfo takes them. The table name after TEXT,
// NTEXT and IMAGE isn't written, so those don't read back. Of a table type only the number is
// written; the rest must come with the value.
void AppendTypeInfo(std::string& out, const TypeInfo& type) {
  const Row* row = Find(type.Id);
  if (row == nullptr || type.Id == TypeID::Variant || type.Id == TypeID::Udt) {
    errors::Fail("Invalid type");
  }
  out += static_cast<char>(type.Id);
  if (row->SizeBytes == 1) {
    // The size has to fit the one byte that carries it. A GUID is either 16 bytes or, with 0, of
    // no size.
    if (type.Size < 0 || type.Size > UINT8_MAX ||
        (type.Id == TypeID::Guid && type.Size != 0 && type.Size != GuidSize)) {
      errors::Fail("Invalid size for BYLELEN_TYPE");
    }
    out += static_cast<char>(type.Size);
  } else if (row->SizeBytes == 2) {
    text::AppendLittleEndian(out, static_cast<uint16_t>(IsUnlimited(type) ? Unlimited : type.Size));
  } else if (row->SizeBytes == 4) {
    text::AppendLittleEndian(out, static_cast<uint32_t>(type.Size));
  }
  if ((row->Traits & HasPrecision) != 0) {
    out += static_cast<char>(type.Prec);
  }
  if ((row->Traits & HasScale) != 0) {
    out += static_cast<char>(type.Scale);
  }
  if ((row->Traits & HasCollation) != 0) {
    text::AppendLittleEndian(out, type.Collation.LcidAndFlags);
    out += static_cast<char>(type.Collation.SortId);
  }
  if (type.Id == TypeID::Xml) {
    out += static_cast<char>(type.XmlInfo.SchemaPresent);
    if (type.XmlInfo.SchemaPresent != 0) {
      MUST(AppendBVarChar(out, type.XmlInfo.DBName));
      MUST(AppendBVarChar(out, type.XmlInfo.OwningSchema));
      MUST(AppendUsVarChar(out, type.XmlInfo.XmlSchemaCollection));
    }
  }
}

bool HasNullForm(const TypeInfo& type) {
  // `Null` has the form `Fixed` too, but NULL is the one value that it has.
  return Find(type.Id)->Form != Fixed || type.Id == TypeID::Null;
}

void AppendValue(std::string& out, const TypeInfo& type, std::optional<std::string_view> value) {
  Form form = Find(type.Id)->Form;
  // Must agree with AppendTypeInfo, which declares 0xFFFF by the same test; otherwise the server
  // would take a two-byte length for the start of an eight-byte one.
  if (form == Short && IsUnlimited(type)) {
    form = Chunks;
  }
  switch (form) {
    case Fixed:
      // Nothing in this form could mark a NULL. Any other value goes out as given, so its length
      // must already fit the type.
      if (!value && !HasNullForm(type)) {
        errors::Fail("a value of type %#x can't be NULL", static_cast<int>(type.Id));
      }
      break;
    case Byte:
      if (value && value->size() > UINT8_MAX) {
        errors::Fail("Invalid size for BYTELEN_TYPE");
      }
      out += static_cast<char>(value ? value->size() : 0);
      break;
    case Short:
      // 65534 bytes are the most, because 65535 would read as NULL.
      if (value && value->size() >= ShortNull) {
        errors::Fail("Invalid size for USHORTLEN_TYPE");
      }
      text::AppendLittleEndian(out, value ? static_cast<uint16_t>(value->size()) : ShortNull);
      break;
    case Long:
      if (!value) {
        out += '\0';
        break;
      }
      // A pointer and a timestamp, which the server makes anew.
      out += static_cast<char>(TextPointerSize);
      out.append(TextPointerSize + TimestampSize, '\xFF');
      text::AppendLittleEndian(out, static_cast<uint32_t>(value->size()));
      break;
    case Chunks:
      if (!value) {
        text::AppendLittleEndian(out, ChunksNull);
        // This form writes its own bytes and returns, here and below; a `break` would add the
        // value a second time at the end.
        return;
      }
      text::AppendLittleEndian(out, ChunksOfUnknownLength);
      // An empty chunk would already be the end mark, so an empty value consists of the end mark
      // alone.
      if (!value->empty()) {
        text::AppendLittleEndian(out, static_cast<uint32_t>(value->size()));
        out += *value;
      }
      text::AppendLittleEndian(out, uint32_t{0});
      return;
    case Variant:
      errors::Fail("Invalid type");
  }
  out += value.value_or("");
}

sql::Column DescribeType(const TypeInfo& type) {
  const Row& row = ReportedRow(type);
  sql::Column column{.DatabaseType = std::string(row.Name), .Scan = row.Scan};
  if (row.BytesPerCharacter > 0) {
    // `Longest` keeps CHAR and NCHAR out, which have no unlimited form. XML declares no length at
    // all, so its form has to decide.
    const bool unlimited = row.Form == Long || row.Form == Chunks || (row.Longest > 0 && type.Size == Unlimited);
    // `Size` counts bytes: 10 in an NVARCHAR column are reported as 5 characters.
    column.Length = unlimited ? row.Longest : type.Size / row.BytesPerCharacter;
  }
  // Also true of `NumericN`, whose row carries the same name.
  if (row.Name == "DECIMAL") {
    column.Precision = type.Prec;
    column.Scale = type.Scale;
  }
  return column;
}

Result<std::string> MakeDecl(const TypeInfo& type) {
  if (type.Id == TypeID::Udt) {
    return QuoteName(type.UdtInfo.TypeName);
  }
  if (type.Id == TypeID::Tvp) {
    const std::string schema = type.UdtInfo.SchemaName.empty() ? "" : QuoteName(type.UdtInfo.SchemaName) + ".";
    return schema + QuoteName(type.UdtInfo.TypeName) + " READONLY";
  }

  const Row& row = ReportedRow(type);
  if (row.Declaration.empty()) {
    return NoDeclaration(type.Id);
  }
  std::string declaration;
  // The capitals P, S, N and C are placeholders and all else is copied, so the fixed text of a
  // declaration must not contain them.
  for (const char sign : row.Declaration) {
    if (sign == 'P') {
      text::AppendInt(declaration, type.Prec);
    } else if (sign == 'S') {
      text::AppendInt(declaration, type.Scale);
    } else if (sign != 'N' && sign != 'C') {
      declaration += sign;
    } else if (row.Longest > 0 && IsUnlimited(type)) {
      // Matches what AppendTypeInfo sends for such a size. BINARY and CHAR print their number even
      // when it is 0.
      declaration += "max";
    } else {
      text::AppendInt(declaration, sign == 'C' ? type.Size / 2 : type.Size);
    }
  }
  return declaration;
}

}  // namespace lumeris::pellow
