/*
 * Registers the migrations of the annotation table and its tag table in the order in which they
 * build on each other. The table is created anew, gains columns and indexes, has its times
 * converted to milliseconds, and then has regions of two rows merged into one row with a start and
 * an end. The last steps exchange indexes to suit searches by end time. The conversion, the
 * filling of epoch_end and the merging depend on one another and must keep their order.
 */
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

namespace {

// Holds what the merging needs from an end row: the id of the start row and the time at which the
// region ends.
struct TempRegionInfoDTO {
  int64_t RegionId = 0;
  int64_t Epoch = 0;
};
DESCRIBE(TempRegionInfoDTO, FIELD(RegionId), FIELD(Epoch));

/// A region used to be two rows: its start, whose region_id is its own id, and its end, which points at the start.
class AddMakeRegionSingleRowMigration final : public CodeMigration {
 public:
  Result<> Exec(brelko::Session& session, Migrator&) override {
    // Picks the end rows. For a start with id 5, region_id 5 and epoch 1000, and an end with id 6,
    // region_id 5 and epoch 2000, it gives 5 and 2000; row 5 then gets epoch_end 2000 and row 6 is
    // deleted.
    session.SQL("SELECT region_id, epoch FROM annotation WHERE region_id>0 AND region_id <> id");
    const auto ends = TRY(session.Find<TempRegionInfoDTO>());
    for (const TempRegionInfoDTO& end : ends) {
      TRY(session.Exec("UPDATE annotation SET epoch_end = ? WHERE id = ?", end.Epoch, end.RegionId));
    }
    // Must come after the updates, since the end times are stored nowhere but in the rows deleted
    // here. Start rows stay because their id equals their region_id.
    return session.Exec("DELETE FROM annotation WHERE region_id > 0 AND id <> region_id").Status();
  }
};

// The form at creation. The columns region_id, tags, created, updated and epoch_end are added by
// later migrations and so do not belong here.
Table AnnotationV5() {
  return {
      .Name = "annotation",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("alert_id", BigInt).Null(),
              Column("user_id", BigInt).Null(),
              Column("dashboard_id", BigInt).Null(),
              Column("panel_id", BigInt).Null(),
              Column("category_id", BigInt).Null(),
              Column("type", NVarchar(25)),
              Column("title", Text),
              Column("text", Text),
              Column("metric", NVarchar(255)).Null(),
              Column("prev_state", NVarchar(25)),
              Column("new_state", NVarchar(25)),
              Column("data", Text),
              Column("epoch", BigInt),
          },
  };
}

// Creates the table without an id column and then rebuilds it with one: the old table is renamed,
// a new one is created under the old name, the pairs are copied and the old table is dropped.
void AddTagTable(Migrator& mg) {
  // Shared by both forms of the table, so that an annotation carries a tag at most once before and
  // after the rebuilding.
  const Index pairs = UniqueIndex({"annotation_id", "tag_id"});
  const Table tagV2{
      .Name = "annotation_tag",
      .Columns = {Column("annotation_id", BigInt), Column("tag_id", BigInt)},
      .Indices = {pairs},
  };
  mg.AddMigration("Create annotation_tag table v2", AddTableMigration(tagV2));
  mg.AddMigration("Add unique index annotation_tag.annotation_id_tag_id", AddIndexMigration(tagV2, pairs));

  const Table tag{
      .Name = "annotation_tag",
      .Columns = {IdColumn(), Column("annotation_id", BigInt), Column("tag_id", BigInt)},
      .Indices = {pairs},
  };
  // Index names are shared across a schema in SQLite and PostgreSQL, so indexes left on the
  // renamed table could clash with those of the new one.
  AddDropAllIndicesMigrations(mg, "v2", tagV2);
  AddTableRenameMigration(mg, "annotation_tag", "annotation_tag_v2", "v2");
  mg.AddMigration("Create annotation_tag table v3", AddTableMigration(tag));
  AddTableIndicesMigrations(mg, "Add unique index annotation_tag.annotation_id_tag_id V3", tag);
  // The id is not copied, as the old table has none.
  mg.AddMigration("copy annotation_tag v2 to v3",
                  CopyTableDataMigration("annotation_tag", "annotation_tag_v2", {"annotation_id", "tag_id"}));
  mg.AddMigration("drop table annotation_tag_v2", DropTableMigration("annotation_tag_v2"));
}

}  // namespace

