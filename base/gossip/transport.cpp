/*
 * Carries gossip packets over UDP and streams over TCP. Input watches call back when a socket has
 * something, and the callbacks move all of it into bounded queues, from which the membership takes
 * it. `ListenOnSockets` binds both sockets to one port and starts the watches before it gives the
 * transport away. `AdvertisedAddress` chooses what other nodes are told.
 */
#include "base/gossip/transport.h"

#include <vector>

#include "base/net/datagram_socket.h"
#include "base/net/dial.h"
#include "base/net/errors.h"
#include "base/net/host_addresses.h"
#include "base/net/input_watch.h"
#include "base/net/listener.h"
#include "base/os/error.h"
#include "base/tasks/clock.h"

namespace lumeris::gossip {
namespace {

/// Received packets that may wait until the membership takes them. More get lost.
constexpr size_t WaitingPackets = 1024;
constexpr size_t WaitingStreams = 64;
constexpr size_t MaxDatagramSize = 64 << 10;
constexpr Duration ShortagePause = 100ms;
constexpr int PortAttempts = 10;

class SocketTransport final : public Transport {
 public:
  SocketTransport(std::unique_ptr<net::Listener> listener, std::unique_ptr<net::DatagramSocket> socket)
      : listener(std::move(listener)), socket(std::move(socket)) {}

  // Has to succeed before the transport is used, since `Shutdown` and the retry timer rely on the
  // watches.
  Result<> Start() {
    packetWatch = TRY(net::InputWatch::Start(socket->Descriptor(), [this] { ReceivePackets(); }));
    streamWatch = TRY(net::InputWatch::Start(listener->Descriptor(), [this] { AcceptStreams(); }));
    return {};
  }

  Result<net::Address> FinalAdvertiseAddr(std::string_view ip, uint16_t port) override {
    return AdvertisedAddress(ip, port, listener->Addr());
  }

  Result<> WriteTo(const Context& /*ctx*/, std::string_view packet, const net::Address& to) override {
    return socket->Send(packet, to);
  }

  Result<std::unique_ptr<net::Conn>> DialTimeout(const Context& ctx, std::string_view address,
                                                 Duration timeout) override {
    return net::Dial(ctx, net::Network::TCP, address, {.Timeout = timeout});
  }

  tasks::Queue<ReceivedPacket>& PacketCh() override { return packets; }
  tasks::Queue<std::unique_ptr<net::Conn>>& StreamCh() override { return streams; }

  Result<> Shutdown() override {
    listener->Close();
    packetWatch->Stop();
    streamWatch->Stop();
    return {};
  }

 private:
  void ReceivePackets() {
    // No UDP payload is larger than this, so packets aren't cut short.
    std::vector<char> buffer(MaxDatagramSize);
    for (;;) {
      const Result<net::DatagramSocket::Received> received = socket->ReceiveNow(buffer);
      if (received) {
        packets.Offer({std::string(buffer.data(), received->Size), received->From});
      } else if (received.Is(net::ErrWouldBlock)) {
        return;
      }  // Any other failure means that an earlier packet met nobody at its address.
    }
  }

  void AcceptStreams() {
    for (;;) {
      Result<std::unique_ptr<net::Conn>> conn = listener->AcceptNow();
      if (conn) {
        streams.Offer(std::move(*conn));
      } else {
        // For want of resources the connection stays in the system's queue, and perhaps no further
        // input announces it. So the timer wakes the watch, which tries again after 100 ms.
        if (conn.Is(os::ErrShortage)) {
          retry.Set(ShortagePause);
        }
        return;
      }
    }
  }

  const std::unique_ptr<net::Listener> listener;
  const std::unique_ptr<net::DatagramSocket> socket;
  tasks::Queue<ReceivedPacket> packets{WaitingPackets};
  tasks::Queue<std::unique_ptr<net::Conn>> streams{WaitingStreams};
  std::unique_ptr<net::InputWatch> packetWatch;
  std::unique_ptr<net::InputWatch> streamWatch;
  // Declared after `streamWatch`, which its function uses, and so destroyed before it.
  tasks::Timer retry{tasks::Clock::System(), [this] { streamWatch->Wake(); }};
};

}  // namespace

// `port` counts only together with `ip`. Without one the bound port is used: a node bound to port
// 9094 on all interfaces advertises its private address with 9094. `bound` must have a host.
Result<net::Address> AdvertisedAddress(std::string_view ip, uint16_t port, const net::Address& bound) {
  if (!ip.empty()) {
    const std::optional<net::IP> given = net::ParseIP(ip);
    if (!given) {
      return errors::Format("failed to parse advertise address %q", ip);
    }
    return net::Address{.Host = *given, .Port = port};
  }
  if (!bound.Host->IsUnspecified()) {
    return bound;
  }
  const std::optional<net::IP> own =
      TRY_OR(net::PrivateHostAddress(), errors::Format("failed to get interface addresses: %v", error));
  if (!own) {
    return errors::New("no private IP address found, and explicit IP not provided");
  }
  return net::Address{.Host = *own, .Port = bound.Port};
}

Result<std::unique_ptr<Transport>> ListenOnSockets(const Context& ctx, std::string_view host, uint16_t port) {
  // TCP binds first, and UDP then asks for the same address. With port 0 a clash is worth another
  // try, up to ten in all, because the next round may be given another port. With a fixed port it
  // would only clash again, so the error is returned at once. The listener of a failed round is
  // destroyed before the next begins.
  for (int attempt = 1;; ++attempt) {
    auto listener = TRY(net::Listen(ctx, net::Network::TCP, net::JoinHostPort(host, std::to_string(port))));
    Result<std::unique_ptr<net::DatagramSocket>> socket = net::ListenDatagrams(listener->Addr());
    if (socket) {
      auto transport = std::make_unique<SocketTransport>(std::move(listener), std::move(*socket));
      TRY(transport->Start());
      return transport;
    }
    // The system chose a port that is taken for the other protocol.
    if (port != 0 || attempt == PortAttempts) {
      return socket.Err();
    }
  }
}

}  // namespace lumeris::gossip
