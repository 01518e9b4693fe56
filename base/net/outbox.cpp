#include "base/net/outbox.h"

#include <poll.h>

#include "base/net/errors.h"
#include "base/net/socket.h"
#include "base/tasks/wait.h"

namespace lumeris::net {
namespace {

constexpr size_t LargeBacklog = 1 << 20;

/// The system calls a socket writable only when it has much room. Only trying shows that a slow peer has made a little.
constexpr int LooksPerTimeout = 20;

}  // namespace

Outbox::Outbox(std::unique_ptr<Conn> socket, Duration timeout, const tasks::Clock& clock)
    : Outbox(dynamic_cast<Socket&>(*socket), socket, timeout, clock) {}

Outbox::Outbox(Socket& socket, std::unique_ptr<Conn>& owner, Duration timeout, const tasks::Clock& clock)
    : ForwardingConn(std::move(owner)), socket(socket), timeout(timeout), clock(clock) {}

Result<> Outbox::Write(const Context& ctx, std::string_view bytes) {
  if (!keeping) {
    TRY(Drain(ctx));
    return socket.Write(ctx, bytes);
  }
  const std::lock_guard lock(mutex);
  if (!HasBacklog()) {
    bytes.remove_prefix(TRY(socket.WriteNow(bytes)));
    if (bytes.empty()) {
      return {};
    }
    lastTaken = clock.Monotonic();
  }
  kept.erase(0, kept.size() - backlogSize);
  kept += bytes;
  backlogSize = kept.size();
  return {};
}

Result<size_t> Outbox::Read(const Context& ctx, std::span<char> buffer) {
  if (backlogSize > LargeBacklog) {
    TRY(Drain(ctx));
  }
  return socket.Read(ctx, buffer);
}

Result<size_t> Outbox::ReadNow(std::span<char> buffer) {
  return backlogSize > LargeBacklog ? ErrWouldBlock : socket.ReadNow(buffer);
}

void Outbox::CloseWrite() {
  const std::lock_guard lock(mutex);
  kept.clear();
  backlogSize = 0;
  socket.CloseWrite();
}

Result<> Outbox::Deliver() {
  if (!HasBacklog()) {
    return {};
  }
  const std::lock_guard lock(mutex);
  const size_t count = TRY(socket.WriteNow(std::string_view(kept).substr(kept.size() - backlogSize)));
  backlogSize -= count;
  delivered += count;
  std::erase_if(keptUntilSent, [&](const KeptUntilSent& entry) { return entry.End <= delivered; });
  if (!HasBacklog()) {
    std::string().swap(kept);
  } else if (count > 0) {
    lastTaken = clock.Monotonic();
  } else if (timeout > 0s && clock.Since(lastTaken) >= timeout) {
    return socket.Failure("write", ErrTimeout);
  }
  return {};
}

Result<> Outbox::Drain(const Context& ctx) {
  while (HasBacklog()) {
    TRY_OR(tasks::WaitForDescriptor(ctx, Descriptor(), POLLOUT, NextLook()), socket.Failure("write", error));
    TRY(Deliver());
  }
  return {};
}

void Outbox::KeepUntilSent(std::shared_ptr<const void> thing) {
  const std::lock_guard lock(mutex);
  if (HasBacklog()) {
    keptUntilSent.push_back({delivered + backlogSize, std::move(thing)});
  }
}

Instant Outbox::NextLook() const {
  return timeout > 0s ? tasks::DeadlineAfter(timeout / LooksPerTimeout) : Never;
}

}  // namespace lumeris::net
