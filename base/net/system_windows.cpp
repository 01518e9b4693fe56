/*
 * Does with Winsock what the POSIX functions of the same names do, so that callers see the same
 * results and errors. Sockets travel as int and are cast back to SOCKET for each call. New and
 * accepted ones both go through Own, which makes them non-blocking and keeps child processes from
 * inheriting them. Failures are read from WSAGetLastError, and LastFailure turns the one that
 * means "not yet" into ErrWouldBlock.
 */
#include "base/net/errors.h"
#include "base/net/system.h"
#include "base/os/error.h"

namespace lumeris::net::system {
namespace {

/// Winsock wants to be greeted before its first call.
[[maybe_unused]] const int greeting = [] {
  WSADATA data;
  return WSAStartup(MAKEWORD(2, 2), &data);
}();

Error LastFailure(std::string_view operation) {
  return WSAGetLastError() == WSAEWOULDBLOCK ? Error(ErrWouldBlock) : os::LastError(operation);
}

/// Takes a new socket into possession.
Result<os::Descriptor> Own(SOCKET socket, std::string_view operation) {
  // Callers pass the result of the system call unchecked, so this has to come first, before
  // another call replaces the error code.
  if (socket == INVALID_SOCKET) {
    return LastFailure(operation);
  }
  // Owned from here on, so that the early return below doesn't leak the socket.
  os::Descriptor owned(static_cast<int>(socket));
  u_long yes = 1;
  if (ioctlsocket(socket, FIONBIO, &yes) != 0) {
    return os::LastError("ioctlsocket");
  }
  // Windows makes sockets inheritable unless told otherwise. The result is ignored, and the socket
  // is used either way.
  SetHandleInformation(reinterpret_cast<HANDLE>(socket), HANDLE_FLAG_INHERIT, 0);
  return owned;
}

}  // namespace

Result<os::Descriptor> OpenSocket(Network network, const SocketAddress& address) {
  return Own(::socket(address.Storage.ss_family, IsStream(network) ? SOCK_STREAM : SOCK_DGRAM, 0), "socket");
}

Result<> StartToConnect(int socket, SocketAddress& target) {
  // Winsock reports a connection under way as WSAEWOULDBLOCK, where POSIX has EINPROGRESS.
  if (connect(static_cast<SOCKET>(socket), target.Raw(), target.Size) != 0 && WSAGetLastError() != WSAEWOULDBLOCK) {
    return os::LastError("connect");
  }
  return {};
}

Result<> TakeFailure(int socket, std::string_view operation) {
  int code = 0;
  int size = sizeof(code);
  if (getsockopt(static_cast<SOCKET>(socket), SOL_SOCKET, SO_ERROR, reinterpret_cast<char*>(&code), &size) != 0) {
    return os::LastError(operation);
  }
  // Zero means that the connection stands or that nothing has failed since the last call.
  // Otherwise the error is built from the socket's own code, not from that of the last call.
  return code == 0 ? Result<>() : errors::Of(os::SystemError{std::string(operation), "", code});
}

Result<os::Descriptor> Accept(int listener, SocketAddress& peer) {
  while (true) {
    peer.Size = sizeof(peer.Storage);
    const SOCKET accepted = accept(static_cast<SOCKET>(listener), peer.Raw(), &peer.Size);
    // WSAECONNRESET concerns one peer that gave up while it waited, so the next one gets its turn.
    // All other outcomes go to Own, which also turns an invalid socket into the error, with
    // ErrWouldBlock for an empty queue.
    if (accepted != INVALID_SOCKET || WSAGetLastError() != WSAECONNRESET) {
      return Own(accepted, "accept");
    }
  }
}

Result<size_t> Receive(int socket, std::span<char> buffer) {
  const int count = recv(static_cast<SOCKET>(socket), buffer.data(), static_cast<int>(buffer.size()), 0);
  return count >= 0 ? Result<size_t>(static_cast<size_t>(count)) : LastFailure("read");
}

// No flag against signals is needed here, as Windows has no SIGPIPE. As on POSIX, fewer bytes than
// given may be taken.
Result<size_t> Send(int socket, std::string_view bytes) {
  const int count = send(static_cast<SOCKET>(socket), bytes.data(), static_cast<int>(bytes.size()), 0);
  return count >= 0 ? Result<size_t>(static_cast<size_t>(count)) : LastFailure("write");
}

/// It takes effect when the socket is closed.
void Reset(int socket) {
  // Lingering for zero seconds makes the close drop unsent data and send a reset in place of the
  // ordinary end. Call it before closing.
  const linger atOnce{.l_onoff = 1, .l_linger = 0};
  setsockopt(static_cast<SOCKET>(socket), SOL_SOCKET, SO_LINGER, reinterpret_cast<const char*>(&atOnce),
             sizeof(atOnce));
}

Address LocalAddress(int socket) {
  SocketAddress address;
  getsockname(static_cast<SOCKET>(socket), address.Raw(), &address.Size);
  return address.ToAddress();
}

void SetOption(int socket, int level, int option, int value) {
  setsockopt(static_cast<SOCKET>(socket), level, option, reinterpret_cast<const char*>(&value), sizeof(value));
}

/// Windows frees a port at once, without any option. SO_REUSEADDR would share it with other programs, and with
/// SO_EXCLUSIVEADDRUSE connections that have ended would keep it from a service that is started anew.
void ReuseAddress(int) {}

void TuneTCP(int socket, Duration keepAlive) {
  SetOption(socket, IPPROTO_TCP, TCP_NODELAY, 1);
  if (keepAlive > 0s) {
    // Windows takes milliseconds, so 1500ms stays 1500 where the POSIX side rounds to 2 seconds.
    // The period serves both as the silence before the first probe and as the gap between probes.
    const auto period = static_cast<u_long>(std::chrono::ceil<std::chrono::milliseconds>(keepAlive).count());
    tcp_keepalive probes{.onoff = 1, .keepalivetime = period, .keepaliveinterval = period};
    // Nothing is returned, but without an overlapped structure the call demands a place for the
    // size.
    DWORD size = 0;
    WSAIoctl(static_cast<SOCKET>(socket), SIO_KEEPALIVE_VALS, &probes, sizeof(probes), nullptr, 0, &size, nullptr,
             nullptr);
  }
}

}  // namespace lumeris::net::system
