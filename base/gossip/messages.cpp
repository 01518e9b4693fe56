/*
 * Gives the gossip records their protobuf field numbers and turns addresses into the host bytes
 * and port that those records carry, and back.
 */
#include "base/gossip/messages.h"

#include <algorithm>

namespace lumeris::gossip {

// Members read each other's records by these numbers, so one that is in use must not be given
// another meaning.
DESCRIBE(Claim, FIELD(Standing, .protobuf = 1), FIELD(Name, .protobuf = 2), FIELD(Incarnation, .protobuf = 3),
         FIELD(Host, .protobuf = 4), FIELD(Port, .protobuf = 5), FIELD(Meta, .protobuf = 6),
         FIELD(Accuser, .protobuf = 7));
DESCRIBE(Message, FIELD(Bytes, .protobuf = 1));
DESCRIBE(Packet, FIELD(Kind, .protobuf = 1), FIELD(Sequence, .protobuf = 2), FIELD(Target, .protobuf = 3),
         FIELD(Host, .protobuf = 4), FIELD(Port, .protobuf = 5), FIELD(Payload, .protobuf = 6),
         FIELD(Claims, .protobuf = 7), FIELD(Broadcasts, .protobuf = 8));
DESCRIBE(StreamMessage, FIELD(Kind, .protobuf = 1), FIELD(IsJoin, .protobuf = 2), FIELD(Claims, .protobuf = 3),
         FIELD(Content, .protobuf = 4));

namespace {

constexpr int32_t LastPort = 65535;

}  // namespace

// The host must have exactly the size of `net::IP::Bytes` and the port lie in 1 to 65535, which
// makes the cast below lossless.
net::Address ReadAddress(std::string_view host, int32_t port) {
  net::IP::Bytes bytes;
  if (host.size() != bytes.size() || port <= 0 || port > LastPort) {
    return {};
  }
  std::ranges::copy(host, bytes.begin());
  return {.Host = net::IP(bytes), .Port = static_cast<uint16_t>(port)};
}

std::string HostBytes(const net::Address& address) {
  const net::IP::Bytes bytes = address.Host.value_or(net::IP()).AsBytes();
  return {bytes.begin(), bytes.end()};
}

}  // namespace lumeris::gossip
