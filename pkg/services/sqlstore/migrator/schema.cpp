/*
 * Builds the column and index descriptors of the migrations and derives index names. Each modifier
 * changes a copy and returns it, so calls can be chained and a shared descriptor is never altered;
 * a result that is dropped has no effect.
 */
#include "pkg/services/sqlstore/migrator/schema.h"

#include <utility>

#include "base/text/format.h"
#include "base/text/strings.h"

namespace lumeris::migrator {

Column::Column(std::string name, ColumnType type) : Name(std::move(name)), Type(type) {}

Column Column::Null() const {
  Column column = *this;
  column.Nullable = true;
  return column;
}

Column Column::PrimaryKey() const {
  Column column = *this;
  column.IsPrimaryKey = true;
  return column;
}

Column Column::AutoIncrement() const {
  Column column = *this;
  column.IsAutoIncrement = true;
  return column;
}

Column Column::WithDefault(std::string sql) const {
  Column column = *this;
  column.Default = std::move(sql);
  return column;
}

Column IdColumn(ColumnType type) {
  return Column("id", type).PrimaryKey().AutoIncrement();
}

Index::Index(IndexType type, std::vector<std::string> columns) : Type(type), Cols(std::move(columns)) {}

Index Index::Named(std::string name) const {
  Index index = *this;
  index.Name = std::move(name);
  return index;
}

std::string Index::XName(std::string_view tableName) const {
  std::string name = Name.empty() ? text::Join(Cols, "_") : Name;
  // A name that already has a prefix is kept whole, without the table. Otherwise, on table "star",
  // a unique index over user_id and note becomes "UQE_star_user_id_note", and a plain one named
  // "pins" becomes "IDX_star_pins".
  if (name.starts_with("UQE_") || name.starts_with("IDX_")) {
    return name;
  }
  return text::Format("%s_%s_%s", Type == IndexType::Unique ? "UQE" : "IDX", tableName, name);
}

Index PlainIndex(std::initializer_list<std::string> columns) {
  return {IndexType::Plain, columns};
}

Index UniqueIndex(std::initializer_list<std::string> columns) {
  return {IndexType::Unique, columns};
}

}  // namespace lumeris::migrator
