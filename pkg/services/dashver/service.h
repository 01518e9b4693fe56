#pragma once

#include <cstdint>

#include "base/context/context.h"

namespace lumeris::dashver {

class Service {
 public:
  virtual ~Service() = default;

  /// Deletes versions beyond the newest [dashboards] versions_to_keep of their dashboard, and answers how many.
  virtual Result<int64_t> DeleteExpired(const Context& ctx) = 0;
};

}  // namespace lumeris::dashver
