/*
 * Plays the server's side of a connection in tests. Read joins the client's packets into a message
 * and fails the test when their framing breaks the rules, while SendPart frames and numbers the
 * replies. Both record the packets in plain form, even while TLS is on. StartTLS puts a TLSConn
 * over a TLSTransport over the socket, and EndTLS leads `stream` and `reader` back to the bare
 * socket.
 */
#include "pellow/testkit/link.h"

#include "base/io/io.h"
#include "base/net/errors.h"
#include "pellow/testkit/tokens.h"

namespace lumeris::pellow::testkit {
namespace {

constexpr size_t HeaderSize = 8;
constexpr uint8_t ReplyPacket = 4;

struct Packet {
  uint8_t Type;
  uint8_t Status;
  uint8_t Number;
  std::string Bytes;  ///< With the header.

  std::string_view Payload() const { return std::string_view(Bytes).substr(HeaderSize); }
};

/// Fails with `io::ErrEOF` when the client has closed the connection.
Result<std::string> ReadExactly(const Context& ctx, net::BufferedReader& reader, size_t count) {
  while (reader.Buffered().size() < count) {
    if (TRY(reader.Fill(ctx)) == 0) {
      return io::ErrEOF;
    }
  }
  // Copied before Consume, since Buffered only gives a view. Bytes beyond `count` stay in the
  // reader for the next call.
  std::string bytes(reader.Buffered().substr(0, count));
  reader.Consume(count);
  return bytes;
}

Result<Packet> ReadPacket(const Context& ctx, net::BufferedReader& reader) {
  const std::string header = TRY(ReadExactly(ctx, reader, HeaderSize));
  // The length includes the header: 12 means that four bytes of payload follow. Anything below 8
  // would make the subtraction below wrap around.
  const size_t size = Big(header.substr(2, 2));
  if (size < HeaderSize) {
    errors::Fail("the client has sent a packet of %d bytes", size);
  }
  const std::string payload = TRY(ReadExactly(ctx, reader, size - HeaderSize));
  return Packet{static_cast<uint8_t>(header[0]), static_cast<uint8_t>(header[1]), static_cast<uint8_t>(header[6]),
                header + payload};
}

}  // namespace

uint64_t Big(std::string_view bytes) {
  uint64_t value = 0;
  for (const char byte : bytes) {
    // The cast prevents sign extension, by which a byte such as 0xFF would set all the higher
    // bits.
    value = value << 8 | static_cast<uint8_t>(byte);
  }
  return value;
}

/// What TLS speaks through: pre-login packets during the handshake, then the socket itself. Never reads beyond a
/// record, since plain packets may follow. Closing it leaves the socket open.
class Link::TLSTransport final : public net::Conn {
 public:
  explicit TLSTransport(net::Conn& socket) : socket(socket), reader(socket) {}

  void EndHandshake() { inHandshake = false; }
  /// TLS's closing message must not reach the client, which has gone on without TLS.
  void Detach() { isDetached = true; }

  Result<size_t> Read(const Context& ctx, std::span<char> buffer) override {
    if (unread.empty() && inHandshake) {
      const Packet packet = TRY(ReadPacket(ctx, reader));
      if (packet.Type != PreloginPacket) {
        errors::Fail("the client has sent a packet of type %d during the handshake", packet.Type);
      }
      unread = packet.Payload();
    } else if (unread.empty()) {
      constexpr size_t RecordHeaderSize = 5;
      // Byte for byte what the record says, and nothing ahead.
      unread = TRY(ReadFromSocket(ctx, RecordHeaderSize));
      // The record's length stands in bytes 3 and 4 of its header, so 0x00 0x20 there means 32
      // more bytes. The header stays in `unread`, as TLS needs it too.
      unread += TRY(ReadFromSocket(ctx, Big(unread.substr(3, 2))));
    }
    // The caller's buffer may be smaller than the packet or record; the rest waits in `unread` for
    // the next calls.
    const size_t count = unread.copy(buffer.data(), buffer.size());
    unread.erase(0, count);
    return count;
  }

  Result<> Write(const Context& ctx, std::string_view bytes) override {
    // Reports success, so that TLS can close in its usual way although nothing is sent.
    if (isDetached) {
      return {};
    }
    return socket.Write(ctx, inHandshake ? Packets(bytes, FirstPacketSize, PreloginPacket) : std::string(bytes));
  }

