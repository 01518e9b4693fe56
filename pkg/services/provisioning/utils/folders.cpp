/*
 * Finds a folder by its title or makes it, in one step that is repeated as a whole on a conflict.
 * Since each repeat starts with the lookup, it can find the folder that another server has just
 * made.
 */
#include "pkg/services/provisioning/utils/folders.h"

#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/provisioning/utils/conflicts.h"

namespace lumeris::provisioning::utils {
namespace {

using namespace lumeris::dashboards;

bool IsConflict(const Error& error) {
  return error.Is(ErrDashboardNameExistsInFolder) || error.Is(ErrDashboardUidExists) ||
         error.Is(ErrDashboardChangedElsewhere);
}

}  // namespace

Result<models::Folder> GetOrCreateFolder(const Context& ctx, DashboardProvisioningService& dashboards, int64_t orgID,
                                         std::string_view title, std::string_view uid) {
  const auto getOrCreate = [&]() -> Result<models::Folder> {
    Result<models::Folder> found = dashboards.GetFolderNamedLike(ctx, orgID, title);
    // Success and any failure but a missing folder both end here; only a missing one leads to a
    // save.
    if (!found.Is(ErrFolderNotFound)) {
      return found;
    }
    SaveDashboardDTO save{.OrgId = orgID, .Overwrite = true, .Dashboard = models::NewDashboardFolder(title)};
    save.Dashboard.SetUid(uid);
    // `TRY` hands a failed save out of the lambda, where `IsConflict` decides whether it is
    // repeated.
    return models::DashboardToFolder(TRY(dashboards.SaveFolderForProvisionedDashboards(ctx, save)));
  };
  Result<models::Folder> folder = utils::ApplyDespiteConflicts(ctx, getOrCreate, IsConflict);
  // Only a dashboard at the root is in the way.
  return folder.Is(ErrFolderNameSameAsDashboard)
             ? errors::New("got invalid response. expected folder, found dashboard", folder.Err())
             : std::move(folder);
}

}  // namespace lumeris::provisioning::utils
