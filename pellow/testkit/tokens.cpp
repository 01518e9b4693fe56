#include "pellow/testkit/tokens.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

#include "base/errors/result.h"
#include "base/text/numbers.h"
#include "base/text/utf16.h"
#include "base/time/time.h"

namespace lumeris::pellow::testkit {

namespace {

constexpr int64_t SecondsPerDay = 86400;

/// The whole moment that a cell's text names, as the clocks of its zone show it.
struct Moment {
  int64_t Days = 0;  ///< Since 0001-01-01.
  int64_t Seconds = 0;
  int64_t Nanoseconds = 0;
  int Offset = 0;  ///< Minutes east of UTC.
};

Moment ReadMoment(const std::string& text, bool inUTC) {
  const bool hasDate = text.find('-') != std::string::npos;
  const Time time = MUST(Time::ParseDatabaseText(hasDate ? text : "0001-01-01 " + text, Zone::UTC()));
  const int64_t seconds = time.Unix() - Time().Unix() + (inUTC ? 0 : time.Offset());
  return {seconds / SecondsPerDay, seconds % SecondsPerDay, time.Nanosecond(), time.Offset() / 60};
}

std::string Digits(const Cell::Value& value) {
  if (const auto* number = std::get_if<int64_t>(&value)) {
    return std::to_string(*number);
  }
  return std::get<std::string>(value);
}

/// "-12.5" with two places is 1250 and negative.
std::pair<unsigned __int128, bool> ReadDecimal(std::string_view text, size_t places) {
  const bool negative = text.starts_with('-');
  unsigned __int128 number = 0;
  std::optional<size_t> fraction;
  for (const char digit : text.substr(negative ? 1 : 0)) {
    if (digit == '.') {
      fraction = 0;
      continue;
    }
    number = number * 10 + static_cast<unsigned>(digit - '0');
    if (fraction) {
      ++*fraction;
    }
  }
  for (size_t i = fraction.value_or(0); i < places; ++i) {
    number *= 10;
  }
  return {number, negative};
}

std::string TimeOfDay(const Moment& moment, uint8_t scale) {
  int64_t units = moment.Seconds * 1'000'000'000 + moment.Nanoseconds;
  for (int i = scale; i < 9; ++i) {
    units /= 10;
  }
  return Little(static_cast<uint64_t>(units), scale <= 2 ? 3 : scale <= 4 ? 4 : 5);
}

std::string WithNumber(uint8_t number, std::string_view rest) {
  return static_cast<char>(number) + std::string(rest);
}

Type Sized(uint8_t number, size_t bytes, std::string_view collation = "") {
  return {WithNumber(number, Little(bytes == types::Max ? 0xFFFF : bytes, 2) + std::string(collation)),
          bytes == types::Max ? LengthForm::Chunks : LengthForm::Short};
}

Type DecimalType(uint8_t number, uint8_t precision, uint8_t scale) {
  const uint8_t size = precision <= 9 ? 5 : precision <= 19 ? 9 : precision <= 28 ? 13 : 17;
  return {WithNumber(number, Little(size, 1) + Little(precision, 1) + Little(scale, 1)), LengthForm::Byte, size, scale};
}

std::string Token(uint8_t number, std::string_view content) {
  return WithNumber(number, Little(content.size(), 2) + std::string(content));
}

std::string Done(uint8_t number, uint64_t rows, uint16_t status) {
  return WithNumber(number, Little(status, 2) + Little(0xC1, 2) + Little(rows, 8));
}

std::string MessageToken(uint8_t number, const ServerMessage& message) {
  return Token(number, Little(static_cast<uint32_t>(message.Number), 4) + Little(message.State, 1) +
                           Little(message.Class, 1) + UsVarChar(message.Text) + BVarChar(message.Server) +
                           BVarChar(message.Procedure) + Little(static_cast<uint32_t>(message.Line), 4));
}

std::string Descriptor(uint64_t transaction) {
  return Little(8, 1) + Little(transaction, 8);
}

}  // namespace

// --- types ---

namespace types {

Type Nullable(uint8_t number, uint8_t size) {
  return {WithNumber(number, Little(size, 1)), LengthForm::Byte, size};
}

Type Pointed(uint8_t number) {
  constexpr uint8_t ImageNumber = 0x22;
  // A constant of its own: this runs while those of the header are made.
  const std::string collation = number == ImageNumber ? "" : std::string("\x09\x04\xD0\x00\x34", 5);
  return {WithNumber(number, Little(0x7FFFFFFF, 4) + collation + Little(2, 1) + UsVarChar("dbo") + UsVarChar("t")),
          LengthForm::Pointer};
}

Type Time(uint8_t scale) {
  return {WithNumber(0x29, Little(scale, 1)), LengthForm::Byte, 0, scale};
}

Type DateTime2(uint8_t scale) {
  return {WithNumber(0x2A, Little(scale, 1)), LengthForm::Byte, 0, scale};
}

Type DateTimeOffset(uint8_t scale) {
  return {WithNumber(0x2B, Little(scale, 1)), LengthForm::Byte, 0, scale};
}

Type Decimal(uint8_t precision, uint8_t scale) {
  return DecimalType(0x6A, precision, scale);
}

Type Numeric(uint8_t precision, uint8_t scale) {
  return DecimalType(0x6C, precision, scale);
}

Type Binary(size_t size) {
  return Sized(0xAD, size);
}

Type VarBinary(size_t size) {
  return Sized(0xA5, size);
}

Type Char(size_t size, std::string_view collation) {
  return Sized(0xAF, size, collation);
}

Type VarChar(size_t size, std::string_view collation) {
  return Sized(0xA7, size, collation);
}

Type NChar(size_t size) {
  return Sized(0xEF, 2 * size, Latin1);
}

Type NVarChar(size_t size) {
  return Sized(0xE7, 2 * size, Latin1);
}

Type Udt(std::string_view name) {
  return {WithNumber(0xF0, Little(0xFFFF, 2) + BVarChar("db") + BVarChar("dbo") + BVarChar(name) +
                               UsVarChar(std::string(name) + ", Assembly")),
          LengthForm::Chunks};
}

Type NotNull(const Type& type) {
  static const std::map<std::pair<uint8_t, uint8_t>, uint8_t> numbers = {
      {{0x26, 1}, 0x30}, {{0x26, 2}, 0x34}, {{0x26, 4}, 0x38}, {{0x26, 8}, 0x7F}, {{0x68, 1}, 0x32}, {{0x6D, 4}, 0x3B},
      {{0x6D, 8}, 0x3E}, {{0x6E, 4}, 0x7A}, {{0x6E, 8}, 0x3C}, {{0x6F, 4}, 0x3A}, {{0x6F, 8}, 0x3D}};
  return {WithNumber(numbers.at({type.Number(), type.Size}), ""), LengthForm::Fixed, type.Size};
}

Type Old(uint8_t number, uint8_t size) {
  return Nullable(number, size);
}

}  // namespace types

// --- cells ---

namespace {

/// A value's own bytes.
std::string Data(const Type& type, const Cell::Value& value) {
  const auto moment = [&](bool inUTC = false) { return ReadMoment(std::get<std::string>(value), inUTC); };
  constexpr int64_t DaysTo1900 = 693595;
  switch (type.Number()) {
    // Integers and bits.
    case 0x26:
    case 0x68:
    case 0x30:
    case 0x32:
    case 0x34:
    case 0x38:
    case 0x7F:
      return Little(static_cast<uint64_t>(std::get<int64_t>(value)), type.Size);
    // Floats.
    case 0x6D:
    case 0x3B:
    case 0x3E: {
      const auto* whole = std::get_if<int64_t>(&value);
      const double number = whole != nullptr ? static_cast<double>(*whole) : std::get<double>(value);
      return type.Size == 4 ? Little(std::bit_cast<uint32_t>(static_cast<float>(number)), 4)
                            : Little(std::bit_cast<uint64_t>(number), 8);
    }
    // Money.
    case 0x6E:
    case 0x3C:
    case 0x7A: {
      const auto [magnitude, negative] = ReadDecimal(Digits(value), 4);
      const uint64_t number = negative ? -static_cast<uint64_t>(magnitude) : static_cast<uint64_t>(magnitude);
      return type.Size == 4 ? Little(number, 4) : Little(number >> 32, 4) + Little(number, 4);
    }
    // Decimals.
    case 0x37:
    case 0x3F:
    case 0x6A:
    case 0x6C: {
      const auto [magnitude, negative] = ReadDecimal(Digits(value), type.Scale);
      return Little(negative ? 0 : 1, 1) + Little(static_cast<uint64_t>(magnitude), std::min(type.Size - 1, 8)) +
             Little(static_cast<uint64_t>(magnitude >> 64), std::max(type.Size - 9, 0));
    }
    // Datetime and smalldatetime.
    case 0x6F:
    case 0x3A:
    case 0x3D: {
      const Moment at = moment();
      if (type.Size == 4) {
        return Little(at.Days - DaysTo1900, 2) + Little(at.Seconds / 60, 2);
      }
      const auto ticks = std::llround(static_cast<double>(at.Nanoseconds) * 300 / 1e9);
      return Little(static_cast<uint64_t>(at.Days - DaysTo1900), 4) + Little(at.Seconds * 300 + ticks, 4);
    }
    case 0x28:
      return Little(moment().Days, 3);
    case 0x29:
      return TimeOfDay(moment(), type.Scale);
    case 0x2A:
      return TimeOfDay(moment(), type.Scale) + Little(moment().Days, 3);
    case 0x2B:
      return TimeOfDay(moment(true), type.Scale) + Little(moment(true).Days, 3) +
             Little(static_cast<uint64_t>(moment().Offset), 2);
    // Texts in UTF-16.
    case 0x63:
    case 0xE7:
    case 0xEF:
    case 0xF1:
      return UTF16(std::get<std::string>(value));
    default:
      return std::get<std::string>(value);
  }
}

std::string NullOf(LengthForm form) {
  switch (form) {
    case LengthForm::Fixed:
      return "";
    case LengthForm::Byte:
    case LengthForm::Pointer:
      return Little(0, 1);
    case LengthForm::Short:
      return Little(0xFFFF, 2);
    case LengthForm::Chunks:
      return Little(UINT64_MAX, 8);
    case LengthForm::Variant:
      return Little(0, 4);
  }
  errors::Fail("no such form");
}

std::string WithLength(LengthForm form, const std::string& data) {
  switch (form) {
    case LengthForm::Fixed:
      return data;
    case LengthForm::Byte:
      return Little(data.size(), 1) + data;
    case LengthForm::Short:
      return Little(data.size(), 2) + data;
    case LengthForm::Chunks: {
      // In two chunks, which split a character wherever there are any.
      const size_t first = data.size() / 2 | 1U;
      std::string all = Little(data.size(), 8);
      for (const std::string& chunk : {data.substr(0, first), data.size() > first ? data.substr(first) : ""}) {
        all += chunk.empty() ? "" : Little(chunk.size(), 4) + chunk;
      }
      return all + Little(0, 4);
    }
    case LengthForm::Pointer:
      return Little(16, 1) + std::string(16, 'p') + std::string(8, 't') + Little(data.size(), 4) + data;
    case LengthForm::Variant:
      break;
  }
  errors::Fail("a value for SqlVariant comes from Cell::Variant");
}

}  // namespace

Cell Cell::Raw(std::string bytes) {
  Cell cell(std::move(bytes));
  cell.isEncoded = true;
  return cell;
}

Cell Cell::Variant(const Type& type, const Cell& value) {
  const bool isNumber = type.Form == LengthForm::Byte && type.Size != 0 && type.Info.size() == 2 &&
                        type.Number() != types::UniqueIdentifier.Number();
  const Type base = isNumber ? types::NotNull(type) : type;
  // What follows the type's number differs from a column's TYPE_INFO.
  std::string_view properties = std::string_view(base.Info).substr(1);
  std::string reordered;
  if (base.Number() == types::UniqueIdentifier.Number()) {
    properties = "";
  } else if (base.Info.size() == 4 && base.Form == LengthForm::Byte) {
    properties.remove_prefix(1);  // The size of a decimal.
  } else if (properties.size() > 2) {
    reordered = std::string(properties.substr(2)) + std::string(properties.substr(0, 2));  // The collation comes first.
    properties = reordered;
  }
  const std::string data = Data(base, value.value);
  return Raw(Little(2 + properties.size() + data.size(), 4) + Little(base.Number(), 1) + Little(properties.size(), 1) +
             std::string(properties) + data);
}

std::string Cell::Encode(const Type& type) const {
  if (isEncoded) {
    return std::get<std::string>(value);
  }
  return std::holds_alternative<std::monostate>(value) ? NullOf(type.Form) : WithLength(type.Form, Data(type, value));
}

// --- tokens ---

std::string Table::Columns() const {
  std::string all = WithNumber(0x81, Little(columns.size(), 2));
  for (const Column& column : columns) {
    all += Little(column.UserType, 4) + Little(column.Flags, 2) + column.Type.Info + BVarChar(column.Name);
  }
  return all;
}

std::string Table::Row(const Cells& cells) const {
  std::string all(1, '\xD1');
  for (size_t i = 0; i < columns.size(); ++i) {
    all += cells.at(i).Encode(columns[i].Type);
  }
  return all;
}

std::string Table::RowWithNullBitmap(const Cells& cells) const {
  std::string bitmap((columns.size() + 7) / 8, '\0');
  std::string values;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (cells.at(i).IsNull()) {
      bitmap[i / 8] = static_cast<char>(bitmap[i / 8] | 1 << i % 8);
    } else {
      values += cells[i].Encode(columns[i].Type);
    }
  }
  return WithNumber(0xD2, bitmap + values);
}

