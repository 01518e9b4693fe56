#include "base/net/poller.h"

#include <poll.h>

#include <array>
#include <cerrno>

#include "base/os/error.h"
#include "base/tasks/activity.h"
#include "base/tasks/wait.h"

namespace lumeris::net {

Result<Poller> Poller::Open() {
  const int descriptor = epoll_create1(EPOLL_CLOEXEC);
  if (descriptor < 0) {
    return os::LastError("epoll_create");
  }
  return Poller(os::Descriptor(descriptor));
}

Result<> Poller::Watch(int watched, uint32_t flags, uint64_t token) const {
  epoll_event event{flags, {.u64 = token}};
  if (epoll_ctl(descriptor.Get(), EPOLL_CTL_ADD, watched, &event) == 0 ||
      (errno == EEXIST && epoll_ctl(descriptor.Get(), EPOLL_CTL_MOD, watched, &event) == 0)) {
    return {};
  }
  return os::LastError("epoll_ctl");
}

void Poller::Forget(int watched) const {
  epoll_ctl(descriptor.Get(), EPOLL_CTL_DEL, watched, nullptr);
}

Result<std::vector<Poller::Event>> Poller::Wait(const Context& ctx, Instant deadline) const {
  TRY(tasks::WaitForDescriptor(ctx, descriptor.Get(), POLLIN, deadline));
  std::vector<Event> events;
  Collect(events, 0);
  return events;
}

void Poller::Collect(std::vector<Event>& events, int timeoutMilliseconds) const {
  std::array<epoll_event, 64> batch;
  const int count = tasks::SystemCall(
      "epoll_wait", [&] { return epoll_wait(descriptor.Get(), batch.data(), batch.size(), timeoutMilliseconds); });
  for (int i = 0; i < count; i++) {
    events.push_back({batch[i].data.u64, batch[i].events});
  }
}

}  // namespace lumeris::net
