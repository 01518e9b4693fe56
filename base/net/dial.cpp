/*
 * Turns an address text into a connection by racing the addresses that the host resolves to. Dial
 * sets the time limit and gives its expiry a name of its own, Connect fetches the addresses and a
 * poller, and Race starts the attempts and waits for the first success. One index ties an attempt
 * together: it is the position in `addresses` and in `sockets` and the token of the poller's
 * event.
 */
#include "base/net/dial.h"

#include <optional>

#include "base/net/errors.h"
#include "base/net/poller.h"
#include "base/net/resolver.h"
#include "base/net/socket.h"
#include "base/net/system.h"
#include "base/tasks/clock.h"

namespace lumeris::net {
namespace {

/// How long an address has to itself before the next one joins the race (RFC 8305).
constexpr Duration HeadStart = 300ms;

/// The attempts to connect to the addresses of one host.
class Race {
 public:
  Race(Network network, std::vector<Address> addresses, Poller poller)
      : network(network), addresses(std::move(addresses)), poller(std::move(poller)) {}

  // Each round adds at most one running attempt, so a failure and a lapsed head start both bring
  // in the next address. Three silent addresses are started at about 0, 300 and 600 ms; after that
  // only an event or the context ends the wait.
  Result<std::unique_ptr<Conn>> Run(const Context& ctx) {
    for (;;) {
      StartNext();
      // Every address has been tried and has failed, so `firstFailure` is set, provided there was
      // at least one address.
      if (running == 0) {
        return *firstFailure;
      }
      const Instant deadline = sockets.size() < addresses.size() ? tasks::DeadlineAfter(HeadStart) : Never;
      const auto events = TRY_OR(poller.Wait(ctx, deadline), Failure(0, error));
      for (const Poller::Event& event : events) {
        if (Finish(event.Token)) {
          return std::make_unique<Socket>(std::move(sockets[event.Token]), network, addresses[event.Token]);
        }
      }
    }
  }

 private:
  void StartNext() {
    while (sockets.size() < addresses.size()) {
      const size_t index = sockets.size();
      Result<os::Descriptor> socket = Connect(index);
      if (socket) {
        sockets.push_back(std::move(*socket));
        running++;
        return;
      }
      // An empty entry keeps the later indexes in step with `addresses`.
      sockets.emplace_back();
      Remember(index, socket.Err());
    }
  }

  Result<os::Descriptor> Connect(size_t index) {
    auto target = TRY(system::SocketAddress::From(addresses[index]));
    os::Descriptor socket = TRY(system::OpenSocket(network, target));
    TRY(system::StartToConnect(socket.Get(), target));
    // Once, because a second event for the same socket would lower `running` twice. Watching
    // starts after connecting, since a socket that is not connecting yet would be reported at
    // once.
    TRY(poller.Watch(socket.Get(), Poller::Output | Poller::Once, index));
    return socket;
  }

  /// Whether the attempt, which has just ended, succeeded.
  bool Finish(size_t index) {
    running--;
    // The event only says that the attempt is over; how it ended must be asked of the socket.
    const Result<> outcome = system::TakeFailure(sockets[index].Get(), "connect");
    if (!outcome) {
      Remember(index, outcome.Err());
    }
    return outcome.Ok();
  }

  void Remember(size_t index, const Error& cause) {
    // Later failures are dropped: the caller sees that of the first address that failed.
    if (!firstFailure) {
      firstFailure = Failure(index, cause);
    }
  }

  Error Failure(size_t index, const Error& cause) const {
    return NewOpError("dial", NetworkName(network), addresses[index].String(), cause);
  }

  const Network network;
  const std::vector<Address> addresses;
  const Poller poller;
  std::vector<os::Descriptor> sockets;  // One for each address tried so far.
  size_t running = 0;
  std::optional<Error> firstFailure;
};

Result<std::unique_ptr<Conn>> Connect(const Context& ctx, Network network, std::string_view address) {
  const std::string_view name = NetworkName(network);
  TRY_OR(ctx.Check(), NewOpError("dial", name, address, error));
  auto addresses = TRY_OR(Resolve(ctx, network, address), NewOpError("dial", name, "", error));
  Poller poller = TRY_OR(Poller::Open(), NewOpError("dial", name, address, error));
  return Race(network, std::move(addresses), std::move(poller)).Run(ctx);
}

}  // namespace

Result<std::unique_ptr<Conn>> Dial(const Context& ctx, Network network, std::string_view address,
                                   const DialOptions& options) {
  const CancelScope limited = ctx.WithDeadline(options.Timeout > 0s ? tasks::DeadlineAfter(options.Timeout) : Never);
  Result<std::unique_ptr<Conn>> conn = Connect(limited, network, address);
  // Only the limit from the options becomes ErrTimeout. With a timeout of 5 s and a caller's
  // deadline in 2 s, `ctx` is done as well and its own error stays.
  if (conn.Is(ErrDeadlineExceeded) && !ctx.IsDone()) {
    return NewOpError("dial", NetworkName(network), address, ErrTimeout);
  }
  if (conn && network == Network::TCP) {
    system::TuneTCP((*conn)->Descriptor(), options.KeepAlive);
  }
  return conn;
}

}  // namespace lumeris::net
