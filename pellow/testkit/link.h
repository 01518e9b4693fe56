#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/net/buffered_reader.h"
#include "base/net/tls.h"
#include "pellow/testkit/recording.h"

namespace lumeris::pellow::testkit {

inline constexpr size_t FirstPacketSize = 4096;  // Until the client has asked for another.
inline constexpr uint8_t LoginPacket = 16;
inline constexpr uint8_t SSPIPacket = 17;
inline constexpr uint8_t PreloginPacket = 18;

/// The number that these bytes are, with the highest first.
uint64_t Big(std::string_view bytes);

struct Message {
  uint8_t Type = 0;
  bool Reset = false;
  std::string Payload;
};

/// The server's end of one connection.
class Link {
 public:
  Link(Context ctx, net::Conn& socket, Recording& recording, int number)
      : ctx(std::move(ctx)), socket(socket), recording(recording), number(number), reader(std::in_place, socket) {}

  bool IsEncrypted() const { return stream != &socket; }
  void SetPacketSize(size_t size) { packetSize = size; }

  /// Fails with `io::ErrEOF` when the client has closed the connection.
  Result<Message> Read();

  /// A whole message, or the rest of one.
  Result<> Reply(std::string_view payload) { return SendPart(payload, true); }
  Result<> BeginReply(std::string_view payload) { return SendPart(payload, false); }
  Result<> SendUnrecorded(std::string_view packets) { return stream->Write(ctx, packets); }

  Result<> StartTLS(const net::TLSContext& settings, bool onlyForNextPacket);

 private:
  class TLSTransport;

  Result<> SendPart(std::string_view payload, bool isEnd);
  void EndTLS();

  const Context ctx;
  net::Conn& socket;
  Recording& recording;
  const int number;
  size_t packetSize = FirstPacketSize;
  uint8_t sentPackets = 0;  // Of the message at hand.
  std::unique_ptr<net::TLSConn> tls;
  TLSTransport* transport = nullptr;
  bool isOnlyForNextPacket = false;
  net::Conn* stream = &socket;
  std::optional<net::BufferedReader> reader;
};

}  // namespace lumeris::pellow::testkit
