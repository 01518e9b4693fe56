#include "base/testkit/manual_clock.h"

namespace lumeris::testkit {

ManualClock::ManualClock() : ManualClock(Time::FromUnix(1704164645, 0).UTC()) {}

Time ManualClock::Now() const {
  const std::lock_guard lock(mutex);
  return start + now.time_since_epoch();
}

Instant ManualClock::Monotonic() const {
  const std::lock_guard lock(mutex);
  return now;
}

void ManualClock::Advance(Duration span) {
  std::unique_lock lock(mutex);
  const Instant end = now + span;
  while (!schedule.empty() && schedule.begin()->first <= end) {
    now = std::max(now, schedule.begin()->first);
    FireFirst(lock);
  }
  now = end;
}

void ManualClock::Adjust(Duration by) {
  const std::lock_guard lock(mutex);
  start += by;
}

void ManualClock::AwaitTimers(size_t count) {
  std::unique_lock lock(mutex);
  if (!timersChanged.wait_for(lock, 1min, [&] { return schedule.size() >= count; })) {
    errors::Fail("%d timers are set after a minute, and not %d", schedule.size(), count);
  }
}

}  // namespace lumeris::testkit
