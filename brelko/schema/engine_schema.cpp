/*
 * Reads table structures from the database and runs schema changes for the engine's callers.
 * LoadTableInfo fills a named table through the dialect, and DBMetas does so for each table found.
 * Sync adds what is missing over one session, while CreateTables and DropTables wrap their loops
 * in a transaction. The remaining methods pass their work to a session that lasts for the one
 * call.
 */
#include <algorithm>

#include "brelko/schema/editor.h"

namespace lumeris::brelko {
namespace {

// Catalog lookups take the bare name and DDL takes the editor's name, so the two must not be
// swapped. Existing columns and indexes are neither altered nor dropped.
Result<> AddWhatIsMissing(schema::Editor& editor, records::ConstRef bean) {
  Engine& engine = editor.GetEngine();
  const TablePtr table = TRY(engine.AutoMapType(*bean.type));
  const std::string bareName = engine.TableNameOf(bean);
  const std::string name = editor.NameFor(bean);
  if (!TRY(editor.IsTableExist(bareName))) {
    TRY(editor.CreateTable(*table, name));
  }
  for (const Column& column : table->Columns()) {
    if (!TRY(engine.Dialect().IsColumnExist(editor.GetContext(), bareName, column.Name))) {
      TRY(editor.AddColumn(column, name));
    }
  }
  // Matched by content, not by name. A table created above gets its indexes here too, since
  // CreateTable leaves them out.
  const IndexMap existing = TRY(engine.Dialect().GetIndexes(editor.GetContext(), bareName));
  for (const auto& wanted : table->Indexes) {
    if (std::ranges::none_of(existing, [&](const auto& found) { return found.second.Equal(wanted.second); })) {
      TRY(editor.CreateIndex(wanted.second, name));
    }
  }
  return {};
}

}  // namespace

// Needs table.Name set by the caller. Columns are added before the indexes are walked, because
// each index column is looked up among them.
Result<> Engine::LoadTableInfo(const lumeris::Context& ctx, brelko::Table& table) const {
  std::vector<Column> columns = TRY(dialect->GetColumns(ctx, table.Name));
  for (Column& column : columns) {
    table.AddColumn(std::move(column));
  }
  table.Indexes = TRY(dialect->GetIndexes(ctx, table.Name));
  for (const auto& [name, index] : table.Indexes) {
    for (const std::string& columnName : index.Cols) {
      Column* column = table.GetColumn(columnName);
      if (column == nullptr) {
        return errors::Format("Unknown col %s in index %v of table %v, columns %v", columnName, name, table.Name,
                              table.ColumnsSeq());
      }
      // An index over login and region is entered in both columns under the same name.
      column->Indexes[name] = index.Type;
    }
  }
  return {};
}

Result<std::vector<Table>> Engine::DBMetas() const {
  std::vector<brelko::Table> found = TRY(dialect->GetTables(defaultContext));
  for (brelko::Table& table : found) {
    TRY(LoadTableInfo(defaultContext, table));
  }
  return found;
}

Result<> Engine::Sync(const std::vector<AnyBean>& beans) {
  Session session = NewSession();
  schema::Editor editor(session);
  for (const AnyBean& bean : beans) {
    TRY(AddWhatIsMissing(editor, bean));
  }
  return {};
}

Result<> Engine::Sync2(const std::vector<AnyBean>& beans) {
  return NewSession().Sync2(beans);
}

Result<> Engine::CreateTables(const std::vector<AnyBean>& beans) {
  // One failing bean fails the whole call, and tables created before it are rolled back where the
  // database can undo DDL.
  return Transaction([&](Session& session) -> Result<> {
    for (const AnyBean& bean : beans) {
      TRY(session.CreateTable(bean));
    }
    return {};
  });
}

Result<> Engine::DropTables(const std::vector<TableRef>& unwanted) {
  return Transaction([&](Session& session) -> Result<> {
    for (const TableRef& table : unwanted) {
      TRY(session.DropTable(table));
    }
    return {};
  });
}

Result<> Engine::CreateIndexes(AnyBean bean) {
  return NewSession().CreateIndexes(bean);
}

Result<> Engine::CreateUniques(AnyBean bean) {
  return NewSession().CreateUniques(bean);
}

Result<> Engine::DropIndexes(AnyBean bean) {
  return NewSession().DropIndexes(bean);
}

Result<bool> Engine::IsTableEmpty(const TableRef& table) {
  return NewSession().IsTableEmpty(table);
}

Result<bool> Engine::IsTableExist(const TableRef& table) {
  return NewSession().IsTableExist(table);
}

}  // namespace lumeris::brelko
