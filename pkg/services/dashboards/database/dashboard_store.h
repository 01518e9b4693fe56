#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/dashboards/database/sharing.h"
#include "pkg/services/dashboards/database/store.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/store/entity_events.h"

namespace lumeris::dashboards::database {

using db::DBSession;

/// A row of the table "dashboard" without its document, which is costly to read and which few operations need.
struct DashboardRow {
  int64_t Id = 0;
  std::string Uid;
  int64_t OrgId = 0;
  int64_t Version = 0;
  std::string PluginId;
  int64_t FolderId = 0;
  bool IsFolder = false;
  std::string Title;

  std::string_view TableName() const { return "dashboard"; }
};
RECORD(DashboardRow);

/// Its methods are in a file for each subject.
class DashboardStore final : public Store {
 public:
  explicit DashboardStore(const Dependencies& dependencies);

  // lookups.cpp
  Result<models::Dashboard> GetDashboard(const Context& ctx, const models::GetDashboardQuery& query) override;
  Result<DashboardRef> GetDashboardUIDById(const Context& ctx, int64_t id) override;
  Result<std::vector<models::Dashboard>> GetDashboards(const Context& ctx, const GetDashboardsQuery& query) override;
  Result<std::vector<DashboardTagCloudItem>> GetDashboardTags(const Context& ctx, int64_t orgID) override;
  Result<std::vector<models::Dashboard>> GetDashboardsByPluginID(const Context& ctx, int64_t orgID,
                                                                 std::string_view pluginID) override;
  Result<models::Folder> GetFolderByTitle(const Context& ctx, int64_t orgID, std::string_view title) override;
  Result<models::Folder> GetFolderByID(const Context& ctx, int64_t orgID, int64_t id) override;
  Result<models::Folder> GetFolderByUID(const Context& ctx, int64_t orgID, std::string_view uid) override;
  Result<models::Folder> GetFolderNamedLike(const Context& ctx, int64_t orgID, std::string_view title) override;
  Result<std::vector<DashboardSearchProjection>> FindDashboards(const Context& ctx,
                                                                const FindPersistedDashboardsQuery& query) override;

  // saving.cpp
  Result<bool> ValidateDashboardBeforeSave(const Context& ctx, models::Dashboard& dashboard, bool overwrite) override;
  Result<models::Dashboard> SaveDashboard(const Context& ctx, const models::SaveDashboardCommand& command,
                                          const BeforeCommitFunc& beforeCommit) override;
  Result<models::Dashboard> SaveProvisionedDashboard(const Context& ctx, const models::SaveDashboardCommand& command,
                                                     const DashboardProvisioning& provisioning,
                                                     const BeforeCommitFunc& beforeCommit) override;
  Result<> SetTemporaryTitles(const Context& ctx, const std::vector<int64_t>& dashboardIDs) override;

  // deletion.cpp
  Result<> DeleteDashboard(const Context& ctx, const DeleteDashboardCommand& command) override;

  // provisioning.cpp
  Result<std::optional<DashboardProvisioning>> GetProvisionedDataByDashboardID(const Context& ctx,
                                                                               int64_t dashboardID) override;
  Result<DashboardProvisioning> GetProvisionedDataByDashboardUID(const Context& ctx, int64_t orgID,
                                                                 std::string_view uid) override;
  Result<std::vector<ProvisionedDashboardData>> GetProvisionedDashboardData(const Context& ctx, int64_t orgID,
                                                                            std::string_view name) override;
  Result<> ChangeProvisionedFiles(const Context& ctx, const std::map<int64_t, NewProvisionedFile>& files) override;
  Result<> UnprovisionDashboard(const Context& ctx, int64_t dashboardID) override;
  Result<> DeleteOrphanedProvisionedDashboards(const Context& ctx,
                                               const std::vector<DashboardReader>& readers) override;

  // permissions.cpp
  Result<std::vector<models::DashboardACLInfoDTO>> GetDashboardACLInfoList(const Context& ctx, int64_t orgID,
                                                                           int64_t dashboardID) override;
  Result<bool> HasEditPermissionInFolders(const Context& ctx, const user::SignedInUser& user) override;
  Result<bool> HasAdminPermissionInDashboardsOrFolders(const Context& ctx, const user::SignedInUser& user) override;
  Result<> UpdateDashboardACL(const Context& ctx, int64_t dashboardID,
                              std::vector<models::DashboardACL> items) override;

  Result<> SaveAlerts(const Context& ctx, int64_t dashboardID, std::vector<models::Alert> alerts) override;

 private:
  /// Saves a copy of the command's model, which the caller may share.
  Result<models::Dashboard> Save(DBSession& session, models::SaveDashboardCommand command);

  /// Tells the search index, if it is in use.
  Result<> LogEvent(DBSession& session, const store::EntityEventType& type, int64_t orgID, std::string_view uid,
                    bool isFolder) const;

  const Dependencies uses;
  Sharing sharing{uses.Clock};
  const log::Logger logger = log::New("dashboard-store");
};

}  // namespace lumeris::dashboards::database
