/*
 * Registers the steps that create the table "alert_rule" and then alter it. They build on each
 * other and must stay in this order: an index comes after the columns it covers, and the unique
 * index on titles is dropped before a wider one replaces it. The table description holds only the
 * columns of the first step; later columns are named in steps of their own.
 */
#include "pkg/services/sqlstore/migrations/ualert/tables.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

using namespace migrator;

// The default interval becomes part of the table when it is created, so another value later
// doesn't change a table that exists.
void AddAlertRuleMigrations(Migrator& mg, int64_t defaultIntervalSeconds) {
  // A column added here would reach new databases only; existing ones need a step that adds it.
  const Table rule{
      .Name = "alert_rule",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("title", NVarchar(190)),
              Column("condition", NVarchar(190)),
              Column("data", Text),
              Column("updated", DateTime),
              Column("interval_seconds", BigInt).WithDefault(std::to_string(defaultIntervalSeconds)),
              Column("version", Int).WithDefault("0"),
              Column("uid", NVarchar(40)).WithDefault("0"),
              Column("namespace_uid", NVarchar(40)),
              Column("rule_group", NVarchar(190)),
              Column("no_data_state", NVarchar(15)).WithDefault("'NoData'"),
              Column("exec_err_state", NVarchar(15)).WithDefault("'Alerting'"),
          },
  };
  // Shared by the step that adds this index and the one that drops it, so that both mean the same
  // index.
  const Index titleInOrg = UniqueIndex({"org_id", "title"});
  // The log knows a step by this text, so rewording it would make the step look new to databases
  // that have run it.
  mg.AddMigration("create alert_rule table", AddTableMigration(rule));
  mg.AddMigration("add index in alert_rule on org_id and title columns", AddIndexMigration(rule, titleInOrg));
  mg.AddMigration("add index in alert_rule on org_id and uid columns",
                  AddIndexMigration(rule, UniqueIndex({"org_id", "uid"})));
  mg.AddMigration("add index in alert_rule on org_id, namespace_uid, group_uid columns",
                  AddIndexMigration(rule, PlainIndex({"org_id", "namespace_uid", "rule_group"})));
  // TEXT ends at 65,535 bytes in MySQL, which the JSON of a rule's queries can exceed. Only MySQL
  // gets a statement here.
  mg.AddMigration("alter alert_rule table data column to mediumtext in mysql",
                  RawSQLMigration().Mysql("ALTER TABLE alert_rule MODIFY data MEDIUMTEXT;"));
  // The default fills rows that exist already; annotations and labels have none and are nullable
  // instead.
  mg.AddMigration("add column for to alert_rule", AddColumnMigration(rule, Column("for", BigInt).WithDefault("0")));
  mg.AddMigration("add column annotations to alert_rule", AddColumnMigration(rule, Column("annotations", Text).Null()));
  mg.AddMigration("add column labels to alert_rule", AddColumnMigration(rule, Column("labels", Text).Null()));
  mg.AddMigration("remove unique index from alert_rule on org_id, title columns", DropIndexMigration(rule, titleInOrg));
  // From here on two folders of an organisation can each have a rule "cpu", but one folder can't
  // have two. MakeTitleUnique resolves such a clash.
  mg.AddMigration("add index in alert_rule on org_id, namespase_uid and title columns",
                  AddIndexMigration(rule, UniqueIndex({"org_id", "namespace_uid", "title"})));
  mg.AddMigration("add dashboard_uid column to alert_rule",
                  AddColumnMigration(rule, Column("dashboard_uid", NVarchar(40)).Null()));
  mg.AddMigration("add panel_id column to alert_rule", AddColumnMigration(rule, Column("panel_id", BigInt).Null()));
  // Not unique, as several rules can belong to one panel.
  mg.AddMigration("add index in alert_rule on org_id, dashboard_uid and panel_id columns",
                  AddIndexMigration(rule, PlainIndex({"org_id", "dashboard_uid", "panel_id"})));
  // Existing rules become the first of their group, the index that MakeAlertRule also gives.
  mg.AddMigration("add rule_group_idx column to alert_rule",
                  AddColumnMigration(rule, Column("rule_group_idx", Int).WithDefault("1")));
  mg.AddMigration("add regroupings column to alert_rule",
                  AddColumnMigration(rule, Column("regroupings", Int).WithDefault("0")));
}

}  // namespace lumeris::ualert
