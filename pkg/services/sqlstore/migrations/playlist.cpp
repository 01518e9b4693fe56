/*
 * Rebuilds the playlist tables from scratch and later gives playlist a uid that is unique within
 * an org. Both functions take the playlist table from one shared description, which stays at the
 * shape without uid. The steps of AddPlaylistUIDMigration alter a table that AddPlaylistMigrations
 * creates, so they have to be queued after it.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

namespace {

// Stays at the shape the create step builds. If uid were listed here, a new database would get the
// column at creation and the later add step would try to add it again.
Table Playlist() {
  return {
      .Name = "playlist",
      .Columns =
          {
              IdColumn(),
              Column("name", NVarchar(255)),
              Column("interval", NVarchar(255)),
              Column("org_id", BigInt),
          },
  };
}

}  // namespace

void AddPlaylistMigrations(Migrator& mg) {
  // The new tables reuse these names, so the old ones have to go first, and their rows are not
  // carried over.
  mg.AddMigration("Drop old table playlist table", DropTableMigration("playlist"));
  mg.AddMigration("Drop old table playlist_item table", DropTableMigration("playlist_item"));

  const Table item{
      .Name = "playlist_item",
      .Columns =
          {
              IdColumn(),
              Column("playlist_id", BigInt),
              Column("type", NVarchar(255)),
              Column("value", Text),
              Column("title", Text),
              Column("order", Int),
          },
  };
  mg.AddMigration("create playlist table v2", AddTableMigration(Playlist()));
  mg.AddMigration("create playlist item table v2", AddTableMigration(item));
  mg.AddMigration(
      "Update playlist table charset",
      TableCharsetMigration("playlist", {Column("name", NVarchar(255)), Column("interval", NVarchar(255))}));
  mg.AddMigration("Update playlist_item table charset",
                  TableCharsetMigration("playlist_item",
                                        {Column("type", NVarchar(255)), Column("value", Text), Column("title", Text)}));
}

void AddPlaylistUIDMigration(Migrator& mg) {
  const Table playlist = Playlist();
  // The column is not nullable, so rows already present need the default until the next step fills
  // in their own value.
  mg.AddMigration("Add UID column to playlist",
                  AddColumnMigration(playlist, Column("uid", NVarchar(80)).WithDefault("0")));
  // The id serves as a ready source of distinct values, so playlist 12 gets uid '12'. The
  // number-to-text conversion is spelled per database: Postgres needs the explicit cast, while
  // MySQL converts on assignment.
  mg.AddMigration("Update uid column values in playlist", RawSQLMigration()
                                                              .SQLite("UPDATE playlist SET uid=printf('%d',id);")
                                                              .Postgres("UPDATE playlist SET uid=id::text;")
                                                              .Mysql("UPDATE playlist SET uid=id;"));
  // Has to come after the fill: while rows still share the default "0", two playlists in one org
  // would violate this index.
  mg.AddMigration("Add index for uid in playlist", AddIndexMigration(playlist, UniqueIndex({"org_id", "uid"})));
}

}  // namespace lumeris::migrations
