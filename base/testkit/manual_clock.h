#pragma once

#include "base/tasks/clock.h"
#include "base/time/time.h"

namespace lumeris::testkit {

/// A clock that moves only when the test says so.
class ManualClock final : public tasks::Clock {
 public:
  /// Starts at 2024-01-02 03:04:05 UTC.
  ManualClock();
  explicit ManualClock(Time start) : start(start) {}

  Time Now() const override;
  Instant Monotonic() const override;

  /// Moves forward, and runs the timers that fall due on the way, each at its own time, on the calling thread.
  void Advance(Duration span);

  /// Sets the time of day alone, as an administrator does.
  void Adjust(Duration by);

  /// Waits until at least `count` timers are set: how a test knows that another task has begun to wait.
  void AwaitTimers(size_t count);

 private:
  void TimerWasSet(Instant) override { timersChanged.notify_all(); }

  Time start;
  Instant now;
  std::condition_variable timersChanged;
};

}  // namespace lumeris::testkit
