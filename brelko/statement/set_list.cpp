/*
 * Collects the SET items of an update in one fragment, whose text and arguments grow together, so
 * the order of the Add calls is also the order of the arguments. AddFields goes through the mapped
 * columns and takes one of two paths: with `Cols` the named fields are written whatever they hold,
 * without it a field must count as set. Created, version and computed columns are passed over
 * there; AddVersionIncrement and AddComputed supply the last two, which keeps a column from being
 * assigned twice by these steps.
 */
#include "brelko/statement/set_list.h"

#include "brelko/beans/bean_access.h"
#include "brelko/beans/field_value.h"
#include "brelko/beans/zero.h"
#include "brelko/engine.h"

namespace lumeris::brelko {
namespace {

using records::ConstRef;
using records::Kind;
using Operator = ComputedColumn::Operator;

/// Whether the update ignores the bean's field for the column. The version is incremented by an item of its own.
bool IsNeverUpdated(const Statement& statement, const Column& column) {
  return column.MapType == MapType::OnlyFromDB || column.IsCreated || column.IsVersion ||
         (column.IsDeleted && !statement.Unscoped) || statement.Computes(column);
}

bool IsCollection(Kind kind) {
  return kind == Kind::List || kind == Kind::Array || kind == Kind::Map || kind == Kind::Bytes;
}

bool IsRelatedRecord(const Column& column, const records::Type& type) {
  return type.kind == Kind::Record && !column.SQLType.IsJson();
}

/// Whether an update without `Cols` writes a field that is present and does not convert itself.
bool CountsAsSet(const Column& column, ConstRef field, bool required, bool allUseBool) {
  // The caller treats an optional that holds a value as required, so the zero tests below mostly
  // decide about plain fields.
  const Kind kind = field.type->kind;
  if (kind == Kind::Bool) {
    return required || allUseBool;
  }
  // Collections go to text and blob columns alone, even when required. Bytes for a blob column
  // must also be non-empty, which `required` does not override.
  if (IsCollection(kind)) {
    const bool empty = kind == Kind::Array ? IsArrayValueZero(field) : field.type->length(field.value) == 0;
    if (column.SQLType.IsBlob() && kind == Kind::Bytes) {
      return !empty;
    }
    return (column.SQLType.IsText() || column.SQLType.IsBlob()) && (required || !empty);
  }
  // A related record passes here whatever it holds; AddFieldIfSet decides later by the value of
  // its key.
  if (kind == Kind::Record) {
    return required || IsRelatedRecord(column, *field.type) || !IsStructZero(field);
  }
  return (required && kind != Kind::Opaque) || !records::IsZeroValue(field);
}

bool IsZeroKey(const sql::Value& key) {
  return key == sql::Value(0) || key == sql::Value("");
}

}  // namespace

Result<> SetList::AddFields(records::Ref bean) {
  for (const Column& column : statement.RefTable->Columns()) {
    if (!IsNeverUpdated(statement, column)) {
      TRY(statement.Cols.Empty() ? AddFieldIfSet(column, bean) : AddNamedField(column, bean));
    }
  }
  return {};
}

Result<> SetList::AddNamedField(const Column& column, records::Ref bean) {
  // Naming the updated column in `Cols` beats `Omit`, and the bean's own time is written.
  // AddUpdatedTime stands back in that case, so the column appears once.
  if (!statement.Cols.Contains(column.Name) || (statement.OmitCols.Contains(column.Name) && !column.IsUpdated)) {
    return {};
  }
  const records::Ref field = column.Field.In(bean);
  if (column.IsAutoIncrement && IsUnassignedId(field)) {
    return {};
  }
  // The text already carries its placeholder, so Bind has to supply the matching argument.
  Begin(column.Name, " = ?");
  return write.Bind(items.Args, column, field, statement.WritesZeroAsNull(column));
}

Result<> SetList::AddFieldIfSet(const Column& column, ConstRef bean) {
  if (column.IsUpdated || column.IsAutoIncrement || statement.OmitCols.Contains(column.Name)) {
    return {};
  }
  const ConstRef field = column.Field.In(bean);
  // This test comes before those for set fields: a column named by `Nullable` is written as NULL
  // when its field is zero or absent, without being required.
  if (statement.WritesZeroAsNull(column) && (IsAbsent(field) || IsZero(field))) {
    Assign(column.Name, nullptr, "=");
    return {};
  }
  const records::Type& type = WithoutOptional(*field.type);
  const bool named = statement.UseAllCols || statement.MustCols.Contains(column.Name);
  if (IsAbsent(field)) {
    // The condition groups as (conversion or JSON collection) ? named : UseAllCols. For an absent
    // field, `MustCols` is therefore enough for those two sorts, while other types need
    // UseAllCols.
    if (IsConversion(type) || IsJSONCollection(type) ? named : statement.UseAllCols) {
      Assign(column.Name, TRY(Value2Interface(*statement.Engine, column, field)), "=");
    }
    return {};
  }

  const ConstRef held = Pointee(field);
  // An optional that holds 0 was set on purpose and is written, where a plain 0 is skipped. JSON
  // collections get no such benefit and must be named.
  const bool required = named || (field.type->kind == Kind::Optional && !IsJSONCollection(type));
  if (IsConversion(type)) {
    // A document that holds nothing is an absent one, which must not wipe the stored document.
    if (std::optional<std::string> stored = TRY(type.hooks.ToDB(held.value)); stored || required) {
      Assign(column.Name, ConvertedValue(column, std::move(stored)));
    }
    return {};
  }
  const bool hasOwnValue = type.hooks.ToValue != nullptr;
  if (!hasOwnValue && !CountsAsSet(column, held, required, statement.AllUseBool)) {
    return {};
  }
  sql::Value value = TRY(Value2Interface(*statement.Engine, column, held));
  // For a related record the value stands for its key: NULL is not written, and 0 or an empty
  // string only when required, so an empty relation does not overwrite the stored key. A type with
  // its own conversion is written in any case.
  if (hasOwnValue || !IsRelatedRecord(column, type) || (!value.IsNull() && (required || !IsZeroKey(value)))) {
    Assign(column.Name, std::move(value));
  }
  return {};
}

void SetList::AddEntries(const ValueMap& entries) {
  for (const auto& [column, value] : entries) {
    Assign(column, value);
  }
}

void SetList::AddUpdatedTime(records::Ref bean) {
  const Column* column = statement.RefTable && statement.UseAutoTime ? statement.RefTable->UpdatedColumn() : nullptr;
  if (column == nullptr || statement.Cols.Contains(column->Name) || statement.OmitCols.Contains(column->Name)) {
    return;
  }
  // A map has no field in which to keep the new time, so its time comes straight from the engine.
  const bool isRecord = bean.type->kind == Kind::Record;
  Assign(column->Name,
         isRecord ? write.Now(*column, column->Field.In(bean)) : statement.Engine->NowTime(*column).Stored);
}

void SetList::AddComputed() {
  // One pass per operator gives the promised order: SetExpr on a, then Incr on b, puts b first.
  // Within one operator the order of the calls stays.
  for (const Operator op : {Operator::Add, Operator::Subtract, Operator::Assign}) {
    for (const ComputedColumn& computed : statement.Computed) {
      if (computed.Op != op) {
        continue;
      }
      if (op == Operator::Assign) {
        Begin(computed.Name, "=");
      } else {
        const std::string name = Begin(computed.Name, " = ");
        items.Text += name + (op == Operator::Add ? " + " : " - ");
      }
      items.Append(computed.Operand);
    }
  }
}

void SetList::AddVersionIncrement(const Column& version) {
  const std::string name = Begin(version.Name, " = ");
  items.Text += name + " + 1";
}

// The returned name lets a caller repeat the column on the right-hand side, as in "n" = "n" + 1.
// The comma depends on the text being empty, so every item has to start here.
std::string SetList::Begin(std::string_view column, std::string_view equals) {
  std::string name = statement.Engine->Quote(column);
  items.Text.append(items.Text.empty() ? "" : ", ").append(name).append(equals);
  return name;
}

void SetList::Assign(std::string_view column, sql::Value value, std::string_view equals) {
  Begin(column, equals);
  items.AppendValue(std::move(value));
}

}  // namespace lumeris::brelko
