#pragma once

#include <optional>

#include "base/tasks/clock.h"
#include "base/tasks/mutex.h"

namespace lumeris::statscollector {

/// A value that is dear to make, kept for an hour. Safe to use from any task.
template <class T>
class HourlyMemo {
 public:
  explicit HourlyMemo(const tasks::Clock& clock) : clock(clock) {}

  /// The kept value, or else what `make` returns; meanwhile other callers wait. A failure is not kept.
  template <class Make>
  Result<T> Get(const Context& ctx, const Make& make) {
    const auto lock = TRY(mutex.Lock(ctx));
    if (!value || clock.Since(memoized) >= std::chrono::hours(1)) {
      value = TRY(make());
      memoized = clock.Monotonic();
    }
    return *value;
  }

 private:
  const tasks::Clock& clock;
  tasks::Mutex mutex;
  std::optional<T> value;
  Instant memoized;
};

}  // namespace lumeris::statscollector
