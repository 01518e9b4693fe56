/*
 * Runs one side of a WebSocket over an open network connection. Read feeds buffered bytes to the
 * decoder until a text or binary message is whole, and deals with control messages in between.
 * Whatever is sent, pongs and closing messages included, passes through Write, whose lock keeps
 * frames from mixing and guards the flag that ends sending.
 */
#include "base/websocket/connection.h"

#include "base/io/io.h"

namespace lumeris::websocket {
namespace {

/// How long a peer that doesn't read can hold up the end of a connection.
constexpr Duration FarewellTimeout = 5s;

}  // namespace

// The decoder is given the other side, as it judges the peer's frames. `input` refers to the
// member `conn`, which is declared before it and so is already set.
Connection::Connection(std::shared_ptr<net::Conn> open, Side side, size_t maxMessageSize)
    : conn(std::move(open)),
      side(side),
      input(*conn),
      decoder(side == Side::Client ? Side::Server : Side::Client, maxMessageSize) {}

Result<Message> Connection::Read(const Context& ctx) {
  Result<Message> message = ReadMessage(ctx);
  if (!message) {
    const auto* closed = message.Err().As<CloseError>();
    const auto* broken = message.Err().As<ProtocolError>();
    // Other failures, such as the end of the context, send no closing message. If one was sent
    // earlier, Write refuses this one, which is ignored.
    if (closed != nullptr || broken != nullptr) {
      SendClose(ctx.WithTimeout(FarewellTimeout), closed != nullptr ? closed->Code : broken->Code).Ignore();
    }
  }
  return message;
}

Result<Message> Connection::ReadMessage(const Context& ctx) {
  while (true) {
    Decoder::Step step = TRY(decoder.Decode(input.Buffered()));
    input.Consume(step.Consumed);
    if (step.Message && step.Message->Opcode < Opcode::Close) {
      return *std::move(step.Message);
    }
    if (step.Message) {
      // Fills the buffer only when the decoder can't go on with what is there; a step that took
      // bytes but finished no message just goes round again.
      TRY(HandleControl(ctx, *step.Message));
    } else if (step.Consumed == 0 && TRY(input.Fill(ctx)) == 0) {
      return io::ErrUnexpectedEOF;
    }
  }
}

Result<> Connection::HandleControl(const Context& ctx, const Message& message) {
  if (message.Opcode == Opcode::Close) {
    return errors::Of(TRY(ParseClose(message.Data)));
  }
  if (message.Opcode == Opcode::Ping) {
    const Result<> answered = Write(ctx, Opcode::Pong, message.Data);
    // After our own closing message a ping can't be answered, but reading must go on until the
    // peer's arrives.
    return answered.Is(ErrClosing) ? Result<>() : answered;
  }
  return {};
}

Result<> Connection::Write(const Context& ctx, Opcode opcode, std::string_view payload) {
  std::string frame;
  // Built before the lock is taken, so masking a long message doesn't hold up other writers.
  AppendFrame(frame, side, opcode, payload);
  const tasks::Mutex::Guard lock = TRY(sending.Lock(ctx));
  if (isClosing) {
    return ErrClosing;
  }
  isClosing = opcode == Opcode::Close;
  const Result<> written = conn->Write(ctx, frame);
  // Part of the frame may be out already, and the peer would take whatever followed for the rest
  // of it.
  if (!written) {
    conn->Close();
  }
  return written;
}

Result<> Connection::SendClose(const Context& ctx, uint16_t code, std::string_view reason) {
  return Write(ctx, Opcode::Close, ClosePayload(code, reason));
}

void Connection::Close() {
  // With a context that has already ended, neither the lock nor the network can hold up the
  // closing.
  const CancelScope atOnce = Context().WithCancel();
  atOnce.Cancel();
  SendClose(atOnce, CloseGoingAway).Ignore();
  conn->Close();
}

}  // namespace lumeris::websocket
