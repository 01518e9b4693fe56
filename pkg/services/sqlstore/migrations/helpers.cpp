/*
 * Builds ids from table names, index names and a version suffix and registers the matching
 * migrations in the order of the calls. Replacing a table strings the three smaller helpers
 * together with a create, a copy and a drop, all working on the same holding name.
 */
#include "pkg/services/sqlstore/migrations/helpers.h"

#include "base/text/format.h"

namespace lumeris::migrations {

using namespace migrator;

void AddDropAllIndicesMigrations(Migrator& mg, std::string_view versionSuffix, const Table& table) {
  for (const Index& index : table.Indices) {
    mg.AddMigration(text::Format("drop index %s - %s", index.XName(table.Name), versionSuffix),
                    DropIndexMigration(table, index));
  }
}

void AddTableIndicesMigrations(Migrator& mg, std::string_view versionSuffix, const Table& table) {
  for (const Index& index : table.Indices) {
    mg.AddMigration(text::Format("create index %s - %s", index.XName(table.Name), versionSuffix),
                    AddIndexMigration(table, index));
  }
}

void AddTableRenameMigration(Migrator& mg, const std::string& oldName, const std::string& newName,
                             std::string_view versionSuffix) {
  mg.AddMigration(text::Format("Rename table %s to %s - %s", oldName, newName, versionSuffix),
                  RenameTableMigration(oldName, newName));
}

void AddTableReplaceMigrations(Migrator& mg, const Table& from, const Table& to, int64_t version,
                               const std::vector<CopiedColumn>& columns) {
  // Version 2 gives "v1" for the steps on the old table and "v2" for those on the new one.
  const std::string fromVersion = text::Format("v%d", version - 1);
  const std::string toVersion = text::Format("v%d", version);
  const std::string holdingName = to.Name + "_tmp_qwerty";

  // The old indexes go before the rename: they would stay with the renamed table, and where index
  // names are shared by a whole schema, the new ones could not take the same names.
  AddDropAllIndicesMigrations(mg, fromVersion, from);
  AddTableRenameMigration(mg, from.Name, holdingName, fromVersion);
  mg.AddMigration(text::Format("create %s %s", to.Name, toVersion), AddTableMigration(to));
  AddTableIndicesMigrations(mg, toVersion, to);
  // The holding table is dropped only after this copy, so the rows are in at least one table
  // throughout.
  mg.AddMigration(text::Format("copy %s %s to %s", to.Name, fromVersion, toVersion),
                  CopyTableDataMigration(to.Name, holdingName, columns));
  mg.AddMigration("drop " + holdingName, DropTableMigration(holdingName));
}

}  // namespace lumeris::migrations
