/*
 * Keeps one connection to Redis subscribed to a set of channels and replaces it when it breaks or
 * falls silent. Input arrives in Advance, goes through the parser and ends in HandleReply, which
 * passes on messages and matches other replies with the oldest unanswered command. A timer sends
 * pings and reconnects. `mutex` guards the connection, the channels, the unanswered commands and
 * the time of the last reply. Where both locks are needed, a connection's `hearing` is taken
 * before `mutex`, never after it.
 */
#include "base/redis/subscriber.h"

#include <array>

#include "base/io/io.h"
#include "base/net/errors.h"
#include "base/net/event_loops.h"
#include "base/net/outbox.h"
#include "base/redis/exchange.h"
#include "base/tasks/mutex.h"

namespace lumeris::redis {
namespace {

// Shorter than Silence, so about three checks pass before a quiet server is given up.
constexpr Duration CheckInterval = 2s;
/// A server that doesn't answer pings for so long is gone.
constexpr Duration Silence = 6s;

}  // namespace

class Subscriber::WatchedConnection final : public net::Watcher {
 public:
  WatchedConnection(Subscriber& owner, Connection connection)
      : conn(std::move(connection.Conn)), outbox(*connection.Outbox), owner(&owner) {
    // From here on, writing no longer waits: what the socket doesn't take stays in the outbox
    // until Advance delivers it.
    outbox.SetKeeping(true);
  }

  int Descriptor() const { return conn->Descriptor(); }

  void Write(std::string_view bytes) {
    conn->Write({}, bytes).Ignore();  // Reading fails too.
    if (outbox.HasBacklog()) {
      Wake();
    }
  }

  /// When it returns, the owner gets nothing more from this connection.
  void HangUp() {
    {
      // Waits for an Advance under way, which may be in the middle of a handler.
      const tasks::Mutex::Guard turn = MUST(hearing.Lock({}));
      owner = nullptr;
    }
    // With no owner left, the next Advance stops watching and closes the connection.
    Wake();
  }

 private:
  void Advance() override {
    const tasks::Mutex::Guard turn = MUST(hearing.Lock({}));
    if (owner != nullptr && TakeInput()) {
      WatchForWritable(outbox.HasBacklog());
      return;
    }
    StopWatching();
    conn->Close();
    if (owner != nullptr) {
      owner->HandleDisconnect(*this);
    }
  }

  // Reads until nothing more is there, the only successful end. The end of the stream, a failed
  // read or a malformed reply is a failure, upon which Advance closes the connection.
  Result<> TakeInput() {
    TRY(outbox.Deliver());
    std::array<char, 16 << 10> buffer;
    while (true) {
      const Result<size_t> size = conn->ReadNow(buffer);
      if (size.Is(net::ErrWouldBlock)) {
        return {};
      }
      if (TRY(size) == 0) {
        return io::ErrUnexpectedEOF;
      }
      TRY(parser.Feed({buffer.data(), *size}));
      while (std::optional<Reply> reply = TRY(parser.Next())) {
        owner->HandleReply(*std::move(reply));
      }
    }
  }

  const std::unique_ptr<net::Conn> conn;
  // Lives inside `conn`, which therefore has to be kept as long as this.
  net::Outbox& outbox;
  ReplyParser parser;

