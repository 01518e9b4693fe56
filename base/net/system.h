#pragma once

#include <sys/socket.h>

#include <string_view>

#include "base/net/address.h"
#include "base/net/network.h"
#include "base/os/descriptor.h"

/// The operating system's side of sockets. Only for the .cpp files of base/net.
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

/// A socket that never blocks and is not inherited by child processes.
Result<os::Descriptor> OpenSocket(Network network, const SocketAddress& address);

Address LocalAddress(int socket);

/// For options that only tune: a refusal is ignored.
void SetOption(int socket, int level, int option, int value);

/// Sends small writes at once, and probes a silent peer every `keepAlive` when that is positive.
void TuneTCP(int socket, Duration keepAlive);

}  // namespace lumeris::net::system
