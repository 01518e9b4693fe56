#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string_view>

#include "base/http/takeover.h"
#include "base/net/buffered_reader.h"
#include "base/net/event_loops.h"
#include "base/tasks/clock.h"
#include "base/websocket/frame.h"

namespace lumeris::websocket {

/// A server's side of an open connection that costs no thread: it rests on the event loops of the HTTP server. Derive
/// from it, and say what happens to messages.
///
///   TRY(websocket::Accept(writer, request));
///   http::Surrendered taken = TRY(http::TakeOver(writer));
///   net::EventLoops& loops = taken.Loops;
///   const auto echo = std::make_shared<Echo>(std::move(taken), limits, clock);
///   TRY(echo->Start(loops));
///
/// The loops own it until it ends. When they end first, it never hears anything again, and can still be used.
class RestingConnection : public net::Watcher, public std::enable_shared_from_this<RestingConnection> {
 public:
  struct Limits {
    /// A longer message ends the connection.
    size_t MessageSize = 1 << 20;
    Duration PingInterval = 25s;
    /// Who sends nothing for so long, not even answers to pings, is cut off. While nothing is read, no time counts.
    Duration Silence = 60s;
    /// Whether anything but answers to pings counts as silence, too.
    bool OnlyPongsCount = false;
  };

  RestingConnection(http::Surrendered taken, const Limits& limits, tasks::Clock& clock);

  /// Once, before the handler that took the connection returns.
  Result<> Start(net::EventLoops& loops);

  // `Post`, `BacklogSize` and `Close` may be called from any thread, and never wait.

  /// Sends whole frames (`AppendFrame`). What the client has no room for waits here. Does nothing once it is closing.
  /// `companion` is kept until the client has taken them, or has left.
  void Post(std::string_view frames, std::shared_ptr<const void> companion = nullptr);

  /// How many bytes wait for a client who is slow to read.
  size_t BacklogSize() const;

  /// Says goodbye after everything that was posted, and after these last frames. The reason has at most 123 bytes of
  /// UTF-8. Only the first call counts.
  void Close(uint16_t code, std::string_view reason, std::string lastFrames = {});

 protected:
  /// A text or binary message. Never called twice at a time, nor after `Close`. It may block, but then nothing else is
  /// read.
  virtual void OnMessage(Message message) = 0;

  /// While this is so, nothing is read, and the client has to wait. `Wake` when it changes.
  virtual bool IsBusy() const { return false; }

  /// Called after each ping that it has sent.
  virtual void OnPing() {}

  /// The client has left, broke the rules or fell silent, so that nobody has to call `Close`. The reason is like that
  /// of `Connection::Read`, or `net::ErrTimeout`.
  virtual void OnEnd(const Error& reason) = 0;

 private:
  void Advance() final;
  Result<> TakeInput();
  Result<> HandleControl(const Message& message);
  Result<> KeepAlive();
  void PingWhenDue();
  /// Returns whether there is still something to wait for.
  bool Part();
  void Rest();
  /// Doesn't count the time since then as the client's silence, because nothing was read.
  void IgnoreSilenceSince(Instant since) { lastHeard += clock.Monotonic() - since; }

  const std::unique_ptr<net::Conn> conn;
  net::Outbox& outbox;
  const Limits limits;
  tasks::Clock& clock;

  net::BufferedReader input;
  Decoder decoder;
  Instant lastHeard;
  Instant pausedSince = Never;
  Instant nextPing;
  Instant partingDeadline = Never;

  std::mutex sending;
  std::atomic<bool> isClosing = false;  ///< Set under `sending`.

  Instant alarmTime = Never;
  tasks::Timer alarm;
};

}  // namespace lumeris::websocket
