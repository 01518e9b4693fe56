#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/net/forwarding_conn.h"
#include "base/tasks/clock.h"

namespace lumeris::net {

class Socket;

/// A socket whose `Write` never waits: what the peer has no room for stays here as a backlog, so that a peer that does
/// not read costs no thread. TLS goes on top of it. Safe to use from any thread.
///
/// Nothing bounds the backlog but backpressure: the writers hold still while there is one. Its owner, usually a
/// `Watcher`, calls `Deliver` when the socket is writable, and by `NextLook` at the latest.
class Outbox final : public ForwardingConn {
 public:
  /// `socket` is as `Dial` or a `Listener` made it. When the peer takes no byte of a backlog for as long as `timeout`,
  /// delivery fails with `ErrTimeout`; zero is no limit.
  explicit Outbox(std::unique_ptr<Conn> socket, Duration timeout = {},
                  const tasks::Clock& clock = tasks::Clock::System());

  Result<> Write(const Context& ctx, std::string_view bytes) override;
  /// Takes no input while the backlog is large, for TLS answers some of what it reads by itself.
  Result<size_t> Read(const Context& ctx, std::span<char> buffer) override;
  Result<size_t> ReadNow(std::span<char> buffer) override;
  /// Drops the backlog.
  void CloseWrite() override;

  bool HasBacklog() const { return backlogSize > 0; }
  size_t BacklogSize() const { return backlogSize; }
  /// Sends as much of the backlog as there is room for.
  Result<> Deliver();
  /// Delivers until no backlog is left.
  Result<> Drain(const Context& ctx);
  /// A time of the system's clock, or `Never`.
  Instant NextLook() const;

  /// Holds on to something until the socket has taken all that was written so far, or the connection is destroyed.
  void KeepUntilSent(std::shared_ptr<const void> thing);

  /// Whether `Write` may leave a backlog. If not, it waits like that of any connection, and needs no `Deliver`.
  void SetKeeping(bool wanted) { keeping = wanted; }

 private:
  struct KeptUntilSent {
    uint64_t End = 0;  ///< Once `delivered` reaches this, it may go.
    std::shared_ptr<const void> Thing;
  };

  Outbox(Socket& socket, std::unique_ptr<Conn>& owner, Duration timeout, const tasks::Clock& clock);

  Socket& socket;
  const Duration timeout;
  const tasks::Clock& clock;
  std::atomic<bool> keeping = true;
  std::atomic<size_t> backlogSize = 0;

  std::mutex mutex;
  std::string kept;  // Its last `backlogSize` bytes are the backlog.
  Instant lastTaken;
  uint64_t delivered = 0;  // Bytes of all backlogs so far.
  std::vector<KeptUntilSent> keptUntilSent;
};

}  // namespace lumeris::net
