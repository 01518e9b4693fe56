/*
 * Registers the steps that create and alter the table "alert_rule_version", which can hold many
 * rows for one rule, told apart by their version. A row refers to its rule by organisation and
 * uid, not by the rule's numeric id. The steps run parallel to those of "alert_rule" for the
 * columns that both tables have, so a change to such a column there usually needs one here.
 */
#include "pkg/services/sqlstore/migrations/ualert/tables.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

using namespace migrator;

void AddAlertRuleVersionMigrations(Migrator& mg) {
  // Unlike in "alert_rule", interval_seconds has no default, so whoever writes a version supplies
  // it.
  const Table version{
      .Name = "alert_rule_version",
      .Columns =
          {
              IdColumn(),
              Column("rule_org_id", BigInt),
              Column("rule_uid", NVarchar(40)).WithDefault("0"),
              Column("rule_namespace_uid", NVarchar(40)),
              Column("rule_group", NVarchar(190)),
              Column("parent_version", Int),
              Column("restored_from", Int),
              Column("version", Int),
              Column("created", DateTime),
              Column("title", NVarchar(190)),
              Column("condition", NVarchar(190)),
              Column("data", Text),
              Column("interval_seconds", BigInt),
              Column("no_data_state", NVarchar(15)).WithDefault("'NoData'"),
              Column("exec_err_state", NVarchar(15)).WithDefault("'Alerting'"),
          },
  };
  mg.AddMigration("create alert_rule_version table", AddTableMigration(version));
  // Versions 1 and 2 of a rule can both be stored, a second version 2 can't.
  mg.AddMigration("add index in alert_rule_version table on rule_org_id, rule_uid and version columns",
                  AddIndexMigration(version, UniqueIndex({"rule_org_id", "rule_uid", "version"})));
  // Not unique, because the versions of a rule and the rules of a group share these values.
  mg.AddMigration("add index in alert_rule_version table on rule_org_id, rule_namespace_uid and rule_group columns",
                  AddIndexMigration(version, PlainIndex({"rule_org_id", "rule_namespace_uid", "rule_group"})));
  // Widened like the column in "alert_rule"; otherwise data that fits there could be too long for
  // its version here.
  mg.AddMigration("alter alert_rule_version table data column to mediumtext in mysql",
                  RawSQLMigration().Mysql("ALTER TABLE alert_rule_version MODIFY data MEDIUMTEXT;"));
  // Versions stored before this step get 0.
  mg.AddMigration("add column for to alert_rule_version",
                  AddColumnMigration(version, Column("for", BigInt).WithDefault("0")));
  mg.AddMigration("add column annotations to alert_rule_version",
                  AddColumnMigration(version, Column("annotations", Text).Null()));
  mg.AddMigration("add column labels to alert_rule_version",
                  AddColumnMigration(version, Column("labels", Text).Null()));
  // The same default as in "alert_rule", so old versions and old rules agree.
  mg.AddMigration("add rule_group_idx column to alert_rule_version",
                  AddColumnMigration(version, Column("rule_group_idx", Int).WithDefault("1")));
}

}  // namespace lumeris::ualert
