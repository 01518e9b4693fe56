#pragma once

#include <sys/socket.h>

#include "base/net/address.h"

namespace lumeris::net::system {

/// An address in the form that the socket calls take and fill.
struct SocketAddress {
  sockaddr_storage Storage{};
  socklen_t Size = sizeof(sockaddr_storage);

  /// A path that begins with "@" names a socket outside the file system.
  static Result<SocketAddress> From(const Address& address);
  static SocketAddress From(const sockaddr& raw, socklen_t size);
  Address ToAddress() const;

  sockaddr* Raw() { return reinterpret_cast<sockaddr*>(&Storage); }
};

}  // namespace lumeris::net::system
