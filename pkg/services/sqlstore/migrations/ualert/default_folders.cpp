/*
 * Gives an alerting folder to organisations that have no folder at all, unless alerting is
 * disabled for them. It reads the organisations and the set of those with folders up front, then
 * lets FolderHelper create what is missing. The first failure ends the migration.
 */
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/ualert/folder_helper.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ualert {
namespace {

struct Org {
  int64_t Id = 0;
  std::string Name;
};
DESCRIBE(Org, FIELD(Id), FIELD(Name));

}  // namespace

Result<> CreateDefaultFolders::Exec(brelko::Session& session, migrator::Migrator& mg) {
  FolderHelper folders = TRY(FolderHelper::New(session, mg));
  const auto orgs = TRY_OR(session.Find<Org>(), errors::Format("failed to read the list of organizations: %w", error));
  // Read once before the loop. Folders made in the loop needn't be added, since they belong to the
  // organisation just handled.
  const auto withFolders =
      TRY_OR(folders.GetOrgsIDThatHaveFolders(),
             errors::Format("failed to list organizations that have at least one folder: %w", error));

  const log::Logger& logger = mg.Logger();
  for (const Org& org : orgs) {
    if (withFolders.contains(org.Id)) {
      logger.Debug("Skip adding default alerting folder because organization already has at least one folder", "org_id",
                   org.Id);
      continue;
    }
    if (mg.Cfg().UnifiedAlerting.DisabledOrgs.contains(org.Id)) {
      logger.Debug("Skip adding default alerting folder because alerting is disabled for the organization ", "org_id",
                   org.Id);
      continue;
    }
    // The title is the one FolderHelper looks for when a rule needs the general folder, so the
    // folder made here is found again instead of a second one being created.
    const models::Dashboard folder =
        TRY_OR(folders.CreateFolder(org.Id, GeneralFolderTitle),
               errors::Format("failed to create the default alerting folder for organization %s (ID: %d): %w", org.Name,
                              org.Id, error));
    logger.Info("created the default folder for alerting", "org_id", org.Id, "folder_name", folder.Title, "folder_uid",
                folder.Uid);
  }
  return {};
}

}  // namespace lumeris::ualert
