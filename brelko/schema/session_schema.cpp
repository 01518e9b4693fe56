/*
 * Creates, drops and inspects tables and indexes for a session, mostly through an Editor made for
 * the one call. Methods that take a bean map its type and ask the editor for the name, so that a
 * name set with Table applies. Nothing here opens a transaction.
 */
#include "brelko/schema/editor.h"

namespace lumeris::brelko {

using schema::Editor;

Result<> Session::CreateTable(AnyBean bean) {
  Editor editor(*this);
  const TablePtr table = TRY(GetEngine().AutoMapType(*bean.type));
  return editor.CreateTable(*table, editor.NameFor(bean));
}

Result<> Session::CreateIndexes(AnyBean bean) {
  Editor editor(*this);
  const TablePtr table = TRY(GetEngine().AutoMapType(*bean.type));
  return editor.CreateIndexes(*table, editor.NameFor(bean), IndexType::Index);
}

Result<> Session::CreateUniques(AnyBean bean) {
  Editor editor(*this);
  const TablePtr table = TRY(GetEngine().AutoMapType(*bean.type));
  return editor.CreateIndexes(*table, editor.NameFor(bean), IndexType::Unique);
}

Result<> Session::DropIndexes(AnyBean bean) {
  Editor editor(*this);
  const TablePtr table = TRY(GetEngine().AutoMapType(*bean.type));
  // Goes by the indexes that the type declares; others on the table are left alone.
  for (const auto& [name, index] : table->Indexes) {
    TRY(editor.DropIndex(index, editor.NameFor(bean)));
  }
  return {};
}

Result<> Session::DropTable(const TableRef& table) {
  return Editor(*this).DropTable(table);
}

Result<bool> Session::IsTableExist(const TableRef& table) {
  return Editor(*this).IsTableExist(table);
}

Result<bool> Session::IsTableEmpty(const TableRef& table) {
  // Schema and quoting are added here because the name becomes part of raw SQL.
  const std::string name = GetEngine().Quote(GetEngine().TableName(table, /*includeSchema=*/true));
  int64_t count = 0;
  TRY(SQL("select count(*) from " + name).Get(count));
  return count == 0;
}

}  // namespace lumeris::brelko
