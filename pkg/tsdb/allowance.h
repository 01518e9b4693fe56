#pragma once

#include <atomic>
#include <memory>

#include "base/tasks/mutex.h"

namespace lumeris::tsdb {

inline constexpr errors::Named ErrTooMuchData{"too much test data requested"};
inline constexpr errors::Named ErrNoPlace{"no place is free"};

/// The memory that back ends which make their data up may take for one request. A few bytes of a query can ask for any
/// amount, one request may cause any number of calls, and any number of requests may come at once. Expressions that
/// compute far more points than they were given take shared points, or a place.
class Allowance {
 public:
  Allowance() = default;
  Allowance(const Allowance&) = delete;
  Allowance& operator=(const Allowance&) = delete;
  ~Allowance();

  /// Fails with `ErrTooMuchData` once the request has had 256 MiB. Beyond the first MiB it needs a place.
  Result<> Take(const Context& ctx, int64_t bytes);

  /// Waits for one of the server's four places, which the request keeps until the end. It never takes a second one.
  /// Fails when the context ends first.
  Result<> TakePlace(const Context& ctx);

  /// For a request whose expressions hold `held` points. Waits until a million of the ten million points that all
  /// requests share are free, and takes them at once. Beyond a million the request gives them back and takes a place,
  /// with which it needs no points. Fails with `ErrNoPlace` when it would have to wait for that: the caller drops what
  /// it has computed before it calls `TakePlace`, or all those who wait could fill the memory.
  Result<> TakePoints(const Context& ctx, size_t held);

  /// Gives back the points beyond `held`. The request keeps the others until the end, or until it has to wait again.
  void KeepPoints(size_t held);

 private:
  std::atomic<int64_t> taken = 0;
  tasks::Mutex queuing;
  std::atomic<bool> hasPlace = false;
  std::atomic<size_t> points = 0;
};

inline constexpr ContextKey<std::shared_ptr<Allowance>> AllowanceKey;

/// The allowance of the request that `ctx` belongs to, or else a new one.
inline std::shared_ptr<Allowance> AllowanceOf(const Context& ctx) {
  const std::shared_ptr<Allowance>* shared = ctx.Value(AllowanceKey);
  return shared != nullptr ? *shared : std::make_shared<Allowance>();
}

/// For all calls that one request causes. Keep it until the answer is written, because the data is there until then.
inline Context WithAllowance(const Context& ctx) {
  return ctx.With(AllowanceKey, AllowanceOf(ctx));
}

}  // namespace lumeris::tsdb