void AddAnnotationMig(Migrator& mg) {
  const Table annotation = AnnotationV5();
  // Indexes that are dropped further down are kept in variables, so that adding and dropping use
  // the same description.
  const Index byCategory = PlainIndex({"org_id", "category_id"});
  const Index byPanelAndStart = PlainIndex({"org_id", "dashboard_id", "panel_id", "epoch"});
  const Index byStart = PlainIndex({"org_id", "epoch"});
  const Index byStartAndEnd = PlainIndex({"org_id", "epoch", "epoch_end"});

  // Rows of an earlier annotation table are not carried over; the next migration starts with an
  // empty one.
  mg.AddMigration("Drop old annotation table v4", DropTableMigration("annotation"));
  mg.AddMigration("create annotation table v5", AddTableMigration(annotation));
  mg.AddMigration("add index annotation 0 v3", AddIndexMigration(annotation, PlainIndex({"org_id", "alert_id"})));
  mg.AddMigration("add index annotation 1 v3", AddIndexMigration(annotation, PlainIndex({"org_id", "type"})));
  mg.AddMigration("add index annotation 2 v3", AddIndexMigration(annotation, byCategory));
  mg.AddMigration("add index annotation 3 v3", AddIndexMigration(annotation, byPanelAndStart));
  mg.AddMigration("add index annotation 4 v3", AddIndexMigration(annotation, byStart));
  const std::vector<Column> textColumns{
      Column("type", NVarchar(25)),
      Column("title", Text),
      Column("text", Text),
      Column("metric", NVarchar(255)).Null(),
      Column("prev_state", NVarchar(25)),
      Column("new_state", NVarchar(25)),
      Column("data", Text),
  };
  // The list repeats the text columns with the lengths and nullability of the table description,
  // so the two have to agree.
  mg.AddMigration("Update annotation table charset", TableCharsetMigration("annotation", textColumns));
  mg.AddMigration("Add column region_id to annotation table",
                  AddColumnMigration(annotation, Column("region_id", BigInt).Null().WithDefault("0")));
  mg.AddMigration("Drop category_id index", DropIndexMigration(annotation, byCategory));
  mg.AddMigration("Add column tags to annotation table",
                  AddColumnMigration(annotation, Column("tags", NVarchar(500)).Null()));

  AddTagTable(mg);

  // Rows without an alert have a null or 0 in alert_id, do not satisfy the condition and keep
  // their text.
  mg.AddMigration("Update alert annotations and set TEXT to empty",
                  RawSQLMigration("UPDATE annotation SET TEXT = '' WHERE alert_id > 0"));
  mg.AddMigration("Add created time to annotation table",
                  AddColumnMigration(annotation, Column("created", BigInt).Null().WithDefault("0")));
  mg.AddMigration("Add updated time to annotation table",
                  AddColumnMigration(annotation, Column("updated", BigInt).Null().WithDefault("0")));
  mg.AddMigration("Add index for created in annotation table",
                  AddIndexMigration(annotation, PlainIndex({"org_id", "created"})));
  mg.AddMigration("Add index for updated in annotation table",
                  AddIndexMigration(annotation, PlainIndex({"org_id", "updated"})));
  // Values below the bound are taken as seconds: 1500000000 becomes 1500000000000. That result
  // lies above the bound, so a value already in milliseconds is not multiplied again.
  mg.AddMigration("Convert existing annotations from seconds to milliseconds",
                  RawSQLMigration("UPDATE annotation SET epoch = (epoch*1000) where epoch < 9999999999"));

  mg.AddMigration("Add epoch_end column", AddColumnMigration(annotation, Column("epoch_end", BigInt).WithDefault("0")));
  mg.AddMigration("Add index for epoch_end", AddIndexMigration(annotation, byStartAndEnd));
  // Has to follow the conversion, so that the end is in milliseconds too, and precede the merging,
  // whose end times it would otherwise overwrite. An annotation of a single moment ends up with
  // equal start and end.
  mg.AddMigration("Make epoch_end the same as epoch", RawSQLMigration("UPDATE annotation SET epoch_end = epoch"));
  mg.AddMigration("Move region to single row", AddMakeRegionSingleRowMigration());

  mg.AddMigration("Remove index org_id_epoch from annotation table", DropIndexMigration(annotation, byStart));
  mg.AddMigration("Remove index org_id_dashboard_id_panel_id_epoch from annotation table",
                  DropIndexMigration(annotation, byPanelAndStart));
  // Puts the end before the start, unlike the index on the start dropped above, so a search can
  // first narrow the rows by when they end.
  mg.AddMigration("Add index for org_id_dashboard_id_epoch_end_epoch on annotation table",
                  AddIndexMigration(annotation, PlainIndex({"org_id", "dashboard_id", "epoch_end", "epoch"})));
  mg.AddMigration("Add index for org_id_epoch_end_epoch on annotation table",
                  AddIndexMigration(annotation, PlainIndex({"org_id", "epoch_end", "epoch"})));
  // Dropped after the index on the same columns in the other order has been added.
  mg.AddMigration("Remove index org_id_epoch_epoch_end from annotation table",
                  DropIndexMigration(annotation, byStartAndEnd));
  mg.AddMigration("Add index for alert_id on annotation table",
                  AddIndexMigration(annotation, PlainIndex({"alert_id"})));
  // SQLite has no statement here because it does not enforce the length of a VARCHAR.
  mg.AddMigration("Increase tags column to length 4096",
                  RawSQLMigration()
                      .Postgres("ALTER TABLE annotation ALTER COLUMN tags TYPE VARCHAR(4096);")
                      .Mysql("ALTER TABLE annotation MODIFY tags VARCHAR(4096);"));

  // The unique index of this table begins with the annotation; this one has the columns reversed,
  // to find annotations by tag. The table is given by name alone, without its columns.
  mg.AddMigration("Add index for tag_id_annotation_id on annotation_tag table",
                  AddIndexMigration({.Name = "annotation_tag"}, PlainIndex({"tag_id", "annotation_id"})));
  // MySQL has no partial indexes.
  const std::string addIndexOfSpans =
      R"(CREATE INDEX "IDX_annotation_spans" ON annotation (org_id, epoch_end, epoch) WHERE epoch_end > epoch)";
  // The condition leaves out annotations of a single moment, whose end equals their start, which
  // keeps the index small. A region from 1000 to 2000 is in it.
  mg.AddMigration("Add index for spans on annotation table",
                  RawSQLMigration().SQLite(addIndexOfSpans).Postgres(addIndexOfSpans));
}

}  // namespace lumeris::migrations
