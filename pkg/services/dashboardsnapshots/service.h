#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/dashboardsnapshots/models.h"

namespace lumeris::dashboardsnapshots {

class Cleaner {
 public:
  virtual ~Cleaner() = default;

  /// Returns how many were deleted: none while [snapshots] snapshot_remove_expired is off.
  virtual Result<int64_t> DeleteExpiredSnapshots(const Context& ctx) = 0;
};

/// Snapshots of dashboards, which are encrypted in the database. Safe to use from any thread.
class Service : public Cleaner {
 public:
  virtual Result<DashboardSnapshot> CreateDashboardSnapshot(const Context& ctx,
                                                            const CreateDashboardSnapshotCommand& command) = 0;

  /// Also one that has expired. `ErrSnapshotNotFound` when there is none, or no key.
  virtual Result<DashboardSnapshot> GetDashboardSnapshot(const Context& ctx,
                                                         const GetDashboardSnapshotQuery& query) = 0;

  /// An unknown key is no error.
  virtual Result<> DeleteDashboardSnapshot(const Context& ctx, std::string_view deleteKey) = 0;

  /// The user's own in the current organisation; for its Admins, all of it; for anonymous visitors none.
  virtual Result<std::vector<DashboardSnapshotDTO>> SearchDashboardSnapshots(
      const Context& ctx, const GetDashboardSnapshotsQuery& query) = 0;
};

}  // namespace lumeris::dashboardsnapshots