  Result<size_t> ReadNow(std::span<char> /*buffer*/) override { return net::ErrWouldBlock; }
  void CloseWrite() override {}
  void Close() override {}
  void SetReadDeadline(Instant /*deadline*/) override {}
  void SetWriteDeadline(Instant /*deadline*/) override {}
  net::Address LocalAddr() const override { return socket.LocalAddr(); }
  net::Address RemoteAddr() const override { return socket.RemoteAddr(); }
  int Descriptor() const override { return socket.Descriptor(); }

 private:
  Result<std::string> ReadFromSocket(const Context& ctx, size_t count) {
    std::string bytes(count, '\0');
    for (size_t have = 0; have < count;) {
      const size_t got = TRY(socket.Read(ctx, std::span(bytes).subspan(have)));
      if (got == 0) {
        return io::ErrEOF;
      }
      have += got;
    }
    return bytes;
  }

  net::Conn& socket;
  net::BufferedReader reader;
  std::string unread;
  bool inHandshake = true;
  bool isDetached = false;
};

Result<Message> Link::Read() {
  constexpr uint8_t EndOfMessage = 1;
  constexpr uint8_t ResetConnection = 8;
  Message message;
  std::optional<uint8_t> status;
  for (uint8_t expected = 1;; ++expected) {
    const Packet packet = TRY(ReadPacket(ctx, *reader));
    // The client encrypts just this one packet, so TLS must end before the loop reads the next.
    // `packet` owns its bytes and survives the change of reader.
    if (isOnlyForNextPacket) {
      EndTLS();
    }
    recording.FromClient(packet.Bytes, number);
    // Without the end bit, the status must be the same in every packet of a message: 8, 8 and 9
    // all give 8, a reset.
    const auto others = static_cast<uint8_t>(packet.Status & ~EndOfMessage);
    if (packet.Bytes.size() > packetSize || packet.Number != expected || others != status.value_or(others) ||
        (others != 0 && others != ResetConnection) || (status && packet.Type != message.Type)) {
      errors::Fail(
          "the client has sent a packet of %d bytes with the type %d, the status %d and the number %d as the "
          "%d. of a message of the type %d",
          packet.Bytes.size(), packet.Type, packet.Status, packet.Number, expected, message.Type);
    }
    status = others;
    message.Type = packet.Type;
    message.Reset = others != 0;
    message.Payload += packet.Payload();
    if ((packet.Status & EndOfMessage) != 0) {
      return message;
    }
  }
}

Result<> Link::StartTLS(const net::TLSContext& settings, bool onlyForNextPacket) {
  auto owned = std::make_unique<TLSTransport>(socket);
  // The TLS connection takes ownership of the transport. This pointer stays valid only as long as
  // `tls` does.
  transport = owned.get();
  tls = TRY(net::TLSConn::Server(std::move(owned), settings));
  TRY(tls->Handshake(ctx));
  // Only now, since the handshake's own messages must still travel in pre-login packets. If the
  // handshake fails, `stream` still points at the socket.
  transport->EndHandshake();
  isOnlyForNextPacket = onlyForNextPacket;
  stream = tls.get();
  reader.emplace(*stream);
  return {};
}

Result<> Link::SendPart(std::string_view payload, bool isEnd) {
  std::string packets = Packets(payload, packetSize, ReplyPacket);
  // Steps from header to header by the length in each. Packets of an unfinished reply lose their
  // end mark, and the numbers continue across parts: after a BeginReply of two packets, the next
  // part starts with 3.
  for (size_t at = 0; at < packets.size(); at += Big(std::string_view(packets).substr(at + 2, 2))) {
    packets[at + 1] = isEnd ? packets[at + 1] : '\0';
    packets[at + 6] = static_cast<char>(++sentPackets);
  }
  sentPackets = isEnd ? 0 : sentPackets;
  recording.FromServer(packets, number);
  return SendUnrecorded(packets);
}

void Link::EndTLS() {
  isOnlyForNextPacket = false;
  // Comes before anything can close TLS, whose last message would otherwise reach the client as
  // stray bytes.
  transport->Detach();
  stream = &socket;
  reader.emplace(*stream);
}

}  // namespace lumeris::pellow::testkit
