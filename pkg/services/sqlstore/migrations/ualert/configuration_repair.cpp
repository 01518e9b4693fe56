/*
 * Hands the alert manager configurations that have org_id 0 to the organisation with the lowest
 * id, then moves or deletes the files kept under the alerting data directory. The database step
 * runs first because the id it returns decides what happens to the files: a real id moves them
 * into that organisation's directory, 0 deletes them. That id is nonzero only if there were rows
 * to assign and exactly one organisation exists. A failing query ends the migration with an error,
 * while trouble with files is only logged.
 */
#include <algorithm>
#include <string>
#include <vector>

#include "base/os/file.h"
#include "base/text/path.h"
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/ualert/alertmanager_config.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/services/sqlstore/migrator/migrator.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ualert {
namespace {

/// Returns the organisation that gets the alert manager's files, or 0.
Result<int64_t> UpdateAlertConfigurations(brelko::Session& session, const migrator::Migrator& mg) {
  const int64_t count = TRY_OR(session.Table("alert_configuration").Where("org_id = 0").Count(),
                               errors::Format("failed to query table alert_configuration: %w", error));
  // Without rows for org_id 0 there is nothing to assign, and the 0 returned also makes the file
  // step delete the files it knows by name.
  if (count == 0) {
    return 0;
  }
  // The order makes orgs[0] the lowest id: of organisations 1, 4 and 7, number 1 gets the rows.
  const auto orgs = TRY_OR(session.SQL("SELECT id FROM org ORDER BY id").Find<int64_t>(),
                           errors::Format("failed to query table org: %w", error));
  if (orgs.empty()) {
    mg.Logger().Info("No organizations are found. Nothing to migrate");
    return 0;
  }
  mg.Logger().Info("Assigning all existing records from alert_configuration to the first organization", "org", orgs[0]);
  TRY_OR(session.Exec("UPDATE alert_configuration SET org_id = ? WHERE org_id = 0", orgs[0]),
         errors::Format("failed to update org_id for all rows in the table alert_configuration: %w", error));
  if (orgs.size() == 1) {
    return orgs[0];
  }

  mg.Logger().Warn(
      "Detected many organizations. The current alertmanager configuration will be replaced by the default one");
  // The first organisation gets a default too, besides the rows it was just given. The update has
  // to come before this insert, so that these rows are new ones next to the reassigned ones.
  std::vector<AlertConfiguration> defaults;
  for (const int64_t orgID : orgs) {
    defaults.push_back({.OrgID = orgID,
                        .AlertmanagerConfiguration = mg.Cfg().UnifiedAlerting.DefaultConfiguration,
                        .CreatedAt = mg.Now().Unix()});
  }
  TRY_OR(session.InsertMulti(defaults),
         errors::Format("failed to add default alertmanager configurations to every organization: %w", error));
  return 0;
}

/// Whether the entry now lies in the folder of the organisation.
bool Move(const log::Logger& logger, const std::string& folder, const std::string& name, int64_t orgID) {
  // For organisation 1 the entry "silences" goes from alerting/silences to alerting/1/silences.
  const std::string target = path::Join(folder, std::to_string(orgID));
  if (const Result<> made = os::MakeDirectories(target, 0750); !made) {
    logger.Error("Failed to create alerting directory for organization. Skip moving the file and delete it instead",
                 "target_dir", target, "org_id", orgID, "error", made.Err(), "file", name);
    return false;
  }
  // The result matters to the caller: after false it deletes the entry at its old place.
  if (const Result<> moved = os::Rename(path::Join(folder, name), path::Join(target, name)); !moved) {
    logger.Error("Failed to move alertmanager configuration file to organization.", "source_dir", folder, "target_dir",
                 target, "org_id", orgID, "error", moved.Err(), "file", name);
    return false;
  }
  return true;
}

void UpdateAlertmanagerFiles(const migrator::Migrator& mg, int64_t orgID) {
  const std::vector<std::string> names{"__default__.tmpl", "silences", "notifications"};
  const log::Logger& logger = mg.Logger();
  const std::string folder = path::Join(mg.Cfg().DataPath, "alerting");
  const auto entries = os::ReadNames(folder);
  if (!entries) {
    // A missing directory means there is nothing to move or delete, so it passes without a
    // warning.
    if (!entries.Is(os::ErrNotExist)) {
      logger.Warn("Failed to clean up alerting directory. There may be files that are not used anymore.", "path",
                  folder, "files_to_delete", names, "error", entries.Err());
    }
    return;
  }
  for (const std::string& name : *entries) {
    // The order of the tests matters. Names outside the list, such as the directory "1" of an
    // organisation, are skipped first. With orgID 0, Move isn't called and the entry is deleted
    // below; the same happens when Move returns false.
    if (std::ranges::find(names, name) == names.end() || (orgID != 0 && Move(logger, folder, name, orgID))) {
      continue;
    }
    logger.Info("Deleting alerting configuration file", "file", name);
    const std::string file = path::Join(folder, name);
    if (const Result<> removed = os::Remove(file); !removed) {
      logger.Warn("Failed to delete file", "file", file, "error", removed.Err());
    }
  }
}

}  // namespace

Result<> UpgradeNgAlerting::Exec(brelko::Session& session, migrator::Migrator& mg) {
  const int64_t orgID = TRY(UpdateAlertConfigurations(session, mg));
  UpdateAlertmanagerFiles(mg, orgID);
  return {};
}

}  // namespace lumeris::ualert
