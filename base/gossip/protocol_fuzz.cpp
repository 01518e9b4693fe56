/*
 * Feeds arbitrary bytes to a `Protocol` and aborts when one of its promises is broken. `Exercise`
 * cuts the input into messages, offers each both as a packet and as a stream message, then lets
 * the protocol do what is due and checks its datagrams, member count and own address. Time is
 * simulated, so nothing waits.
 */
#include <cstdlib>

#include "base/gossip/delegate.h"
#include "base/gossip/protocol.h"

namespace lumeris::gossip {
namespace {

constexpr size_t PacketSize = 1000;

class Listener final : public Delegate {
 public:
  std::string NodeMeta(size_t) override { return "meta"; }
  // There is always a message to pass on, so even rounds of gossip without claims produce packets.
  std::vector<std::string> GetBroadcasts(size_t, size_t) override { return {"news"}; }
  Result<> NotifyAlive(const Node&) override { return {}; }
  void NotifyMsg(std::string_view) override {}
  std::string LocalState(bool) override { return ""; }
  void MergeRemoteState(std::string_view, bool) override {}
  void NotifyJoin(const Node&) override {}
  void NotifyLeave(const Node&) override {}
  void NotifyUpdate(const Node&) override {}
  std::string AckPayload() override { return "ack"; }
  void NotifyPingComplete(const Node&, Duration, std::string_view) override {}
};

void Check(bool isSo) {
  if (!isSo) {
    std::abort();
  }
}

}  // namespace

/// Whatever a member says, this one stays in the cluster, counts the others right, and sends packets of a sound size.
void Exercise(std::string_view bytes) {
  Listener listener;
  const net::Address own{.Host = net::IP::V4(10, 0, 0, 1), .Port = 9094};
  const net::Address other{.Host = net::IP::V4(10, 0, 0, 2), .Port = 9094};
  // A counter instead of chance makes the same input take the same path each time.
  uint64_t last = 0;
  Instant now{};
  Protocol protocol(
      {}, {.Name = "self", .Addr = own, .Meta = ""}, PacketSize, listener,
      [&](uint64_t bound) { return ++last % bound; }, now);
  for (size_t at = 0; at < bytes.size();) {
    // A length byte precedes each message; `substr` cuts the last one short if the input ends
    // early. The bytes 2, 65, 66, 1 give "AB" and then an empty message.
    const size_t size = static_cast<unsigned char>(bytes[at]);
    const std::string_view message = bytes.substr(at + 1, size);
    at += 1 + size;
    if (const auto packet = protobuf::Unmarshal<Packet>(message)) {
      protocol.Receive(*packet, other, now);
    }
    if (const auto state = protobuf::Unmarshal<StreamMessage>(message)) {
      protocol.Merge(state->Claims, now);
    }
    for (int i = 0; i < 10; ++i) {
      // Jumps straight to the next due time, but never backwards.
      now = std::max(now, protocol.NextDue());
      protocol.Advance(now);
    }
    for (const Protocol::Work::Datagram& datagram : protocol.Take().Datagrams) {
      Check(datagram.Packet.size() <= PacketSize || message.size() > PacketSize / 2);
    }
    Check(protocol.Members().size() == protocol.MemberCount() && protocol.MemberCount() > 0);
    Check(protocol.Self().Address() == own.String());
  }
}

}  // namespace lumeris::gossip

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::gossip::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
