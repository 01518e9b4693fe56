#include <utility>
#include <vector>

#include "base/os/file.h"
#include "base/text/path.h"
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/ualert/folder_helper.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/services/sqlstore/migrator/migrator.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ualert {
namespace {

/// Those that exist of <data>/alerting/*/silences.
std::vector<std::string> GetSilenceFileNamesForAllOrgs(const setting::Cfg& cfg) {
  const std::string alerting = path::Join(cfg.DataPath, "alerting");
  std::vector<std::string> files;
  for (const os::FileInfo& org : os::ReadDirectory(alerting).Or({})) {
    std::string file = path::Join(alerting, org.Name, "silences");
    if (os::StatLink(file).Ok()) {
      files.push_back(std::move(file));
    }
  }
  return files;
}

}  // namespace

Result<> RequireNothingToUpgrade::Exec(brelko::Session& session, migrator::Migrator&) {
  const int64_t alerts = TRY(session.Table("alert").Count());
  const int64_t channels = TRY(session.Table("alert_notification").Count());
  const int64_t configurations = TRY(session.Table("alert_configuration").Where("org_id = 0").Count());
  if (alerts == 0 && channels == 0 && configurations == 0) {
    return {};
  }
  return errors::Format(
      "this version cannot upgrade legacy alerts to unified alerting (alerts: %d, notification channels: %d, "
      "configurations without an organization: %d); set enabled = false in [unified_alerting] to start without it",
      alerts, channels, configurations);
}

Result<> RmMigration::Exec(brelko::Session& session, migrator::Migrator& mg) {
  TRY(session.Exec("delete from alert_rule"));
  TRY(session.Exec("delete from alert_rule_version"));
  TRY(session.Exec("delete from dashboard_acl where dashboard_id IN (select id from dashboard where created_by = ?)",
                   FolderCreatedBy));
  TRY(session.Exec("delete from dashboard where created_by = ?", FolderCreatedBy));
  TRY(session.Exec("delete from alert_configuration"));
  TRY(session.Exec("delete from ngalert_configuration"));
  TRY(session.Exec("delete from alert_instance"));
  // That table comes later in the list.
  if (TRY(session.IsTableExist("kv_store"))) {
    TRY(session.Exec("delete from kv_store where namespace = ?", "alertmanager"));
  }

  for (const std::string& file : GetSilenceFileNamesForAllOrgs(mg.Cfg())) {
    if (const Result<> removed = os::Remove(file); !removed) {
      mg.Logger().Error("alert migration error: failed to remove silence file", "file", file, "err", removed.Err());
    }
  }
  return {};
}

Result<> ClearMigrationEntry::Exec(brelko::Session& session, migrator::Migrator&) {
  TRY_OR(session.Exec("DELETE from migration_log where migration_id = ?", migrationID),
         errors::Format("failed to clear migration entry %v: %w", migrationID, error));
  return {};
}

}  // namespace lumeris::ualert
