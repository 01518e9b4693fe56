#pragma once

#include <sys/epoll.h>

#include <cstdint>
#include <vector>

#include "base/context/context.h"
#include "base/os/descriptor.h"

namespace lumeris::net {

/// Waits for any of several descriptors. Only for the .cpp files of base/net.
class Poller {
 public:
  struct Event {
    uint64_t Token;
    uint32_t Flags;  ///< EPOLLIN and its kin.
  };

  static Result<Poller> Open();

  /// Starts to watch the descriptor, or changes what for. Its events will carry `token`.
  Result<> Watch(int watched, uint32_t flags, uint64_t token) const;
  void Forget(int watched) const;

  /// What has happened; nothing when the deadline came first.
  Result<std::vector<Event>> Wait(const Context& ctx, Instant deadline) const;
  /// Appends what has happened, waiting as long as that takes. Tells no wait observer.
  void WaitInto(std::vector<Event>& events) const { Collect(events, -1); }

 private:
  explicit Poller(os::Descriptor descriptor) : descriptor(std::move(descriptor)) {}
  void Collect(std::vector<Event>& events, int timeoutMilliseconds) const;

  os::Descriptor descriptor;
};

}  // namespace lumeris::net
