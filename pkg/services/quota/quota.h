#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/context/context.h"

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::quota {

/// On whose behalf an item is created.
struct ScopeParameters {
  int64_t OrgID = 0;
  int64_t UserID = 0;  ///< 0 for nobody in particular.
};

/// Limits on how many items of a kind may exist. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Whether one more item of the target ("org", "user", "dashboard", ...) would exceed a limit of the server, of the
  /// caller's organisation or of the caller. Always false while quotas are switched off.
  virtual Result<bool> QuotaReached(const models::ReqContext& context, std::string_view target) = 0;

  /// The same outside a request. Without parameters only the server's limit counts. An unknown target is
  /// `models::ErrInvalidQuotaTarget`. Nothing is reserved: two callers may both pass and then exceed the limit.
  virtual Result<bool> CheckQuotaReached(const Context& ctx, std::string_view target,
                                         const std::optional<ScopeParameters>& parameters) = 0;

  /// For a transaction, with its context, after it has added items: whether there are more of the target than a limit
  /// admits. Takes and fails like `CheckQuotaReached`.
  virtual Result<bool> CheckQuotaExceeded(const Context& ctx, std::string_view target,
                                          const std::optional<ScopeParameters>& parameters) = 0;
};

}  // namespace lumeris::quota
