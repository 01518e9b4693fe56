/*
 * Finds the folders that hold alert rules, called namespaces here, and checks what a user may do
 * with them. Lookups go through the dashboard and folder services, which are given the user, while
 * the last method reads the dashboard table itself and locks the folder's row for a transaction.
 */
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::ngalert::store {

using lumeris::models::Folder;

Result<std::map<std::string, Folder>> DBstore::GetUserVisibleNamespaces(const Context& ctx, int64_t orgID,
                                                                        const user::SignedInUser& user) {
  std::map<std::string, Folder> visible;
  dashboards::FindPersistedDashboardsQuery query{
      .OrgId = orgID,
      .SignedInUser = &user,
      .Type = std::string(searchstore::TypeAlertFolder),
      .Limit = -1,
      .Permission = lumeris::models::PermissionType::View,
      .Filters = {searchstore::FolderWithAlertsFilter{}},
  };
  while (true) {
    // The page number is raised before each search, and an empty page ends the loop. A page
    // without folders does not.
    ++query.Page;
    const auto hits = TRY(dashboardService.FindDashboards(ctx, query));
    if (hits.empty()) {
      return visible;
    }
    for (const dashboards::DashboardSearchProjection& hit : hits) {
      if (hit.IsFolder) {
        // Just id, UID and title are filled in; the other fields of Folder keep their defaults. A
        // UID found twice overwrites its entry.
        visible[hit.UID] = {.Id = hit.ID, .Uid = hit.UID, .Title = hit.Title};
      }
    }
  }
}

Result<Folder> DBstore::GetNamespaceByTitle(const Context& ctx, std::string_view title, int64_t orgID,
                                            const user::SignedInUser& user, bool withCanSave) {
  Folder folder = TRY(folderService.GetFolderByTitle(ctx, user, orgID, title));
  // The right to save is checked here only if access control is disabled. With it enabled the
  // folder is returned even when withCanSave is set, so a caller must not take the result as proof
  // of that right.
  if (!withCanSave || !accessControl.IsDisabled()) {
    return folder;
  }
  const Result<bool> canSave = guardians.New(ctx, folder.Id, orgID, user)->CanSave();
  if (!canSave.Ok()) {
    logger.Error("checking can save permission has failed", "userId", user.UserID, "username", user.Login, "namespace",
                 title, "orgId", orgID, "err", canSave.Err());
  }
  // A check that fails counts as a refusal: the caller gets ErrNamespaceEditDenied, and the cause
  // is found in the log alone.
  return canSave.Or(false) ? Result<Folder>(std::move(folder)) : models::ErrNamespaceEditDenied;
}

Result<Folder> DBstore::GetNamespaceByUID(const Context& ctx, std::string_view uid, int64_t orgID,
                                          const user::SignedInUser& user) {
  return folderService.GetFolderByUID(ctx, user, orgID, uid);
}

// Reads the folder's row with a lock that lasts until the transaction ends, so a concurrent
// deletion has to wait. A dashboard with this UID that is no folder counts as not found.
Result<> DBstore::KeepNamespace(const Context& ctx, int64_t orgID, std::string_view uid) {
  return db.WithTransactionalDbSession(ctx, [&](db::DBSession& session) -> Result<> {
    session.Table("dashboard").Cols("id").Where("org_id = ? AND uid = ? AND is_folder = ?", orgID, uid, true);
    return TRY(session.ForUpdate().Find<int64_t>()).empty() ? dashboards::ErrFolderNotFound : Result<>();
  });
}

}  // namespace lumeris::ngalert::store
