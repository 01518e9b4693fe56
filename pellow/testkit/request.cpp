#include "pellow/testkit/request.h"

#include <bit>
#include <functional>

#include "base/crypto/encoding.h"
#include "base/errors/result.h"
#include "base/text/byte_order.h"
#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/utf16.h"
#include "base/time/time.h"

namespace lumeris::pellow::testkit {

namespace {

class Cursor {
 public:
  explicit Cursor(std::string_view bytes) : rest(bytes) {}

  bool AtEnd() const { return rest.empty(); }
  std::string_view Rest() const { return rest; }

  std::string_view Take(size_t count) {
    if (count > rest.size()) {
      errors::Fail("the message ends too early: %d bytes are wanted, %d left", count, rest.size());
    }
    const std::string_view taken = rest.substr(0, count);
    rest.remove_prefix(count);
    return taken;
  }

  /// Little-endian, of up to 8 bytes.
  uint64_t Number(size_t size) {
    std::string padded(Take(size));
    padded.resize(sizeof(uint64_t));
    return text::ReadLittleEndian<uint64_t>(padded);
  }

  /// A text after its count of characters, which has `lengthSize` bytes.
  std::string Text(size_t lengthSize) { return text::FromUTF16LE(Take(2 * Number(lengthSize))); }

 private:
  std::string_view rest;
};

void Demand(bool condition, std::string_view wanted) {
  if (!condition) {
    errors::Fail("%s", wanted);
  }
}

uint64_t Unsigned(std::string_view bytes) {
  return Cursor(bytes).Number(bytes.size());
}

int64_t Signed(std::string_view bytes) {
  const uint64_t number = Unsigned(bytes);
  const size_t unused = 64 - 8 * bytes.size();
  return static_cast<int64_t>(number << unused) >> unused;
}

std::string DecimalText(unsigned __int128 magnitude, bool negative, size_t scale) {
  std::string digits;
  for (; magnitude != 0 || digits.size() <= scale; magnitude /= 10) {
    digits.insert(0, 1, static_cast<char>('0' + static_cast<int>(magnitude % 10)));
  }
  if (scale > 0) {
    digits.insert(digits.size() - scale, ".");
  }
  return (negative ? "-" : "") + digits;
}

// --- values ---

/// `days` since 0001-01-01.
Time TimeAt(int64_t days, int64_t nanoseconds) {
  constexpr int64_t SecondsPerDay = 86400;
  return Time::FromUnix(Time().Unix() + days * SecondsPerDay, nanoseconds).UTC();
}

Time OldMoment(std::string_view bytes) {
  constexpr int64_t DaysTo1900 = 693595;
  if (bytes.size() == 4) {
    return TimeAt(DaysTo1900 + Unsigned(bytes.substr(0, 2)), Unsigned(bytes.substr(2)) * 60'000'000'000);
  }
  // To the millisecond, of which a tick is three and a third.
  const int64_t ticks = Signed(bytes.substr(4));
  return TimeAt(DaysTo1900 + Signed(bytes.substr(0, 4)), (ticks * 10 + 1) / 3 * 1'000'000);
}

int64_t TimeOfDay(std::string_view bytes, int scale) {
  auto nanoseconds = static_cast<int64_t>(Unsigned(bytes));
  for (int i = scale; i < 9; ++i) {
    nanoseconds *= 10;
  }
  return nanoseconds;
}

/// A type as far as reading and showing its values needs.
struct Declared {
  std::string Name;
  size_t LengthSize = 0;  ///< Of the values' lengths; 0 where none is sent, 8 for values in chunks.
  size_t FixedSize = 0;
  std::function<std::string(std::string_view)> Show;
};

std::string ShowInteger(std::string_view bytes) {
  return std::to_string(bytes.size() == 1 ? static_cast<uint8_t>(bytes[0]) : Signed(bytes));
}

std::string ShowFloat(std::string_view bytes) {
  return bytes.size() == 4 ? text::Format("%v", std::bit_cast<float>(text::ReadLittleEndian<uint32_t>(bytes)))
                           : text::Format("%v", std::bit_cast<double>(text::ReadLittleEndian<uint64_t>(bytes)));
}

std::string ShowMoney(std::string_view bytes) {
  const int64_t value = bytes.size() == 4
                            ? Signed(bytes)
                            : static_cast<int64_t>(Unsigned(bytes.substr(0, 4)) << 32 | Unsigned(bytes.substr(4)));
  return DecimalText(value < 0 ? -static_cast<unsigned __int128>(value) : value, value < 0, 4);
}

std::string ShowOldMoment(std::string_view bytes) {
  return OldMoment(bytes).Format("%Y-%m-%d %H:%M:%S%f");
}

std::string ShowText(std::string_view bytes) {
  return text::FromUTF16LE(bytes);
}

std::string ShowBytes(std::string_view bytes) {
  return std::string(bytes);
}

std::string ShowHex(std::string_view bytes) {
  return "0x" + crypto::HexEncode(bytes);
}

/// "(20)", in characters of `width` bytes.
std::string Size(uint64_t size, size_t width = 1) {
  return size == 0xFFFF ? "(max)" : text::Format("(%d)", size / width);
}

Declared ReadType(Cursor& in) {
  const auto number = static_cast<uint8_t>(in.Number(1));
  const auto fixed = [&](std::string_view name, size_t size, auto show) {
    return Declared{std::string(name), 0, size, show};
  };
  const auto sized = [&](std::string_view name, auto show, size_t width = 1, size_t collation = 0) {
    const uint64_t size = in.Number(2);
    in.Take(collation);
    return Declared{std::string(name) + Size(size, width), size == 0xFFFF ? 8U : 2U, 0, show};
  };
  switch (number) {
    case 0x1F:
      return fixed("null", 0, ShowHex);
    case 0x30:
      return fixed("tinyint", 1, ShowInteger);
    case 0x32:
      return fixed("bit", 1, ShowInteger);
    case 0x34:
      return fixed("smallint", 2, ShowInteger);
    case 0x38:
      return fixed("int", 4, ShowInteger);
    case 0x7F:
      return fixed("bigint", 8, ShowInteger);
    case 0x3B:
      return fixed("real", 4, ShowFloat);
    case 0x3E:
      return fixed("float", 8, ShowFloat);
    case 0x3A:
      return fixed("smalldatetime", 4, ShowOldMoment);
    case 0x3D:
      return fixed("datetime", 8, ShowOldMoment);
    case 0x7A:
      return fixed("smallmoney", 4, ShowMoney);
    case 0x3C:
      return fixed("money", 8, ShowMoney);
    case 0x24:
      in.Take(1);
      return {"uniqueidentifier", 1, 0, ShowHex};
    case 0x26: {
      const uint64_t size = in.Number(1);
      return {size == 1 ? "tinyint" : size == 2 ? "smallint" : size == 4 ? "int" : "bigint", 1, 0, ShowInteger};
    }
    case 0x68:
      in.Take(1);
      return {"bit", 1, 0, ShowInteger};
    case 0x6D:
      return {in.Number(1) == 4 ? "real" : "float", 1, 0, ShowFloat};
    case 0x6E:
      return {in.Number(1) == 4 ? "smallmoney" : "money", 1, 0, ShowMoney};
    case 0x6F:
      return {in.Number(1) == 4 ? "smalldatetime" : "datetime", 1, 0, ShowOldMoment};
    case 0x37:
    case 0x3F:
    case 0x6A:
    case 0x6C: {
      in.Take(1);
      const uint64_t precision = in.Number(1);
      const uint64_t scale = in.Number(1);
      return {text::Format("%s(%d,%d)", number == 0x37 || number == 0x6A ? "decimal" : "numeric", precision, scale), 1,
              0, [scale](std::string_view bytes) {
                std::string padded(bytes.substr(1));
                padded.resize(16);
                const unsigned __int128 high = text::ReadLittleEndian<uint64_t>(std::string_view(padded).substr(8));
                return DecimalText(high << 64 | text::ReadLittleEndian<uint64_t>(padded), bytes[0] == 0, scale);
              }};
    }
    case 0x28:
      return {"date", 1, 0, [](std::string_view bytes) { return TimeAt(Unsigned(bytes), 0).Format("%Y-%m-%d"); }};
    case 0x29: {
      const int scale = static_cast<int>(in.Number(1));
      return {text::Format("time(%d)", scale), 1, 0,
              [scale](std::string_view bytes) { return TimeAt(0, TimeOfDay(bytes, scale)).Format("%H:%M:%S%f"); }};
    }
    case 0x2A: {
      const int scale = static_cast<int>(in.Number(1));
      return {text::Format("datetime2(%d)", scale), 1, 0, [scale](std::string_view bytes) {
                const size_t split = bytes.size() - 3;
                return TimeAt(Unsigned(bytes.substr(split)), TimeOfDay(bytes.substr(0, split), scale))
                    .Format("%Y-%m-%d %H:%M:%S%f");
              }};
    }
    case 0x2B: {
      const int scale = static_cast<int>(in.Number(1));
      return {text::Format("datetimeoffset(%d)", scale), 1, 0, [scale](std::string_view bytes) {
                const size_t split = bytes.size() - 5;
                return TimeAt(Unsigned(bytes.substr(split, 3)), TimeOfDay(bytes.substr(0, split), scale))
                    .In(Zone::Fixed(static_cast<int>(Signed(bytes.substr(split + 3))) * 60))
                    .Format("%Y-%m-%d %H:%M:%S%f %K");
              }};
    }
    case 0xA5:
      return sized("varbinary", ShowHex);
    case 0xAD:
      return sized("binary", ShowHex);
    case 0xA7:
      return sized("varchar", ShowBytes, 1, 5);
    case 0xAF:
      return sized("char", ShowBytes, 1, 5);
    case 0xE7:
      return sized("nvarchar", ShowText, 2, 5);
    case 0xEF:
      return sized("nchar", ShowText, 2, 5);
    case 0xF1:
      Demand(in.Number(1) == 0, "an xml parameter without a schema is wanted");
      return {"xml", 8, 0, ShowText};
    default:
      errors::Fail("a parameter can't have the type %#x", number);
  }
}

std::optional<std::string> ReadValue(const Declared& type, Cursor& in) {
  if (type.LengthSize == 0) {
    return std::string(in.Take(type.FixedSize));
  }
  const uint64_t length = in.Number(type.LengthSize);
  switch (type.LengthSize) {
    case 1:
      return length == 0 ? std::nullopt : std::optional(std::string(in.Take(length)));
    case 2:
      return length == 0xFFFF ? std::nullopt : std::optional(std::string(in.Take(length)));
    default:
      break;
  }
  if (length == UINT64_MAX) {
    return std::nullopt;
  }
  std::string value;
  while (const uint64_t chunk = in.Number(4)) {
    value += in.Take(chunk);
  }
  Demand(length == UINT64_MAX - 1 || length == value.size(), "the chunks of a value don't have its length");
  return value;
}

std::string Show(const Declared& type, const std::optional<std::string>& value) {
  return value ? type.Show(*value) : "null";
}

/// "dbo.pairs (bigint, nvarchar(max)) = (1, a), (2, null)".
std::string ReadTable(Cursor& in) {
  Demand(in.Text(1).empty(), "a table type without a database is wanted");
  const std::string schema = in.Text(1);
  std::string all = (schema.empty() ? "" : schema + ".") + in.Text(1) + " (";
  std::vector<Declared> columns(in.Number(2));
  for (Declared& column : columns) {
    in.Take(4 + 2);
    column = ReadType(in);
    Demand(in.Text(1).empty(), "a table's column without a name is wanted");
    all += (&column == columns.data() ? "" : ", ") + column.Name;
  }
  Demand(in.Number(1) == 0, "an end of the columns is wanted");
  all += ") =";
  for (uint64_t token = in.Number(1); token != 0; token = in.Number(1)) {
    Demand(token == 1, "a row is wanted");
    std::string row;
    for (const Declared& column : columns) {
      row += (row.empty() ? "" : ", ") + Show(column, ReadValue(column, in));
    }
    all += (all.ends_with('=') ? " (" : ", (") + row + ")";
  }
  return all;
}

Parameter ReadParameter(Cursor& in) {
  constexpr uint8_t TableType = 0xF3;
  Parameter parameter;
  parameter.Name = in.Text(1);
  parameter.Status = static_cast<uint8_t>(in.Number(1));
  const std::string_view from = in.Rest();
  const auto taken = [&] { return std::string(from.substr(0, from.size() - in.Rest().size())); };
  const std::string name = parameter.Name + (parameter.Name.empty() ? "" : " ");
  if (static_cast<uint8_t>(Cursor(from).Number(1)) == TableType) {
    in.Take(1);
    parameter.Text = name + ReadTable(in);
    parameter.Type = taken();
    return parameter;
  }
  const Declared type = ReadType(in);
  parameter.Type = taken();
  parameter.Value = ReadValue(type, in);
  parameter.Text = name + type.Name + " = " + Show(type, parameter.Value);
  return parameter;
}

// --- requests ---

void ReadHeaders(Cursor& in, Request& request) {
  const uint64_t length = in.Number(4);
  Demand(length >= 4, "the headers are too short");
  Cursor headers(in.Take(length - 4));
  while (!headers.AtEnd()) {
    const uint64_t size = headers.Number(4);
    const uint64_t kind = headers.Number(2);
    Demand(size >= 6, "a header is too short");
    Cursor header(headers.Take(size - 6));
    if (kind == 2) {
      request.Transaction = header.Number(8);
      Demand(header.Number(4) == 1 && header.AtEnd(), "one outstanding request is wanted");
    } else {
      Demand(kind == 1, "there is no such header");
      request.Notification = header.Rest();
    }
  }
}

void ReadCall(Cursor& in, Request& request) {
  constexpr uint64_t ByNumber = 0xFFFF;
  constexpr uint64_t ExecuteSQL = 10;
  const uint64_t length = in.Number(2);
  if (length != ByNumber) {
    request.Text = text::FromUTF16LE(in.Take(2 * length));
  } else {
    Demand(in.Number(2) == ExecuteSQL, "sp_executesql is wanted");
  }
  Demand(in.Number(2) == 0, "a call without options is wanted");
  while (!in.AtEnd()) {
    request.Parameters.push_back(ReadParameter(in));
  }
  if (length == ByNumber) {
    Demand(!request.Parameters.empty() && request.Parameters[0].Value, "a statement is wanted");
    request.Text = text::FromUTF16LE(*request.Parameters[0].Value);
  }
}

std::string ReadTransactionRequest(Cursor& in) {
  switch (in.Number(2)) {
    case 5: {
      const uint64_t level = in.Number(1);
      Demand(in.Text(1).empty() && in.AtEnd(), "a transaction without a name is wanted");
      return text::Format("begin transaction %d", level);
    }
    case 7:
      Demand(in.Text(1).empty() && in.Number(1) == 0 && in.AtEnd(), "a plain commit is wanted");
      return "commit";
    case 8:
      Demand(in.Text(1).empty() && in.Number(1) == 0 && in.AtEnd(), "a plain rollback is wanted");
      return "rollback";
    default:
      errors::Fail("there is no such request of the transaction manager");
  }
}

}  // namespace

Request ReadRequest(RequestKind kind, bool reset, std::string_view message) {
  Request request{.Kind = kind, .Reset = reset};
  Cursor in(message);
  if (kind == RequestKind::Attention) {
    Demand(message.empty(), "an attention has no content");
    request.Text = "attention";
    return request;
  }
  if (kind == RequestKind::BulkLoad) {
    request.Text = "bulk load";
    request.Body = message;
    return request;
  }
  ReadHeaders(in, request);
  request.Body = in.Rest();
  if (kind == RequestKind::Batch) {
    request.Text = text::FromUTF16LE(in.Rest());
  } else if (kind == RequestKind::Call) {
    ReadCall(in, request);
  } else if (kind == RequestKind::Transaction) {
    request.Text = ReadTransactionRequest(in);
  } else {
    errors::Fail("there is no such kind of request");
  }
  return request;
}

Login ReadLogin(std::string_view message) {
  constexpr size_t FirstText = 36;
  const auto bytes = [&](size_t field, size_t width) {
    Cursor in(message);
    in.Take(field);
    const uint64_t offset = in.Number(2);
    const uint64_t length = in.Number(2) * width;
    Cursor data(message);
    data.Take(offset);
    return std::string(data.Take(length));
  };
  const auto text = [&](size_t index) { return text::FromUTF16LE(bytes(FirstText + 4 * index, 2)); };
  Cursor in(message);
  Demand(in.Number(4) == message.size(), "the login has another length than it says");

  Login login;
  login.TDSVersion = static_cast<uint32_t>(in.Number(4));
  login.PacketSize = static_cast<uint32_t>(in.Number(4));
  in.Take(13);
  login.OptionFlags2 = static_cast<uint8_t>(in.Number(1));
  login.TypeFlags = static_cast<uint8_t>(in.Number(1));
  login.HostName = text(0);
  login.UserName = text(1);
  std::string password = bytes(FirstText + 4 * 2, 2);
  for (char& byte : password) {
    const auto plain = static_cast<uint8_t>(static_cast<uint8_t>(byte) ^ 0xA5);
    byte = static_cast<char>(plain << 4 | plain >> 4);
  }
  login.Password = text::FromUTF16LE(password);
  login.AppName = text(3);
  login.ServerName = text(4);
  login.Database = text(8);
  login.SSPI = bytes(78, 1);
  login.Message = message;
  return login;
}

}  // namespace lumeris::pellow::testkit
