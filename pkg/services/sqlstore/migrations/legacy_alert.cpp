/*
 * Registers the history of the legacy alert tables: the alerts, their tags, the notifications, a
 * journal that is created and dropped again, and the notification states. The functions in the
 * unnamed namespace return each table as it was at its creation. Those descriptors are then used
 * again for later columns and indexes, where they mainly supply the table's name, so they do not
 * show the final shape. The order matters wherever a step needs a column, an index or rows left by
 * an earlier one.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

namespace {

// The shape at creation. The column "for" is missing because a later migration adds it, and on
// MySQL settings is widened later too.
Table Alert() {
  return {
      .Name = "alert",
      .Columns =
          {
              IdColumn(),
              Column("version", BigInt),
              Column("dashboard_id", BigInt),
              Column("panel_id", BigInt),
              Column("org_id", BigInt),
              Column("name", NVarchar(255)),
              Column("message", Text),
              Column("state", NVarchar(190)),
              Column("settings", Text),
              Column("frequency", BigInt),
              Column("handler", BigInt),
              Column("severity", Text),
              Column("silenced", Bool),
              Column("execution_error", Text),
              Column("eval_data", Text).Null(),
              Column("eval_date", DateTime).Null(),
              Column("new_state_date", DateTime),
              Column("state_changes", Int),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
}

// The first shape, with no id column. Its Indices list is what the generated drop migration reads,
// so it has to match the index that is really created.
Table RuleTagV1() {
  return {
      .Name = "alert_rule_tag",
      .Columns = {Column("alert_id", BigInt), Column("tag_id", BigInt)},
      .Indices = {UniqueIndex({"alert_id", "tag_id"})},
  };
}

// The same table name and index as the first shape, with an id column added. Both shapes therefore
// give their index the same name, and the first one has to go before the second is created.
Table RuleTagV2() {
  return {
      .Name = "alert_rule_tag",
      .Columns = {IdColumn(), Column("alert_id", BigInt), Column("tag_id", BigInt)},
      .Indices = {UniqueIndex({"alert_id", "tag_id"})},
  };
}

// Columns such as is_default, send_reminder, uid and secure_settings are absent, since each comes
// from a migration of its own. Adding one here would make the later step add a column that a new
// database already has.
Table Notification() {
  return {
      .Name = "alert_notification",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("name", NVarchar(190)),
              Column("type", NVarchar(255)),
              Column("settings", Text),
              Column("created", DateTime),
              Column("updated", DateTime),
          },
  };
}

Table NotificationJournal() {
  return {
      .Name = "alert_notification_journal",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("alert_id", BigInt),
              Column("notifier_id", BigInt),
              Column("sent_at", BigInt),
              Column("success", Bool),
          },
  };
}

Table NotificationState() {
  return {
      .Name = "alert_notification_state",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("alert_id", BigInt),
              Column("notifier_id", BigInt),
              Column("state", NVarchar(50)),
              Column("version", BigInt),
              Column("updated_at", BigInt),
              Column("alert_rule_state_updated_version", BigInt),
          },
  };
}

}  // namespace

void AddAlertMigrations(Migrator& mg) {
  const Table alert = Alert();
  mg.AddMigration("create alert table v1", AddTableMigration(alert));
  // The space at the end belongs to the id.
  mg.AddMigration("add index alert org_id & id ", AddIndexMigration(alert, PlainIndex({"org_id", "id"})));
  mg.AddMigration("add index alert state", AddIndexMigration(alert, PlainIndex({"state"})));
  mg.AddMigration("add index alert dashboard_id", AddIndexMigration(alert, PlainIndex({"dashboard_id"})));

  const Table ruleTagV1 = RuleTagV1();
  const Table ruleTag = RuleTagV2();
  mg.AddMigration("Create alert_rule_tag table v1", AddTableMigration(ruleTagV1));
  // The id is written by hand, but the drop that follows finds the index through
  // ruleTagV1.Indices, so both must name the same columns.
  mg.AddMigration("Add unique index alert_rule_tag.alert_id_tag_id",
                  AddIndexMigration(ruleTagV1, UniqueIndex({"alert_id", "tag_id"})));
  AddDropAllIndicesMigrations(mg, "v1", ruleTagV1);
  AddTableRenameMigration(mg, "alert_rule_tag", "alert_rule_tag_v1", "v1");
  mg.AddMigration("Create alert_rule_tag table v2", AddTableMigration(ruleTag));
  // The whole sentence is passed as the suffix, which makes the id "create index
  // UQE_alert_rule_tag_alert_id_tag_id - Add unique index alert_rule_tag.alert_id_tag_id V2". It
  // looks odd but is stored in databases, so it must not be shortened.
  AddTableIndicesMigrations(mg, "Add unique index alert_rule_tag.alert_id_tag_id V2", ruleTag);
  // The first shape has no id to copy, so the database numbers the rows itself: a lone pair (1, 2)
  // becomes the row (1, 1, 2).
  mg.AddMigration("copy alert_rule_tag v1 to v2",
                  CopyTableDataMigration("alert_rule_tag", "alert_rule_tag_v1", {"alert_id", "tag_id"}));
  mg.AddMigration("drop table alert_rule_tag_v1", DropTableMigration("alert_rule_tag_v1"));

  const Table notification = Notification();
  mg.AddMigration("create alert_notification table v1", AddTableMigration(notification));
  // The column is not nullable, so rows that already exist need the default to get a value.
  mg.AddMigration("Add column is_default",
                  AddColumnMigration(notification, Column("is_default", Bool).WithDefault("0")));
  mg.AddMigration("Add column frequency", AddColumnMigration(notification, Column("frequency", BigInt).Null()));
  mg.AddMigration("Add column send_reminder",
                  AddColumnMigration(notification, Column("send_reminder", Bool).Null().WithDefault("0")));
  mg.AddMigration("Add column disable_resolve_message",
                  AddColumnMigration(notification, Column("disable_resolve_message", Bool).WithDefault("0")));
  mg.AddMigration("add index alert_notification org_id & name",
                  AddIndexMigration(notification, UniqueIndex({"org_id", "name"})));

  // Types and nullability repeat those in Alert(), Null() on eval_data included, so that the step
  // is about the charset alone.
  const std::vector<Column> textColumns{
      Column("name", NVarchar(255)),    Column("message", Text),  Column("state", NVarchar(190)),
      Column("settings", Text),         Column("severity", Text), Column("execution_error", Text),
      Column("eval_data", Text).Null(),
  };
  mg.AddMigration("Update alert table charset", TableCharsetMigration("alert", textColumns));
  mg.AddMigration(
      "Update alert_notification table charset",
      TableCharsetMigration("alert_notification",
                            {Column("name", NVarchar(190)), Column("type", NVarchar(255)), Column("settings", Text)}));

  const Table journal = NotificationJournal();
  mg.AddMigration("create notification_journal table v1", AddTableMigration(journal));
  mg.AddMigration("add index notification_journal org_id & alert_id & notifier_id",
                  AddIndexMigration(journal, PlainIndex({"org_id", "alert_id", "notifier_id"})));
  // A new database creates the journal and drops it in the same run. Both steps stay because their
  // ids are part of the stored history.
  mg.AddMigration("drop alert_notification_journal", DropTableMigration("alert_notification_journal"));

  const Table state = NotificationState();
  mg.AddMigration("create alert_notification_state table v1", AddTableMigration(state));
  // Allows one state row for each combination of organisation, alert and notifier.
  mg.AddMigration("add index alert_notification_state org_id & alert_id & notifier_id",
                  AddIndexMigration(state, UniqueIndex({"org_id", "alert_id", "notifier_id"})));

  mg.AddMigration("Add for to alert table", AddColumnMigration(alert, Column("for", BigInt).Null()));
  // Nullable, because existing rows have no uid until the next migration fills it in.
  mg.AddMigration("Add column uid in alert_notification",
                  AddColumnMigration(notification, Column("uid", NVarchar(40)).Null()));
  // The three statements pad the id with zeros to nine digits, so id 42 becomes "000000042" on
  // each database. The condition leaves a uid that is already set as it is.
  mg.AddMigration("Update uid column values in alert_notification",
                  RawSQLMigration()
                      .SQLite("UPDATE alert_notification SET uid=printf('%09d',id) WHERE uid IS NULL;")
                      .Postgres("UPDATE alert_notification SET uid=lpad('' || id::text,9,'0') WHERE uid IS NULL;")
                      .Mysql("UPDATE alert_notification SET uid=lpad(id,9,'0') WHERE uid IS NULL;"));
  // Together with the next step this moves uniqueness within an organisation from the name to the
  // uid, so two notifications may then share a name.
  mg.AddMigration("Add unique index alert_notification_org_id_uid",
                  AddIndexMigration(notification, UniqueIndex({"org_id", "uid"})));
  // The index is found by its description, so kind and columns must be the same as when it was
  // added, or the derived name would differ.
  mg.AddMigration("Remove unique index org_id_name", DropIndexMigration(notification, UniqueIndex({"org_id", "name"})));
  mg.AddMigration("Add column secure_settings in alert_notification",
                  AddColumnMigration(notification, Column("secure_settings", Text).Null()));
  // In MySQL a TEXT column ends at 64 KB, while MEDIUMTEXT holds up to 16 MB.
  mg.AddMigration("alter alert.settings to mediumtext",
                  RawSQLMigration().Mysql("ALTER TABLE alert MODIFY settings MEDIUMTEXT;"));
  // The unique index on this table begins with org_id, so it does not help a search by alert_id
  // alone.
  mg.AddMigration("Add non-unique index alert_notification_state_alert_id",
                  AddIndexMigration(state, PlainIndex({"alert_id"})));
  mg.AddMigration("Add non-unique index alert_rule_tag_alert_id", AddIndexMigration(ruleTag, PlainIndex({"alert_id"})));
}

}  // namespace lumeris::migrations