std::string Table::Answer(const std::vector<Cells>& rows) const {
  std::string all = Columns();
  for (const Cells& cells : rows) {
    all += Row(cells);
  }
  return all + DoneToken(rows.size());
}

std::string DoneToken() {
  return Done(0xFD, 0, 0);
}

std::string DoneToken(uint64_t rows, uint16_t status) {
  return Done(0xFD, rows, status);
}

std::string DoneProcToken(uint64_t rows, uint16_t status) {
  return Done(0xFE, rows, status);
}

std::string DoneInProcToken(uint64_t rows, uint16_t status) {
  return Done(0xFF, rows, status);
}

std::string ErrorToken(const ServerMessage& message) {
  return MessageToken(0xAA, message);
}

std::string InfoToken(const ServerMessage& message) {
  return MessageToken(0xAB, message);
}

std::string Failure(int32_t number, std::string_view text) {
  return ErrorToken({.Number = number, .Text = std::string(text)}) + DoneToken(0, DoneError);
}

std::string ReturnStatusToken(int32_t status) {
  return WithNumber(0x79, Little(static_cast<uint32_t>(status), 4));
}

std::string ReturnValueToken(std::string_view name, const Type& type, const Cell& value) {
  constexpr uint8_t OutputParameter = 1;
  return WithNumber(0xAC, Little(0, 2) + BVarChar(name) + Little(OutputParameter, 1) + Little(0, 4) + Little(0, 2) +
                              type.Info + value.Encode(type));
}

