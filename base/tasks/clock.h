#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

#include "base/time/duration.h"

namespace lumeris {
class Time;
}

namespace lumeris::tasks {

class Timer;

/// The one source of the time of day and of timers. Services that must be tested against time take a `Clock&`;
/// tests hand them a `testkit::ManualClock`. Safe to use from any thread.
class Clock {
 public:
  /// The machine's clock. Its timers fire on one thread, which is started by the first of them.
  static Clock& System();

  virtual ~Clock() = default;

  /// The time of day, in the local zone.
  virtual Time Now() const = 0;

  virtual Instant Monotonic() const = 0;

  Duration Since(Instant start) const { return Monotonic() - start; }

 protected:
  using Schedule = std::multimap<Instant, Timer*>;

  /// Called with `mutex` held after a timer was set.
  virtual void TimerWasSet(Instant due) = 0;

  /// Takes the earliest timer off the schedule and runs its callback, without the lock meanwhile.
  void FireFirst(std::unique_lock<std::mutex>& lock);

  mutable std::mutex mutex;
  Schedule schedule;

 private:
  friend class Timer;

  const Timer* firing = nullptr;
  std::thread::id firingThread;
  std::condition_variable fired;
};

/// `start` plus `delay`, or `Never` where that does not fit.
Instant SaturatingAdd(Instant start, Duration delay);

/// The system clock's reading `timeout` from now.
Instant DeadlineAfter(Duration timeout);

/// A one-shot timer that can be set again and again, and costs no thread while it waits.
///
/// All callbacks of a clock share one thread: they must be quick and must not wait. One that has real work to do hands
/// it to a `Group`. Once the timer is stopped or destroyed its callback is not running, unless the callback itself did
/// that.
class Timer {
 public:
  Timer(Clock& clock, std::function<void()> callback) : clock(clock), callback(std::move(callback)) {}
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;
  ~Timer() { Stop(); }

  /// Replaces an earlier setting.
  void Set(Duration delay);
  void SetAt(Instant due);

  void Stop();

 private:
  friend class Clock;

  void Unschedule();

  Clock& clock;
  std::function<void()> callback;
  bool scheduled = false;
  int stoppers = 0;
  Clock::Schedule::iterator place;
};

}  // namespace lumeris::tasks
