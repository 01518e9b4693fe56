/*
 * Carries the server's side of a connection through short passes on an event loop. A wake-up leads
 * to `Advance`, which delivers the backlog, handles the input, pings when it is time, and then
 * either parts from the client or rests until the next event or alarm. Posting and closing take
 * the `sending` lock, because they may come from other threads; the decoder and the times are used
 * by the passes without it. Failures return as errors to `Advance`, which turns them into a
 * goodbye and a report.
 */
#include "base/websocket/resting_connection.h"

#include <algorithm>
#include <array>

#include "base/io/io.h"
#include "base/net/errors.h"
#include "base/net/outbox.h"
#include "base/net/socket.h"

namespace lumeris::websocket {
namespace {

/// For the client to confirm the closing.
constexpr Duration ConfirmationTimeout = 5s;

}  // namespace

RestingConnection::RestingConnection(http::Surrendered taken, const Limits& limits, tasks::Clock& clock)
    : conn(std::move(taken.Conn)),
      outbox(taken.Outbox),
      limits(limits),
      clock(clock),
      input(*conn),
      decoder(Side::Client, limits.MessageSize),
      lastHeard(clock.Monotonic()),
      nextPing(lastHeard + limits.PingInterval),
      alarm(clock, [this] { Wake(); }) {}

// The object must already belong to a `shared_ptr`, or `shared_from_this` throws.
Result<> RestingConnection::Start(net::EventLoops& loops) {
  TRY(loops.Add(conn->Descriptor(), shared_from_this()));
  Wake();  // For what was read ahead, and for the first alarm.
  return {};
}

void RestingConnection::Post(std::string_view frames, std::shared_ptr<const void> companion) {
  {
    // Checking and writing under one lock keeps a frame from slipping in behind the goodbye.
    const std::lock_guard lock(sending);
    if (isClosing) {
      return;
    }
    conn->Write({}, frames).Ignore();  // Reading fails too.
    if (companion) {
      outbox.KeepUntilSent(std::move(companion));
    }
  }
  if (outbox.HasBacklog()) {
    Wake();
  }
}

size_t RestingConnection::BacklogSize() const {
  return outbox.BacklogSize();
}

void RestingConnection::Close(uint16_t code, std::string_view reason, std::string lastFrames) {
  AppendFrame(lastFrames, Side::Server, Opcode::Close, ClosePayload(code, reason));
  {
    const std::lock_guard lock(sending);
    if (isClosing.exchange(true)) {
      return;
    }
    conn->Write({}, lastFrames).Ignore();
  }
  Wake();
}

void RestingConnection::Advance() {
  // `Rest` noted when listening stopped. A pause from second 10 to second 40 moves `lastHeard` on
  // by 30, and the reset keeps it from counting twice.
  if (pausedSince != Never) {
    IgnoreSilenceSince(std::exchange(pausedSince, Never));
  }
  Result<> outcome = outbox.Deliver();
  const bool isStuck = !outcome;
  if (!isClosing) {
    if (outcome) {
      outcome = TakeInput();
    }
    if (outcome) {
      outcome = KeepAlive();
    }
    if (!outcome) {
      const auto* closed = outcome.Err().As<CloseError>();
      const auto* broken = outcome.Err().As<ProtocolError>();
      // A client's own code goes back to it, and a broken rule brings its code along. The rest,
      // like a timeout or a sudden end, becomes `CloseGoingAway`. As this comes before `OnEnd`,
      // whatever that posts is dropped.
      Close(closed != nullptr ? closed->Code : broken != nullptr ? broken->Code : CloseGoingAway, {});
      OnEnd(outcome.Err());
    }
  }
  // `isClosing` is asked again because the block above may have set it. After a failed delivery
  // there is no use in waiting for a confirmation.
  if (isStuck || (isClosing && !Part())) {
    StopWatching();
    conn->Close();
    return;
  }
  Rest();
}

Result<> RestingConnection::TakeInput() {
  while (!IsBusy() && !isClosing) {
    Decoder::Step step = TRY(decoder.Decode(input.Buffered()));
    input.Consume(step.Consumed);
    if (step.Message && step.Message->Opcode < Opcode::Close) {
      const Instant begin = clock.Monotonic();
      OnMessage(*std::move(step.Message));
      IgnoreSilenceSince(begin);
      PingWhenDue();  // Or a client that sends without end would never get a ping.
    } else if (step.Message) {
      TRY(HandleControl(*step.Message));
    } else if (step.Consumed == 0) {
      // The decoder needs more bytes. A step that consumed some without completing a message just
      // goes round again.
      const Result<size_t> count = input.FillNow();
      if (count.Is(net::ErrWouldBlock)) {
        return {};
      }
      if (TRY(count) == 0) {
        return io::ErrUnexpectedEOF;
      }
      if (!limits.OnlyPongsCount) {
        lastHeard = clock.Monotonic();
      }
    }
  }
  return {};
}

Result<> RestingConnection::HandleControl(const Message& message) {
  if (message.Opcode == Opcode::Close) {
    // Even a proper goodbye travels as an error, so that `Advance` ends the connection in one
    // place.
    return errors::Of(TRY(ParseClose(message.Data)));
  }
  if (message.Opcode == Opcode::Ping) {
    std::string pong;
    AppendFrame(pong, Side::Server, Opcode::Pong, message.Data);
    Post(pong);
  }
  if (message.Opcode == Opcode::Pong) {
    lastHeard = clock.Monotonic();
  }
  return {};
}

Result<> RestingConnection::KeepAlive() {
  if (clock.Monotonic() - lastHeard >= limits.Silence) {
    return net::ErrTimeout;
  }
  PingWhenDue();
  return {};
}

void RestingConnection::PingWhenDue() {
  const Instant now = clock.Monotonic();
  if (now >= nextPing) {
    // Counted from now and not from the missed time, so a long delay is followed by one ping and
    // not by a burst.
    nextPing = now + limits.PingInterval;
    std::string ping;
    AppendFrame(ping, Side::Server, Opcode::Ping, {});
    Post(ping);
    OnPing();
  }
}

// Closing a socket with unread input resets it, and a reset may destroy the goodbye before the client has read it.
bool RestingConnection::Part() {
  if (outbox.HasBacklog()) {
    return true;
  }
  // Happens once, when the backlog is gone; later passes keep the same deadline.
  if (partingDeadline == Never) {
    partingDeadline = clock.Monotonic() + ConfirmationTimeout;
    conn->CloseWrite();
  }
  std::array<char, 4096> ignored;
  Result<size_t> count = conn->ReadNow(ignored);
  while (count.Or(0) > 0) {
    count = conn->ReadNow(ignored);
  }
  return count.Is(net::ErrWouldBlock) && clock.Monotonic() < partingDeadline;
}

// An alarm that rings too early is simply set again, so a busy connection rarely touches the clock's schedule.
void RestingConnection::Rest() {
  input.Shrink();
  const bool hasBacklog = outbox.HasBacklog();
  WatchForWritable(hasBacklog);
  Instant due = std::min(partingDeadline, hasBacklog ? outbox.NextLook() : Never);
  if (!isClosing) {
    // Behind a backlog pings don't arrive. The outbox has a timeout of its own.
    const bool isListening = !hasBacklog && !IsBusy();
    pausedSince = isListening ? Never : clock.Monotonic();
    due = std::min({due, nextPing, isListening ? lastHeard + limits.Silence : Never});
  }
  // With an alarm at 25 and a new due time of 50, nothing is set; when it rings at 25, that pass
  // sets 50.
  if (due != Never && (due < alarmTime || alarmTime <= clock.Monotonic())) {
    alarmTime = due;
    alarm.SetAt(alarmTime);
  }
}

}  // namespace lumeris::websocket
