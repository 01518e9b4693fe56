#include "base/net/poller.h"

#include <poll.h>
#include <sys/epoll.h>

#include <array>
#include <cerrno>

#include "base/os/descriptor.h"
#include "base/os/error.h"
#include "base/tasks/activity.h"
#include "base/tasks/wait.h"

namespace lumeris::net {

struct Poller::System {
  os::Descriptor Epoll;
};

Poller::Poller(std::unique_ptr<System> system) : system(std::move(system)) {}
Poller::Poller(Poller&&) noexcept = default;
Poller::~Poller() = default;

Result<Poller> Poller::Open() {
  const int descriptor = epoll_create1(EPOLL_CLOEXEC);
  if (descriptor < 0) {
    return os::LastError("epoll_create");
  }
  return Poller(std::make_unique<System>(os::Descriptor(descriptor)));
}

Result<> Poller::Watch(int watched, uint32_t flags, uint64_t token) const {
  const uint32_t events = ((flags & Input) != 0 ? EPOLLIN | EPOLLRDHUP : 0U) | ((flags & Output) != 0 ? EPOLLOUT : 0U) |
                          ((flags & Changes) != 0 ? EPOLLET : 0U) | ((flags & Once) != 0 ? EPOLLONESHOT : 0U);
  epoll_event event{events, {.u64 = token}};
  if (epoll_ctl(system->Epoll.Get(), EPOLL_CTL_ADD, watched, &event) == 0 ||
      (errno == EEXIST && epoll_ctl(system->Epoll.Get(), EPOLL_CTL_MOD, watched, &event) == 0)) {
    return {};
  }
  return os::LastError("epoll_ctl");
}

void Poller::Forget(int watched) const {
  epoll_ctl(system->Epoll.Get(), EPOLL_CTL_DEL, watched, nullptr);
}

Result<std::vector<Poller::Event>> Poller::Wait(const Context& ctx, Instant deadline) const {
  TRY(tasks::WaitForDescriptor(ctx, system->Epoll.Get(), POLLIN, deadline));
  std::vector<Event> events;
  Collect(events, 0);
  return events;
}

void Poller::Collect(std::vector<Event>& events, int timeoutMilliseconds) const {
  std::array<epoll_event, 64> batch;
  const int count = tasks::SystemCall(
      "epoll_wait", [&] { return epoll_wait(system->Epoll.Get(), batch.data(), batch.size(), timeoutMilliseconds); });
  for (int i = 0; i < count; i++) {
    const uint32_t flags = batch[i].events;
    events.push_back({.Token = batch[i].data.u64,
                      .HasInput = (flags & ~EPOLLOUT) != 0,
                      .IsWritable = (flags & EPOLLOUT) != 0,
                      .PeerHasLeft = (flags & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) != 0});
  }
}

}  // namespace lumeris::net
