#pragma once

#include <string>
#include <vector>

#include "base/gossip/node.h"
#include "base/protobuf/records.h"

/// What members say to each other.
namespace lumeris::gossip {

enum class Standing : int32_t { Alive = 1, Suspect = 2, Dead = 3, Left = 4 };

/// What somebody says about a member. Only the member itself raises its incarnation, and so overrules what others have
/// said about the one before.
struct Claim {
  gossip::Standing Standing{};
  std::string Name;
  int64_t Incarnation = 0;
  std::string Host;  ///< The address in network order, like the rest only where the member is alive.
  int32_t Port = 0;
  std::string Meta;
  std::string Accuser;  ///< Who suspects the member or takes it for dead.
};
RECORD(Claim);

/// The address that `Host` and `Port` of a record stand for. An impossible one is read as none at all.
net::Address ReadAddress(std::string_view host, int32_t port);
std::string HostBytes(const net::Address& address);

struct Message {
  std::string Bytes;
};
RECORD(Message);

enum class PacketKind : int32_t {
  Gossip = 0,       ///< Nothing but what travels along.
  Ping = 1,         ///< Asks `Target` for an `Ack`.
  PingRequest = 2,  ///< Asks to ping `Target`, and to pass its `Ack` on.
  Ack = 3,
  Nack = 4,  ///< The member that was to be pinged is silent, but the one that was asked is there.
};

struct Packet {
  PacketKind Kind = PacketKind::Gossip;
  int64_t Sequence = 0;  ///< Of the ping, repeated in the answer.
  std::string Target;    ///< A name.
  std::string Host;      ///< Of the target, in network order.
  int32_t Port = 0;
  std::string Payload;  ///< Of an `Ack`.
  std::vector<Message> Claims;
  std::vector<Message> Broadcasts;
};
RECORD(Packet);

enum class StreamKind : int32_t {
  Ping = 0,      ///< Asks who is there, which the answer says in its `Content`.
  Message = 1,   ///< For the receiver's delegate.
  Exchange = 2,  ///< A whole state, which is answered by another.
};

/// What a stream carries, one for each direction.
struct StreamMessage {
  StreamKind Kind = StreamKind::Ping;
  bool IsJoin = false;
  std::vector<Claim> Claims;
  std::string Content;
};
RECORD(StreamMessage);

}  // namespace lumeris::gossip
