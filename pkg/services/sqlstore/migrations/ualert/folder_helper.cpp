/*
 * Finds or creates the folders that migrated alert rules go into, by direct statements on the
 * dashboard tables. A rule's folder depends on the dashboard's permissions first and on its place
 * second, with the organisation's general folder as the last resort. Uids of created or found
 * folders are kept in two maps, so that later rules of the same dashboard or organisation reuse
 * them. A folder's row is inserted before its permissions, which refer to its id or uid.
 */
#include "pkg/services/sqlstore/migrations/ualert/folder_helper.h"

#include "brelko/session.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/migrations/ualert/legacy_alert.h"
#include "pkg/services/sqlstore/migrations/ualert/titles.h"
#include "pkg/util/shortid.h"

namespace lumeris::ualert {
namespace {

/// Named, since the record may come to have columns that the table does not have yet at this point of its history.
constexpr std::string_view FolderColumns =
    "uid, slug, org_id, vesk_id, version, plugin_id, created, updated, updated_by, created_by, folder_id, is_folder, "
    "has_acl, title, data";

// The row for a folder's first version. ParentVersion and RestoredFrom stay 0, as there is no
// earlier version.
struct DashboardVersion {
  int64_t DashboardId = 0;
  int64_t ParentVersion = 0;
  int64_t RestoredFrom = 0;
  int64_t Version = 0;
  Time Created;
  int64_t CreatedBy = 0;
  std::string Message;
  simplejson::Json Data;
};
DESCRIBE(DashboardVersion, FIELD(DashboardId), FIELD(ParentVersion), FIELD(RestoredFrom), FIELD(Version),
         FIELD(Created), FIELD(CreatedBy), FIELD(Message), FIELD(Data));

/// What the columns for titles and slugs hold in any alphabet.
constexpr size_t MaxFolderTitleBytes = 189;

// The uid in the ending keeps folders of dashboards with equal titles apart. A dashboard "CPU"
// with the uid abc gives "CPU Alerts - abc".
std::string GetAlertFolderNameFromDashboard(const models::Dashboard& dashboard) {
  return TitleEndingIn(dashboard.Title, " Alerts - " + dashboard.Uid, MaxFolderTitleBytes);
}

}  // namespace

// Whether roles or access lists hold the permissions is read from the database, which can fail;
// hence a function with a Result instead of a public constructor.
Result<FolderHelper> FolderHelper::New(brelko::Session& session, const migrator::Migrator& mg) {
  return FolderHelper(session, mg, TRY(FolderPermissions::New(session, mg)));
}

// If the permissions fail, the folder's row is already written, so the caller must let the error
// end the transaction.
Result<models::Dashboard> FolderHelper::CreateFolder(int64_t orgID, std::string_view title) {
  models::Dashboard folder = TRY(InsertFolder(orgID, title));
  TRY(permissions.SetDefaults(folder));
  return folder;
}

Result<std::string> FolderHelper::FolderForRule(const models::Dashboard& dashboard, const DashAlert& alert) {
  const log::Logger logger =
      mg.Logger().New("ruleID", alert.Id, "ruleName", alert.Name, "dashboardUID", dashboard.Uid, "orgID", alert.OrgId);
  if (TRY(permissions.AreOwn(dashboard))) {
    // The lookup adds an empty text for a dashboard not seen before, and empty means that no
    // folder is ready yet.
    std::string& uid = dashboardFolders[dashboard.Id];
    if (uid.empty()) {
      const std::string title = GetAlertFolderNameFromDashboard(dashboard);
      logger.Info("create a new folder for alerts that belongs to dashboard because it has custom permissions",
                  "folder", title);
      const models::Dashboard folder =
          TRY_OR(InsertFolder(dashboard.OrgId, title), errors::Format("failed to create folder: %w", error));
      TRY(permissions.Copy(dashboard, folder));
      // Set only after the permissions are copied. If a step before fails, the entry stays empty
      // and a folder without its permissions is never handed out.
      uid = folder.Uid;
    }
    return uid;
  }
  if (dashboard.FolderId > 0) {
    // A failure here isn't fatal. A missing folder, an id that belongs to a dashboard and a failed
    // query all lead to the attempt below.
    const auto folder = GetFolder(dashboard);
    if (folder) {
      return folder->Uid;
    }
    logger.Warn("Failed to find folder for dashboard. Migrate rule to the default folder", "rule_name", alert.Name,
                "dashboard_uid", dashboard.Uid, "missing_folder_id", dashboard.FolderId, "error", folder.Err());
    // The second call can't come back here, because FolderId is now 0. It asks for the permissions
    // again, and the answer may differ: with managed roles a dashboard in a folder never counts as
    // having its own, but one at the root may, and then gets a folder for itself.
    models::Dashboard atRoot = dashboard;
    atRoot.FolderId = 0;
    return FolderForRule(atRoot, alert);
  }
  return TRY_OR(
      GetOrCreateGeneralFolder(dashboard.OrgId),
      errors::Format("failed to get or create general folder under organisation %d: %w", dashboard.OrgId, error));
}

Result<std::string> FolderHelper::GetOrCreateGeneralFolder(int64_t orgID) {
  std::string& uid = generalFolders[orgID];
  if (uid.empty()) {
    // Finds a folder made by an earlier migration or by a user, as long as it has this title.
    session.Cols("uid").Where("org_id=? AND title=? AND is_folder=?", orgID, GeneralFolderTitle, true);
    const auto found = TRY(session.Get<models::Dashboard>());
    // CreateFolder rather than InsertFolder, since the general folder needs the default
    // permissions.
    uid = found ? found->Uid : TRY(CreateFolder(orgID, GeneralFolderTitle)).Uid;
  }
  return uid;
}

// Reads two columns, so the other fields of the returned record aren't filled from the database.
Result<models::Dashboard> FolderHelper::GetFolder(const models::Dashboard& dashboard) {
  const auto folder = TRY_OR(session.Cols("uid, is_folder").Get<models::Dashboard>("id=?", dashboard.FolderId),
                             errors::Format("failed to get folder %d: %w", dashboard.FolderId, error));
  if (!folder) {
    return errors::Format("folder with id %v not found", dashboard.FolderId);
  }
  if (!folder->IsFolder) {
    return errors::Format("id %v is a dashboard not a folder", dashboard.FolderId);
  }
  return *folder;
}

Result<models::Dashboard> FolderHelper::InsertFolder(int64_t orgID, std::string_view title) {
  const std::string uid = TRY(GenerateNewDashboardUid(orgID));
  // Dashboards count as well as folders, since the query doesn't ask for is_folder. If "General
  // Alerting" is taken at the root, a folder with the uid abc becomes "General Alerting abc".
  const bool isTaken =
      TRY(session.Table("dashboard").Where("org_id=? AND folder_id=0 AND title=?", orgID, title).Exist());
  const Time now = mg.Now();
  models::Dashboard folder{.OrgId = orgID,
                           .Created = now,
                           .Updated = now,
                           .UpdatedBy = FolderCreatedBy,
                           .CreatedBy = FolderCreatedBy,
                           .IsFolder = true,
                           .Data = simplejson::New()};
  folder.SetTitle(isTaken ? TitleEndingIn(title, " " + uid, MaxFolderTitleBytes) : std::string(title));
  folder.SetUid(uid);
  folder.SetVersion(1);
  metrics::Catalogue::Default().ApiModelsDashboardInsert.Inc();
  // Has to come before the version, which takes the id that the folder gets from this insert.
  TRY(session.Cols(FolderColumns).Insert(folder));

  DashboardVersion version{.DashboardId = folder.Id,
                           .Version = folder.Version,
                           .Created = now,
                           .CreatedBy = FolderCreatedBy,
                           .Data = folder.Data};
  TRY(session.Insert(version));
  return folder;
}

Result<std::set<int64_t>> FolderHelper::GetOrgsIDThatHaveFolders() {
  const auto ids = TRY(session.SQL("SELECT DISTINCT org_id FROM dashboard WHERE is_folder=?", true).Find<int64_t>());
  return std::set<int64_t>(ids.begin(), ids.end());
}

// A uid must be free within the organisation only. After three taken ones in a row the method
// gives up with an error instead of trying on.
Result<std::string> FolderHelper::GenerateNewDashboardUid(int64_t orgID) {
  constexpr int Attempts = 3;
  for (int i = 0; i < Attempts; ++i) {
    std::string uid = util::GenerateShortUID();
    if (!TRY(session.Table("dashboard").Where("org_id=? AND uid=?", orgID, uid).Exist())) {
      return uid;
    }
  }
  return dashboards::ErrDashboardUidGenerationFailed;
}

}  // namespace lumeris::ualert
