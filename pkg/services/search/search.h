#pragma once

#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/permission.h"
#include "pkg/models/search_hit.h"

namespace lumeris::dashboards {
struct SortOption;
}

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::search {

/// Zero and empty fields don't filter. The search is always in the user's current organisation.
struct Query {
  std::string Title;
  std::vector<std::string> Tags;
  const user::SignedInUser* SignedInUser = nullptr;  ///< Never null; outlives the call.
  int64_t Limit = 0;
  int64_t Page = 0;
  bool IsStarred = false;
  std::string Type;  ///< One of those in searchstore/filters.h.
  std::vector<std::string> DashboardUIDs;
  std::vector<int64_t> DashboardIds;
  std::vector<int64_t> FolderIds;
  models::PermissionType Permission = models::PermissionType::None;  ///< The least that the user must have.
  std::string Sort;                                                  ///< The name of a sort option.
};

/// The search for dashboards and folders. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// With the user's stars. Without a sort option folders come first, then all by title, with sorted tags.
  virtual Result<models::HitList> SearchHandler(const Context& ctx, const Query& query) = 0;

  /// In the order in which they are offered.
  virtual std::vector<dashboards::SortOption> SortOptions() const = 0;
};

}  // namespace lumeris::search
