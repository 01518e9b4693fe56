#include <poll.h>

#include <array>
#include <cerrno>

#include "base/os/error.h"
#include "base/tasks/activity.h"
#include "base/tasks/clock.h"
#include "base/tasks/thread_bell.h"
#include "base/tasks/wait.h"

namespace lumeris::tasks {

Result<short> WaitForDescriptor(const Context& ctx, int descriptor, short events, Instant deadline) {
  const os::Bell* bell = ctx.CanEnd() ? TRY(ThreadBell()) : nullptr;
  const Subscription wake = ctx.OnDone([bell] { bell->Ring(); });
  AboutToWait();
  const Activity waiting(Activity::Kind::Wait, "wait for I/O");

  while (true) {
    TRY(ctx.Check());
    const Duration left = std::max(deadline, Instant()) - Clock::System().Monotonic();
    const timespec timeout = left > 0s ? timespec{left / 1s, (left % 1s).count()} : timespec{};
    std::array<pollfd, 2> watched{{{descriptor, events, 0}, {bell != nullptr ? bell->GetDescriptor() : -1, POLLIN, 0}}};
    const int ready = ppoll(watched.data(), watched.size(), deadline == Never ? nullptr : &timeout, nullptr);
    if (ready < 0 && errno != EINTR) {
      return os::LastError("poll");
    }
    if (ready == 0 || watched[0].revents != 0) {
      return watched[0].revents;
    }
    // The bell may have rung for an earlier wait, so the context is asked again.
    if (watched[1].revents != 0) {
      bell->Silence();
    }
  }
}

}  // namespace lumeris::tasks
