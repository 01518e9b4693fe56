/*
 * Carries out over packets and streams what a protocol object decides. The timer, packets, merged
 * states, confirmed pings and `Leave` all go through `Do`, which changes the protocol under
 * `mutex`, takes out the work that results, and does it after unlocking: events and messages go to
 * the delegate, packets to `Post`, and slow exchanges to tasks of `group`. A stream carries one
 * question and one answer, with `Ask` on one side and `StreamRequest` with `Respond` on the other.
 * `Start` must come first, since it connects the transport's queues and sets the timer going.
 */
#include "base/gossip/membership.h"

#include <array>

#include "base/crypto/random.h"
#include "base/gossip/delegate.h"
#include "base/gossip/seal.h"
#include "base/io/io.h"
#include "base/logging/logger.h"
#include "base/net/errors.h"

namespace lumeris::gossip {
namespace {

/// Packets for one address that may wait while it takes none. More get lost.
constexpr size_t MaxWaitingPackets = 64;
constexpr Duration WarningInterval = 1min;
constexpr size_t ReadSize = 16 << 10;

}  // namespace

/// What another member says over a stream that it has opened.
class Membership::StreamRequest final : public StreamHandler {
 public:
  explicit StreamRequest(Membership& host) : host(host), question(host.options.Key) {}

  Result<> Continue(const Context& /*ctx*/, net::Conn& conn) override {
    std::array<char, ReadSize> buffer;
    // Asks for no more than the opener wants, so that it never gets bytes from beyond the message.
    while (question.Wanted() > 0) {
      const size_t count = TRY(conn.ReadNow(std::span(buffer).first(std::min(buffer.size(), question.Wanted()))));
      if (count == 0) {
        return io::ErrUnexpectedEOF;
      }
      if (const Result<> added = question.Add({buffer.data(), count}); !added) {
        host.WarnOfStranger(conn.RemoteAddr());
        return added;
      }
    }
    return {};
  }

  void Finish(const Context& ctx, std::unique_ptr<net::Conn> conn) override {
    const Result<StreamMessage> message = protobuf::Unmarshal<StreamMessage>(question.Take());
    if (!message) {
      host.logger.Debug("A member's message can't be read", "addr", conn->RemoteAddr().String(), "err", message.Err());
      return;
    }
    const std::string answer = MUST(protobuf::Marshal(host.Respond(*message)));
    conn->SetDeadline(tasks::DeadlineAfter(host.options.TCPTimeout));
    // The question's salt ties the answer to this question: `Ask` opens it with the salt that it
    // sent.
    if (const Result<> sent = conn->Write(ctx, SealForStream(host.options.Key, question.Salt(), answer)); !sent) {
      host.logger.Debug("Answering a member failed", "err", sent.Err());
    }
  }

