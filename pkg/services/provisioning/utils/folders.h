#pragma once

#include <string_view>

#include "base/context/context.h"
#include "pkg/models/folder.h"

namespace lumeris::dashboards {
class DashboardProvisioningService;
}

namespace lumeris::provisioning::utils {

/// The folder of that title, or one that is named like it (`GetFolderNamedLike`). If there is none it is made, with
/// that uid or a new one. Fails with `ErrFolderNameSameAsDashboard` while a dashboard at the root has the title, and
/// with `ErrDashboardFolderTypeChange` while any has the uid.
Result<models::Folder> GetOrCreateFolder(const Context& ctx,
                                         lumeris::dashboards::DashboardProvisioningService& dashboards, int64_t orgID,
                                         std::string_view title, std::string_view uid = {});

}  // namespace lumeris::provisioning::utils
