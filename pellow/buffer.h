#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

#include "base/net/conn.h"

namespace lumeris::pellow {

enum class PacketType : uint8_t {
  SQLBatch = 1,
  RPC = 3,
  Reply = 4,  ///< Every answer of the server.
  Attention = 6,
  BulkLoad = 7,
  TransactionManager = 14,
  Login = 16,
  SSPI = 17,
  Prelogin = 18,
};

struct Packet {
  PacketType Type{};
  bool Final = false;        ///< It ends its message.
  std::string_view Payload;  ///< Valid until the next packet is read.
};

/// Cuts messages into packets, and reads packets. One thread may write while another reads.
class TdsBuffer {
 public:
  /// Packet sizes include the header.
  static constexpr size_t SmallestPacket = 512;
  static constexpr size_t LargestPacket = 65535;

  TdsBuffer(net::Conn& transport, size_t packetSize);
  ~TdsBuffer();

  /// The stream that packets go over from now on. What was read ahead from the old one is dropped, since a stranger may
  /// have slipped it in before the encryption began.
  void SetTransport(net::Conn& stream);
  /// Like `SetTransport`, but after the next packet has been sent.
  void SetTransportAfterNextPacket(net::Conn& stream) { afterNextPacket = &stream; }

  size_t PackageSize() const { return packetSize; }
  void ResizeBuffer(size_t size);

  /// `reset` has the server reset the session before it reads the request; only requests can ask for that.
  void BeginPacket(PacketType type, bool reset);
  /// Sends packets as they fill.
  Result<> Write(const Context& ctx, std::string_view bytes);
  /// Sends the last packet of the message.
  Result<> FinishPacket(const Context& ctx);

  /// A failure of the stream keeps its error, an end between packets is `io::ErrEOF`. When the context has ended the
  /// wait, the next call goes on with the same packet.
  Result<Packet> ReadPacket(const Context& ctx);
  /// Whether more has been read from the stream than the packets so far. Between requests it means that the server has
  /// said something unasked.
  bool HasReadAhead() const { return incomingBegin != incomingEnd; }

 private:
  Result<> Flush(const Context& ctx);
  /// The next `count` bytes of the stream, which stay there. Reads ahead what has arrived.
  Result<std::string_view> Await(const Context& ctx, size_t count);

  net::Conn* transport;
  net::Conn* afterNextPacket = nullptr;
  size_t packetSize;

  // 64 KiB each, whatever the packet size.
  std::unique_ptr<char[]> outgoing;
  std::unique_ptr<char[]> incoming;
  size_t outgoingEnd = 0;
  size_t incomingBegin = 0;
  size_t incomingEnd = 0;
  uint8_t packetNumber = 1;
};

}  // namespace lumeris::pellow
