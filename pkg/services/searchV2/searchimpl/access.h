#pragma once

#include "base/context/context.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::sqlstore {
class Store;
}
namespace lumeris::user {
class PermissionSet;
struct SignedInUser;
}  // namespace lumeris::user

namespace lumeris::searchV2 {

class ResourceFilter;

/// What of the organisation the user may read at this moment: nothing unless it is the user's current one.
Result<ResourceFilter> GetDashboardReadFilter(const Context& ctx, sqlstore::Store& store, const setting::Cfg& cfg,
                                              const user::SignedInUser& user, int64_t orgID);

/// Adds the column "allowed_actions" to the frame of a search's results: for each hit what the permissions allow on it
/// and, after that, on each data source of a dashboard. Without permissions (null) that is nothing.
void AddAllowedActionsField(data::Frame& results, const user::PermissionSet* permissions);

}  // namespace lumeris::searchV2
