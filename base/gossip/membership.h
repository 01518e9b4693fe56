#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "base/gossip/protocol.h"
#include "base/gossip/stream_server.h"
#include "base/gossip/transport.h"
#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/tasks/sleeper.h"

namespace lumeris::logging {
class Logger;
}

namespace lumeris::gossip {

class Delegate;

struct Options {
  std::string Name;
  /// Where others reach this node; empty for the transport's own address.
  std::string AdvertiseHost;
  uint16_t AdvertisePort = 0;
  /// 32 bytes. Nodes with other keys don't exist for each other.
  std::string Key;
  gossip::Timing Timing;
  Duration TCPTimeout = 10s;  ///< For connecting, and again for each stream's exchange.
  size_t MaxPacketSize = 1400;
};

/// This process's place in a cluster whose members find out by themselves who is there, and pass messages and states on
/// to each other. Safe to use from any thread, also from those calls of the delegate that hold no lock. Nothing here
/// costs a thread while it waits, except for packets and exchanges under way.
class Membership {
 public:
  /// All that it is given by reference must outlive it. Fails when it has no address to advertise.
  static Result<std::unique_ptr<Membership>> Create(Options options, std::unique_ptr<Transport> transport,
                                                    Delegate& delegate, const logging::Logger& logger,
                                                    tasks::Clock& clock);
  /// Doesn't tell the others. To have them told, call `Leave` first.
  ~Membership();

  /// Begins to take part, as the only member. To be called once, before any other function.
  void Start();

  /// Exchanges states with the nodes at these addresses, all at once. Returns how many did so; fails when none did.
  Result<int> Join(const Context& ctx, const std::vector<std::string>& addresses);

  /// The members that are neither dead nor gone, this one included, by name.
  std::vector<Node> Members() const;
  /// The number of `Members`. Takes no lock.
  size_t NumMembers() const { return numMembers; }
  Node LocalNode() const;

  /// 0 is healthy, 7 the worst.
  int HealthScore() const;

  /// Hands a message of any size to the delegate of one member, over a stream.
  Result<> SendReliable(const Context& ctx, const Node& to, std::string_view message);

  /// Tells the others that this member goes; fails when they can't be told in time.
  Result<> Leave(const Context& ctx, Duration timeout);

 private:
  class StreamRequest;

  Membership(Options options, std::unique_ptr<Transport> transport, Delegate& delegate, const logging::Logger& logger,
             tasks::Clock& clock, const net::Address& address);

  /// Takes a step of the protocol, and carries out what comes of it.
  void Do(const std::function<void(Instant now)>& step);
  void PingOverStream(const Context& ctx, const Protocol::Work::StreamPing& ping);
  void DeliverEvents();
  void Post(const net::Address& to, std::string_view packet);
  void SendWaiting(const Context& ctx, const net::Address& to);
  void ReceivePackets(const Context& ctx);
  void AdmitStreams();

  Result<> Exchange(const Context& ctx, const std::string& address, bool isJoin);
  /// Sends a message over a new stream, and returns the answer.
  Result<StreamMessage> Ask(const Context& ctx, const std::string& address, const StreamMessage& question);
  /// This member's answer to a message.
  StreamMessage Respond(const StreamMessage& question);
  StreamMessage OwnState(bool isJoin);
  void TakeState(const StreamMessage& state);
  void WarnOfStranger(const net::Address& from);

  const Options options;
  const std::unique_ptr<Transport> transport;
  Delegate& delegate;
  const logging::Logger& logger;
  tasks::Clock& clock;

  std::mutex delivering;     // Locked before `mutex`.
  mutable std::mutex mutex;  // Locked before the mutexes of broadcast queues.
  Protocol protocol;
  std::map<std::string, std::deque<std::string>> waiting;  ///< Packets by address, for each of which a task sends.
  Instant nextWarning = Instant::min();

  std::atomic<size_t> numMembers = 1;
  tasks::Signal departed;

  // The three sleepers are stopped before any of these variables is destroyed.
  tasks::Sleeper ticking;
  tasks::Sleeper receiving;
  tasks::Sleeper admitting;
  tasks::Group group;
  StreamServer streamServer;
};

}  // namespace lumeris::gossip
