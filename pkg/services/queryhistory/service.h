#pragma once

#include <cstdint>

#include "base/context/context.h"

namespace lumeris::queryhistory {

class Service {
 public:
  virtual ~Service() = default;

  /// Deletes entries without a star that were made at or before that Unix time, and answers how many.
  virtual Result<int64_t> DeleteStaleQueriesInQueryHistory(const Context& ctx, int64_t olderThan) = 0;

  /// Deletes the oldest of what is beyond the limit, and answers how many: stars, or else entries without a star.
  virtual Result<int64_t> EnforceRowLimitInQueryHistory(const Context& ctx, int64_t limit, bool starred) = 0;
};

}  // namespace lumeris::queryhistory
