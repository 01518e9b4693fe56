/*
 * Keeps a single due time and a timer set to it. The timer merely wakes the waiters; taking a tick
 * moves the due time on and sets the timer again.
 */
#include "base/tasks/ticker.h"

namespace lumeris::tasks {

Ticker::Ticker(Clock& clock, Duration period, LateTicks lateTicks)
    : clock(clock), lateTicks(lateTicks), timer(clock, [this] {
        const std::lock_guard lock(mutex);
        Changed();
      }) {
  Reset(period);
}

Result<Instant> Ticker::Wait(const Context& ctx) {
  TRY(ctx.Check());
  std::unique_lock lock(mutex);
  TRY(Await(ctx, lock, [this] { return IsReady(); }));

  const Instant tick = due;
  // With a period of 10s, a tick due at 10s and taken at 35s has missed 25 / 10 = 2 periods, so
  // the next is due at 10 + 20 + 10 = 40s. Catching up counts none as missed and goes on at 20s.
  const int64_t missed = lateTicks == LateTicks::CatchUp ? 0 : clock.Since(tick) / period;
  due = SaturatingAdd(tick + missed * period, period);
  timer.SetAt(due);
  return tick;
}

void Ticker::Reset(Duration newPeriod) {
  // A period of zero would also make the division in `Wait` impossible.
  if (newPeriod <= 0s) {
    errors::Fail("a ticker needs a positive period, not %v", newPeriod);
  }
  const std::lock_guard lock(mutex);
  period = newPeriod;
  due = SaturatingAdd(clock.Monotonic(), period);
  timer.SetAt(due);
}

}  // namespace lumeris::tasks
