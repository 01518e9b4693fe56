#include <winsock2.h>

#include <algorithm>
#include <array>

#include "base/os/error.h"
#include "base/tasks/activity.h"
#include "base/tasks/clock.h"
#include "base/tasks/thread_bell.h"
#include "base/tasks/wait.h"

namespace lumeris::tasks {

/// Closing a socket ends no poll of it here. So a wait without a deadline ends now and then as if it had one: whoever
/// waits for a socket then looks at it again.
Result<short> WaitForDescriptor(const Context& ctx, int descriptor, short events, Instant deadline) {
  constexpr Duration Longest = 1s;
  const os::Bell* bell = TRY(ThreadBell());
  const Subscription wake = ctx.OnDone([bell] { bell->Ring(); });
  AboutToWait();
  const Activity waiting(Activity::Kind::Wait, "wait for I/O");

  while (true) {
    TRY(ctx.Check());
    const Duration left = deadline == Never ? Longest : deadline - Clock::System().Monotonic();
    const auto timeout = std::chrono::ceil<std::chrono::milliseconds>(std::clamp(left, Duration(), Longest));
    std::array<WSAPOLLFD, 2> watched{
        {{static_cast<SOCKET>(descriptor), events, 0}, {static_cast<SOCKET>(bell->GetDescriptor()), POLLIN, 0}}};
    const int ready = WSAPoll(watched.data(), watched.size(), static_cast<int>(timeout.count()));
    if (ready < 0) {
      return os::LastError("poll");
    }
    if (ready == 0 || watched[0].revents != 0) {
      return watched[0].revents;
    }
    bell->Silence();
  }
}

}  // namespace lumeris::tasks
