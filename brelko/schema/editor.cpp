/*
 * Carries out schema changes by asking the dialect for the DDL and executing it through the
 * session's operation. The changing methods all send their statement through run, while
 * IsTableExist queries the catalogue directly. Both first check the session's statement, so an
 * earlier error comes back before anything is sent.
 */
#include "brelko/schema/editor.h"

#include "base/text/strings.h"

namespace lumeris::brelko::schema {

std::string Editor::NameFor(records::ConstRef bean) const {
  const std::string& givenName = operation.Statement.AltTableName;
  return givenName.empty() ? GetEngine().TableNameOf(bean, /*includeSchema=*/true) : givenName;
}

Result<> Editor::CreateTable(const Table& table, std::string_view name) {
  return run(dialect.CreateTableSql(table, name, operation.Statement.StoreEngine, operation.Statement.Charset));
}

Result<> Editor::CreateIndexes(const Table& table, std::string_view name, IndexType type) {
  for (const auto& [shortName, index] : table.Indexes) {
    if (index.Type == type) {
      // Stops at the first index that fails; those before it have already been sent.
      TRY(CreateIndex(index, name));
    }
  }
  return {};
}

Result<> Editor::CreateIndex(const Index& index, std::string_view tableName) {
  return run(dialect.CreateIndexSql(tableName, index));
}

Result<> Editor::DropIndex(const Index& index, std::string_view tableName) {
  return run(dialect.DropIndexSql(tableName, index));
}

Result<> Editor::AddColumn(const Column& column, std::string_view tableName) {
  return run(text::Concat("ALTER TABLE ", GetEngine().Quote(tableName), " ADD ", column.String(dialect),
                          dialect.CommentSql(column), ";"));
}

Result<> Editor::ModifyColumn(const Column& column, std::string_view tableName) {
  return run(dialect.ModifyColumnSql(tableName, column));
}

Result<> Editor::DropTable(const TableRef& table) {
  // A dialect that can drop with IF EXISTS needs no lookup. For the others the table is looked up
  // first, and a missing one counts as success.
  if (!dialect.SupportDropIfExists() && !TRY(IsTableExist(table))) {
    return {};
  }
  return run(dialect.DropTableSql(GetEngine().TableName(table, /*includeSchema=*/true)));
}

Result<bool> Editor::IsTableExist(const TableRef& table) {
  TRY(operation.Statement.Check());
  const CatalogQuery check = dialect.TableCheckSql(GetEngine().TableName(table));
  // Whether a row came back is the whole answer; its contents are not read.
  return TRY(operation.QueryRow({check.SQL, check.Args})).has_value();
}

Result<> Editor::run(std::string ddl) {
  TRY(operation.Statement.Check());
  // Keeps only success or failure, as the callers have no use for the rest of the result.
  return operation.Exec({std::move(ddl), {}}).Status();
}

}  // namespace lumeris::brelko::schema
