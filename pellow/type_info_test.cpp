/*
 * Checks types and values against bytes written out in hex, in both directions. Most reading tests
 * go through `Read`, which takes one type and one value, and the largest table also feeds its
 * input byte by byte and cut short at each place. The writing test compares AppendTypeInfo and
 * AppendValue, called in that order, with the expected bytes. Other tables cover NULL, variants,
 * refused input and declarations.
 */
#include "pellow/type_info.h"

#include "base/crypto/encoding.h"
#include "base/io/io.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pellow/errors.h"

namespace lumeris::pellow {
namespace {

/// "61 00" as bytes.
std::string Hex(std::string_view digits) {
  // The spaces only group the digits for the eye. Digits that aren't valid hex are a mistake in
  // the test and stop it.
  return MUST(crypto::HexDecode(text::ReplaceAll(digits, " ", "")));
}

/// Hands out one byte after the other, as if each came in its own packet.
class Drops final : public Input {
 public:
  explicit Drops(std::string_view bytes) : bytes(bytes) {}

 protected:
  Result<std::string_view> NextPiece() override {
    // At the end `substr` gives an empty piece, which tells the reader that nothing more comes.
    const std::string_view piece = bytes.substr(0, 1);
    bytes.remove_prefix(piece.size());
    // Overwrites the byte handed out before. A reader that kept a view of an earlier piece, rather
    // than a copy, would now see the wrong byte and fail the comparison.
    current = piece;  // The last piece is gone.
    return std::string_view(current);
  }

