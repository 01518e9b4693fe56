/*
 * Builds the bell for Windows from a UDP socket on the loopback address that is connected to
 * itself: a ring is a datagram of one byte, and silencing receives them all.
 */
#include <winsock2.h>

#include <array>

#include "base/net/system.h"
#include "base/os/bell.h"
#include "base/os/error.h"

namespace lumeris::os {

/// Waits take only sockets here, so this one sends to itself.
Result<Bell> Bell::Make() {
  auto address = TRY(net::system::SocketAddress::From({.Host = net::IP::V4(127, 0, 0, 1)}));
  Descriptor made = TRY(net::system::OpenSocket(net::Network::UDP, address));
  const auto socket = static_cast<SOCKET>(made.Get());
  // The order matters: bind gives the socket its address, getsockname reads which one it became,
  // and connect makes that the target of send.
  if (bind(socket, address.Raw(), address.Size) != 0 || getsockname(socket, address.Raw(), &address.Size) != 0 ||
      connect(socket, address.Raw(), address.Size) != 0) {
    return LastError("connect");
  }
  return Bell(std::move(made));
}

void Bell::Ring() const {
  send(static_cast<SOCKET>(descriptor.Get()), "", 1, 0);
}

void Bell::Silence() const {
  std::array<char, 1> ring;
  // Each ring is a datagram of its own, so one recv is not enough. The loop ends when recv finds
  // none, which needs a socket that does not block.
  while (recv(static_cast<SOCKET>(descriptor.Get()), ring.data(), ring.size(), 0) > 0) {
  }
}

}  // namespace lumeris::os
