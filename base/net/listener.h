#pragma once

#include <atomic>
#include <memory>
#include <string_view>

#include "base/net/conn.h"
#include "base/net/network.h"
#include "base/os/descriptor.h"

namespace lumeris::net {

/// A TCP or Unix socket that takes connections. Safe to use from any thread; destroying it closes it.
class Listener {
 public:
  Listener(os::Descriptor descriptor, Network network);
  ~Listener() { Close(); }

  /// Waits for the next connection. While the process is out of descriptors or memory it keeps trying.
  Result<std::unique_ptr<Conn>> Accept(const Context& ctx);
  /// Fails with `ErrWouldBlock` when nobody waits to be taken, and with `os::ErrShortage` as its cause while the
  /// process is out of descriptors or memory. For event loops.
  Result<std::unique_ptr<Conn>> AcceptNow();

  /// Refuses further connections, ends `Accept` with `ErrClosed`, and removes the file of a Unix socket.
  void Close();

  /// With the port that the system chose, where port 0 was asked for.
  const Address& Addr() const { return address; }

  /// The socket, for an event loop to watch. It stays the listener's own.
  int Descriptor() const { return descriptor.Get(); }

 private:
  Error Failure(Error cause) const;

  const os::Descriptor descriptor;
  const Network network;
  const Address address;
  std::atomic<bool> closed = false;
};

/// Listens on TCP or on a Unix socket. "[::]" and the empty host mean all interfaces of both IP versions, "0.0.0.0"
/// those of IPv4. A file in a Unix socket's place is a failure and is left alone. Fails with an `OpError` like
/// "listen tcp 0.0.0.0:80: bind: address already in use".
Result<std::unique_ptr<Listener>> Listen(const Context& ctx, Network network, std::string_view address);

/// Binds a datagram socket, for reading what anybody sends to it.
Result<std::unique_ptr<Conn>> ListenPacket(const Context& ctx, Network network, std::string_view address);

}  // namespace lumeris::net
