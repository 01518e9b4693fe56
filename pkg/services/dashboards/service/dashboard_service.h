/*
 * Saves, finds, shares and deletes dashboards behind three interfaces, so that people's edits,
 * provisioning from files and plugin code meet in one object. A save turns the caller's DTO into a
 * store command; whatever must succeed or fail together with the row, such as a new dashboard's
 * permissions, goes into the function that runs before the commit. The object holds no dashboards
 * of its own: it works through the references handed over in one struct, and these must outlive
 * it.
 */
#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/store.h"

namespace lumeris::accesscontrol {
// Forward declarations are enough here, because these types are only held by reference or pointer;
// code that calls them needs their full headers.
class PermissionsService;
}

namespace lumeris::alerting {
class DashAlertExtractor;
}

namespace lumeris::guardian {
class Guardians;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::dashboards {

namespace service {

class DashboardServiceImpl final : public DashboardService, public DashboardProvisioningService, public PluginService {
 public:
  // The reference members must all be bound when the struct is initialised, so a forgotten
  // collaborator fails to compile. Only the pointer may be left out, and it is then null.
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    dashboards::Store& Store;
    guardian::Guardians& Guardians;
    // This and the next member have the same type, so swapping them would compile. Initialise them
    // by name.
    accesscontrol::PermissionsService& FolderPermissions;
    accesscontrol::PermissionsService& DashboardPermissions;
    alerting::DashAlertExtractor* Alerts;  ///< Null: saves neither validate nor store legacy alerts.
  };

  // With legacy alerting enabled but a null extractor, construction logs a line saying that alerts
  // are neither validated nor extracted.
  explicit DashboardServiceImpl(const Services& services);

  Result<models::SaveDashboardCommand> BuildSaveDashboardCommand(const Context& ctx, SaveDashboardDTO& dto,
                                                                 bool validateAlerts,
                                                                 bool validateProvisionedDashboard) override;
  // With `allowUiUpdate` false, a provisioned dashboard is refused with
  // ErrCannotSaveProvisionedDashboard, even if the DTO asks to overwrite.
  Result<models::Dashboard> SaveDashboard(const Context& ctx, SaveDashboardDTO& dto, bool allowUiUpdate) override;
  // Unlike SaveDashboard, this takes no flag to let provisioned dashboards through: they are
  // refused. A dashboard whose alerts would fail validation is still imported, but without alert
  // rows.
  Result<models::Dashboard> ImportDashboard(const Context& ctx, SaveDashboardDTO& dto) override;
  // Refuses a provisioned dashboard; DeleteProvisionedDashboard is the way to remove one.
  Result<> DeleteDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) override;
  Result<> MakeUserAdmin(const Context& ctx, int64_t orgID, int64_t userID, int64_t dashboardID,
                         bool setViewAndEditPermissions) override;
  Result<models::HitList> SearchDashboards(const Context& ctx, const FindPersistedDashboardsQuery& query) override;

  Result<std::vector<DashboardSearchProjection>> FindDashboards(const Context& ctx,
                                                                const FindPersistedDashboardsQuery& query) override;
  Result<models::Dashboard> GetDashboard(const Context& ctx, const models::GetDashboardQuery& query) override;
  Result<DashboardRef> GetDashboardUIDById(const Context& ctx, int64_t id) override;
  Result<std::vector<models::Dashboard>> GetDashboards(const Context& ctx, const GetDashboardsQuery& query) override;
  Result<std::vector<DashboardTagCloudItem>> GetDashboardTags(const Context& ctx, int64_t orgID) override;
  Result<std::vector<models::DashboardACLInfoDTO>> GetDashboardACLInfoList(const Context& ctx, int64_t orgID,
                                                                           int64_t dashboardID) override;
  Result<> UpdateDashboardACL(const Context& ctx, int64_t dashboardID,
                              std::vector<models::DashboardACL> items) override;
  Result<bool> HasEditPermissionInFolders(const Context& ctx, const user::SignedInUser& user) override;
  Result<bool> HasAdminPermissionInDashboardsOrFolders(const Context& ctx, const user::SignedInUser& user) override;

