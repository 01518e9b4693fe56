#include "base/tasks/aligned_ticker.h"

#include <algorithm>

namespace lumeris::tasks {

AlignedTicker::AlignedTicker(Clock& clock, Duration interval)
    : clock(clock), interval(interval), timer(clock, [this] {
        const std::lock_guard lock(mutex);
        if (next - this->clock.Now() > this->interval) {
          next = FirstTick();
        }
        AwaitNext();
      }) {
  if (interval <= 0s) {
    errors::Fail("a ticker needs a positive interval, not %v", interval);
  }
  const std::lock_guard lock(mutex);
  next = FirstTick();
  AwaitNext();
}

Time AlignedTicker::FirstTick() const {
  const Time now = clock.Now();
  return now - Duration(now.UnixNano() % interval.count()) + interval;
}

Result<Time> AlignedTicker::Wait(const Context& ctx) {
  TRY(ctx.Check());
  std::unique_lock lock(mutex);
  TRY(Await(ctx, lock, [this] { return IsReady(); }));
  return Take();
}

std::optional<Time> AlignedTicker::Poll() {
  const std::lock_guard lock(mutex);
  return IsReady() ? std::optional(Take()) : std::nullopt;
}

Time AlignedTicker::Next() const {
  const std::lock_guard lock(mutex);
  return next;
}

Time AlignedTicker::Take() {
  const Time tick = next;
  next += interval;
  AwaitNext();
  return tick;
}

void AlignedTicker::AwaitNext() {
  const Instant reading = clock.Monotonic();
  const Duration left = next - clock.Now();
  due = left <= 0s;
  if (due) {
    Changed();
  } else {
    timer.SetAt(SaturatingAdd(reading, std::min(left, interval)));  // By then the clock may have been set.
  }
}

}  // namespace lumeris::tasks
