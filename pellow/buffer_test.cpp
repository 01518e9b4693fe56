#include "pellow/buffer.h"

#include <algorithm>

#include "base/io/io.h"
#include "base/net/testkit/fake_conn.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pellow/requests.h"

namespace lumeris::pellow {
namespace {

using namespace std::literals;
using testing::ElementsAre;

const Context Forever;

/// Keeps what is written, and hands out what is to be read in small pieces.
class FakeStream final : public net::testkit::FakeConn {
 public:
  Result<size_t> Read(const Context& /*ctx*/, std::span<char> buffer) override {
    if (InterruptOnce && Incoming.size() <= InterruptOnce) {
      InterruptOnce = 0;
      return ErrCanceled;
    }
    const size_t count = std::string_view(Incoming).substr(0, PieceSize).copy(buffer.data(), buffer.size());
    Incoming.erase(0, count);
    return count;
  }
  Result<> Write(const Context& /*ctx*/, std::string_view bytes) override {
    Packets.emplace_back(bytes);
    return {};
  }

  std::vector<std::string> Packets;
  std::string Incoming;
  size_t PieceSize = std::string::npos;
  size_t InterruptOnce = 0;  ///< When no more than so many bytes are left.
};

std::string PacketOf(std::string_view payload, bool final = false) {
  const size_t size = 8 + payload.size();
  return text::Concat("\x04"sv, final ? "\x01"sv : "\x00"sv, std::string{char(size >> 8), char(size)}, "\0\0\1\0"sv,
                      payload);
}

std::vector<std::string> Headers(const FakeStream& stream) {
  std::vector<std::string> headers;
  for (const std::string& packet : stream.Packets) {
    EXPECT_EQ(packet.size(),
              size_t{static_cast<unsigned char>(packet[2])} << 8 | static_cast<unsigned char>(packet[3]));
    headers.push_back(text::Format("%x size %d number %d", packet.substr(0, 2), packet.size(), int{packet[6]}));
  }
  return headers;
}

TEST(TdsBuffer, CutsMessagesIntoPackets) {
  FakeStream stream;
  TdsBuffer buffer(stream, 4096);
  std::string payload;
  for (size_t i = 0; i < 10'000; ++i) {
    payload += static_cast<char>(i % 251);
  }
  buffer.BeginPacket(PacketType::SQLBatch, true);
  for (size_t at = 0; at < payload.size(); at += 700) {
    MUST(buffer.Write(Forever, std::string_view(payload).substr(at, 700)));
  }
  MUST(buffer.FinishPacket(Forever));
  EXPECT_THAT(Headers(stream),
              ElementsAre("0108 size 4096 number 1", "0108 size 4096 number 2", "0109 size 1832 number 3"));
  std::string sent;
  for (const std::string& packet : stream.Packets) {
    sent += packet.substr(8);
  }
  EXPECT_EQ(sent, payload);

  // A full packet is the last one when nothing follows. Only requests reset the session.
  stream.Packets.clear();
  buffer.BeginPacket(PacketType::BulkLoad, true);
  MUST(buffer.Write(Forever, std::string_view(payload).substr(0, 4088)));
  MUST(buffer.FinishPacket(Forever));
  MUST(SendAttention(Forever, buffer));
  EXPECT_THAT(Headers(stream), ElementsAre("0701 size 4096 number 1", "0601 size 8 number 1"));
}

TEST(TdsBuffer, ReadsPacketsHoweverTheyArrive) {
  for (const size_t pieceSize : {1, 1000, 100'000}) {
    FakeStream stream;
    stream.PieceSize = pieceSize;
    TdsBuffer buffer(stream, TdsBuffer::LargestPacket);
    const std::string payloads[] = {std::string(65'527, 'a'), "", std::string(40'000, 'b'), std::string(30'000, 'c')};
    for (const std::string& payload : payloads) {
      stream.Incoming += PacketOf(payload, payload.starts_with('c'));
    }
    for (const std::string& payload : payloads) {
      const Packet packet = MUST(buffer.ReadPacket(Forever));
      EXPECT_TRUE(packet.Payload == payload) << pieceSize;
      EXPECT_EQ(packet.Type, PacketType::Reply);
      EXPECT_EQ(packet.Final, payload.starts_with('c'));
    }
    EXPECT_FAILS(buffer.ReadPacket(Forever), io::ErrEOF);
  }
}

TEST(TdsBuffer, RefusesBrokenPackets) {
  const struct {
    std::string bytes;
    std::string_view error;
  } cases[] = {
      {PacketOf(std::string(505, 'a')), "Invalid packet size, it is longer than buffer size"},
      {"\4\1\0\7\0\0\1\0"s, "Invalid packet size, it is shorter than header size"},
      {"\4\1\0"s, "unexpected EOF"},
      {PacketOf("abc").substr(0, 10), "unexpected EOF"},
  };
  for (const auto& test : cases) {
    FakeStream stream;
    stream.Incoming = test.bytes;
    TdsBuffer buffer(stream, 512);
    EXPECT_FAILS(buffer.ReadPacket(Forever), std::string(test.error));
  }
}

TEST(TdsBuffer, GoesOnAfterAnInterruption) {
  for (const size_t left : {15, 8, 3}) {
    FakeStream stream;
    stream.PieceSize = 1;
    stream.Incoming = PacketOf("abcdefgh", true);
    stream.InterruptOnce = left;
    TdsBuffer buffer(stream, 512);
    EXPECT_FAILS(buffer.ReadPacket(Forever), ErrCanceled);
    EXPECT_EQ(MUST(buffer.ReadPacket(Forever)).Payload, "abcdefgh");
  }
}

TEST(TdsBuffer, ForgetsWhatAnotherStreamSaid) {
  FakeStream plain;
  FakeStream encrypted;
  plain.Incoming = PacketOf("hello", true) + PacketOf("slipped in", true);
  encrypted.Incoming = PacketOf("genuine", true);
  TdsBuffer buffer(plain, 512);
  MUST(buffer.ReadPacket(Forever));
  EXPECT_TRUE(buffer.HasReadAhead());
  buffer.SetTransport(encrypted);
  EXPECT_EQ(MUST(buffer.ReadPacket(Forever)).Payload, "genuine");
  EXPECT_FALSE(buffer.HasReadAhead());
}

TEST(Requests, Batch) {
  FakeStream stream;
  TdsBuffer buffer(stream, 512);
  const HeaderStruct headers[] = {{HeaderStruct::TransactionDescriptor, "\1\2\3\4\5\6\7\x08\1\0\0\0"s},
                                  {HeaderStruct::QueryNotification, MUST(QueryNotifHdr{"a", "bc", 9}.Pack())}};
  MUST(SendSqlBatch72(Forever, buffer, "é😀", headers, false));
  EXPECT_EQ(stream.Packets.front().substr(8),
            "\x2A\0\0\0"
            "\x12\0\0\0\2\0\1\2\3\4\5\6\7\x08\1\0\0\0"
            "\x14\0\0\0\1\0\2\0a\0\4\0b\0c\0\x09\0\0\0"
            "\xE9\0\x3D\xD8\0\xDE"sv);

  std::string none;
  AppendAllHeaders(none, {});
  EXPECT_EQ(none, "\4\0\0\0"sv);
}

TEST(Requests, TextsThatAreTooLong) {
  std::string out;
  const std::string longest = text::Repeat("😀", 127) + "a";  // Two units each.
  MUST(AppendBVarChar(out, longest));
  EXPECT_EQ(out.size(), 1U + 2 * 255);
  EXPECT_FAILS(AppendBVarChar(out, longest + "b"), "invalid size for B_VARCHAR");
  EXPECT_FAILS(AppendUsVarChar(out, std::string(65'536, 'a')), "invalid size for US_VARCHAR");
  EXPECT_EQ(out.size(), 1U + 2 * 255);
  EXPECT_FAILS((QueryNotifHdr{std::string(32'768, 'a'), ""}.Pack()), "the text of a query notification is too long");
}

}  // namespace
}  // namespace lumeris::pellow
