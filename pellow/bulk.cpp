#include "pellow/bulk.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <utility>

#include "base/json/json.h"
#include "base/text/byte_order.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf16.h"
#include "pellow/date_times.h"
#include "pellow/decimal.h"
#include "pellow/query_text.h"
#include "pellow/unique_identifier.h"

namespace lumeris::pellow {
namespace {

constexpr std::string_view CopyInPrefix = "INSERTBULK";
constexpr Duration CleanUpTimeout = 5s;

constexpr char ColMetadataToken = '\x81';
constexpr char RowToken = '\xD1';
constexpr char DoneToken = '\xFD';

bool IsTextOrBytes(const sql::Value& value) {
  return value.Kind() == sql::Kind::Text || value.Kind() == sql::Kind::Bytes;
}

Error InvalidType(std::string_view column, const sql::Value& value) {
  return errors::Format("mssql: invalid type for %s column: %s %v", column, KindName(value.Kind()), value);
}

/// Texts and binaries have a length that the server would refuse to exceed, together with the whole load.
Result<std::string> Fitting(const TypeInfo& type, std::string bytes) {
  constexpr int64_t Unlimited = 0xFFFF;
  if (type.Size != Unlimited && std::cmp_greater(bytes.size(), type.Size)) {
    return errors::Format("mssql: a value of %d bytes is too long for a column of %d", bytes.size(), type.Size);
  }
  return bytes;
}

Result<std::string> EncodeInteger(const TypeInfo& type, const sql::Value& value) {
  if (value.Kind() != sql::Kind::Int) {
    return errors::Format("mssql: invalid type for int column: %s", KindName(value.Kind()));
  }
  const int64_t number = value.Int();
  const bool fits = type.Size == 1   ? std::in_range<uint8_t>(number)
                    : type.Size == 2 ? std::in_range<int16_t>(number)
                    : type.Size == 4 ? std::in_range<int32_t>(number)
                                     : true;
  if (!fits) {
    return errors::Format("mssql: %d doesn't fit an int column of %d bytes", number, type.Size);
  }
  std::string bytes;
  text::AppendLittleEndian(bytes, static_cast<uint64_t>(number));
  return bytes.substr(0, type.Size);
}

Result<std::string> EncodeFloat(const TypeInfo& type, const sql::Value& value) {
  if (value.Kind() != sql::Kind::Float && value.Kind() != sql::Kind::Int) {
    return InvalidType("float", value);
  }
  const double number = value.Kind() == sql::Kind::Int ? static_cast<double>(value.Int()) : value.Float();
  std::string bytes;
  if (type.Size == sizeof(double)) {
    text::AppendLittleEndian(bytes, std::bit_cast<uint64_t>(number));
  } else if (std::isfinite(number) && std::abs(number) > FLT_MAX) {
    return errors::Format("mssql: %v doesn't fit a float column of %d bytes", number, type.Size);
  } else {
    text::AppendLittleEndian(bytes, std::bit_cast<uint32_t>(static_cast<float>(number)));
  }
  return bytes;
}

Result<Decimal> ToDecimal(const sql::Value& value, int scale) {
  switch (value.Kind()) {
    case sql::Kind::Int:
      return StringToDecimalScale(text::FormatInt(value.Int()), scale);
    case sql::Kind::Float:
      return Float64ToDecimalScale(value.Float(), scale);
    case sql::Kind::Text:
      return StringToDecimalScale(value.Text(), scale);
    default:
      return errors::Format("unknown value for decimal: %s %v", KindName(value.Kind()), value);
  }
}

Result<Time> ToTime(std::string_view column, const sql::Value& value) {
  if (value.Kind() == sql::Kind::Time) {
    return value.Instant();
  }
  if (value.Kind() != sql::Kind::Text) {
    return InvalidType(column, value);
  }
  const std::string_view layout = column == "date" ? layouts::DateOnly : "%Y-%m-%d %H:%M:%S%K";
  return TRY_OR(Time::Parse(layout, value.Text()), errors::Format("bulk: unable to convert string to date: %v", error));
}

Result<std::string> EncodeDateTimeOfSize(const TypeInfo& type, const sql::Value& value) {
  constexpr int64_t DateTim4Size = 4;
  constexpr int64_t DateTimeSize = 8;
  const Time time = TRY(ToTime("datetime", value));
  std::string bytes;
  if (type.Size == DateTim4Size) {
    TRY(EncodeDateTim4(bytes, time));
  } else if (type.Size == DateTimeSize) {
    EncodeDateTime(bytes, time);
  } else {
    return errors::Format("mssql: invalid size of column %d", type.Size);
  }
  return bytes;
}

/// A value that isn't null, in the encoding of the column's type.
Result<std::string> Encode(const TypeInfo& type, const sql::Value& value) {
  std::string bytes;
  switch (type.Id) {
    case TypeID::NVarChar:
    case TypeID::NChar:
    case TypeID::NText:
      if (!IsTextOrBytes(value)) {
        return InvalidType("nvarchar", value);
      }
      return Fitting(type, value.Kind() == sql::Kind::Text ? text::ToUTF16LE(value.Text()) : value.Text());
    case TypeID::BigVarChar:
    case TypeID::BigChar:
    case TypeID::VarChar:
    case TypeID::Char:
    case TypeID::Text:
      return IsTextOrBytes(value) ? Fitting(type, value.Text()) : InvalidType("varchar", value);
    case TypeID::BigVarBin:
    case TypeID::BigBinary:
      return value.Kind() == sql::Kind::Bytes ? Fitting(type, value.Text()) : InvalidType("Binary", value);
    case TypeID::Guid:
      if (value.Kind() != sql::Kind::Bytes || value.Text().size() != GuidSize) {
        return InvalidType("Guid", value);
      }
      return value.Text();
    case TypeID::IntN:
    case TypeID::Int1:
    case TypeID::Int2:
    case TypeID::Int4:
    case TypeID::Int8:
      return EncodeInteger(type, value);
    case TypeID::Bit:
    case TypeID::BitN:
      if (value.Kind() != sql::Kind::Bool) {
        return InvalidType("bit", value);
      }
      return std::string(1, value.Bool() ? '\1' : '\0');
    case TypeID::Flt4:
    case TypeID::Flt8:
    case TypeID::FltN:
      return EncodeFloat(type, value);
    case TypeID::Decimal:
    case TypeID::Numeric:
    case TypeID::DecimalN:
    case TypeID::NumericN:
      TRY(EncodeDecimal(bytes, TRY(ToDecimal(value, type.Scale)), type.Prec));
      return bytes;
    case TypeID::DateTim4:
    case TypeID::DateTime:
    case TypeID::DateTimN:
      return EncodeDateTimeOfSize(type, value);
    case TypeID::DateN:
      EncodeDate(bytes, TRY(ToTime("date", value)));
      return bytes;
    case TypeID::DateTime2N:
      EncodeDateTime2(bytes, TRY(ToTime("datetime2", value)), type.Scale);
      return bytes;
    case TypeID::DateTimeOffsetN:
      EncodeDateTimeOffset(bytes, TRY(ToTime("datetimeoffset", value)), type.Scale);
      return bytes;
    default:
      return errors::Format("mssql: type %x not implemented", static_cast<int>(type.Id));
  }
}

std::string HintsOf(const BulkOptions& options) {
  std::vector<std::string> hints;
  const auto add = [&](bool present, std::string hint) {
    if (present) {
      hints.push_back(std::move(hint));
    }
  };
  add(options.CheckConstraints, "CHECK_CONSTRAINTS");
  add(options.FireTriggers, "FIRE_TRIGGERS");
  add(options.KeepNulls, "KEEP_NULLS");
  add(options.KilobytesPerBatch > 0, text::Format("KILOBYTES_PER_BATCH = %d", options.KilobytesPerBatch));
  add(options.RowsPerBatch > 0, text::Format("ROWS_PER_BATCH = %d", options.RowsPerBatch));
  add(!options.Order.empty(), text::Format("ORDER(%s)", text::Join(options.Order, ",")));
  add(options.Tablock, "TABLOCK");
  return hints.empty() ? "" : text::Format("WITH (%s)", text::Join(hints, ","));
}

struct SerializableBulkConfig {
  std::string TableName;
  std::vector<std::string> ColumnsName;
  BulkOptions Options;
};
DESCRIBE(SerializableBulkConfig, FIELD(TableName), FIELD(ColumnsName), FIELD(Options));

class CopyIn final : public sql::driver::Statement {
 public:
  CopyIn(Conn& conn, SerializableBulkConfig config)
      : conn(conn), bulk(conn, std::move(config.TableName), std::move(config.ColumnsName)) {
    bulk.Options = std::move(config.Options);
  }

