#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/dashboard.h"
#include "pkg/models/search_hit.h"
#include "pkg/services/dashboards/models.h"

namespace lumeris::models {
struct DashboardACL;
struct DashboardACLInfoDTO;
struct Folder;
}  // namespace lumeris::models

namespace lumeris::dashboards {

/// Saves, finds and deletes dashboards and folders. Use this rather than `Store`. Safe to use from any thread.
///
/// Only saves and searches check the permissions of their user. For all else, callers ask a guardian
/// (pkg/services/guardian). A method without a comment does what its namesake in `Store` does.
class DashboardService {
 public:
  virtual ~DashboardService() = default;

  /// Checks a save in every way and returns what `Store::SaveDashboard` takes. For those who save by other ways than
  /// the ones below.
  virtual Result<models::SaveDashboardCommand> BuildSaveDashboardCommand(const Context& ctx, SaveDashboardDTO& dto,
                                                                         bool validateAlerts,
                                                                         bool validateProvisionedDashboard) = 0;

  /// Gives a new dashboard or folder its default permissions. Without `allowUiUpdate` a provisioned one is refused.
  virtual Result<models::Dashboard> SaveDashboard(const Context& ctx, SaveDashboardDTO& dto, bool allowUiUpdate) = 0;

  /// Validates no alerts and stores none. Refuses a provisioned dashboard.
  virtual Result<models::Dashboard> ImportDashboard(const Context& ctx, SaveDashboardDTO& dto) = 0;

  /// Refuses a provisioned dashboard.
  virtual Result<> DeleteDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) = 0;

  /// Replaces the permission list: Admin for the user and, if asked for, Edit for Editors and View for Viewers.
  virtual Result<> MakeUserAdmin(const Context& ctx, int64_t orgID, int64_t userID, int64_t dashboardID,
                                 bool setViewAndEditPermissions) = 0;

  /// In the order of the query's sort option.
  virtual Result<models::HitList> SearchDashboards(const Context& ctx, const FindPersistedDashboardsQuery& query) = 0;

  virtual Result<std::vector<DashboardSearchProjection>> FindDashboards(const Context& ctx,
                                                                        const FindPersistedDashboardsQuery& query) = 0;
  virtual Result<models::Dashboard> GetDashboard(const Context& ctx, const models::GetDashboardQuery& query) = 0;
  virtual Result<DashboardRef> GetDashboardUIDById(const Context& ctx, int64_t id) = 0;
  virtual Result<std::vector<models::Dashboard>> GetDashboards(const Context& ctx, const GetDashboardsQuery& query) = 0;
  virtual Result<std::vector<DashboardTagCloudItem>> GetDashboardTags(const Context& ctx, int64_t orgID) = 0;
  virtual Result<std::vector<models::DashboardACLInfoDTO>> GetDashboardACLInfoList(const Context& ctx, int64_t orgID,
                                                                                   int64_t dashboardID) = 0;
  virtual Result<> UpdateDashboardACL(const Context& ctx, int64_t dashboardID,
                                      std::vector<models::DashboardACL> items) = 0;
  virtual Result<bool> HasEditPermissionInFolders(const Context& ctx, const user::SignedInUser& user) = 0;

  /// Whether the user administers the server, the current organisation, or at least one dashboard or folder in it.
  virtual Result<bool> HasAdminPermissionInDashboardsOrFolders(const Context& ctx, const user::SignedInUser& user) = 0;
};

/// Dashboards that come from files. The saves run as an administrator made up for the call, whoever is in the DTO.
class DashboardProvisioningService {
 public:
  virtual ~DashboardProvisioningService() = default;

  virtual Result<models::Dashboard> SaveProvisionedDashboard(const Context& ctx, SaveDashboardDTO& dto,
                                                             const DashboardProvisioning& provisioning) = 0;
  virtual Result<> SetTemporaryTitles(const Context& ctx, const std::vector<int64_t>& dashboardIDs) = 0;
  virtual Result<models::Dashboard> SaveFolderForProvisionedDashboards(const Context& ctx, SaveDashboardDTO& dto) = 0;
  virtual Result<models::Folder> GetFolderNamedLike(const Context& ctx, int64_t orgID, std::string_view title) = 0;
  virtual Result<> DeleteProvisionedDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) = 0;
  virtual Result<std::vector<ProvisionedDashboardData>> GetProvisionedDashboardData(const Context& ctx, int64_t orgID,
                                                                                    std::string_view name) = 0;
  virtual Result<std::optional<DashboardProvisioning>> GetProvisionedDashboardDataByDashboardID(
      const Context& ctx, int64_t dashboardID) = 0;
  virtual Result<DashboardProvisioning> GetProvisionedDashboardDataByDashboardUID(const Context& ctx, int64_t orgID,
                                                                                  std::string_view uid) = 0;
  virtual Result<> ChangeProvisionedFiles(const Context& ctx, const std::map<int64_t, NewProvisionedFile>& files) = 0;
  virtual Result<> UnprovisionDashboard(const Context& ctx, int64_t dashboardID) = 0;
  virtual Result<> DeleteOrphanedProvisionedDashboards(const Context& ctx,
                                                       const std::vector<DashboardReader>& readers) = 0;
};

/// The dashboards that app plug-ins have installed.
class PluginService {
 public:
  virtual ~PluginService() = default;

  virtual Result<std::vector<models::Dashboard>> GetDashboardsByPluginID(const Context& ctx, int64_t orgID,
                                                                         std::string_view pluginID) = 0;

  /// For a dashboard that goes with its app, and may come back with it: then its public link goes on working. Refuses a
  /// provisioned dashboard.
  virtual Result<> DeletePluginDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) = 0;
};

}  // namespace lumeris::dashboards
