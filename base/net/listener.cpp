/*
 * Opens listening and datagram sockets and takes connections from the listening ones. `Open`
 * resolves the text and chooses an address, and `Bind` makes the socket for it. `Accept` repeats
 * `AcceptNow`, which doesn't wait itself, and waits between attempts. `Close` may come from
 * another thread: it sets `closed` before it shuts the socket down, so that a woken `Accept` finds
 * the flag set.
 */
#include "base/net/listener.h"

#include <netinet/in.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/logging/logger.h"
#include "base/logging/throttle.h"
#include "base/net/errors.h"
#include "base/net/resolver.h"
#include "base/net/socket.h"
#include "base/net/system.h"
#include "base/os/error.h"
#include "base/tasks/wait.h"

namespace lumeris::net {
namespace {

constexpr Duration ShortagePause = 20ms;

void LogShortage(const Error& shortage) {
  // One throttle for all listeners of the process.
  static logging::Throttle throttle;
  if (throttle.Admits()) {
    logging::Default().Error("Cannot take new connections", "error", shortage);
  }
}

Result<os::Descriptor> Bind(Network network, const Address& address) {
  auto local = TRY(system::SocketAddress::From(address));
  os::Descriptor socket = TRY(system::OpenSocket(network, local));
  if (network == Network::TCP) {
    system::ReuseAddress(socket.Get());
    system::TuneTCP(socket.Get(), DefaultKeepAlive);  // Accepted connections inherit this.
  }
  if (address.Host == IP()) {
    // Lets the IPv6 socket take IPv4 connections too. It has to be set before `bind`.
    system::SetOption(socket.Get(), IPPROTO_IPV6, IPV6_V6ONLY, 0);
  }
  if (bind(socket.Get(), local.Raw(), local.Size) != 0) {
    return os::LastError("bind");
  }
  if (IsStream(network) && listen(socket.Get(), SOMAXCONN) != 0) {
    return os::LastError("listen");
  }
  return socket;
}

Result<os::Descriptor> Open(const Context& ctx, Network network, std::string_view text) {
  const std::string_view name = NetworkName(network);
  const auto addresses = TRY_OR(Resolve(ctx, network, text), NewOpError("listen", name, "", error));
  // IPv4 is preferred. A Unix path has no host, so nothing matches and the first address is taken.
  const auto firstV4 = std::ranges::find_if(addresses, [](const Address& one) { return one.Host && one.Host->IsV4(); });
  const Address& address = firstV4 != addresses.end() ? *firstV4 : addresses.front();
  // For ":80" this first tries one socket for both IP versions on port 80. If that fails, its
  // error is dropped and the chosen address decides the outcome.
  if (address.Host && text.starts_with(':')) {
    // A machine without IPv6 goes on to the IPv4 address.
    if (Result<os::Descriptor> both = Bind(network, {.Host = IP(), .Port = address.Port})) {
      return both;
    }
  }
  return TRY_OR(Bind(network, address), NewOpError("listen", name, address.String(), error));
}

}  // namespace

// Asks the bound socket, which knows the real port if 0 was requested. The parameter has been
// moved from by then, hence `this->descriptor`, which must stay declared before `address`.
Listener::Listener(os::Descriptor descriptor, Network network)
    : descriptor(std::move(descriptor)), network(network), address(system::LocalAddress(this->descriptor.Get())) {}

Result<std::unique_ptr<Conn>> Listener::Accept(const Context& ctx) {
  for (;;) {
    Result<std::unique_ptr<Conn>> conn = AcceptNow();
    if (conn.Is(ErrWouldBlock)) {
      // Another thread may take the connection first, and then the loop waits again.
      TRY_OR(tasks::WaitForDescriptor(ctx, descriptor.Get(), POLLIN), Failure(error));
    } else if (conn.Is(os::ErrShortage)) {
      LogShortage(conn.Err());
      // The connection that couldn't be taken stays in the queue, so waiting for input would
      // return at once and the loop would spin.
      TRY_OR(tasks::Sleep(ctx, ShortagePause), Failure(error));
    } else {
      return conn;
    }
  }
}

Result<std::unique_ptr<Conn>> Listener::AcceptNow() {
  if (closed) {
    return Failure(ErrClosed);
  }
  system::SocketAddress peer;
  Result<os::Descriptor> accepted = system::Accept(descriptor.Get(), peer);
  if (accepted) {
    return std::make_unique<Socket>(std::move(*accepted), network, peer.ToAddress());
  }
  if (accepted.Is(ErrWouldBlock)) {
    return ErrWouldBlock;
  }
  // `Close` may have come after the check above. The system's error is then only its consequence,
  // so `ErrClosed` is reported.
  return Failure(closed ? ErrClosed : accepted.Err());
}

void Listener::Close() {
  // Only the first call goes on. A second, such as the destructor's, could otherwise remove a file
  // that a new listener has since put there.
  if (closed.exchange(true)) {
    return;
  }
  // A name with '@' is an abstract one and has no file.
  if (!address.Path.empty() && !address.Path.starts_with('@')) {
    unlink(address.Path.c_str());
  }
  // The descriptor stays open until destruction, so its number can't pass to another file while
  // `Accept` still uses it.
  shutdown(descriptor.Get(), SHUT_RDWR);
}

Error Listener::Failure(Error cause) const {
  return NewOpError("accept", NetworkName(network), address.String(), std::move(cause));
}

Result<std::unique_ptr<Listener>> Listen(const Context& ctx, Network network, std::string_view address) {
  if (!IsStream(network)) {
    errors::Fail("cannot take connections on the network %s", NetworkName(network));
  }
  return std::make_unique<Listener>(TRY(Open(ctx, network, address)), network);
}

Result<std::unique_ptr<Conn>> ListenPacket(const Context& ctx, Network network, std::string_view address) {
  if (IsStream(network)) {
    errors::Fail("cannot receive datagrams on the network %s", NetworkName(network));
  }
  os::Descriptor socket = TRY(Open(ctx, network, address));
  // The empty address stands for having no fixed peer.
  return std::make_unique<Socket>(std::move(socket), network, Address());
}

}  // namespace lumeris::net
