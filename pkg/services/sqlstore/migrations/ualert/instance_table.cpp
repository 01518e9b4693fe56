/*
 * Registers the steps that create the table alert_instance and bring it to its later shape. Their
 * order matters: the indexes on the old column names go first, then the columns are renamed, then
 * indexes on the new names are added. `instance` describes the table as it is first created, and
 * later steps change the table without changing this description.
 */
#include "pkg/services/sqlstore/migrations/ualert/tables.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

using namespace migrator;

namespace {

/// Unlike `RenameColumnMigration` it names no character set, and the column gets the table's.
RawSQLMigration Rename(const std::string& oldName, const std::string& newName, std::string_view mysqlType) {
  // For def_org_id this gives "ALTER TABLE alert_instance RENAME COLUMN def_org_id TO
  // rule_org_id;". MySQL gets a statement of its own with CHANGE, which needs the type of the
  // column as well as the two names.
  RawSQLMigration rename(text::Format("ALTER TABLE alert_instance RENAME COLUMN %s TO %s;", oldName, newName));
  rename.Mysql(text::Format("ALTER TABLE alert_instance CHANGE %s %s %s;", oldName, newName, mysqlType));
  rename.Condition = IfColumnNotRenamedCondition("alert_instance", oldName, newName);
  return rename;
}

}  // namespace

void AlertInstanceMigration(Migrator& mg) {
  const Table instance{
      .Name = "alert_instance",
      .Columns =
          {
              Column("def_org_id", BigInt),
              Column("def_uid", NVarchar(40)).WithDefault("0"),
              Column("labels", Text),
              Column("labels_hash", NVarchar(190)),
              Column("current_state", NVarchar(190)),
              Column("current_state_since", BigInt),
              Column("last_eval_time", BigInt),
          },
      .PrimaryKeys = {"def_org_id", "def_uid", "labels_hash"},
  };
  // Both indexes are described once and used twice, so that the later drop refers to the same
  // columns as the creation.
  const Index byDefinition = PlainIndex({"def_org_id", "def_uid", "current_state"});
  const Index byOrg = PlainIndex({"def_org_id", "current_state"});
  mg.AddMigration("create alert_instance table", AddTableMigration(instance));
  mg.AddMigration("add index in alert_instance table on def_org_id, def_uid and current_state columns",
                  AddIndexMigration(instance, byDefinition));
  mg.AddMigration("add index in alert_instance table on def_org_id, current_state columns",
                  AddIndexMigration(instance, byOrg));
  // Rows that exist by now get 0.
  mg.AddMigration("add column current_state_end to alert_instance",
                  AddColumnMigration(instance, Column("current_state_end", BigInt).WithDefault("0")));

  // Has to precede the renames, since `byDefinition` and `byOrg` name the columns by their old
  // names.
  mg.AddMigration("remove index def_org_id, def_uid, current_state on alert_instance",
                  DropIndexMigration(instance, byDefinition));
  mg.AddMigration("remove index def_org_id, current_state on alert_instance", DropIndexMigration(instance, byOrg));
  mg.AddMigration("rename def_org_id to rule_org_id in alert_instance", Rename("def_org_id", "rule_org_id", "BIGINT"));
  mg.AddMigration("rename def_uid to rule_uid in alert_instance", Rename("def_uid", "rule_uid", "VARCHAR(40)"));
  mg.AddMigration("add index rule_org_id, rule_uid, current_state on alert_instance",
                  AddIndexMigration(instance, PlainIndex({"rule_org_id", "rule_uid", "current_state"})));
  // The index above can't replace this one: with rule_uid in between, a search by organisation and
  // state could use only its first column.
  mg.AddMigration("add index rule_org_id, current_state on alert_instance",
                  AddIndexMigration(instance, PlainIndex({"rule_org_id", "current_state"})));

  // Nullable, so rows from before this step need no value.
  mg.AddMigration("add current_reason column related to current_state",
                  AddColumnMigration(instance, Column("current_reason", NVarchar(190)).Null()));
  mg.AddMigration("add annotations column to alert_instance",
                  AddColumnMigration(instance, Column("annotations", Text).Null()));
}

}  // namespace lumeris::ualert