  // The user in the DTO gets no Admin entry on a dashboard created this way; only the role
  // defaults are set.
  Result<models::Dashboard> SaveProvisionedDashboard(const Context& ctx, SaveDashboardDTO& dto,
                                                     const DashboardProvisioning& provisioning) override;
  Result<> SetTemporaryTitles(const Context& ctx, const std::vector<int64_t>& dashboardIDs) override;
  Result<models::Dashboard> SaveFolderForProvisionedDashboards(const Context& ctx, SaveDashboardDTO& dto) override;
  Result<models::Folder> GetFolderNamedLike(const Context& ctx, int64_t orgID, std::string_view title) override;
  Result<> DeleteProvisionedDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) override;
  Result<std::vector<ProvisionedDashboardData>> GetProvisionedDashboardData(const Context& ctx, int64_t orgID,
                                                                            std::string_view name) override;
  Result<std::optional<DashboardProvisioning>> GetProvisionedDashboardDataByDashboardID(const Context& ctx,
                                                                                        int64_t dashboardID) override;
  Result<DashboardProvisioning> GetProvisionedDashboardDataByDashboardUID(const Context& ctx, int64_t orgID,
                                                                          std::string_view uid) override;
  Result<> ChangeProvisionedFiles(const Context& ctx, const std::map<int64_t, NewProvisionedFile>& files) override;
  Result<> UnprovisionDashboard(const Context& ctx, int64_t dashboardID) override;
  Result<> DeleteOrphanedProvisionedDashboards(const Context& ctx,
                                               const std::vector<DashboardReader>& readers) override;

  Result<std::vector<models::Dashboard>> GetDashboardsByPluginID(const Context& ctx, int64_t orgID,
                                                                 std::string_view pluginID) override;
  Result<> DeletePluginDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) override;

 private:
  Result<> DeleteUnlessProvisioned(const Context& ctx, const DeleteDashboardCommand& command);

  // The steps of a save. `user` is who saves, whoever is in the DTO.

  Result<> CheckRefreshInterval(const models::Dashboard& dashboard) const;
  // Adjusts where CheckRefreshInterval refuses. With a minimum of 5s, "1s" and the unparsable
  // "soon" both become "5s", while "1d", an empty string and a plain number stay as they are.
  void RaiseRefreshInterval(models::Dashboard& dashboard, std::string_view origin) const;
  Result<models::SaveDashboardCommand> BuildCommand(const Context& ctx, SaveDashboardDTO& dto,
                                                    const user::SignedInUser& user, bool validateAlerts,
                                                    bool refuseProvisioned) const;
  bool LegacyAlertingIsOn() const;
  // Needs the dashboard as saved, because alert rows refer to its id.
  Result<> StoreAlerts(const Context& ctx, const user::SignedInUser& user, const models::Dashboard& saved) const;
  // Meant for new rows only, since an overwritten dashboard keeps its entries. Outside a folder,
  // Editor gets Edit, Viewer gets View and the creator Admin; inside a folder only the creator's
  // entry is added, and a service account gets none.
  Result<> SetDefaultPermissions(const Context& ctx, const user::SignedInUser& user, const models::Dashboard& created);
  /// Stores alerts, a new dashboard's permissions, and what the DTO adds. `dto` and `user` must outlive the result.
  BeforeCommitFunc BeforeCommitOf(const SaveDashboardDTO& dto, const user::SignedInUser& user, bool withAlerts);

  // A copy of the struct, not of what it refers to: a caller may change its own struct afterwards
  // without effect here, but the objects behind the references stay shared.
  const Services services;
  const log::Logger logger = log::New("dashboard-service");
};

}  // namespace service
}  // namespace lumeris::dashboards
