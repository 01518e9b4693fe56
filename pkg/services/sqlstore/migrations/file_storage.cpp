/*
 * Registers the tables file and file_meta, which are tied together by path_hash and have no id
 * column. The descriptors carry no indexes, so each index is a migration of its own after the one
 * that creates its table. The last two steps are raw statements, one for Postgres alone and one
 * for MySQL alone.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddDbFileStorageMigration(Migrator& mg) {
  // Paths are too long for an index, so their hashes stand in for them.
  const Table file{
      .Name = "file",
      .Columns =
          {
              Column("path", NVarchar(1024)),
              Column("path_hash", NVarchar(64)),
              Column("parent_folder_path_hash", NVarchar(64)),
              Column("contents", Blob),
              Column("etag", NVarchar(32)),
              Column("cache_control", NVarchar(128)),
              Column("content_disposition", NVarchar(128)),
              Column("updated", DateTime),
              Column("created", DateTime),
              Column("size", BigInt),
              Column("mime_type", NVarchar(255)),
          },
  };
  mg.AddMigration("create file table", AddTableMigration(file));
  // With no primary key in the table, this index is what refuses a second row for the same path.
  mg.AddMigration("file table idx: path natural pk", AddIndexMigration(file, UniqueIndex({"path_hash"})));
  mg.AddMigration("file table idx: parent_folder_path_hash fast folder retrieval",
                  AddIndexMigration(file, PlainIndex({"parent_folder_path_hash"})));

  const Table meta{
      .Name = "file_meta",
      .Columns =
          {
              Column("path_hash", NVarchar(64)),
              Column("key", NVarchar(191)),
              Column("value", NVarchar(1024)),
          },
  };
  mg.AddMigration("create file_meta table", AddTableMigration(meta));
  // One file may have many keys but one value for each: (h, "a") and (h, "b") fit together, a
  // second (h, "a") is refused.
  mg.AddMigration("file table idx: path key", AddIndexMigration(meta, UniqueIndex({"path_hash", "key"})));

  // Collation "C" compares by byte value, so the order of paths does not depend on the locale of
  // the database.
  mg.AddMigration("set path collation in file table",
                  RawSQLMigration().Postgres(R"(ALTER TABLE file ALTER COLUMN path TYPE VARCHAR(1024) COLLATE "C";)"));
  // MODIFY restates the whole column: without NOT NULL in it, MySQL would make the column
  // nullable.
  mg.AddMigration("Change file contents column to MEDIUMBLOB",
                  RawSQLMigration().Mysql("ALTER TABLE file MODIFY contents MEDIUMBLOB NOT NULL;"));
}

}  // namespace lumeris::migrations
