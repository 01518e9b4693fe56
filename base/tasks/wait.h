#pragma once

#include <condition_variable>
#include <mutex>

#include "base/context/context.h"

namespace lumeris::tasks {

class Clock;

/// Told when its thread is about to wait. An event loop uses it to find another leader first.
class WaitObserver {
 public:
  virtual void AboutToWait() = 0;

 protected:
  ~WaitObserver() = default;
};

/// Sets the calling thread's observer, or none, and returns the one before.
WaitObserver* ObserveWaits(WaitObserver* observer);

/// Comes before everything that may block for long. The waits of base/ call it themselves.
void AboutToWait();

/// Waits on `changed` until `ready()` holds or the context ends; readiness wins when both are so.
/// `lock` is held on entry, whenever `ready` is asked, and on return.
Result<> WaitUntil(const Context& ctx, std::unique_lock<std::mutex>& lock, std::condition_variable& changed,
                   const std::function<bool()>& ready);

/// Waits until the context ends, and returns why it did.
Error WaitForEnd(const Context& ctx);

/// Waits for `duration`; fails when the context ends first.
Result<> Sleep(const Context& ctx, Duration duration);
Result<> Sleep(const Context& ctx, Clock& clock, Duration duration);

/// Waits until a file descriptor is ready for one of `events` (POLLIN, POLLOUT...) and returns those that occurred,
/// or 0 when `deadline` came first. Fails when the context ends.
Result<short> WaitForDescriptor(const Context& ctx, int descriptor, short events, Instant deadline = Never);

}  // namespace lumeris::tasks
