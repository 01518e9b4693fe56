#pragma once

#include <cstdint>

#include "base/context/context.h"

namespace lumeris::image {

class DeleteExpiredService {
 public:
  virtual ~DeleteExpiredService() = default;

  /// Deletes the alert images whose time has passed, and returns how many.
  virtual Result<int64_t> DeleteExpired(const Context& ctx) = 0;
};

}  // namespace lumeris::image
