#include "base/tasks/wait.h"

#include <utility>

#include "base/tasks/activity.h"
#include "base/tasks/clock.h"
#include "base/tasks/signal.h"

namespace lumeris::tasks {
namespace {

thread_local WaitObserver* currentObserver = nullptr;

}  // namespace

WaitObserver* ObserveWaits(WaitObserver* observer) {
  return std::exchange(currentObserver, observer);
}

void AboutToWait() {
  if (currentObserver != nullptr) {
    currentObserver->AboutToWait();
  }
}

Result<> WaitUntil(const Context& ctx, std::unique_lock<std::mutex>& lock, std::condition_variable& changed,
                   const std::function<bool()>& ready) {
  std::mutex& mutex = *lock.mutex();
  while (!ready()) {
    TRY(ctx.Check());

    // The callback takes the mutex, so the subscription begins and ends without it.
    lock.unlock();
    AboutToWait();
    {
      const Activity waiting(Activity::Kind::Wait, "wait");
      const Subscription wake = ctx.OnDone([&] {
        const std::lock_guard held(mutex);
        changed.notify_all();
      });
      lock.lock();
      changed.wait(lock, [&] { return ready() || ctx.IsDone(); });
      lock.unlock();
    }
    lock.lock();
  }
  return {};
}

Error WaitForEnd(const Context& ctx) {
  return Signal().Wait(ctx).Err();
}

Result<> Sleep(const Context& ctx, Duration duration) {
  return Sleep(ctx, Clock::System(), duration);
}

Result<> Sleep(const Context& ctx, Clock& clock, Duration duration) {
  TRY(ctx.Check());
  Signal elapsed;
  Timer timer(clock, [&] { elapsed.Set(); });
  timer.Set(duration);
  return elapsed.Wait(ctx);
}

}  // namespace lumeris::tasks
