#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/dashboard.h"
#include "pkg/models/permission.h"
#include "pkg/services/sqlstore/searchstore/filter.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::dashboards {

/// The uid that stands for the root in scopes such as "folders:uid:general". No row has it.
inline constexpr std::string_view GeneralFolderUID = "general";

/// Stores what goes with a dashboard, in the transaction that saves it and whose context it is given. If it fails,
/// nothing is saved. It may run again.
using BeforeCommitFunc = std::function<Result<>(const Context& ctx, const models::Dashboard& saved)>;

/// The input of every save. Saving brings the record and its model into line with what is stored: it trims the title
/// and the uid, and sets id, uid and version.
struct SaveDashboardDTO {
  int64_t OrgId = 0;
  Time UpdatedAt;                            ///< When it was changed, if not now.
  const user::SignedInUser* User = nullptr;  ///< Never null; outlives the call.
  std::string Message;
  /// Also over a version that the caller hasn't read, and over another dashboard of the same name in the folder.
  bool Overwrite = false;
  models::Dashboard Dashboard;
  bool TakeOverSharing = false;   ///< See `SaveDashboardCommand`.
  BeforeCommitFunc BeforeCommit;  ///< Stores what the caller adds, after all else.
};

struct DeleteDashboardCommand {
  int64_t Id = 0;
  int64_t OrgId = 0;  ///< 0: any.
  /// Also deletes the folder's rules of unified alerting, which otherwise prevent it.
  bool ForceDeleteFolderRules = false;
  /// Leaves the public link and the comments to the next dashboard with the uid that takes them over: for dashboards
  /// from files, which may be deleted only to be made anew. When a folder is deleted, its dashboards from files always
  /// leave theirs.
  bool KeepSharing = false;
};

/// A row of the table "dashboard_provisioning": the file that a dashboard comes from.
struct DashboardProvisioning {
  int64_t Id = 0;
  int64_t DashboardId = 0;
  std::string Name;        ///< Of the reader that found the file.
  std::string ExternalId;  ///< The file's path.
  std::string CheckSum;
  int64_t Updated = 0;  ///< Unix seconds.
};
RECORD(DashboardProvisioning);

/// A `DashboardProvisioning` with the dashboard's present uid, title and folder, which people may have changed.
struct ProvisionedDashboardData : DashboardProvisioning {
  std::string Uid;
  std::string Title;
  int64_t FolderId = 0;
  int64_t UpdatedBy = 0;  ///< Positive if the dashboard was last saved by a person, not from its file.
};
RECORD(ProvisionedDashboardData);

/// The file that a provisioned dashboard comes from now.
struct NewProvisionedFile {
  std::string Path;
  std::optional<int64_t> FolderId;  ///< The folder that the dashboard belongs into, if it is known.
  std::string Uid;                  ///< The uid that the file gives the dashboard, if any.

  /// Whether the dashboard has this uid and lies in this folder.
  bool Fits(const ProvisionedDashboardData& dashboard) const {
    return FolderId == dashboard.FolderId && (Uid.empty() || Uid == dashboard.Uid);
  }
};

/// What finds dashboard files, for one organisation. Several readers may have the same name.
struct DashboardReader {
  std::string Name;
  int64_t OrgId = 0;             ///< 0: nobody knows, so each dashboard under the name may be the reader's.
  bool DisableDeletion = false;  ///< What it no longer provides becomes an ordinary dashboard.
};

struct DashboardRef {
  std::string Uid;
  std::string Slug;
};
RECORD(DashboardRef);

/// Finds by ids if there are any, else by uids; in all organisations.
struct GetDashboardsQuery {
  std::vector<int64_t> DashboardIds;
  std::vector<std::string> DashboardUIds;  ///< Counts only without ids.
  bool WithoutData = false;                ///< Their models are large.
};

struct DashboardTagCloudItem {
  std::string Term;
  int64_t Count = 0;
};
RECORD(DashboardTagCloudItem);

/// An order for the results of a search.
struct SortOption {
  std::string Name;
  std::string DisplayName;
  std::string Description;
  int Index = 0;         ///< Its place in the list of options.
  std::string MetaName;  ///< Of the extra column that its filters add, if they do.
  std::vector<searchstore::Filter> Filter;
};

/// Zero and empty fields don't filter.
struct FindPersistedDashboardsQuery {
  std::string Title;
  int64_t OrgId = 0;                                 ///< 0: the user's.
  const user::SignedInUser* SignedInUser = nullptr;  ///< Never null; outlives the call.
  bool IsStarred = false;
  std::vector<int64_t> DashboardIds;
  std::vector<std::string> DashboardUIDs;
  std::string Type;
  std::vector<int64_t> FolderIds;
  std::vector<std::string> Tags;
  int64_t Limit = 0;
  int64_t Page = 0;
  models::PermissionType Permission = models::PermissionType::None;  ///< The least that the user must have.
  SortOption Sort;
  std::vector<searchstore::Filter> Filters;
};

/// A row of a search: a dashboard with one of its tags.
struct DashboardSearchProjection {
  int64_t ID = 0;
  std::string UID;
  std::string Title;
  std::string Slug;
  std::string Term;
  bool IsFolder = false;
  int64_t FolderID = 0;
  std::string FolderUID;
  std::string FolderSlug;
  std::string FolderTitle;
  int64_t SortMeta = 0;
};
RECORD(DashboardSearchProjection);

}  // namespace lumeris::dashboards
