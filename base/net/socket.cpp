#include "base/net/socket.h"

#include <poll.h>
#include <sys/socket.h>

#include <cerrno>

#include "base/net/errors.h"
#include "base/net/system.h"
#include "base/os/error.h"
#include "base/tasks/activity.h"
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
  const ssize_t count =
      tasks::SystemCall("recv", [&] { return recv(descriptor.Get(), buffer.data(), buffer.size(), 0); });
  if (closed) {
    return Failure("read", ErrClosed);
  }
  if (count >= 0) {
    return static_cast<size_t>(count);
  }
  return errno == EAGAIN ? Error(ErrWouldBlock) : Failure("read", os::LastError("read"));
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
  const ssize_t count =
      tasks::SystemCall("send", [&] { return send(descriptor.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL); });
  if (count >= 0) {
    return static_cast<size_t>(count);
  }
  if (closed) {
    return Failure("write", ErrClosed);
  }
  return errno == EAGAIN ? Result<size_t>(size_t{0}) : Failure("write", os::LastError("write"));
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
  sockaddr nowhere{};
  nowhere.sa_family = AF_UNSPEC;
  static_cast<void>(connect(conn.Descriptor(), &nowhere, sizeof(nowhere)));
  conn.Close();
}

}  // namespace lumeris::net