  // Held during the whole of Advance; guards `owner`, which is null after HangUp.
  tasks::Mutex hearing;
  Subscriber* owner;
};

Subscriber::Subscriber(const Options& options, tasks::Clock& clock, Handler handler, RefusalHandler refusalHandler)
    : options(options),
      clock(clock),
      handler(std::move(handler)),
      refusalHandler(std::move(refusalHandler)),
      pinging(clock, [this](const Context& ctx) { PingOrReconnect(ctx); }) {}

void Subscriber::Close() {
  // Stopped first, or a check could open a new connection after the old one was hung up.
  pinging.Stop();
  std::unique_lock lock(mutex);
  const std::shared_ptr<WatchedConnection> last = HangUp();
  // Advance holds `hearing` while HandleReply waits for `mutex`. Waiting for `hearing` with
  // `mutex` still locked would be a deadlock.
  lock.unlock();
  if (last) {
    last->HangUp();
  }
}

// A failure of this first attempt goes to the caller and starts no checks; later ones are retried
// by the timer.
Result<> Subscriber::Connect(const Context& ctx) {
  TRY(Reconnect(ctx));
  pinging.WakeAfter(CheckInterval);
  return {};
}

Result<> Subscriber::Reconnect(const Context& ctx) {
  const auto fresh =
      std::make_shared<WatchedConnection>(*this, TRY(redis::Connect(ctx.WithTimeout(options.Timeout), options)));
  // Taken only after connecting, which may be slow. It is then held until all channels are sent
  // again, so that no Subscribe comes in between.
  const std::lock_guard lock(mutex);
  connection = fresh;
  lastHeard = clock.Monotonic();
  for (const std::string& channel : channels) {
    Send({"SUBSCRIBE", channel}, channel);
  }
  net::EventLoops* loops = TRY(net::EventLoops::ForClients());
  return loops->Add(connection->Descriptor(), connection);
}

void Subscriber::PingOrReconnect(const Context& ctx) {
  // Set before anything else, so that the next check comes even if reconnecting fails.
  pinging.WakeAfter(CheckInterval);
  std::unique_lock lock(mutex);
  // After 5s of silence another ping goes out; at 6s the connection is replaced.
  if (connection && clock.Since(lastHeard) < Silence) {
    Send({"PING"});
    return;
  }
  const std::shared_ptr<WatchedConnection> silent = HangUp();
  lock.unlock();
  if (silent) {
    silent->HangUp();
  }
  Reconnect(ctx).Ignore();  // It is tried again.
}

std::shared_ptr<const tasks::Signal> Subscriber::Subscribe(const std::string& channel) {
  const std::lock_guard lock(mutex);
  // Remembered even without a connection, so that the next Reconnect subscribes to it.
  channels.insert(channel);
  return Send({"SUBSCRIBE", channel}, channel);
}

void Subscriber::Unsubscribe(const std::string& channel) {
  const std::lock_guard lock(mutex);
  channels.erase(channel);
  Send({"UNSUBSCRIBE", channel});
}

// The caller holds `mutex`, which keeps the queue in the order of the commands sent; HandleReply
// depends on that. Without a connection the signal is set at once, so nobody waits for an answer
// that can't come.
std::shared_ptr<tasks::Signal> Subscriber::Send(std::initializer_list<std::string_view> command, std::string channel) {
  auto answered = std::make_shared<tasks::Signal>();
  if (connection) {
    unanswered.push_back({answered, std::move(channel)});
    connection->Write(FormatCommand(command));
  } else {
    answered->Set();
  }
  return answered;
}

void Subscriber::HandleReply(Reply reply) {
  const std::vector<Reply>& parts = reply.Elements;
  std::unique_lock lock(mutex);
  lastHeard = clock.Monotonic();
  // A message has three parts: the word "message", the channel and the content. Any other reply, a
  // ping's included, answers the oldest command.
  if (parts.size() == 3 && parts[0].Text == "message") {
    lock.unlock();
    handler(parts[1].Text, parts[2].Text);
  } else if (!unanswered.empty()) {
    const Unanswered command = std::move(unanswered.front());
    unanswered.pop_front();
    // Unlocked first, because a handler that calls Subscribe would otherwise wait for a mutex that
    // its own thread holds.
    lock.unlock();
    if (reply.Type == Reply::Kind::Error && !command.Channel.empty()) {
      refusalHandler(command.Channel, errors::Of(ServerError{std::move(reply.Text)}));
    }
    command.Answered->Set();
  }
}

void Subscriber::HandleDisconnect(const WatchedConnection& broken) {
  const std::lock_guard lock(mutex);
  // A connection that has already been replaced may report its end late; that must not bring down
  // its successor.
  if (connection.get() == &broken) {
    HangUp();
    pinging.Wake();
  }
}

// The caller holds `mutex`. Releases those who wait for answers and empties the queue, so that
// replies on the next connection aren't matched with old commands. The caller hangs up the
// returned connection itself, after unlocking.
std::shared_ptr<Subscriber::WatchedConnection> Subscriber::HangUp() {
  for (const Unanswered& command : std::exchange(unanswered, {})) {
    command.Answered->Set();
  }
  return std::exchange(connection, nullptr);
}

}  // namespace lumeris::redis
