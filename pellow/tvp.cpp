/*
 * Encodes a list of records as one table-valued parameter. MakeParam splits the type's name,
 * derives the columns from the record's description and then lets Encode write names, column types
 * and rows into a single byte string. Column types come from default values of the fields and not
 * from the rows, so an empty table has its columns too. Each row is then written with those types.
 */
#include "pellow/tvp.h"

#include "base/records/print.h"
#include "base/text/byte_order.h"
#include "base/text/strings.h"
#include "pellow/query_text.h"
#include "pellow/requests.h"

namespace lumeris::pellow {
namespace {

constexpr char EndToken = '\0';

struct TVPColumn {
  // Points into the description of the record type, which must live as long as the column.
  const records::Field* Field;
  TypeInfo Type;
};

Result<UdtInfo> GetSchemeAndName(std::string_view typeName) {
  // A blank outside brackets is refused here as well: "my rows" fails, while "dbo.[my rows]"
  // passes.
  if (!IsProc(typeName)) {
    return errors::New("TypeName must not be empty");
  }
  const std::vector<std::string> parts = text::Split(typeName, ".");
  if (parts.size() > 2) {
    return errors::New("wrong tvp name");
  }
  UdtInfo type;
  const auto withoutBrackets = [](std::string_view part) {
    std::string name(part);
    std::erase_if(name, [](char sign) { return sign == '[' || sign == ']'; });
    return name;
  };
  type.SchemaName = parts.size() == 2 ? withoutBrackets(parts[0]) : "";
  type.TypeName = withoutBrackets(parts.back());
  return type;
}

bool IsLeftOut(const records::Tags& tags) {
  // A tvp tag that isn't empty hides the json tag, so a field with json "-" and tvp "b" stays in.
  return (tags.tvp.empty() ? tags.json : tags.tvp) == "-";
}

/// The type that a value of the field is sent with, but for texts and bytes without a limit.
Result<TypeInfo> TypeOf(const records::Type& field, size_t position) {
  // An optional is replaced by its element, because an empty one would convert to null and so tell
  // no type.
  const records::Box fresh(field.kind == records::Kind::Optional ? field.element() : field);
  const sql::Value value =
      TRY_OR(ArgumentOf(fresh.Get()), errors::Format("failed to convert tvp parameter row %d col %s: %w", position,
                                                     records::Print(fresh.Get()), error));
  TypeInfo type = TRY(MakeParam(value, TDS73)).Type;
  if (type.Id == TypeID::Null) {
    return errors::Format("mssql: unknown type for %s", records::TypeName(field));
  }
  if (type.Id == TypeID::BigVarBin || type.Id == TypeID::NVarChar) {
    // The size would otherwise come from the empty default value, which says nothing about the
    // length of the texts and bytes in the rows.
    type.Size = 0;
  }
  return type;
}

Result<std::vector<TVPColumn>> ColumnTypes(const records::Type& record) {
  std::vector<TVPColumn> columns;
  for (const records::Field& field : record.fields) {
    if (!IsLeftOut(field.tags)) {
      // The position counts the columns kept so far, not the fields of the record.
      TypeInfo type = TRY(TypeOf(field.type(), columns.size()));
      columns.push_back({&field, std::move(type)});
    }
  }
  if (columns.empty()) {
    return errors::New("all fields mustn't skip");
  }
  return columns;
}

Result<> AppendRow(std::string& out, records::ConstRef record, const std::vector<TVPColumn>& columns) {
  constexpr char RowToken = '\1';
  out += RowToken;
  for (const TVPColumn& column : columns) {
    const sql::Value value =
        TRY_OR(ArgumentOf(record[*column.Field]), errors::Format("failed to convert tvp parameter row col: %w", error));
    const Param cell =
        TRY_OR(MakeParam(value, TDS73), errors::Format("failed to make tvp parameter row col: %w", error));
    // The type found for the cell is dropped in favour of the column's, since the server reads
    // every row by the types announced at the head.
    AppendValue(out, column.Type, cell.Value);
  }
  return {};
}

Result<std::string> Encode(const UdtInfo& type, const std::vector<TVPColumn>& columns, records::ConstRef rows) {
  std::string out;
  TRY(AppendBVarChar(out, type.DBName));
  TRY(AppendBVarChar(out, type.SchemaName));
  TRY(AppendBVarChar(out, type.TypeName));
  text::AppendLittleEndian(out, static_cast<uint16_t>(columns.size()));
  for (const TVPColumn& column : columns) {
    constexpr size_t UserTypeAndFlags = 6;
    out.append(UserTypeAndFlags, '\0');
    AppendTypeInfo(out, column.Type);
    // Columns go without a name, so their order alone ties them to the table type.
    TRY(AppendBVarChar(out, ""));
  }
  // Ends the description of the columns; the one after the loop ends the rows. Without rows the
  // two stand side by side.
  out += EndToken;
  for (size_t i = 0; i < rows.type->length(rows.value); i++) {
    TRY(AppendRow(out, {rows.type->element(), rows.type->at(rows.value, i)}, columns));
  }
  out += EndToken;
  return out;
}

}  // namespace

Result<Param> TVP::MakeParam(uint32_t /*tdsVersion*/) const {
  Param param{.Type = {.Id = TypeID::Tvp}};
  param.Type.UdtInfo = TRY(GetSchemeAndName(typeName));
  const records::Type& record = rows.type->element();
  if (record.kind != records::Kind::Record) {
    return errors::New("TVP must be slice type");
  }
  param.Value = TRY(Encode(param.Type.UdtInfo, TRY(ColumnTypes(record)), rows));
  // Can be set only now, as the size is that of the finished encoding.
  param.Type.Size = static_cast<int64_t>(param.Value->size());
  return param;
}

}  // namespace lumeris::pellow
