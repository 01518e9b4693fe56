/*
 * Builds the WHERE condition that a bean stands for: an equality for each column whose field
 * counts as set, joined by AND with the soft-delete filter. BuildConds walks the table's columns;
 * FieldCondition unwraps an optional field, then sends records and opaque values to
 * RecordCondition and asks IsSet about the others. A Wanted without a value means that the column
 * adds nothing, while an error ends the whole build.
 */
#include "brelko/statement/engine_cond.h"

#include <algorithm>

#include "base/text/strings.h"
#include "brelko/beans/convert.h"
#include "brelko/beans/field_value.h"
#include "brelko/beans/zero.h"
#include "brelko/engine.h"

namespace lumeris::brelko {
namespace {

using records::ConstRef;
using records::Kind;

/// The value that a column must equal; nothing when its field makes no condition.
using Wanted = std::optional<sql::Value>;

// SQL Server cannot compare its TEXT type with =, so TEXT, TIMESTAMPZ and blob columns are left
// out there, and JSON columns on every database.
bool IsComparable(const Engine& engine, const SQLType& type) {
  return !type.IsJson() && !(engine.DBType() == dbtype::MSSQL && (type.Is("TEXT", "TIMESTAMPZ") || type.IsBlob()));
}

// A related record is matched by its single primary key. The number of keys is checked before the
// key's value, so a table with none or several is an error even when the record is empty.
Result<Wanted> RelatedKey(Engine& engine, const Column& column, ConstRef record) {
  const TablePtr related = TRY(engine.AutoMapType(*record.type));
  if (related->PrimaryKeys.size() != 1) {
    return errors::Format("not supported %v as %v", column.FieldName, related->PrimaryKeys);
  }
  const ConstRef key = related->PKColumns().front()->Field.In(record);
  if (IsZero(key)) {
    return Wanted();
  }
  return Wanted(TRY(PlainValue(key)));
}

Result<Wanted> RecordCondition(Engine& engine, const Column& column, ConstRef field) {
  const records::Type& type = *field.type;
  if (IsConversion(type)) {
    return Wanted();
  }
  // The type's own conversion is asked before its kind, so a record that converts itself is not
  // taken for a related one.
  if (type.hooks.ToValue != nullptr) {
    sql::Value value;
    TRY(type.hooks.ToValue(field.value, value));
    return value.IsNull() ? Wanted() : Wanted(std::move(value));
  }
  if (type.kind == Kind::Record) {
    return RelatedKey(engine, column, field);
  }
  if (records::IsZeroValue(field)) {
    return Wanted();
  }
  return Wanted(TRY(Value2Interface(engine, column, field)));
}

/// Whether a field of any kind but the records makes a condition.
bool IsSet(const Column& column, ConstRef field, bool required, const CondOptions& options) {
  switch (field.type->kind) {
    // A plain false cannot be told from an unset field, so even true makes no condition unless the
    // column is required or AllUseBool is on.
    case Kind::Bool:
      return required || options.AllUseBool;
    case Kind::Array:
      return false;
    case Kind::Bytes:
    case Kind::List:
    case Kind::Map:
      return field.type->length(field.value) > 0 && (column.SQLType.IsText() || column.SQLType.IsBlob());
    default:
      return required || !records::IsZeroValue(field);
  }
}

Result<Wanted> FieldCondition(Engine& engine, const Column& column, ConstRef field, const CondOptions& options) {
  bool required = options.UseAllCols || std::ranges::any_of(options.MustColumns, [&](const std::string& name) {
                    return text::AsciiEqualFold(name, column.Name);
                  });
  // An optional tells absent from zero: one that holds 0 gives "col = 0" where a plain 0 gives
  // nothing, and an empty one gives nothing even for a must column.
  if (field.type->kind == Kind::Optional) {
    if (field.type->length(field.value) == 0) {
      return Wanted();
    }
    field = {field.type->element(), field.type->at(field.value, 0)};
    required = true;
  }
  if (field.type->kind == Kind::Record || field.type->kind == Kind::Opaque) {
    return RecordCondition(engine, column, field);
  }
  if (!IsSet(column, field, required, options)) {
    return Wanted();
  }
  return Wanted(TRY(Value2Interface(engine, column, field)));
}

std::string QuotedName(const Engine& engine, const Column& column, std::string_view qualifier) {
  std::string name;
  if (!qualifier.empty()) {
    engine.QuoteTo(name, qualifier);
    name += '.';
  }
  engine.QuoteTo(name, column.Name);
  return name;
}

}  // namespace

Result<builder::Cond> BuildConds(Engine& engine, const Table& table, ConstRef bean, const CondOptions& options) {
  builder::Cond all;
  for (const Column& column : table.Columns()) {
    const Result<ConstRef> field = column.ValueOf(bean);
    // Even if the bean has no field for the column, or deleted rows would be reached.
    if (column.IsDeleted && !options.Unscoped) {
      const bool joined = !options.Qualifier.empty();
      all.AndWith(CondDeleted(engine, column, joined ? QuotedName(engine, column, options.Qualifier) : column.Name));
    }
    if (!field || !IsComparable(engine, column.SQLType)) {
      continue;
    }
    if (const Wanted value = TRY(FieldCondition(engine, column, *field, options))) {
      all.AndWith(builder::Eq(QuotedName(engine, column, options.Qualifier), *value));
    }
  }
  return all;
}

// In a nullable column NULL also counts as not deleted. SQL Server gets no comparison with the
// zero time, so for a time column only the NULL test can be added there.
builder::Cond CondDeleted(const Engine& engine, const Column& column, std::string_view name) {
  builder::Cond notDeleted;
  if (column.SQLType.IsNumeric()) {
    notDeleted = builder::Eq(name, 0);
  } else if (engine.DBType() != dbtype::MSSQL) {
    notDeleted = builder::Eq(name, "0001-01-01 00:00:00");
  }
  return column.Nullable ? notDeleted.Or(builder::IsNull(name)) : notDeleted;
}

}  // namespace lumeris::brelko
