#include "base/tasks/clock.h"

#include "base/errors/guard.h"
#include "base/tasks/thread.h"
#include "base/time/time.h"

namespace lumeris::tasks {
namespace {

class SystemClock final : public Clock {
 public:
  Time Now() const override {
    const Duration sinceEpoch = std::chrono::system_clock::now().time_since_epoch();
    return Time::FromUnix(sinceEpoch / 1s, (sinceEpoch % 1s).count()).In(Zone::Local());
  }

  Instant Monotonic() const override { return std::chrono::steady_clock::now(); }

 private:
  void TimerWasSet(Instant due) override {
    if (!started) {
      StartThread("timers", [this] { Run(); }).detach();
      started = true;
    }
    // Most timers are time-outs that are stopped long before they are due; those need not wake anybody.
    if (due < wakeAt) {
      wakeAt = due;
      changed.notify_one();
    }
  }

  [[noreturn]] void Run() {
    std::unique_lock lock(mutex);
    while (true) {
      wakeAt = schedule.empty() ? Never : schedule.begin()->first;
      if (wakeAt <= Monotonic()) {
        FireFirst(lock);
      } else if (wakeAt == Never) {
        changed.wait(lock);
      } else {
        changed.wait_until(lock, Instant(wakeAt));
      }
    }
  }

  bool started = false;
  Instant wakeAt = Never;
  std::condition_variable changed;
};

}  // namespace

Clock& Clock::System() {
  // Never destroyed: its thread runs until the process ends.
  static Clock* const clock = new SystemClock;
  return *clock;
}

void Clock::FireFirst(std::unique_lock<std::mutex>& lock) {
  Timer& timer = *schedule.begin()->second;
  timer.Unschedule();
  firing = &timer;
  firingThread = std::this_thread::get_id();
  {
    // A copy, since the callback may destroy its timer.
    const std::function<void()> callback = timer.callback;
    lock.unlock();
    LogIfCaught("Timer failed hard", errors::Guard(callback));
  }
  lock.lock();
  firing = nullptr;
  fired.notify_all();
}

Instant SaturatingAdd(Instant start, Duration delay) {
  return delay >= Never - start ? Never : start + delay;
}

Instant DeadlineAfter(Duration timeout) {
  return SaturatingAdd(Clock::System().Monotonic(), timeout);
}

void Timer::Set(Duration delay) {
  SetAt(SaturatingAdd(clock.Monotonic(), delay));
}

void Timer::SetAt(Instant due) {
  const std::lock_guard lock(clock.mutex);
  if (stoppers > 0) {
    return;  // Its own callback is setting it again while somebody waits for it to stop.
  }
  Unschedule();
  place = clock.schedule.emplace(due, this);
  scheduled = true;
  clock.TimerWasSet(due);
}

void Timer::Stop() {
  std::unique_lock lock(clock.mutex);
  Unschedule();
  while (clock.firing == this && clock.firingThread != std::this_thread::get_id()) {
    ++stoppers;
    clock.fired.wait(lock);
    --stoppers;
  }
}

void Timer::Unschedule() {
  if (scheduled) {
    clock.schedule.erase(place);
    scheduled = false;
  }
}

}  // namespace lumeris::tasks
