#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/dashboard.h"
#include "pkg/models/folder.h"
#include "pkg/services/dashboards/models.h"

namespace lumeris::models {
struct Alert;
struct DashboardACL;
struct DashboardACLInfoDTO;
}  // namespace lumeris::models

namespace lumeris::dashboards {

/// The dashboards and folders, with the rows that hang off them. Whoever is not a service of this package goes through
/// those services. Every call joins the transaction that its context carries. Safe to use from any thread.
class Store {
 public:
  virtual ~Store() = default;

  /// A dashboard or a folder. `ErrDashboardNotFound` when there is none, and `ErrDashboardIdentifierMissing` when the
  /// query has neither id, slug nor uid. Of several with one slug it is the oldest.
  virtual Result<models::Dashboard> GetDashboard(const Context& ctx, const models::GetDashboardQuery& query) = 0;

  /// Of a dashboard in any organisation.
  virtual Result<DashboardRef> GetDashboardUIDById(const Context& ctx, int64_t id) = 0;

  virtual Result<std::vector<models::Dashboard>> GetDashboards(const Context& ctx, const GetDashboardsQuery& query) = 0;

  /// Sorted by term.
  virtual Result<std::vector<DashboardTagCloudItem>> GetDashboardTags(const Context& ctx, int64_t orgID) = 0;

  virtual Result<std::vector<models::Dashboard>> GetDashboardsByPluginID(const Context& ctx, int64_t orgID,
                                                                         std::string_view pluginID) = 0;

  // These fail with `ErrFolderNotFound`, also for a dashboard.

  virtual Result<models::Folder> GetFolderByTitle(const Context& ctx, int64_t orgID, std::string_view title) = 0;
  virtual Result<models::Folder> GetFolderByID(const Context& ctx, int64_t orgID, int64_t id) = 0;
  virtual Result<models::Folder> GetFolderByUID(const Context& ctx, int64_t orgID, std::string_view uid) = 0;

  /// The folder that files mean by that title, for people rename folders. The folder of that title; else one whose
  /// title differs only in letter case, spaces and "-"; else the last that once had the title and still has its slug,
  /// in which "_" counts as "-"; else one of that slug whose first versions are no longer kept, for it may have had the
  /// title; else the one whose title the database takes for that. A folder that never had the title is another one,
  /// whatever its slug.
  virtual Result<models::Folder> GetFolderNamedLike(const Context& ctx, int64_t orgID, std::string_view title) = 0;

  /// Checks a save for conflicts and saves nothing. The record takes over the id, uid and version of the row that it
  /// will replace. Returns whether the save puts a dashboard into another folder than it is in.
  virtual Result<bool> ValidateDashboardBeforeSave(const Context& ctx, models::Dashboard& dashboard,
                                                   bool overwrite) = 0;

  /// Stores a new version. Of several writers who have read the same version one succeeds, and the others get
  /// `ErrDashboardChangedElsewhere`.
  virtual Result<models::Dashboard> SaveDashboard(const Context& ctx, const models::SaveDashboardCommand& command,
                                                  const BeforeCommitFunc& beforeCommit = {}) = 0;

  virtual Result<models::Dashboard> SaveProvisionedDashboard(const Context& ctx,
                                                             const models::SaveDashboardCommand& command,
                                                             const DashboardProvisioning& provisioning,
                                                             const BeforeCommitFunc& beforeCommit = {}) = 0;

  /// Gives dashboards temporary titles, so that each can take the title of another. Only in a transaction that then
  /// saves all of them with their new titles.
  virtual Result<> SetTemporaryTitles(const Context& ctx, const std::vector<int64_t>& dashboardIDs) = 0;

  /// With all that belongs to it, and a folder with its dashboards.
  virtual Result<> DeleteDashboard(const Context& ctx, const DeleteDashboardCommand& command) = 0;

  /// The oldest row, if files of several readers have been saved to the dashboard.
  virtual Result<std::optional<DashboardProvisioning>> GetProvisionedDataByDashboardID(const Context& ctx,
                                                                                       int64_t dashboardID) = 0;

  /// `ErrDashboardNotFound`, or `ErrDashboardNotProvisioned`.
  virtual Result<DashboardProvisioning> GetProvisionedDataByDashboardUID(const Context& ctx, int64_t orgID,
                                                                         std::string_view uid) = 0;

  /// Only dashboards whose reader has exactly this name, and not one that the database takes for equal.
  virtual Result<std::vector<ProvisionedDashboardData>> GetProvisionedDashboardData(const Context& ctx, int64_t orgID,
                                                                                    std::string_view name) = 0;

  /// Ties dashboards to other files: `files` has these by the ids of the `DashboardProvisioning` rows. A row has no
  /// checksum afterwards, and so counts as unsaved, if its dashboard has another uid, lies in another folder, or its
  /// folder isn't known.
  virtual Result<> ChangeProvisionedFiles(const Context& ctx, const std::map<int64_t, NewProvisionedFile>& files) = 0;

  /// Makes it an ordinary dashboard.
  virtual Result<> UnprovisionDashboard(const Context& ctx, int64_t dashboardID) = 0;

  /// Deletes the dashboards of all readers but these, and those that a reader has left in another organisation.
  virtual Result<> DeleteOrphanedProvisionedDashboards(const Context& ctx,
                                                       const std::vector<DashboardReader>& readers) = 0;

  /// Makes these the legacy alerts of the dashboard. An alert of a panel that had one before keeps its id and state.
  virtual Result<> SaveAlerts(const Context& ctx, int64_t dashboardID, std::vector<models::Alert> alerts) = 0;

  /// The entries of the dashboard and its folder, or the default ones. Dashboard 0 has the default ones.
  virtual Result<std::vector<models::DashboardACLInfoDTO>> GetDashboardACLInfoList(const Context& ctx, int64_t orgID,
                                                                                   int64_t dashboardID) = 0;

  virtual Result<bool> HasEditPermissionInFolders(const Context& ctx, const user::SignedInUser& user) = 0;

  /// Whether the user administers the server, the current organisation, or at least one dashboard or folder in it.
  virtual Result<bool> HasAdminPermissionInDashboardsOrFolders(const Context& ctx, const user::SignedInUser& user) = 0;

  /// Replaces the dashboard's own entries. Those of its folder go on to apply, the default ones don't.
  virtual Result<> UpdateDashboardACL(const Context& ctx, int64_t dashboardID,
                                      std::vector<models::DashboardACL> items) = 0;

  virtual Result<std::vector<DashboardSearchProjection>> FindDashboards(const Context& ctx,
                                                                        const FindPersistedDashboardsQuery& query) = 0;
};

}  // namespace lumeris::dashboards
