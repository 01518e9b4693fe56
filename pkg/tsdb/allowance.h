#pragma once

#include <atomic>
#include <memory>

#include "base/context/context.h"

namespace lumeris::tsdb {

/// The bytes that back ends which make their data up may still take for one request. A few bytes of a query can ask for
/// any amount, and one request may cause any number of calls.
using Allowance = std::shared_ptr<std::atomic<int64_t>>;

inline constexpr ContextKey<Allowance> AllowanceKey;

/// The allowance of the request that `ctx` belongs to, or else a new one.
inline Allowance AllowanceOf(const Context& ctx) {
  constexpr int64_t Bytes = int64_t{256} << 20;
  const Allowance* shared = ctx.Value(AllowanceKey);
  return shared != nullptr ? *shared : std::make_shared<std::atomic<int64_t>>(Bytes);
}

/// For all calls that one request causes.
inline Context WithAllowance(const Context& ctx) {
  return ctx.With(AllowanceKey, AllowanceOf(ctx));
}

}  // namespace lumeris::tsdb