std::string OrderToken(std::initializer_list<uint16_t> columns) {
  std::string all;
  for (const uint16_t column : columns) {
    all += Little(column, 2);
  }
  return Token(0xA9, all);
}

std::string LoginAckToken(std::string_view program, uint32_t version) {
  const std::string bigEndian = {static_cast<char>(version >> 24), static_cast<char>(version >> 16),
                                 static_cast<char>(version >> 8), static_cast<char>(version)};
  return Token(0xAD, Little(1, 1) + bigEndian + BVarChar(program) + std::string("\x10\x00\x03\xE8", 4));
}

std::string FeatureExtAckToken(std::initializer_list<uint8_t> features) {
  std::string all(1, '\xAE');
  for (const uint8_t feature : features) {
    all += Little(feature, 1) + Little(1, 4) + Little(1, 1);
  }
  return all + '\xFF';
}

std::string SSPIToken(std::string_view message) {
  return Token(0xED, message);
}

std::string EnvChangeToken(uint8_t kind, std::string_view values) {
  return Token(0xE3, WithNumber(kind, values));
}

std::string EnvChangeToken(uint8_t kind, std::string_view now, std::string_view before) {
  return EnvChangeToken(kind, BVarChar(now) + BVarChar(before));
}

std::string BeginTransactionToken(uint64_t transaction) {
  return EnvChangeToken(8, Descriptor(transaction) + Little(0, 1));
}