  Result<sql::ExecResult> Exec(const Context& ctx, sql::Args args) override {
    if (closed) {
      return errors::New("copyin query is closed");
    }
    if (args.empty()) {
      closed = true;
      const int64_t copied = TRY(bulk.Done(ctx));
      return sql::ExecResult{.RowsAffected = copied};
    }
    if (!conn.IsInTransaction()) {
      return errors::New("mssql: INSERTBULK needs a transaction");
    }
    TRY(bulk.AddRow(ctx, args));
    return sql::ExecResult();
  }

  Result<std::unique_ptr<sql::driver::Cursor>> Query(const Context& /*ctx*/, sql::Args /*args*/) override {
    return errors::New("mssql: INSERTBULK gives no rows");
  }

 private:
  Conn& conn;
  Bulk bulk;
  bool closed = false;
};

}  // namespace

DESCRIBE(BulkOptions, FIELD(CheckConstraints), FIELD(FireTriggers), FIELD(KeepNulls), FIELD(KilobytesPerBatch),
         FIELD(RowsPerBatch), FIELD(Order), FIELD(Tablock));

Bulk::~Bulk() {
  if (headerSent) {
    conn.Session().GiveUp();
  }
}

Result<> Bulk::AddRow(const Context& ctx, sql::Args values) {
  if (!headerSent) {
    TRY(SendBulkCommand(ctx));
  }
  if (values.size() != bulkColumns.size()) {
    return errors::Format("Row does not have the same number of columns than the destination table %d %d",
                          values.size(), bulkColumns.size());
  }
  TRY(MakeRowData(values));
  TRY(Write(ctx, row));
  numRows++;
  return {};
}

Result<int64_t> Bulk::Done(const Context& ctx) {
  if (!headerSent) {
    return 0;
  }
  constexpr size_t StatusAndCommand = 4;
  std::string end(1, DoneToken);
  end.append(StatusAndCommand + (SpeaksOldTDS() ? sizeof(uint32_t) : sizeof(uint64_t)), '\0');
  TRY(Write(ctx, end));
  TRY(CheckSent(conn.Session().Buffer.FinishPacket(ctx)));
  headerSent = false;
  conn.EndLoad();
  return TRY(conn.ReadToEnd(ctx)).LastCount;
}

Result<> Bulk::SendBulkCommand(const Context& ctx) {
  TRY(ChooseColumns(TRY(GetMetadata(ctx))));
  const std::string statement = TRY(MakeStatement());
  const std::string columns = TRY(MakeColMetadata());
  if (Debug) {
    conn.Session().Log.Println(statement);
  }
  TRY(Stmt(conn, statement).Run(ctx));
  headerSent = true;
  conn.BeginLoad();
  conn.Session().Buffer.BeginPacket(PacketType::BulkLoad, false);
  return Write(ctx, columns);
}

Result<std::vector<ColumnStruct>> Bulk::GetMetadata(const Context& ctx) {
  TRY(conn.CheckReady());
  const auto learn = [&]() -> Result<std::shared_ptr<const Columns>> {
    TRY(Stmt(conn, "SET FMTONLY ON").Run(ctx));
    const Summary described = TRY_OR(Stmt(conn, text::Format("select * from %s SET FMTONLY OFF", tableName)).Run(ctx),
                                     errors::Format("get columns info failed: %w", error));
    return described.FirstColumns;
  };
  const auto learnt = learn();
  if (!learnt.Ok()) {
    // Otherwise every later query on this connection would return no rows.
    if (!Stmt(conn, "SET FMTONLY OFF").Run(ctx.Detached().WithTimeout(CleanUpTimeout))) {
      conn.Session().GiveUp();
    }
    return learnt.Err();
  }
  const std::vector<ColumnStruct> metadata = *learnt ? **learnt : Columns();
  if (Debug) {
    for (const ColumnStruct& column : metadata) {
      const TypeInfo& type = column.Type;
      conn.Session().Log.Printf("col: %s typeId: %#x size: %d scale: %d prec: %d flags: %d lcid: %#x\n", column.ColName,
                                static_cast<int>(type.Id), type.Size, type.Scale, type.Prec, column.Flags,
                                type.Collation.LcidAndFlags);
    }
  }
  return metadata;
}

Result<> Bulk::ChooseColumns(const std::vector<ColumnStruct>& metadata) {
  bulkColumns.clear();
  for (const std::string& name : columnNames) {
    const auto found = std::ranges::find(metadata, name, &ColumnStruct::ColName);
    if (found == metadata.end()) {
      return errors::Format("Column %s does not exist in destination table %s", name, tableName);
    }
    ColumnStruct& column = bulkColumns.emplace_back(*found);
    if (column.Type.Id == TypeID::Udt) {
      column.Type.Id = TypeID::BigVarBin;
    }
    if (Debug) {
      conn.Session().Log.Printf("Adding column %s %s %#x", name, column.ColName, static_cast<int>(column.Type.Id));
    }
  }
  return {};
}

Result<std::string> Bulk::MakeStatement() const {
  std::vector<std::string> columns;
  for (const ColumnStruct& column : bulkColumns) {
    columns.push_back(text::Concat(BracketName(column.ColName), " ", TRY(MakeDecl(column.Type))));
  }
  return text::Format("INSERT BULK %s (%s) %s", tableName, text::Join(columns, ", "), HintsOf(Options));
}

Result<std::string> Bulk::MakeColMetadata() const {
  std::string token(1, ColMetadataToken);
  text::AppendLittleEndian(token, static_cast<uint16_t>(bulkColumns.size()));
  for (const ColumnStruct& column : bulkColumns) {
    if (SpeaksOldTDS()) {
      text::AppendLittleEndian(token, static_cast<uint16_t>(column.UserType));
    } else {
      text::AppendLittleEndian(token, column.UserType);
    }
    text::AppendLittleEndian(token, column.Flags);
    AppendTypeInfo(token, column.Type);
    if (column.Type.Id == TypeID::Text || column.Type.Id == TypeID::NText) {
      TRY(AppendUsVarChar(token, tableName));
    }
    TRY(AppendBVarChar(token, column.ColName));
  }
  return token;
}

Result<> Bulk::MakeRowData(sql::Args values) {
  row.assign(1, RowToken);
  std::string printed;
  for (size_t i = 0; i < values.size(); i++) {
    const TypeInfo& type = bulkColumns[i].Type;
    if (Debug) {
      printed += text::Format(" col[%d]='%v' ", i, values[i]);
    }
    if (!values[i].IsNull()) {
      AppendValue(row, type, TRY_OR(Encode(type, values[i]), errors::Format("bulkcopy: %w", error)));
    } else if (HasNullForm(type)) {
      AppendValue(row, type, std::nullopt);
    } else {
      return errors::Format("bulkcopy: the column %s takes no null", bulkColumns[i].ColName);
    }
  }
  if (Debug) {
    conn.Session().Log.Printf("row[%d] %s\n", numRows, printed);
  }
  return {};
}

Result<> Bulk::Write(const Context& ctx, std::string_view bytes) {
  if (conn.IsBroken()) {
    return sql::ErrBadConnection;
  }
  return CheckSent(conn.Session().Buffer.Write(ctx, bytes));
}

Result<> Bulk::CheckSent(Result<> sent) {
  if (!sent) {
    conn.Session().GiveUp();
  }
  return sent;
}

bool Bulk::SpeaksOldTDS() const {
  constexpr uint32_t TDS72 = 0x72090002;
  const std::optional<LoginAck>& login = conn.Session().Login;
  return !login || login->TDSVersion < TDS72;
}

bool IsCopyIn(std::string_view text) {
  return text.size() > CopyInPrefix.size() && text::AsciiEqualFold(text.substr(0, CopyInPrefix.size()), CopyInPrefix);
}

Result<std::unique_ptr<sql::driver::Statement>> PrepareCopyIn(Conn& conn, std::string_view text) {
  const std::string_view document = text.substr(std::min(text.size(), CopyInPrefix.size() + 1));
  return std::make_unique<CopyIn>(conn, TRY(json::Unmarshal<SerializableBulkConfig>(document)));
}

}  // namespace lumeris::pellow
