#include "base/tasks/wait.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <array>
#include <cerrno>
#include <utility>

#include "base/os/descriptor.h"
#include "base/os/error.h"
#include "base/tasks/activity.h"
#include "base/tasks/clock.h"
#include "base/tasks/signal.h"

namespace lumeris::tasks {
namespace {

thread_local WaitObserver* currentObserver = nullptr;

/// The descriptor through which the end of a context interrupts this thread's poll.
Result<int> ThreadWaker() {
  thread_local os::Descriptor waker;
  if (!waker) {
    waker = os::Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  }
  if (!waker) {
    return os::LastError("eventfd");
  }
  return waker.Get();
}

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

Result<short> WaitForDescriptor(const Context& ctx, int descriptor, short events, Instant deadline) {
  const int waker = ctx.CanEnd() ? TRY(ThreadWaker()) : -1;
  const Subscription wake = ctx.OnDone([waker] { eventfd_write(waker, 1); });
  AboutToWait();
  const Activity waiting(Activity::Kind::Wait, "wait for I/O");

  while (true) {
    TRY(ctx.Check());
    const Duration left = std::max(deadline, Instant()) - Clock::System().Monotonic();
    const timespec timeout = left > 0s ? timespec{left / 1s, (left % 1s).count()} : timespec{};
    std::array<pollfd, 2> watched{{{descriptor, events, 0}, {waker, POLLIN, 0}}};
    const int ready = ppoll(watched.data(), watched.size(), deadline == Never ? nullptr : &timeout, nullptr);
    if (ready < 0 && errno != EINTR) {
      return os::LastError("poll");
    }
    if (ready == 0 || watched[0].revents != 0) {
      return watched[0].revents;
    }
    // Possibly left over from an earlier wait, so the context is asked again.
    if (eventfd_t count = 0; watched[1].revents != 0) {
      eventfd_read(waker, &count);
    }
  }
}

}  // namespace lumeris::tasks