 private:
  std::string_view bytes;
  std::string current;
};

Result<sql::Value> Read(Input& in) {
  const TypeInfo type = TRY(ReadTypeInfo(in));
  // Starts with text, so that a reader which forgets to set the value, above all to NULL, can't
  // pass by luck.
  sql::Value value("what the last row held");
  TRY(ReadValue(type, in, value));
  return value;
}

Result<sql::Value> Read(std::string_view digits) {
  const std::string bytes = Hex(digits);
  Input in(bytes);
  return Read(in);
}

sql::Value At(std::string_view time) {
  return MUST(sql::Value::ParseTime(time));
}

/// Such as "VARCHAR(20)".
std::string Report(const sql::Column& column) {
  std::string report = column.DatabaseType;
  if (column.Length) {
    report += text::Format("(%d)", *column.Length);
  }
  if (column.Precision) {
    // DescribeType sets the scale whenever it sets the precision, so `value()` has something to
    // return.
    report += text::Format("(%d,%d)", *column.Precision, column.Scale.value());
  }
  return report;
}

// Stands in the last field of a case for a type that MakeDecl has to refuse.
const std::string None;

TEST(TypeInfoTest, ReadsReportsAndDeclaresEveryType) {
  const std::string latin = "09 04 D0 00 34";  // 1033, with the sort order 52.
  // Language 0x0419 with sort order 0, under which the bytes EF F0 E8 are read as "при".
  const std::string russian = "19 04 D0 00 00";
  const std::string table = "02  03 00 64 00 62 00 6F 00  01 00 74 00";  // "dbo" and "t".
  // The pointer's size, 16, and then 24 bytes: the pointer itself and the 8 of the timestamp.
  // Their content is skipped, so any byte will do.
  const std::string pointer = "10 " + text::Repeat("AA ", 24);
  const sql::Value guid = sql::Value::FromBytes(Hex("33 22 11 00 55 44 77 66 88 99 AA BB CC DD EE FF"));
  using enum sql::ScanType;

  // `Type` is what ReadTypeInfo takes and `Content` one value behind it. MONEY sends its high half
  // first: FF FF FF FF and EB 32 A4 F8 make -123456789 ten-thousandths, or -12345.6789. DATETIME
  // counts days from 1900 and then 300ths of a second: 70 98 75 00 is 7706736, which is 25689.12
  // seconds or 07:08:09.12. In DATETIMEOFFSET the time is in UTC: 22:08:09.12 on March 4 with an
  // offset of 0x78 = 120 minutes is 00:08:09.12 on March 5.
  const struct {
    std::string Type;
    std::string Content;
    sql::Value Expected;
    std::string Reported;
    sql::ScanType Scan;
    std::string Declaration;
  } cases[] = {
      {"1F", "", {}, "", Any, "nvarchar(1)"},
      {"30", "FE", 254, "TINYINT", Int64, "tinyint"},
      {"32", "02", true, "BIT", Bool, "bit"},
      {"34", "FE FF", -2, "SMALLINT", Int64, "smallint"},
      {"38", "FE FF FF FF", -2, "INT", Int64, "int"},
      {"3A", "2A B1 AC 01", At("2024-03-05 07:08"), "SMALLDATETIME", sql::ScanType::Time, "smalldatetime"},
      {"3B", "CD CC CC 3D", 0.1, "REAL", Float64, "real"},
      {"3C", "FF FF FF FF EB 32 A4 F8", sql::Value::FromBytes("-12345.6789"), "MONEY", Bytes, "money"},
      {"3D", "2A B1 00 00 70 98 75 00", At("2024-03-05 07:08:09.12"), "DATETIME", sql::ScanType::Time, "datetime"},
      {"3E", "00 00 00 00 00 00 F8 BF", -1.5, "FLOAT", Float64, "float"},
      {"7A", "48 E8 01 00", sql::Value::FromBytes("12.5000"), "SMALLMONEY", Bytes, "smallmoney"},
      {"7F", "00 00 00 00 00 00 00 80", INT64_MIN, "BIGINT", Int64, "bigint"},

      {"24 10", "10 33 22 11 00 55 44 77 66 88 99 AA BB CC DD EE FF", guid, "UNIQUEIDENTIFIER", Bytes,
       "uniqueidentifier"},
      {"25 08", "02 00 FF", sql::Value::FromBytes(Hex("00 FF")), "", Any, None},
      {"26 01", "01 FE", 254, "TINYINT", Int64, "tinyint"},
      {"26 02", "02 FE FF", -2, "SMALLINT", Int64, "smallint"},
      {"26 04", "04 FE FF FF FF", -2, "INT", Int64, "int"},
      {"26 08", "08 FE FF FF FF FF FF FF FF", -2, "BIGINT", Int64, "bigint"},
      {"27 14", "02 61 80", "a€", "VARCHAR(20)", Text, "varchar(20)"},
      {"28", "03 85 46 0B", At("2024-03-05"), "DATE", sql::ScanType::Time, "date"},
      {"29 02", "03 D0 32 27", At("0001-01-01 07:08:09.12"), "TIME", sql::ScanType::Time, "time"},
      {"2A 07", "08 00 29 E9 CF 3B 85 46 0B", At("2024-03-05 07:08:09.123456"), "DATETIME2", sql::ScanType::Time,
       "datetime2(7)"},
      {"2B 03", "09 A0 F5 BF 04 84 46 0B 78 00", At("2024-03-05 00:08:09.12+02:00"), "DATETIMEOFFSET",
       sql::ScanType::Time, "datetimeoffset(3)"},
      {"2D 08", "02 00 FF", sql::Value::FromBytes(Hex("00 FF")), "", Any, None},
      {"2F 08", "02 61 80", "a€", "", Any, "char(8)"},
      {"37 05 05 02", "05 00 39 30 00 00", sql::Value::FromBytes("-123.45"), "", Any, "decimal(5, 2)"},
      {"3F 05 05 02", "05 01 39 30 00 00", sql::Value::FromBytes("123.45"), "", Any, "numeric(5, 2)"},
      {"68 01", "01 01", true, "BIT", Bool, "bit"},
      {"6A 09 13 06", "09 01 15 81 E9 7D F4 10 22 11", sql::Value::FromBytes("1234567890123.456789"), "DECIMAL(19,6)",
       Bytes, "decimal(19, 6)"},
      {"6C 11 26 26", "11 00 FF FF FF FF 3F 22 8A 09 7A C4 86 5A A8 4C 3B 4B",
       sql::Value::FromBytes("-0." + std::string(38, '9')), "DECIMAL(38,38)", Bytes, "numeric(38, 38)"},
      {"6D 04", "04 CD CC CC 3D", 0.10000000149011612, "REAL", Float64, "real"},
      {"6D 08", "08 00 00 00 00 00 00 F8 BF", -1.5, "FLOAT", Float64, "float"},
      {"6E 04", "04 48 E8 01 00", sql::Value::FromBytes("12.5000"), "SMALLMONEY", Bytes, "smallmoney"},
      {"6E 08", "08 1F 01 00 00 CB 04 FB 71", sql::Value::FromBytes("123456789.0123"), "MONEY", Bytes, "money"},
      {"6F 04", "04 2A B1 AC 01", At("2024-03-05 07:08"), "SMALLDATETIME", sql::ScanType::Time, "smalldatetime"},
      {"6F 08", "08 2A B1 00 00 70 98 75 00", At("2024-03-05 07:08:09.12"), "DATETIME", sql::ScanType::Time,
       "datetime"},

      {"A5 0A 00", "02 00 00 FF", sql::Value::FromBytes(Hex("00 FF")), "VARBINARY(10)", Bytes, "varbinary(10)"},
      {"A7 0A 00" + latin, "02 00 61 80", "a€", "VARCHAR(10)", Text, "varchar(10)"},
      {"AD 0A 00", "02 00 00 FF", sql::Value::FromBytes(Hex("00 FF")), "BINARY", Bytes, "binary(10)"},
      {"AF 0A 00" + russian, "06 00 EF F0 E8 E2 E5 F2", "привет", "CHAR(10)", Text, "char(10)"},
      {"E7 0A 00" + latin, "08 00 61 00 E9 00 3D D8 00 DE", "aé😀", "NVARCHAR(5)", Text, "nvarchar(5)"},
      {"EF 0A 00" + latin, "00 00", "", "NCHAR(5)", Text, "nchar(5)"},

      // Without a limit: in chunks, also ones that split a character.
      {"A5 FF FF", "02 00 00 00 00 00 00 00  02 00 00 00 00 FF  00 00 00 00", sql::Value::FromBytes(Hex("00 FF")),
       "VARBINARY(2147483645)", Bytes, "varbinary(max)"},
      {"A7 FF FF" + russian, "FE FF FF FF FF FF FF FF  01 00 00 00 EF  05 00 00 00 F0 E8 E2 E5 F2  00 00 00 00",
       "привет", "VARCHAR(2147483645)", Text, "varchar(max)"},
      {"E7 FF FF" + latin, "04 00 00 00 00 00 00 00  03 00 00 00 3D D8 00  01 00 00 00 DE  00 00 00 00", "😀",
       "NVARCHAR(1073741822)", Text, "nvarchar(max)"},
      {"E7 FF FF" + latin, "00 00 00 00 00 00 00 00  00 00 00 00", "", "NVARCHAR(1073741822)", Text, "nvarchar(max)"},
      {"F0 FF FF  00  03 64 00 62 00 6F 00  02 47 00 5D 00  01 00 61 00",
       "FE FF FF FF FF FF FF FF  02 00 00 00 00 FF  00 00 00 00", sql::Value::FromBytes(Hex("00 FF")), "", Any,
       "[G]]]"},
      {"F1 00", "FE FF FF FF FF FF FF FF  02 00 00 00 61 00  00 00 00 00", "a", "XML(1073741822)", Text, None},
      {"F1 01  01 64 00  01 73 00  01 00 63 00", "FE FF FF FF FF FF FF FF  02 00 00 00 61 00  00 00 00 00", "a",
       "XML(1073741822)", Text, None},

      {"22 FF FF FF 7F" + table, pointer + "02 00 00 00 00 FF", sql::Value::FromBytes(Hex("00 FF")),
       "IMAGE(2147483647)", Bytes, None},
      {"23 FF FF FF 7F" + russian + table, pointer + "06 00 00 00 EF F0 E8 E2 E5 F2", "привет", "TEXT(2147483647)",
       Text, "text"},
      {"63 FE FF FF 7F" + latin + table, pointer + "02 00 00 00 61 00", "a", "NTEXT(1073741823)", Text, "ntext"},
      {"62 49 1F 00 00", "06 00 00 00 38 00 FE FF FF FF", -2, "SQL_VARIANT", Any, None},
  };
  for (const auto& [type, content, expected, reported, scan, declaration] : cases) {
    SCOPED_TRACE(type + " " + content);
    const std::string bytes = Hex(type + content);
    Drops in(bytes);
    const sql::Value value = MUST(Read(in));
    EXPECT_EQ(value, expected) << value.String();
    // The value must use up exactly its own bytes, or the next column of a row would be read from
    // the wrong place.
    EXPECT_TRUE(MUST(in.AtEnd()));
    // Whatever is missing at the end, from the last byte to the whole input, must give an error
    // and not a shorter value. This also covers cuts inside the type, its names and the end mark
    // of the chunks.
    for (size_t length = 0; length < bytes.size(); ++length) {
      Input cut(std::string_view(bytes).substr(0, length));
      EXPECT_FALSE(Read(cut).Ok()) << length;
    }

    // The first input is used up, so the type is read anew from the same bytes.
    Input again(bytes);
    const TypeInfo info = MUST(ReadTypeInfo(again));
    EXPECT_EQ(Report(DescribeType(info)), reported);
    EXPECT_EQ(DescribeType(info).Scan, scan);
    if (declaration == None) {
      // The types without a declaration here fail for their number, not for a wrong size, hence
      // the one message.
      EXPECT_FAILS(MakeDecl(info), testing::StartsWith("not implemented makeDecl for type 0x"));
    } else {
      EXPECT_EQ(MUST(MakeDecl(info)), declaration);
    }
  }
  // The zone stays with the value.
  EXPECT_EQ(MUST(Read("2B 03 09 A0 F5 BF 04 84 46 0B 78 00")).Instant().Format(layouts::RFC3339),
            "2024-03-05T00:08:09+02:00");
}

TEST(TypeInfoTest, ReadsWhatAVariantHolds) {
  // `Content` is the type, the count of bytes that describe it, those bytes and the value. In 6A
  // 02 05 02 00 39 30 00 00 the two are precision 5 and scale 2; the sign 00 means minus and
  // 0x3039 is 12345, which gives -123.45. After A7, AF, E7 and EF the count is 7: five bytes of
  // collation and two of limit. The REAL reads as 0.10000000149011612, where a REAL column gives
  // 0.1.
  const struct {
    std::string Content;
    sql::Value Expected;
  } cases[] = {
      {"24 00 33 22 11 00 55 44 77 66 88 99 AA BB CC DD EE FF",
       sql::Value::FromBytes(Hex("33 22 11 00 55 44 77 66 88 99 AA BB CC DD EE FF"))},
      {"28 00 85 46 0B", At("2024-03-05")},
      {"3A 00 2A B1 AC 01", At("2024-03-05 07:08")},
      {"3D 00 2A B1 00 00 70 98 75 00", At("2024-03-05 07:08:09.12")},
      {"3C 00 FF FF FF FF EB 32 A4 F8", sql::Value::FromBytes("-12345.6789")},
      {"7A 00 48 E8 01 00", sql::Value::FromBytes("12.5000")},
      {"29 01 02 D0 32 27", At("0001-01-01 07:08:09.12")},
      {"2A 01 07 00 29 E9 CF 3B 85 46 0B", At("2024-03-05 07:08:09.123456")},
      {"2B 01 03 A0 F5 BF 04 84 46 0B 78 00", At("2024-03-05 00:08:09.12+02:00")},
      {"30 00 FE", 254},
      {"32 00 01", true},
      {"34 00 FE FF", -2},
      {"7F 00 FE FF FF FF FF FF FF FF", -2},
      {"3B 00 CD CC CC 3D", 0.10000000149011612},
      {"3E 00 00 00 00 00 00 00 F8 BF", -1.5},
      {"6A 02 05 02 00 39 30 00 00", sql::Value::FromBytes("-123.45")},
      {"6C 02 05 00 01 39 30 00 00", sql::Value::FromBytes("12345")},
      {"A5 02 40 1F 00 FF", sql::Value::FromBytes(Hex("00 FF"))},
      {"AD 02 40 1F", sql::Value::FromBytes("")},
      {"A7 07 19 04 D0 00 00 40 1F EF F0", "пр"},
      {"AF 07 09 04 D0 00 34 40 1F 80", "€"},
      {"E7 07 09 04 D0 00 34 40 1F 61 00", "a"},
      {"EF 07 09 04 D0 00 34 40 1F 61 00", "a"},
  };
  for (const auto& [content, expected] : cases) {
    // The size in front covers all of the content, type and count byte included. Only its low byte
    // is filled in, so a content has to stay below 256 bytes.
    const std::string size = text::Format("%02x 00 00 00", Hex(content).size());
    const sql::Value value = MUST(Read("62 49 1F 00 00" + size + content));
    EXPECT_EQ(value, expected) << content << ": " << value.String();
  }
}

TEST(TypeInfoTest, ReadsNullInEachForm) {
  const std::string collation = "09 04 D0 00 34";
  // NULL looks different in each form: no bytes at all for 1F, a length byte of 0, FF FF for a
  // short length, eight times FF for chunks, a pointer of size 0 for TEXT, and a size of 0 for a
  // variant.
  for (const std::string& digits : std::initializer_list<std::string>{
           "1F", "26 08  00", "2D 08  00", "6C 11 26 00  00", "2A 07  00", "E7 0A 00" + collation + "FF FF",
           "E7 FF FF" + collation + "FF FF FF FF FF FF FF FF", "F1 00  FF FF FF FF FF FF FF FF",
           "23 FF FF FF 7F" + collation + "00  00", "62 49 1F 00 00  00 00 00 00"}) {
    EXPECT_TRUE(MUST(Read(digits)).IsNull()) << digits;
  }
}

TEST(TypeInfoTest, RefusesWhatNoServerWrites) {
  const std::string collation = "09 04 D0 00 34";
  const std::string variant = "62 49 1F 00 00";
  // A wrong length is caught in one of two places. Three bytes in an INTN column of 8 pass the
  // column's limit and fail in decoding, while eight bytes in a column of 4 fail at the limit. For
  // variants the size must fit the type: with a size of 5, an INT has 5 - 2 = 3 bytes left instead
  // of 4, and a count byte of 1 is wrong because an INT has nothing to describe. The time 00 82 8B
  // 01 is 25920000 / 300 = 86400 seconds, one past the last of a day.
  const std::pair<std::string, std::string> cases[] = {
      {"21", "Invalid type 33"},
      {"F3", "Invalid type 243"},
      {"29 08", "Invalid scale for TIME/DATETIME2/DATETIMEOFFSET type"},
      {"6A 11 26 27", "Invalid scale for DECIMAL type: 39"},
      {"26 08  03 00 00 00", "Invalid size for INTNTYPE: 3"},
      {"28  02 00 00", "Invalid size for DATENTYPE"},
      {"68 02  02 00 00", "Invalid size for BITNTYPE"},
      {"6D 08  02 00 00", "Invalid size for FLTNTYPE"},
      {"6E 08  05 00 00 00 00 00", "Invalid size for MONEYNTYPE"},
      {"6F 08  02 00 00", "Invalid size for DATETIMENTYPE"},
      {"2A 07  03 00 00 00", "Invalid size for TIME/DATETIME2/DATETIMEOFFSET type: 3"},
      {"6A 15 26 00  15" + text::Repeat("00", 21), "Invalid size for DECIMAL type: 21"},
      {"26 04  08 00 00 00 00 00 00 00 00", "Invalid size of a value: 8 in a column of 4"},
      {"A5 02 00  03 00 00 00 00", "Invalid size of a value: 3 in a column of 2"},
      {"28  03 DB B9 37", "Invalid date or time"},              // 10000-01-01
      {"3D  00 00 00 00 00 82 8B 01", "Invalid date or time"},  // 24:00
      {"3D  00 00 00 80 00 00 00 00", "Invalid date or time"},
      {"2B 00  08 00 00 00 00 00 00 FF 7F", "Invalid offset of a time: 32767"},
      {"E7 0A 00" + collation + "03 00 61 00 61", "Invalid UCS2 encoding: Illegal UCS2 string length: 3"},
      {"A5 FF FF  FE FF FF FF FF FF FF FF  02 00 00 00 61", "Reading PLP type failed: unexpected EOF"},
      {variant + "02 00 00 00 26 00", "Invalid variant typeid"},
      {variant + "05 00 00 00 38 00 00 00 00", "Invalid size of a sql_variant: 5"},
      {variant + "03 00 00 00 E7 07 00", "Invalid size of a sql_variant: 3"},
      {variant + "07 00 00 00 38 01 00 00 00 00 00", "Invalid size of a sql_variant: 7"},
      {variant + "06 00 00 00 29 01 08 00 00 00", "Invalid scale for TIME/DATETIME2/DATETIMEOFFSET type"},
  };
  for (const auto& [digits, expected] : cases) {
    const auto result = Read(digits);
    EXPECT_FAILS(result, "Invalid TDS stream: " + expected) << digits;
    // The message alone isn't enough: callers can recognize a broken stream by the type of the
    // error, so each refusal has to carry it.
    EXPECT_TRUE(!result.Ok() && result.Err().As<StreamError>() != nullptr) << digits;
  }
}

TEST(TypeInfoTest, KeepsWhatEndedALongValue) {
  // The chunk promises two bytes and brings one. The end of the input must still be found beneath
  // the error that wraps it.
  EXPECT_FAILS(Read("A5 FF FF  FE FF FF FF FF FF FF FF  02 00 00 00 61"), io::ErrUnexpectedEOF);
}

TEST(TypeInfoTest, WritesTypesAndValues) {
  // Written with the low byte first as 19 04 D0 00, then 07 for the sort ID.
  const Collation russian{.LcidAndFlags = 0x00D00419, .SortId = 7};
  // What precedes a chunked value: the mark for an unknown length, and below it the one for NULL.
  // They differ only in the first byte, as the low one comes first.
  const std::string unlimited = "FE FF FF FF FF FF FF FF";
  const std::string null = "FF FF FF FF FF FF FF FF";
  // The sizes 8000 and 8001 lie on both sides of the limit: the first is written as 40 1F with
  // two-byte lengths, the second as FF FF with chunks, and so is a size left at 0. AppendValue
  // doesn't convert text, so "a" stays the single byte 61 even for NVARCHAR. An empty value and
  // NULL differ in the short form, 00 00 against FF FF.
  const struct {
    TypeInfo Type;
    std::optional<std::string> Value;
    std::string Expected;
  } cases[] = {
      {{.Id = TypeID::Null}, std::nullopt, "1F"},
      {{.Id = TypeID::Int4, .Size = 4}, Hex("01 02 03 04"), "38  01 02 03 04"},
      {{.Id = TypeID::Tvp, .Size = 2}, Hex("01 02"), "F3  01 02"},
      {{.Id = TypeID::IntN, .Size = 8}, Hex("01 02 03 04 05 06 07 08"), "26 08  08 01 02 03 04 05 06 07 08"},
      {{.Id = TypeID::IntN, .Size = 8}, std::nullopt, "26 08  00"},
      {{.Id = TypeID::Guid, .Size = 16}, std::nullopt, "24 10  00"},
      {{.Id = TypeID::DecimalN, .Size = 5, .Scale = 2, .Prec = 9},
       Hex("01 01 00 00 00"),
       "6A 05 09 02  05 01 01 00 00 00"},
      {{.Id = TypeID::DateN, .Size = 3}, Hex("01 02 03"), "28  03 01 02 03"},
      {{.Id = TypeID::DateTime2N, .Size = 8, .Scale = 7}, std::nullopt, "2A 07  00"},
      {{.Id = TypeID::BigVarBin, .Size = 2}, Hex("00 FF"), "A5 02 00  02 00 00 FF"},
      {{.Id = TypeID::NVarChar, .Size = 8000, .Collation = russian}, "a", "E7 40 1F 19 04 D0 00 07  01 00 61"},
      {{.Id = TypeID::NVarChar, .Size = 8000}, "", "E7 40 1F 00 00 00 00 00  00 00"},
      {{.Id = TypeID::NVarChar, .Size = 8000}, std::nullopt, "E7 40 1F 00 00 00 00 00  FF FF"},
      {{.Id = TypeID::BigVarChar, .Size = 8001},
       "a",
       "A7 FF FF 00 00 00 00 00" + unlimited + "01 00 00 00 61  00 00 00 00"},
      {{.Id = TypeID::BigVarBin}, "", "A5 FF FF" + unlimited + "00 00 00 00"},
      {{.Id = TypeID::BigVarBin}, std::nullopt, "A5 FF FF" + null},
      {{.Id = TypeID::Text, .Size = 1, .Collation = russian},
       "a",
       "23 01 00 00 00 19 04 D0 00 07  10" + text::Repeat("FF", 24) + "01 00 00 00 61"},
      {{.Id = TypeID::Image, .Size = 1}, std::nullopt, "22 01 00 00 00  00"},
      {{.Id = TypeID::Xml, .XmlInfo = {1, "d", "s", "c"}}, std::nullopt, "F1 01 01 64 00 01 73 00 01 00 63 00" + null},
  };
  for (const auto& [type, value, expected] : cases) {
    std::string out;
    AppendTypeInfo(out, type);
    AppendValue(out, type, value);
    // Both sides are compared as hex, so that a failure prints something readable.
    EXPECT_EQ(crypto::HexEncode(out), crypto::HexEncode(Hex(expected))) << expected;
  }

  std::string out;
  // The size of 10 keeps the value in the short form. Left at 0 it would go out in chunks, where
  // 65535 bytes are no problem.
  const TypeInfo tooLong{.Id = TypeID::BigVarBin, .Size = 10};
  EXPECT_THROW(AppendTypeInfo(out, {.Id = TypeID::Guid, .Size = 8}), errors::HardFailure);
  EXPECT_THROW(AppendTypeInfo(out, {.Id = TypeID::Variant}), errors::HardFailure);
  EXPECT_THROW(AppendValue(out, {.Id = TypeID::Int4, .Size = 4}, std::nullopt), errors::HardFailure);
  // 256 is the first length that doesn't fit into the length byte. The column's size of 10 plays
  // no part in this.
  EXPECT_THROW(AppendValue(out, {.Id = TypeID::Binary, .Size = 10}, std::string(256, 'a')), errors::HardFailure);
  // 65535 would fit into two bytes, but there it means NULL.
  EXPECT_THROW(AppendValue(out, tooLong, std::string(0xFFFF, 'a')), errors::HardFailure);
}

TEST(TypeInfoTest, DeclaresTablesAndTypesOfTheUser) {
  // Plain names stay as they are, others go into brackets with a closing bracket doubled, so that
  // "x READONLY] --" remains one name and can't end early. Without a schema there is no dot
  // either.
  const struct {
    TypeInfo Type;
    std::string Expected;
  } cases[] = {
      {{.Id = TypeID::Tvp, .UdtInfo = {.SchemaName = "dbo", .TypeName = "Items"}}, "dbo.Items READONLY"},
      {{.Id = TypeID::Tvp, .UdtInfo = {.TypeName = "Items"}}, "Items READONLY"},
      {{.Id = TypeID::Tvp, .UdtInfo = {.SchemaName = "a b", .TypeName = "x READONLY] --"}},
       "[a b].[x READONLY]] --] READONLY"},
      {{.Id = TypeID::Udt, .UdtInfo = {.TypeName = "geography"}}, "geography"},
  };
  for (const auto& [type, expected] : cases) {
    EXPECT_EQ(MUST(MakeDecl(type)), expected);
  }
  // No fixed type has a size of 3, nor one of 0, the default that the next three use, so each type
  // is left with its own row and its own message.
  EXPECT_FAILS(MakeDecl({.Id = TypeID::IntN, .Size = 3}), "invalid size of INTNTYPE");
  EXPECT_FAILS(MakeDecl({.Id = TypeID::FltN}), "invalid size of FLNNTYPE");
  EXPECT_FAILS(MakeDecl({.Id = TypeID::MoneyN}), "invalid size of MONEYNTYPE");
  EXPECT_FAILS(MakeDecl({.Id = TypeID::DateTimN}), "invalid size of DATETIMNTYPE");
  EXPECT_FAILS(MakeDecl({.Id = TypeID::Variant}), "not implemented makeDecl for type 0x62");
}

}  // namespace
}  // namespace lumeris::pellow
