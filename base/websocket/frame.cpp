/*
 * Writes and reads WebSocket frames. AppendFrame packs a message into one frame. In the other
 * direction Decode works in steps: Begin reads and checks a head, Take collects the payload as it
 * arrives, and Finish hands out the message once its last frame is complete. Between calls the
 * decoder remembers the frame it is in, and it keeps control data apart from the unfinished
 * message, so a ping between two pieces of a text disturbs nothing.
 */
#include "base/websocket/frame.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/text/format.h"
#include "base/text/utf8.h"

namespace lumeris::websocket {
namespace {

constexpr uint8_t FinalBit = 0x80;
constexpr uint8_t ReservedBits = 0x70;
// Stands in the second byte, whose other 7 bits hold the length; FinalBit has the same value but
// belongs to the first.
constexpr uint8_t MaskBit = 0x80;
constexpr size_t MaxControlSize = 125;
/// In place of a length, these say that it follows in 2 or 8 bytes.
constexpr uint8_t Length16 = 126;
constexpr uint8_t Length64 = 127;

// The error keeps only a view of the reason, so pass a literal or other text that outlives it.
Error Broken(std::string_view reason, uint16_t code = CloseProtocolError) {
  return errors::Of(ProtocolError{.Code = code, .Reason = reason});
}

bool IsControl(Opcode opcode) {
  return opcode >= Opcode::Close;
}

// Accepts 0 to 2 and 8 to 10. The 4 bits on the wire can also hold 3 to 7 and 11 to 15, which are
// refused.
bool IsKnown(Opcode opcode) {
  return opcode <= Opcode::Binary || (IsControl(opcode) && opcode <= Opcode::Pong);
}

// Within 1000 to 1014, the codes 1004, 1005 and 1006 are reserved and may not appear on the wire.
bool MayBeSent(uint16_t code) {
  const bool isDefined = code >= 1000 && code <= 1014 && (code < 1004 || code > 1006);
  return isDefined || (code >= 3000 && code <= 4999);
}

uint64_t ReadNumber(std::string_view bytes) {
  uint64_t number = 0;
  for (const char byte : bytes) {
    // The highest byte comes first: 1, 2 gives 258. Without the cast, a signed char from 0x80 up
    // would spread ones over the higher bits.
    number = (number << 8U) | static_cast<uint8_t>(byte);
  }
  return number;
}

void AppendNumber(std::string& out, uint64_t number, size_t size) {
  while (size-- > 0) {
    // `size` has already been lowered by the condition: 258 in 2 bytes is shifted by 8, then by 0,
    // which gives 1, 2.
    out += static_cast<char>(number >> (8 * size));
  }
}

}  // namespace

std::string CloseError::Text() const {
  return text::Format("websocket: closed by the peer with code %d (%s)", Code, Reason);
}

std::string ProtocolError::Text() const {
  return text::Format("websocket: %s", Reason);
}

void AppendFrame(std::string& out, Side sender, Opcode opcode, std::string_view payload) {
  const uint8_t maskBit = sender == Side::Client ? MaskBit : 0;
  out += static_cast<char>(FinalBit | static_cast<uint8_t>(opcode));
  // The shortest form that fits: up to 125 in the byte itself, 126 to 65535 in 2 more bytes,
  // anything longer in 8.
  if (payload.size() < Length16) {
    out += static_cast<char>(maskBit | payload.size());
  } else if (payload.size() <= UINT16_MAX) {
    out += static_cast<char>(maskBit | Length16);
    AppendNumber(out, payload.size(), 2);
  } else {
    out += static_cast<char>(maskBit | Length64);
    AppendNumber(out, payload.size(), 8);
  }
  if (sender == Side::Server) {
    out += payload;
    return;
  }
  const std::string mask = crypto::RandomBytes(4);
  out += mask;
  const size_t begin = out.size();
  out += payload;
  for (size_t i = 0; i < payload.size(); ++i) {
    // Masks the copy in `out`, as the payload belongs to the caller. `begin` skips what was in
    // `out` before.
    out[begin + i] ^= mask[i % 4];
  }
}

std::string ClosePayload(uint16_t code, std::string_view reason) {
  std::string payload;
  // This code stands for "no code", so the payload stays empty and the reason is dropped.
  // ParseClose turns an empty payload back into it.
  if (code != CloseNoStatus) {
    AppendNumber(payload, code, 2);
    payload += reason;
  }
  return payload;
}

Result<CloseError> ParseClose(std::string_view payload) {
  if (payload.empty()) {
    return CloseError();
  }
  const auto code = static_cast<uint16_t>(ReadNumber(payload.substr(0, 2)));
  // A single byte can't hold a code and is refused whatever its value; reading it above does no
  // harm, since `substr` stops at the end.
  if (payload.size() < 2 || !MayBeSent(code)) {
    return Broken("invalid code in a closing message");
  }
  const std::string_view reason = payload.substr(2);
  if (!text::IsValidUtf8(reason)) {
    return Broken("the reason for closing is not UTF-8", CloseInvalidData);
  }
  return CloseError{.Code = code, .Reason = std::string(reason)};
}

Result<Decoder::Step> Decoder::Decode(std::string_view input) {
  Step step;
  // If a frame is still open, its head was read in an earlier call and the input goes on with its
  // payload.
  if (!frame) {
    step.Consumed = TRY(Begin(input));
    if (step.Consumed == 0) {
      return step;
    }
  }
  // Takes no more than has arrived and no more than the frame still lacks: of 10 bytes with 4
  // received, at most 6. The next frame's bytes stay in the input.
  const std::string_view payload = input.substr(step.Consumed, frame->Size - frame->Received);
  Take(payload);
  step.Consumed += payload.size();
  // Also true straight after the head of an empty frame, which has no payload to wait for.
  if (frame->Received == frame->Size) {
    step.Message = TRY(Finish());
  }
  return step;
}

Result<size_t> Decoder::Begin(std::string_view input) {
  if (input.size() < 2) {
    return size_t{0};
  }
  const auto first = static_cast<uint8_t>(input[0]);
  const auto second = static_cast<uint8_t>(input[1]);
  if ((first & ReservedBits) != 0) {
    return Broken("a frame uses an extension that was not agreed on");
  }
  const bool isMasked = (second & MaskBit) != 0;
  if (isMasked != (sender == Side::Client)) {
    return Broken(isMasked ? "a server's frame is masked" : "a client's frame is not masked");
  }

  uint64_t size = second & ~MaskBit;
  const size_t lengthSize = size == Length16 ? 2 : size == Length64 ? 8 : 0;
  // A client's frame of 300 bytes has a head of 2 + 2 + 4 = 8 bytes; the longest head has 14.
  const size_t headSize = 2 + lengthSize + (isMasked ? 4 : 0);
  // Nothing has been stored yet, so the next call can read the head again from its first byte.
  if (input.size() < headSize) {
    return size_t{0};
  }
  if (lengthSize > 0) {
    size = ReadNumber(input.substr(2, lengthSize));
  }
  Frame next{.Opcode = static_cast<Opcode>(first & 0x0FU), .IsFinal = (first & FinalBit) != 0};
  // Comes before the size is stored and a message is opened, so a frame is refused by its
  // announced length, before its payload is collected.
  TRY(Check(next, size));
  next.Size = size;
  if (isMasked) {
    input.copy(next.Mask.data(), next.Mask.size(), 2 + lengthSize);
  }
  // The first frame sets the kind of the message. Continuations find it open and leave it as it
  // is.
  if (!IsControl(next.Opcode) && !message) {
    message = Message{.Opcode = next.Opcode, .Data = {}};
  }
  frame = next;
  return headSize;
}

Result<> Decoder::Check(const Frame& next, uint64_t size) const {
  if (!IsKnown(next.Opcode)) {
    return Broken("a frame of an unknown kind");
  }
  if (IsControl(next.Opcode)) {
    return next.IsFinal && size <= MaxControlSize ? Result<>() : Broken("a control message in pieces or too long");
  }
  // One comparison covers both mistakes: a new message while one is open, and a continuation while
  // none is.
  if (message.has_value() != (next.Opcode == Opcode::Continuation)) {
    return Broken(message ? "a message begins within another" : "a continuation of no message");
  }
  const size_t received = message ? message->Data.size() : 0;
  // Subtracting can't wrap, as `received` never exceeds the limit, while adding a huge `size`
  // could. With a limit of 1000 and 600 received, 400 more pass and 401 fail.
  return size <= maxMessageSize - received ? Result<>() : Broken("a message is too long", CloseTooBig);
}

void Decoder::Take(std::string_view payload) {
  std::string& data = IsControl(frame->Opcode) ? control : message->Data;
  const size_t begin = data.size();
  data += payload;
  if (sender == Side::Client) {
    for (size_t i = 0; i < payload.size(); ++i) {
      // The mask's position counts from the start of the frame, not of this piece: after 5 bytes
      // it goes on with Mask[1]. So `Received` may grow only after the loop.
      data[begin + i] ^= frame->Mask[(frame->Received + i) % 4];
    }
  }
  frame->Received += payload.size();
}

Result<std::optional<Message>> Decoder::Finish() {
  // Clears the frame first, so that the next Decode starts with a new head.
  const Frame finished = *std::exchange(frame, std::nullopt);
  if (IsControl(finished.Opcode)) {
    return Message{.Opcode = finished.Opcode, .Data = std::exchange(control, {})};
  }
  if (!finished.IsFinal) {
    return std::optional<Message>();
  }
  // Tested on the whole message only, because a character may be cut in two by the border between
  // frames.
  if (message->Opcode == Opcode::Text && !text::IsValidUtf8(message->Data)) {
    return Broken("a text is not UTF-8", CloseInvalidData);
  }
  return std::exchange(message, std::nullopt);
}

}  // namespace lumeris::websocket
