#pragma once

#include <string_view>

#include "base/errors/result.h"

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::quota {

/// Limits on how many items of a kind may exist. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Whether one more item of the target ("org", "user", "dashboard", ...) would exceed a limit of the server, of the
  /// caller's organisation or of the caller. Always false while quotas are switched off.
  virtual Result<bool> QuotaReached(const models::ReqContext& context, std::string_view target) = 0;
};

}  // namespace lumeris::quota
