#include "brelko/schema/editor.h"

#include "base/text/strings.h"
#include "brelko/statement.h"

namespace lumeris::brelko::schema {

Result<Editor> Editor::Take(Session& session) {
  Statement statement = session.TakeStatement();
  if (statement.LastError) {
    return *statement.LastError;
  }
  Editor editor(session);
  editor.givenName = std::move(statement.AltTableName);
  editor.storeEngine = std::move(statement.StoreEngine);
  editor.charset = std::move(statement.Charset);
  return editor;
}

std::string Editor::NameFor(records::ConstRef bean) const {
  return givenName.empty() ? GetEngine().TableNameOf(bean, /*includeSchema=*/true) : givenName;
}

Result<> Editor::CreateTable(const Table& table, std::string_view name) {
  return run(dialect.CreateTableSql(table, name, storeEngine, charset));
}

Result<> Editor::CreateIndexes(const Table& table, std::string_view name, IndexType type) {
  for (const auto& [shortName, index] : table.Indexes) {
    if (index.Type == type) {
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
  if (!dialect.SupportDropIfExists() && !TRY(IsTableExist(table))) {
    return {};
  }
  return run(dialect.DropTableSql(GetEngine().TableName(table, /*includeSchema=*/true)));
}

Result<bool> Editor::IsTableExist(const TableRef& table) {
  const CatalogQuery check = dialect.TableCheckSql(GetEngine().TableName(table));
  return !TRY(session.QueryInterface(check.SQL, check.Args)).empty();
}

Result<> Editor::run(std::string_view ddl) {
  return session.Exec(ddl).Status();
}

}  // namespace lumeris::brelko::schema