 private:
  Membership& host;
  StreamOpener question;
};

Result<std::unique_ptr<Membership>> Membership::Create(Options options, std::unique_ptr<Transport> transport,
                                                       Delegate& delegate, const logging::Logger& logger,
                                                       tasks::Clock& clock) {
  if (options.Key.size() != KeySize) {
    return errors::Format("the cluster's key has %d bytes instead of %d", options.Key.size(), KeySize);
  }
  const net::Address address = TRY(transport->FinalAdvertiseAddr(options.AdvertiseHost, options.AdvertisePort));
  // The constructor is private, and so out of reach for `std::make_unique`.
  return std::unique_ptr<Membership>(
      new Membership(std::move(options), std::move(transport), delegate, logger, clock, address));
}

// `options` is initialized before the protocol, which therefore reads the member and not `given`,
// from which it was moved. The protocol's packets are limited to `PacketSealSize` less than
// `MaxPacketSize`, to leave room for the seal.
Membership::Membership(Options given, std::unique_ptr<Transport> transport, Delegate& delegate,
                       const logging::Logger& logger, tasks::Clock& clock, const net::Address& address)
    : options(std::move(given)),
      transport(std::move(transport)),
      delegate(delegate),
      logger(logger),
      clock(clock),
      protocol(options.Timing, {.Name = options.Name, .Addr = address, .Meta = ""},
               options.MaxPacketSize - PacketSealSize, delegate, crypto::RandomBelow, clock.Monotonic()),
      ticking(clock, [this](const Context&) { Do([this](Instant now) { protocol.Advance(now); }); }),
      receiving(clock, [this](const Context& ctx) { ReceivePackets(ctx); }),
      admitting(clock, [this](const Context&) { AdmitStreams(); }),
      group({}, tasks::Group::OnFailure::KeepGoing),
      streamServer(clock) {}

Membership::~Membership() {
  // The sleepers' functions use the protocol and the group, so they are stopped while all members
  // still exist. After that, members are destroyed in reverse order: the stream server and the
  // group go before the protocol and the mutexes that their work needs.
  if (const Result<> ended = transport->Shutdown(); !ended) {
    logger.Debug("Closing the cluster's port failed", "err", ended.Err());
  }
  ticking.Stop();
  receiving.Stop();
  admitting.Stop();
  group.Cancel();
}

void Membership::Start() {
  receiving.WakeOn(transport->PacketCh());
  admitting.WakeOn(transport->StreamCh());
  // Events that are ready before the first step go out here.
  DeliverEvents();
  // Brings about the first step. From then on each step sets the time of the next tick itself,
  // with `WakeAt`.
  ticking.Wake();
}

// The tasks refer to `answered` and `addresses`, so `Wait` must come before the return. One
// success outweighs the failures: of two addresses, one of which refuses, the result is 1. An
// empty list gives 0 and no error.
Result<int> Membership::Join(const Context& ctx, const std::vector<std::string>& addresses) {
  std::atomic<int> answered = 0;
  tasks::Group exchanges(ctx, tasks::Group::OnFailure::KeepGoing);
  for (const std::string& address : addresses) {
    exchanges.Start([&](const Context& limited) -> Result<> {
      TRY_OR(Exchange(limited, address, true), errors::Format("failed to join %s: %w", address, error));
      ++answered;
      return {};
    });
  }
  const Result<> outcome = exchanges.Wait();
  if (answered == 0 && !outcome) {
    return outcome.Err();
  }
  return answered.load();
}

std::vector<Node> Membership::Members() const {
  const std::lock_guard lock(mutex);
  return protocol.Members();
}

Node Membership::LocalNode() const {
  const std::lock_guard lock(mutex);
  return protocol.Self();
}

int Membership::HealthScore() const {
  const std::lock_guard lock(mutex);
  return protocol.HealthScore();
}

Result<> Membership::SendReliable(const Context& ctx, const Node& to, std::string_view message) {
  // The other side answers only after its delegate has returned from `NotifyMsg`, so success says
  // more than that the bytes were sent.
  return Ask(ctx, to.Address(), {.Kind = StreamKind::Message, .Content = std::string(message)}).Status();
}

Result<> Membership::Leave(const Context& ctx, Duration timeout) {
  // `departed` is set by whichever step finds the departure sent, this one or a later one. Running
  // out of time below doesn't take the step back.
  Do([this](Instant now) { protocol.Leave(now); });
  TRY_OR(departed.Wait(ctx.WithTimeout(timeout)), errors::Format("the other members were not told in time: %w", error));
  return {};
}

void Membership::Do(const std::function<void(Instant now)>& step) {
  Protocol::Work work;
  {
    // Work, member count and due time are settled under the same lock as the step. Otherwise a
    // slower thread could replace a newer count or due time with an older one.
    const std::lock_guard lock(mutex);
    step(clock.Monotonic());
    work = protocol.Take();
    numMembers = protocol.MemberCount();
    ticking.WakeAt(protocol.NextDue());
    if (protocol.IsDepartureSent()) {
      departed.Set();
    }
  }
  // Comes before the messages, so that the delegate has heard of this step's events when it gets
  // them.
  DeliverEvents();
  for (const Protocol::Work::Datagram& datagram : work.Datagrams) {
    Post(datagram.To, datagram.Packet);
  }
  for (const std::string& message : work.Messages) {
    delegate.NotifyMsg(message);
  }
  for (const Protocol::Work::Ping& ping : work.Pings) {
    delegate.NotifyPingComplete(ping.Node, ping.Latency, ping.Payload);
  }
  if (work.Exchange) {
    // Runs as a task, because it waits for the network and leads to another `Do`. The partner is
    // copied, as `work` may be gone by then.
    group.Start([this, partner = *work.Exchange](const Context& ctx) -> Result<> {
      if (const Result<> exchanged = Exchange(ctx, partner.Address(), false); !exchanged) {
        logger.Debug("Exchanging states failed", "node", partner.Name, "err", exchanged.Err());
      }
      return {};
    });
  }
  if (work.PingStream) {
    group.Start([this, ping = *work.PingStream](const Context& ctx) -> Result<> {
      PingOverStream(ctx, ping);
      return {};
    });
  }
}

void Membership::PingOverStream(const Context& ctx, const Protocol::Work::StreamPing& ping) {
  const CancelScope limited = ctx.WithTimeout(options.Timing.ProbeInterval);
  // The answer to a ping holds the answering node's name, as `Respond` fills it in. Without an
  // answer in time nothing is confirmed, and the protocol goes on as before.
  const Result<StreamMessage> answer = Ask(limited, ping.Node.Address(), {});
  // Another member may have the address by now.
  if (answer && answer->Content == ping.Node.Name) {
    logger.Debug("A member answers on a stream but not to packets", "node", ping.Node.Name);
    Do([&](Instant) { protocol.ConfirmPing(ping.Sequence); });
  }
}

void Membership::DeliverEvents() {
  // Held during the delegate's calls too, so that two threads can't report events in the wrong
  // order. A thread that had to wait here may find its events already delivered; either way they
  // are out when it returns. From these calls the delegate must not take a step of the protocol,
  // as with `Leave`: that would lock `delivering` twice.
  const std::lock_guard turn(delivering);
  const auto next = [this] {
    // Released again before the delegate is called, so that it may ask for `Members` meanwhile.
    const std::lock_guard lock(mutex);
    return protocol.TakeEvent();
  };
  while (const std::optional<Protocol::Event> event = next()) {
    switch (event->What) {
      case Protocol::Event::Kind::Join:
        delegate.NotifyJoin(event->Node);
        break;
      case Protocol::Event::Kind::Leave:
        delegate.NotifyLeave(event->Node);
        break;
      case Protocol::Event::Kind::Update:
        delegate.NotifyUpdate(event->Node);
        break;
    }
  }
}

// A node that takes no packets, which may happen over connections, holds nobody else up.
void Membership::Post(const net::Address& to, std::string_view packet) {
  std::string sealed = SealPacket(options.Key, packet);
  {
    const std::lock_guard lock(mutex);
    std::deque<std::string>& line = waiting[to.String()];
    if (line.size() < MaxWaitingPackets) {
      line.push_back(std::move(sealed));
    }
    // More than one means that a task is already at work on this line, since a packet stays in it
    // until it has been sent. A full line also ends here, with the new packet dropped. The limit
    // must stay above 1: otherwise a dropped packet would leave a size of 1 and start a second
    // task.
    if (line.size() > 1) {
      return;
    }
  }
  group.Start([this, to](const Context& ctx) -> Result<> {
    SendWaiting(ctx, to);
    return {};
  });
}

void Membership::SendWaiting(const Context& ctx, const net::Address& to) {
  std::unique_lock lock(mutex);
  // The iterator stays valid while the lock is released: others only add to the map, and the line
  // is erased by the task that serves it.
  const auto line = waiting.find(to.String());
  while (!line->second.empty()) {
    const std::string packet = line->second.front();
    lock.unlock();
    if (const Result<> sent = transport->WriteTo(ctx, packet, to); !sent && !ctx.IsDone()) {
      logger.Debug("Sending a packet failed", "addr", to.String(), "err", sent.Err());
    }
    lock.lock();
    // Removed only after sending, whether that worked or not; until then it shows `Post` that a
    // task is at work.
    line->second.pop_front();
  }
  // Still under the lock that saw the line empty. Otherwise `Post` could add a packet in between,
  // which would be erased unsent.
  waiting.erase(line);
}

void Membership::ReceivePackets(const Context& ctx) {
  // Takes packets until none is left or the sleeper is to stop. One that can't be opened or read
  // is skipped and doesn't hold up the rest.
  while (const std::optional<ReceivedPacket> received = ctx.IsDone() ? std::nullopt : transport->PacketCh().Poll()) {
    const Result<std::string> opened = OpenPacket(options.Key, received->Bytes);
    if (!opened) {
      WarnOfStranger(received->From);
      continue;
    }
    const Result<Packet> packet = protobuf::Unmarshal<Packet>(*opened);
    if (!packet) {
      logger.Debug("A member's packet can't be read", "addr", received->From.String(), "err", packet.Err());
      continue;
    }
    Do([&](Instant now) { protocol.Receive(*packet, received->From, now); });
  }
}

void Membership::AdmitStreams() {
  while (std::optional<std::unique_ptr<net::Conn>> conn = transport->StreamCh().Poll()) {
    streamServer.Admit(std::move(*conn), std::make_unique<StreamRequest>(*this));
  }
}

Result<> Membership::Exchange(const Context& ctx, const std::string& address, bool isJoin) {
  TakeState(TRY(Ask(ctx, address, OwnState(isJoin))));
  return {};
}

Result<StreamMessage> Membership::Ask(const Context& ctx, const std::string& address, const StreamMessage& question) {
  const std::string message = TRY(protobuf::Marshal(question));
  if (message.size() > MaxStreamMessageSize) {
    return errors::Format("a message of %d bytes is too large", message.size());
  }
  const std::string sealed = SealForStream(options.Key, "", message);
  const std::unique_ptr<net::Conn> conn = TRY(transport->DialTimeout(ctx, address, options.TCPTimeout));
  conn->SetDeadline(tasks::DeadlineAfter(options.TCPTimeout));
  TRY(conn->Write(ctx, sealed));
  StreamOpener answer(options.Key, SaltOf(sealed));
  std::array<char, ReadSize> buffer;
  while (answer.Wanted() > 0) {
    const size_t count = TRY(conn->Read(ctx, std::span(buffer).first(std::min(buffer.size(), answer.Wanted()))));
    // The other side closes without a word when it can't open the question, because
    // `StreamRequest::Continue` fails then. An answer that breaks off halfway ends here too.
    if (count == 0) {
      return errors::New("the node gave no answer, perhaps because its key is another");
    }
    TRY(answer.Add({buffer.data(), count}));
  }
  return protobuf::Unmarshal<StreamMessage>(answer.Take());
}

StreamMessage Membership::Respond(const StreamMessage& question) {
  StreamMessage answer;
  switch (question.Kind) {
    case StreamKind::Ping:
      answer.Content = options.Name;
      break;
    case StreamKind::Message:
      delegate.NotifyMsg(question.Content);
      break;
    case StreamKind::Exchange:
      // The own state is taken first, so that the answer doesn't repeat what the question has just
      // brought.
      answer = OwnState(question.IsJoin);
      TakeState(question);
      break;
  }
  return answer;
}

StreamMessage Membership::OwnState(bool isJoin) {
  // The delegate is asked before `mutex` is locked, so that it may call back.
  StreamMessage state{.Kind = StreamKind::Exchange, .IsJoin = isJoin, .Content = delegate.LocalState(isJoin)};
  const std::lock_guard lock(mutex);
  state.Claims = protocol.LocalClaims();
  return state;
}

void Membership::TakeState(const StreamMessage& state) {
  // `Do` delivers the events of the merge before it returns, so the delegate hears of them before
  // it gets the state that came along.
  Do([&](Instant now) { protocol.Merge(state.Claims, now); });
  if (!state.Content.empty()) {
    delegate.MergeRemoteState(state.Content, state.IsJoin);
  }
}

void Membership::WarnOfStranger(const net::Address& from) {
  {
    const std::lock_guard lock(mutex);
    const Instant now = clock.Monotonic();
    // One time counts for all addresses: after a warning at 0 s, a stranger at 30 s goes
    // unmentioned, and one at 60 s is reported again.
    if (now < nextWarning) {
      return;
    }
    nextWarning = now + WarningInterval;
  }
  logger.Warn("Somebody without the cluster's key talks to this node", "addr", from.String());
}

}  // namespace lumeris::gossip
