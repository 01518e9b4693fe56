#pragma once

#include <cstdint>

#include "base/context/context.h"

namespace lumeris::dashboardsnapshots {

class Service {
 public:
  virtual ~Service() = default;

  /// Answers how many were deleted: none while [snapshots] snapshot_remove_expired is off.
  virtual Result<int64_t> DeleteExpiredSnapshots(const Context& ctx) = 0;
};

}  // namespace lumeris::dashboardsnapshots
