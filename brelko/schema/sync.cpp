/*
 * Brings database tables up to their record types. Session::Sync2 lists the existing tables, then
 * either creates a bean's table with its indexes or loads the stored structure and hands both
 * sides to TableSync. TableSync adds missing columns, widens some text types, replaces differing
 * indexes and warns about defaults, nullability and leftover columns. No transaction is opened
 * here, so a failure undoes nothing by itself.
 */
#include <algorithm>

#include "base/text/strings.h"
#include "brelko/schema/editor.h"

namespace lumeris::brelko {
namespace {

// An auto-increment column passes with any stored default, since a database may keep a sequence
// call there. A boolean default of true also matches a stored 1, and false a stored 0.
bool SameDefault(const Column& mapped, const Column& stored) {
  if (mapped.Default == stored.Default || mapped.IsAutoIncrement) {
    return true;
  }
  return mapped.SQLType.Is("BOOL") && ((text::AsciiEqualFold(mapped.Default, "true") && stored.Default == "1") ||
                                       (text::AsciiEqualFold(mapped.Default, "false") && stored.Default == "0"));
}

/// Brings one table that exists up to its record type.
class TableSync {
 public:
  TableSync(schema::Editor& editor, const Table& mapped, const Table& stored)
      : editor(editor),
        engine(editor.GetEngine()),
        logger(engine.Logger()),
        mapped(mapped),
        stored(stored),
        name(engine.TableName(stored.Name, /*includeSchema=*/true)) {}

  Result<> Run() {
    for (const Column& column : mapped.Columns()) {
      TRY(syncColumn(column));
    }
    // Indexes follow the columns, since a new index may cover a column added just above.
    TRY(syncIndexes());
    for (const Column& column : stored.Columns()) {
      if (mapped.GetColumn(column.Name) == nullptr) {
        logger.Warnf("Table %s has column %s but struct has not related field", name, column.Name);
      }
    }
    return {};
  }

 private:
  Result<> syncColumn(const Column& wanted) {
    const Column* found = stored.GetColumn(wanted.Name);
    if (found == nullptr) {
      return editor.AddColumn(wanted, name);
    }
    // The result is kept until the end, so that the differences below are logged even if the type
    // change fails.
    const Result<> changed = syncType(wanted, *found);
    if (!SameDefault(wanted, *found)) {
      logger.Warnf("Table %s Column %s db default is %s, struct default is %s", stored.Name, wanted.Name,
                   found->Default, wanted.Default);
    }
    if (wanted.Nullable != found->Nullable) {
      logger.Warnf("Table %s Column %s db nullable is %v, struct nullable is %v", stored.Name, wanted.Name,
                   found->Nullable, wanted.Nullable);
    }
    return changed;
  }

  /// Makes only the changes that cannot lose data.
  Result<> syncType(const Column& wanted, const Column& found) {
    const std::string expected = engine.SQLType(wanted);
    const std::string current = engine.SQLType(found);
    const bool isMySQL = engine.DBType() == dbtype::MySQL;
    if (expected == "TEXT" && current.starts_with("VARCHAR")) {
      if (isMySQL || engine.DBType() == dbtype::Postgres) {
        logger.Infof("Table %s column %s change type from %s to %s\n", name, wanted.Name, current, expected);
        return editor.ModifyColumn(wanted, name);
      }
      logger.Warnf("Table %s column %s db type is %s, struct type is %s\n", name, wanted.Name, current, expected);
    } else if (expected.starts_with("VARCHAR") && current.starts_with("VARCHAR")) {
      // On MySQL a stored 64 is widened to a wanted 128. A wanted 32 over a stored 64 is left as
      // it is without a warning, as are length differences on other databases.
      if (isMySQL && expected != current && found.Length < wanted.Length) {
        logger.Infof("Table %s column %s change type from varchar(%d) to varchar(%d)\n", name, wanted.Name,
                     found.Length, wanted.Length);
        return editor.ModifyColumn(wanted, name);
      }
    } else if (current != expected && !current.starts_with(expected + "(")) {
      logger.Warnf("Table %s column %s db type is %s, struct type is %s", name, wanted.Name, current, expected);
    }
    return {};
  }

  /// Drops come first, since a changed index keeps its name.
  Result<> syncIndexes() {
    // Starts with all stored indexes; those that match a wanted index are taken out, and what
    // remains is dropped.
    IndexMap unwanted = stored.Indexes;
    std::vector<const Index*> missing;
    for (const auto& entry : mapped.Indexes) {
      const Index& wanted = entry.second;
      // The stored index of the same name first: of two equal indexes, this one must stay.
      auto found = stored.Indexes.find(wanted.Name);
      // With a plain score stored and a unique one wanted, the names agree but the contents do
      // not. Unless another index is equal, the wanted one goes to missing and the stored one
      // stays in unwanted.
      if (found == stored.Indexes.end() || !found->second.Equal(wanted)) {
        found = std::ranges::find_if(stored.Indexes, [&](const auto& other) { return other.second.Equal(wanted); });
      }
      if (found == stored.Indexes.end()) {
        missing.push_back(&wanted);
      } else {
        unwanted.erase(found->first);
      }
    }
    for (const auto& [indexName, index] : unwanted) {
      TRY(editor.DropIndex(index, name));
    }
    for (const Index* index : missing) {
      TRY(editor.CreateIndex(*index, name));
    }
    return {};
  }

  // Members are initialised in the order declared here. The constructor reads engine to set logger
  // and name, so engine must stay ahead of both.
  schema::Editor& editor;
  Engine& engine;
  ILogger& logger;
  const Table& mapped;
  const Table& stored;
  const std::string name;
};

}  // namespace

Result<> Session::Sync2(const std::vector<AnyBean>& beans) {
  schema::Editor editor(*this);
  Engine& engine = GetEngine();
  const std::vector<brelko::Table> existing = TRY(engine.Dialect().GetTables(GetContext()));
  for (const AnyBean& bean : beans) {
    const brelko::Table mapped = TRY(engine.MapType(*bean.type));
    const std::string name = editor.NameFor(bean);
    const auto found = std::ranges::find_if(existing, [&](const brelko::Table& table) {
      // The stored name is first brought to the form that includes the schema; letter case is
      // ignored.
      return text::AsciiEqualFold(engine.TableName(table.Name, /*includeSchema=*/true), name);
    });
    if (found == existing.end()) {
      TRY(editor.CreateTable(mapped, name));
      TRY(editor.CreateIndexes(mapped, name, IndexType::Unique));
      TRY(editor.CreateIndexes(mapped, name, IndexType::Index));
    } else {
      // Copied because LoadTableInfo fills in columns and indexes, and the list is const.
      brelko::Table stored = *found;
      TRY(engine.LoadTableInfo(GetContext(), stored));
      TRY(TableSync(editor, mapped, stored).Run());
    }
  }
  return {};
}

}  // namespace lumeris::brelko
