#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"

/// Messages of RFC 6455, without extensions.
namespace lumeris::websocket {

/// The numbers on the wire. The last three are control messages, of at most 125 bytes.
enum class Opcode : uint8_t { Continuation = 0, Text = 1, Binary = 2, Close = 8, Ping = 9, Pong = 10 };

/// The frames of a client are masked, those of a server are not.
enum class Side : uint8_t { Client, Server };

// Why a connection is closed. Applications have the codes from 3000 to 4999 for themselves.
inline constexpr uint16_t CloseNormal = 1000;
inline constexpr uint16_t CloseGoingAway = 1001;
inline constexpr uint16_t CloseProtocolError = 1002;
inline constexpr uint16_t CloseNoStatus = 1005;  ///< Never sent: the peer's closing message had no code.
inline constexpr uint16_t CloseInvalidData = 1007;
inline constexpr uint16_t CloseTooBig = 1009;

/// The payload of the error when the peer has closed.
struct CloseError {
  uint16_t Code = CloseNoStatus;
  std::string Reason;

  std::string Text() const;
};

/// The payload of the error when the peer broke a rule, with the code to close with.
struct ProtocolError {
  uint16_t Code = CloseProtocolError;
  std::string_view Reason;

  std::string Text() const;
};

struct Message {
  websocket::Opcode Opcode = Opcode::Text;
  std::string Data;
};

/// Appends a whole message as one frame.
void AppendFrame(std::string& out, Side sender, Opcode opcode, std::string_view payload);

/// The payload of a closing message. The reason has at most 123 bytes of UTF-8.
std::string ClosePayload(uint16_t code, std::string_view reason);

/// What the payload of a closing message says. Fails with a `ProtocolError` when it is malformed.
Result<CloseError> ParseClose(std::string_view payload);

/// Puts messages together from what the peer sends, however that was cut into frames and packets. Control messages may
/// come in the middle of others.
class Decoder {
 public:
  /// `maxMessageSize` is for text and binary messages.
  Decoder(Side sender, size_t maxMessageSize) : sender(sender), maxMessageSize(maxMessageSize) {}

  struct Step {
    size_t Consumed = 0;  ///< 0 when more input is needed.
    std::optional<websocket::Message> Message;
  };

  /// `input` goes on where the consumed bytes ended. A `ProtocolError` is final.
  Result<Step> Decode(std::string_view input);

 private:
  struct Frame {
    websocket::Opcode Opcode = Opcode::Continuation;
    bool IsFinal = false;
    std::array<char, 4> Mask{};
    size_t Size = 0;
    size_t Received = 0;
  };

  /// Reads the head of the next frame, and returns its size; 0 when it isn't complete.
  Result<size_t> Begin(std::string_view input);
  Result<> Check(const Frame& next, uint64_t size) const;
  void Take(std::string_view payload);
  Result<std::optional<Message>> Finish();

  const Side sender;
  const size_t maxMessageSize;
  std::optional<Frame> frame;      ///< The one whose payload is being read.
  std::optional<Message> message;  ///< Text or binary, of which more frames are to come.
  std::string control;
};

}  // namespace lumeris::websocket
