/*
 * Wraps the POSIX socket calls for descriptors that don't block, and turns errno into the
 * program's errors. A connection is opened, started with StartToConnect, and judged with
 * TakeFailure once the socket is ready for output. Accept, Receive and Send try at once and report
 * ErrWouldBlock, upon which the caller waits for the descriptor and calls again. The functions
 * keep no state between calls; all of it is in the socket.
 */
#include "base/net/system.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>
#include <cerrno>

#include "base/net/errors.h"
#include "base/os/error.h"
#include "base/tasks/activity.h"

namespace lumeris::net::system {

Result<os::Descriptor> OpenSocket(Network network, const SocketAddress& address) {
  const int type = IsStream(network) ? SOCK_STREAM : SOCK_DGRAM;
  // Both flags are set in the same call that makes the socket. With a later fcntl, another thread
  // could start a program in between, which would inherit it.
  const int socket = ::socket(address.Storage.ss_family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (socket < 0) {
    return os::LastError("socket");
  }
  return os::Descriptor(socket);
}

Result<> StartToConnect(int socket, SocketAddress& target) {
  // EINPROGRESS is the usual answer of a socket that doesn't block: the attempt goes on in the
  // background.
  if (connect(socket, target.Raw(), target.Size) != 0 && errno != EINPROGRESS) {
    return os::LastError("connect");
  }
  return {};
}

Result<> TakeFailure(int socket, std::string_view operation) {
  int code = 0;
  socklen_t size = sizeof(code);
  // Reading SO_ERROR also clears it. The failure arrives in `code` and not in errno, which tells
  // only whether getsockopt itself failed.
  if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &code, &size) != 0) {
    return os::LastError(operation);
  }
  return code == 0 ? Result<>() : errors::Of(os::SystemError{std::string(operation), "", code});
}

Result<os::Descriptor> Accept(int listener, SocketAddress& peer) {
  // The listener's own failures. Any other, but for a shortage, is that of one connection, which died while it waited.
  constexpr std::array Final{EBADF, EINVAL, ENOTSOCK};
  while (true) {
    // The call overwrites the size with that of the peer's address, so each attempt must start
    // from the full room again.
    peer.Size = sizeof(peer.Storage);
    if (const int accepted = accept4(listener, peer.Raw(), &peer.Size, SOCK_NONBLOCK | SOCK_CLOEXEC); accepted >= 0) {
      return os::Descriptor(accepted);
    }
    const int code = errno;
    if (code == EAGAIN) {
      return ErrWouldBlock;
    }
    const Error failure = os::LastError("accept");
    // After these failures another attempt would meet the same one and the loop would spin. After
    // ECONNABORTED, for instance, it goes on to the next connection in the queue.
    if (failure.Is(os::ErrShortage) || std::ranges::count(Final, code) > 0) {
      return failure;
    }
  }
}

Result<size_t> Receive(int socket, std::span<char> buffer) {
  const ssize_t count = tasks::SystemCall("recv", [&] { return recv(socket, buffer.data(), buffer.size(), 0); });
  if (count >= 0) {
    return static_cast<size_t>(count);
  }
  return errno == EAGAIN ? Error(ErrWouldBlock) : os::LastError("read");
}

// The count may be smaller than the text; the rest is left to the caller. MSG_NOSIGNAL turns
// writing to a closed connection into an error, where SIGPIPE would end the process.
Result<size_t> Send(int socket, std::string_view bytes) {
  const ssize_t count =
      tasks::SystemCall("send", [&] { return send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL); });
  if (count >= 0) {
    return static_cast<size_t>(count);
  }
  return errno == EAGAIN ? Error(ErrWouldBlock) : os::LastError("write");
}

void Reset(int socket) {
  sockaddr nowhere{};
  // Connecting to an address of no family dissolves the connection that exists.
  nowhere.sa_family = AF_UNSPEC;
  static_cast<void>(connect(socket, &nowhere, sizeof(nowhere)));
}

Address LocalAddress(int socket) {
  SocketAddress address;
  getsockname(socket, address.Raw(), &address.Size);
  return address.ToAddress();
}

void SetOption(int socket, int level, int option, int value) {
  setsockopt(socket, level, option, &value, sizeof(value));
}

// Must come before the socket is bound, as the system looks at the option then.
void ReuseAddress(int socket) {
  SetOption(socket, SOL_SOCKET, SO_REUSEADDR, 1);
}

void TuneTCP(int socket, Duration keepAlive) {
  constexpr Duration LongestPeriod = 32767s;  // The system refuses more.
  SetOption(socket, IPPROTO_TCP, TCP_NODELAY, 1);
  if (keepAlive > 0s) {
    // Limited first and then rounded up to whole seconds: 200ms becomes 1 and 1500ms becomes 2, so
    // a positive period can't turn into the zero that the system refuses.
    const auto period = std::chrono::ceil<std::chrono::duration<int>>(std::min(keepAlive, LongestPeriod));
    SetOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    SetOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, period.count());
    SetOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, period.count());
  }
}

}  // namespace lumeris::net::system
