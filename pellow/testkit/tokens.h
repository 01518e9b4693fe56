#pragma once

// What a server's answers are made of. Everything here is a string of bytes: join the pieces with "+".
//
//   const Table people({{"id", types::BigInt}, {"name", types::NVarChar(20)}});
//   people.Columns() + people.Row({1, "Ann"}) + people.Row({2, nullptr}) + DoneToken(2)
//
// Numbers and texts are encoded here a second time, so that a test never compares the driver with itself.

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace lumeris::pellow::testkit {

/// How a value tells its length.
enum class LengthForm : uint8_t { Fixed, Byte, Short, Chunks, Pointer, Variant };

struct Type {
  std::string Info;  ///< The whole TYPE_INFO; the first byte is the type's number.
  LengthForm Form = LengthForm::Fixed;
  uint8_t Size = 0;   ///< Of numbers and old times, in bytes.
  uint8_t Scale = 0;  ///< Of decimals and times.

  uint8_t Number() const { return static_cast<uint8_t>(Info[0]); }
};

/// The types of columns, in the nullable forms that servers use. Sizes are in bytes, those of NChar and NVarChar in
/// characters.
namespace types {

inline constexpr size_t Max = 0;  ///< As a size: no limit.

/// Of numbers and old times: a length of one byte, then up to `size` bytes.
Type Nullable(uint8_t number, uint8_t size);
/// Of values that come with a pointer: text, ntext and image.
Type Pointed(uint8_t number);

// Inline, so that constants of tests may be made of them.
inline const std::string Latin1("\x09\x04\xD0\x00\x34", 5);  ///< A collation of code page 1252.
inline const Type Null{std::string(1, 0x1F)};
inline const Type TinyInt = Nullable(0x26, 1);
inline const Type SmallInt = Nullable(0x26, 2);
inline const Type Int = Nullable(0x26, 4);
inline const Type BigInt = Nullable(0x26, 8);
inline const Type Bit = Nullable(0x68, 1);
inline const Type Real = Nullable(0x6D, 4);
inline const Type Float = Nullable(0x6D, 8);
inline const Type SmallMoney = Nullable(0x6E, 4);
inline const Type Money = Nullable(0x6E, 8);
inline const Type SmallDateTime = Nullable(0x6F, 4);
inline const Type DateTime = Nullable(0x6F, 8);
inline const Type UniqueIdentifier = Nullable(0x24, 16);
inline const Type Date{"\x28", LengthForm::Byte};
inline const Type Xml{std::string("\xF1\0", 2), LengthForm::Chunks};
inline const Type Image = Pointed(0x22);
inline const Type Text = Pointed(0x23);
inline const Type NText = Pointed(0x63);
inline const Type SqlVariant{std::string("\x62\x49\x1F\0\0", 5), LengthForm::Variant};

Type Time(uint8_t scale = 7);
Type DateTime2(uint8_t scale = 7);
Type DateTimeOffset(uint8_t scale = 7);
Type Decimal(uint8_t precision, uint8_t scale);
Type Numeric(uint8_t precision, uint8_t scale);
Type Binary(size_t size);
Type VarBinary(size_t size);
Type Char(size_t size, std::string_view collation = Latin1);
Type VarChar(size_t size, std::string_view collation = Latin1);
Type NChar(size_t size);
Type NVarChar(size_t size);
Type Udt(std::string_view name);

/// The form of a column that is never null, of TinyInt to DateTime: `NotNull(types::Int)` has 4 bytes and no length.
Type NotNull(const Type& type);
/// The types of old servers with a length of one byte: 0x25 varbinary, 0x27 varchar, 0x2D binary, 0x2F char.
Type Old(uint8_t number, uint8_t size);

}  // namespace types

/// A value for any type. What a text means depends on the type: its characters for NChar, NVarChar, NText and Xml; the
/// bytes as they are for Char, VarChar, Text, binaries, identifiers and Udt; "-12.50" for decimals and money;
/// "2024-02-29", "13:14:15.1234567", "2024-02-29 13:14:15.123" and "2024-02-29 13:14:15 +02:00" for dates and times.
class Cell {
 public:
  using Value = std::variant<std::monostate, int64_t, double, std::string>;

  Cell(std::nullptr_t /*null*/) {}
  Cell(std::integral auto number) : value(static_cast<int64_t>(number)) {}
  Cell(double number) : value(number) {}
  Cell(const char* text) : value(std::string(text)) {}
  Cell(std::string_view text) : value(std::string(text)) {}
  Cell(std::string text) : value(std::move(text)) {}

  /// Exactly these bytes, lengths and all, whatever the type.
  static Cell Raw(std::string bytes);
  /// For SqlVariant.
  static Cell Variant(const Type& type, const Cell& value);

  bool IsNull() const { return std::holds_alternative<std::monostate>(value); }
  /// The value as a row holds it.
  std::string Encode(const Type& type) const;

 private:
  Value value;
  bool isEncoded = false;
};

struct Column {
  std::string Name;
  testkit::Type Type;
  uint16_t Flags = 1;  ///< 1: nullable.
  uint32_t UserType = 0;
};

class Table {
 public:
  using Cells = std::vector<Cell>;

  explicit Table(std::vector<Column> columns) : columns(std::move(columns)) {}

  std::string Columns() const;
  std::string Row(const Cells& cells) const;
  /// Like `Row`, but with a bitmap of the row's nulls.
  std::string RowWithNullBitmap(const Cells& cells) const;

  /// A whole answer: the columns, the rows and the end.
  std::string Answer(const std::vector<Cells>& rows) const;

 private:
  std::vector<Column> columns;
};

/// Bits of the status of a DONE.
enum DoneBit : uint16_t {
  DoneMore = 0x1,
  DoneError = 0x2,
  DoneInTransaction = 0x4,
  DoneCount = 0x10,
  DoneAttention = 0x20,
  DoneServerError = 0x100,
};

std::string DoneToken();                                                ///< The end, without a count of rows.
std::string DoneToken(uint64_t rows, uint16_t status = DoneCount);      ///< Of a statement.
std::string DoneProcToken(uint64_t rows, uint16_t status = DoneCount);  ///< Of a procedure.
std::string DoneInProcToken(uint64_t rows, uint16_t status = DoneCount | DoneMore);

struct ServerMessage {
  int32_t Number = 50000;
  uint8_t State = 1;
  uint8_t Class = 16;
  std::string Text;
  std::string Server = "scripted";
  std::string Procedure;
  int32_t Line = 1;
};
std::string ErrorToken(const ServerMessage& message);
std::string InfoToken(const ServerMessage& message);

/// A whole answer: the error and the end that reports it.
std::string Failure(int32_t number, std::string_view text);

std::string ReturnStatusToken(int32_t status);
/// `name` begins with "@".
std::string ReturnValueToken(std::string_view name, const Type& type, const Cell& value);
std::string OrderToken(std::initializer_list<uint16_t> columns);
std::string LoginAckToken(std::string_view program = "Scripted Server", uint32_t version = 0x74000004);
std::string FeatureExtAckToken(std::initializer_list<uint8_t> features);
std::string SSPIToken(std::string_view message);

/// An ENVCHANGE; `values` is all that follows the number of its kind.
std::string EnvChangeToken(uint8_t kind, std::string_view values);
/// For the kinds with texts: 1 database, 2 language, 3 character set, 4 packet size, 13 failover partner.
std::string EnvChangeToken(uint8_t kind, std::string_view now, std::string_view before);
std::string BeginTransactionToken(uint64_t transaction);
std::string CommitToken(uint64_t transaction);
std::string RollbackToken(uint64_t transaction);
std::string RoutingToken(std::string_view host, uint16_t port);

// The parts of tokens, for tokens that are missing above and for broken ones.
std::string Little(uint64_t value, size_t bytes);
std::string UTF16(std::string_view text);
std::string BVarChar(std::string_view text);   ///< The count of characters in one byte, then the text.
std::string UsVarChar(std::string_view text);  ///< The count of characters in two bytes, then the text.

/// One message cut into packets, header and all. 4 is the type of all answers.
std::string Packets(std::string_view payload, size_t packetSize = 4096, uint8_t type = 4);

}  // namespace lumeris::pellow::testkit