std::string CommitToken(uint64_t transaction) {
  return EnvChangeToken(9, Little(0, 1) + Descriptor(transaction));
}

std::string RollbackToken(uint64_t transaction) {
  return EnvChangeToken(10, Little(0, 1) + Descriptor(transaction));
}

std::string RoutingToken(std::string_view host, uint16_t port) {
  const std::string target = Little(0, 1) + Little(port, 2) + UsVarChar(host);
  return EnvChangeToken(20, Little(target.size(), 2) + target + Little(0, 2));
}

// --- pieces ---

std::string Little(uint64_t value, size_t bytes) {
  std::string all;
  for (size_t i = 0; i < bytes; ++i) {
    all += static_cast<char>(value >> 8 * i);
  }
  return all;
}

std::string UTF16(std::string_view text) {
  return text::ToUTF16LE(text);
}

std::string BVarChar(std::string_view text) {
  const std::string units = UTF16(text);
  if (units.size() / 2 > UINT8_MAX) {
    errors::Fail("a text of %d characters is too long here", units.size() / 2);
  }
  return Little(units.size() / 2, 1) + units;
}

std::string UsVarChar(std::string_view text) {
  const std::string units = UTF16(text);
  return Little(units.size() / 2, 2) + units;
}

std::string Packets(std::string_view payload, size_t packetSize, uint8_t type) {
  constexpr size_t HeaderSize = 8;
  std::string all;
  all.reserve(payload.size() + (payload.size() / (packetSize - HeaderSize) + 1) * HeaderSize);
  uint8_t number = 1;
  do {
    const std::string_view part = payload.substr(0, packetSize - HeaderSize);
    payload.remove_prefix(part.size());
    const size_t size = part.size() + HeaderSize;
    all += {static_cast<char>(type),
            payload.empty() ? '\1' : '\0',
            static_cast<char>(size >> 8),
            static_cast<char>(size),
            0,
            0,
            static_cast<char>(number++),
            0};
    all += part;
  } while (!payload.empty());
  return all;
}

}  // namespace lumeris::pellow::testkit
