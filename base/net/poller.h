#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/context/context.h"

namespace lumeris::net {

/// Waits for any of several descriptors. Only for the .cpp files of base/net.
class Poller {
 public:
  // What to watch for. An end of the peer counts as input.
  static constexpr uint32_t Input = 1;
  static constexpr uint32_t Output = 2;
  static constexpr uint32_t Changes = 4;  ///< Edge-triggered: reports each change once, and the state at the start.
  static constexpr uint32_t Once = 8;     ///< Reports the first event only.

  struct Event {
    uint64_t Token = 0;
    bool HasInput = false;
    bool IsWritable = false;
    bool PeerHasLeft = false;  ///< Or has finished sending.
  };

  static Result<Poller> Open();
  Poller(Poller&&) noexcept;
  ~Poller();

  /// Starts to watch the descriptor, or changes what for. Its events will carry `token`.
  Result<> Watch(int watched, uint32_t flags, uint64_t token) const;
  void Forget(int watched) const;

  /// What has happened; nothing when the deadline came first.
  Result<std::vector<Event>> Wait(const Context& ctx, Instant deadline) const;
  /// Appends what has happened, waiting as long as that takes. Tells no wait observer.
  void WaitInto(std::vector<Event>& events) const { Collect(events, -1); }

 private:
  struct System;

  explicit Poller(std::unique_ptr<System> system);
  void Collect(std::vector<Event>& events, int timeoutMilliseconds) const;

  std::unique_ptr<System> system;
};

}  // namespace lumeris::net
