/*
 * Holds the behaviour of table descriptions: rendering column definitions, naming and comparing
 * indexes, reaching a column's field in a bean, and looking columns up by name. AddColumn is the
 * one place that stores columns, and it records their roles by name; the role accessors later
 * resolve those names through GetColumnIdx. Field access uses the stored path for beans of the
 * mapped type and searches by name for others.
 */
#include "brelko/mapping/table.h"

#include <algorithm>
#include <utility>

#include "base/text/strings.h"
#include "brelko/dialect.h"

namespace lumeris::brelko {
namespace {

Result<FieldPath> FindField(const records::Type& record, const std::string& fieldName) {
  std::optional<FieldPath> path = FieldPath::Find(record, fieldName);
  if (!path) {
    return errors::Format("field %v is not valid", fieldName);
  }
  return std::move(*path);
}

/// Takes a copy, because its type may change the column: SERIAL makes it the key.
std::string Definition(Column column, const Dialect& dialect, bool withKey) {
  // This statement has to come first: AdjustedType may alter the key flags, default and
  // nullability that the lines below read.
  std::string definition = text::Concat(dialect.Quote(column.Name), " ", dialect.AdjustedType(column), " ");
  if (withKey && column.IsPrimaryKey) {
    definition += "PRIMARY KEY ";
    if (column.IsAutoIncrement) {
      definition += text::Concat(dialect.AutoIncrStr(), " ");
    }
  }
  if (!column.Default.empty()) {
    definition += text::Concat("DEFAULT ", column.Default, " ");
  }
  if (dialect.ShowCreateNull()) {
    definition += column.Nullable ? "NULL " : "NOT NULL ";
  }
  return definition;
}

}  // namespace

std::string Index::XName(std::string_view tableName) const {
  // A name that already carries a prefix is taken as complete, so it is not prefixed twice.
  if (Name.starts_with("UQE_") || Name.starts_with("IDX_")) {
    return Name;
  }
  const std::string unquoted = text::ReplaceAll(tableName, "\"", "");
  // Without a dot, rfind returns npos, and adding 1 wraps to 0, which keeps the whole name. For
  // s."stores" the quotes go first, then everything up to the dot, leaving stores.
  const std::string withoutSchema = unquoted.substr(unquoted.rfind('.') + 1);
  return text::Concat(Type == IndexType::Unique ? "UQE_" : "IDX_", withoutSchema, "_", Name);
}

bool Index::Equal(const Index& other) const {
  // Names are not compared, so two indexes that differ only in name are equal.
  return Type == other.Type && std::ranges::is_permutation(Cols, other.Cols);
}

Result<records::Ref> Column::ValueOf(records::Ref bean) const {
  // Types are compared by address. A column read from the database has a null owner, so its field
  // is found by name.
  if (bean.type == Field.Owner()) {
    return Field.In(bean);
  }
  // The temporary path may die here, because writing creates absent records and the result points
  // into the bean, not at the path's zero value.
  return TRY(FindField(*bean.type, FieldName)).In(bean);
}

Result<records::ConstRef> Column::ValueOf(records::ConstRef bean) const {
  if (bean.type == Field.Owner()) {
    return Field.In(bean);
  }
  // The zero value behind an absent record would die with this path.
  const FieldPath path = TRY(FindField(*bean.type, FieldName));
  if (!path.Reaches(bean)) {
    return errors::Format("field %v is not valid", FieldName);
  }
  return path.In(bean);
}

std::string Column::String(const Dialect& dialect) const {
  return Definition(*this, dialect, /*withKey=*/true);
}

std::string Column::StringNoPk(const Dialect& dialect) const {
  return Definition(*this, dialect, /*withKey=*/false);
}

void Table::AddColumn(Column column) {
  if (column.IsPrimaryKey) {
    PrimaryKeys.push_back(column.Name);
  }
  // Where several columns claim one of these single roles the last one added wins, whereas keys
  // and created columns accumulate.
  if (column.IsAutoIncrement) {
    AutoIncrement = column.Name;
  }
  if (column.IsCreated) {
    Created.insert(column.Name);
  }
  if (column.IsUpdated) {
    Updated = column.Name;
  }
  if (column.IsDeleted) {
    Deleted = column.Name;
  }
  if (column.IsVersion) {
    Version = column.Name;
  }
  // The name is copied before the column is moved away. Both vectors grow together, since
  // GetColumnIdx uses a position in one to index the other.
  columnsSeq.push_back(column.Name);
  columns.push_back(std::move(column));
}

void Table::AddIndex(Index index) {
  // Copied beforehand because the index, with its Name, is moved in the same call. An index of the
  // same name is replaced.
  std::string name = index.Name;
  Indexes.insert_or_assign(std::move(name), std::move(index));
}

const Column* Table::GetColumnIdx(std::string_view name, size_t occurrence) const {
  // For the few dozen names of a table, comparing lengths first beats lower-casing and hashing.
  for (size_t i = 0; i < columnsSeq.size(); ++i) {
    // The counter falls only on a matching name, thanks to the short circuit. With occurrence 1
    // the first match lowers it to 0 and the second is returned.
    if (columnsSeq[i].size() == name.size() && text::AsciiEqualFold(columnsSeq[i], name) && occurrence-- == 0) {
      return &columns[i];
    }
  }
  // Also the answer for an empty role name when no column is nameless, so VersionColumn is null
  // for a table without a version.
  return nullptr;
}

Column* Table::GetColumn(std::string_view name) {
  return const_cast<Column*>(std::as_const(*this).GetColumn(name));
}

std::vector<const Column*> Table::PKColumns() const {
  std::vector<const Column*> keys;
  for (const std::string& name : PrimaryKeys) {
    // Yields a null entry if PrimaryKeys names a column that the table lacks.
    keys.push_back(GetColumn(name));
  }
  return keys;
}

const records::Type* Table::ColumnType(std::string_view fieldName) const {
  const std::optional<FieldPath> path = Type != nullptr ? FieldPath::Find(*Type, fieldName) : std::nullopt;
  // The type belongs to the field's description, so the pointer outlives the local path. An
  // optional field gives the optional type, not its element.
  return path ? &path->FieldType() : nullptr;
}

}  // namespace lumeris::brelko
