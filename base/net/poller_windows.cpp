#include <winsock2.h>

#include <map>
#include <mutex>

#include "base/net/poller.h"
#include "base/os/descriptor.h"
#include "base/os/error.h"
#include "base/tasks/activity.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::net {
namespace {

constexpr long InputEvents = FD_READ | FD_ACCEPT | FD_CLOSE;
constexpr long OutputEvents = FD_WRITE | FD_CONNECT;

}  // namespace

/// All sockets share one event object. Winsock records what happens on each, and records it again only after the call
/// that has taken the input or found no room. `Changes` asks for just that, and sockets without it miss nothing either.
struct Poller::System {
  struct Watched {
    uint32_t flags;
    uint64_t token;
  };

  HANDLE Changed() const { return reinterpret_cast<HANDLE>(static_cast<intptr_t>(changed.Get())); }

  os::Descriptor changed;
  std::mutex mutex;
  std::map<int, Watched> sockets;
};

Poller::Poller(std::unique_ptr<System> system) : system(std::move(system)) {}
Poller::Poller(Poller&&) noexcept = default;
Poller::~Poller() = default;

Result<Poller> Poller::Open() {
  HANDLE event = WSACreateEvent();
  if (event == WSA_INVALID_EVENT) {
    return os::LastError("WSACreateEvent");
  }
  auto system = std::make_unique<System>();
  system->changed = os::Descriptor(static_cast<int>(reinterpret_cast<intptr_t>(event)));
  return Poller(std::move(system));
}

Result<> Poller::Watch(int watched, uint32_t flags, uint64_t token) const {
  const long events = ((flags & Input) != 0 ? InputEvents : 0) | ((flags & Output) != 0 ? OutputEvents : 0);
  const std::lock_guard lock(system->mutex);
  if (WSAEventSelect(static_cast<SOCKET>(watched), system->Changed(), events) != 0) {
    return os::LastError("WSAEventSelect");
  }
  system->sockets.insert_or_assign(watched, System::Watched{flags, token});
  return {};
}

void Poller::Forget(int watched) const {
  const std::lock_guard lock(system->mutex);
  WSAEventSelect(static_cast<SOCKET>(watched), nullptr, 0);
  system->sockets.erase(watched);
}

Result<std::vector<Poller::Event>> Poller::Wait(const Context& ctx, Instant deadline) const {
  const Subscription wake = ctx.OnDone([this] { WSASetEvent(system->Changed()); });
  tasks::AboutToWait();
  const tasks::Activity waiting(tasks::Activity::Kind::Wait, "wait for I/O");
  std::vector<Event> events;
  while (true) {
    TRY(ctx.Check());
    const Duration left = deadline == Never ? 1h : std::max(deadline - tasks::Clock::System().Monotonic(), Duration());
    Collect(events,
            static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(std::min<Duration>(left, 1h)).count()));
    if (!events.empty() || left <= 0s) {
      return events;
    }
  }
}

void Poller::Collect(std::vector<Event>& events, int timeoutMilliseconds) const {
  HANDLE changed = system->Changed();
  WSAWaitForMultipleEvents(1, &changed, FALSE, timeoutMilliseconds < 0 ? WSA_INFINITE : timeoutMilliseconds, FALSE);
  WSAResetEvent(changed);  // Before the look: what happens from now on sets it again.
  const std::lock_guard lock(system->mutex);
  for (auto entry = system->sockets.begin(); entry != system->sockets.end();) {
    const auto& [number, watched] = *entry;
    const auto socket = static_cast<SOCKET>(number);
    WSANETWORKEVENTS happened{};
    if (WSAEnumNetworkEvents(socket, nullptr, &happened) != 0 || happened.lNetworkEvents == 0) {
      ++entry;
      continue;
    }
    events.push_back({.Token = watched.token,
                      .HasInput = (happened.lNetworkEvents & InputEvents) != 0,
                      .IsWritable = (happened.lNetworkEvents & OutputEvents) != 0,
                      .PeerHasLeft = (happened.lNetworkEvents & FD_CLOSE) != 0});
    if ((watched.flags & Once) != 0) {
      WSAEventSelect(socket, nullptr, 0);
      entry = system->sockets.erase(entry);
    } else {
      ++entry;
    }
  }
}

}  // namespace lumeris::net
