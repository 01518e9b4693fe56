#include "base/net/socket.h"

#include <poll.h>

#include "base/net/errors.h"
#include "base/net/system.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::net {
namespace {

bool HasPassed(Instant deadline) {
  return deadline != Never && deadline <= tasks::Clock::System().Monotonic();
}

}  // namespace

Result<size_t> Socket::Read(const Context& ctx, std::span<char> buffer) {
  // Also a failed wait is followed by one more look: the peer's last bytes may be the very reason why the context
  // ended.
  for (Result<> waited;; waited = Await(ctx, POLLIN, readDeadline)) {
    Result<size_t> count = ReadNow(buffer);
    if (!count.Is(ErrWouldBlock)) {
      return count;
    }
    TRY_OR(waited, Failure("read", error));
  }
}

Result<size_t> Socket::ReadNow(std::span<char> buffer) {
  // Tested here and not only in waits, or a peer that keeps sending would never run out of time.
  if (HasPassed(readDeadline)) {
    return Failure("read", ErrTimeout);
  }
  Result<size_t> count = system::Receive(descriptor.Get(), buffer);
  if (closed) {
    return Failure("read", ErrClosed);
  }
  return count || count.Is(ErrWouldBlock) ? count : Failure("read", count.Err());
}

Result<> Socket::Write(const Context& ctx, std::string_view bytes) {
  while (!bytes.empty()) {
    if (HasPassed(writeDeadline)) {
      return Failure("write", ErrTimeout);
    }
    const size_t count = TRY(WriteNow(bytes));
    bytes.remove_prefix(count);
    if (count == 0) {
      TRY_OR(Await(ctx, POLLOUT, writeDeadline), Failure("write", error));
    }
  }
  return {};
}

Result<size_t> Socket::WriteNow(std::string_view bytes) {
  if (bytes.empty()) {
    return size_t{0};
  }
  const Result<size_t> count = system::Send(descriptor.Get(), bytes);
  if (count) {
    return count;
  }
  if (closed) {
    return Failure("write", ErrClosed);
  }
  return count.Is(ErrWouldBlock) ? Result<size_t>(size_t{0}) : Failure("write", count.Err());
}

void Socket::CloseWrite() {
  shutdown(descriptor.Get(), SHUT_WR);
}

// The descriptor stays ours until the destructor, so that no other thread's call can meet its number reused.
void Socket::Close() {
  if (!closed.exchange(true)) {
    shutdown(descriptor.Get(), SHUT_RDWR);
  }
}

Address Socket::LocalAddr() const {
  return system::LocalAddress(descriptor.Get());
}

// Reaching the deadline is no failure yet: the caller looks at it again, and it may have moved meanwhile.
Result<> Socket::Await(const Context& ctx, short event, const std::atomic<Instant>& deadline) const {
  return tasks::WaitForDescriptor(ctx, descriptor.Get(), event, deadline).Status();
}

Error Socket::Failure(std::string_view operation, Error cause) const {
  return NewOpError(operation, NetworkName(network), remote.String(), std::move(cause));
}

void Reset(Conn& conn) {
  system::Reset(conn.Descriptor());
  conn.Close();
}

}  // namespace lumeris::net
