#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/net/conn.h"
#include "base/tasks/queue.h"

namespace lumeris::gossip {

struct ReceivedPacket {
  std::string Bytes;
  net::Address From;
};

/// How a membership's packets and streams reach other nodes. It is called from any thread, and from several at once.
class Transport {
 public:
  virtual ~Transport() = default;

  /// Where others reach this node: the given address, or without one an address of its own. Asked once, at first.
  virtual Result<net::Address> FinalAdvertiseAddr(std::string_view ip, uint16_t port) = 0;

  /// Packets may get lost, and may wait for a connection.
  virtual Result<> WriteTo(const Context& ctx, std::string_view packet, const net::Address& to) = 0;
  virtual tasks::Queue<ReceivedPacket>& PacketCh() = 0;

  virtual Result<std::unique_ptr<net::Conn>> DialTimeout(const Context& ctx, std::string_view address,
                                                         Duration timeout) = 0;
  /// The streams that others open.
  virtual tasks::Queue<std::unique_ptr<net::Conn>>& StreamCh() = 0;

  /// Nothing is received any more when it returns. To be called once.
  virtual Result<> Shutdown() = 0;
};

/// The address to advertise for a node that listens on `bound`: the given one, or else `bound`, with a private
/// address of this machine in place of "all interfaces".
Result<net::Address> AdvertisedAddress(std::string_view ip, uint16_t port, const net::Address& bound);

/// Packets over UDP and streams over TCP, on one port. Port 0 is any that is free.
Result<std::unique_ptr<Transport>> ListenOnSockets(const Context& ctx, std::string_view host, uint16_t port);

}  // namespace lumeris::gossip
