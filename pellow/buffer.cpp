#include "pellow/buffer.h"

#include <algorithm>
#include <cstring>

#include "base/io/io.h"
#include "base/text/byte_order.h"
#include "pellow/errors.h"

namespace lumeris::pellow {
namespace {

constexpr size_t AreaSize = 64 * 1024;

// The header of a packet; its numbers are big-endian.
constexpr size_t HeaderSize = 8;
constexpr size_t TypeAt = 0;
constexpr size_t StatusAt = 1;
constexpr size_t SizeAt = 2;
constexpr size_t NumberAt = 6;

constexpr char EndOfMessage = 0x01;
constexpr char ResetConnection = 0x08;

}  // namespace

TdsBuffer::TdsBuffer(net::Conn& transport, size_t packetSize)
    : transport(&transport),
      packetSize(packetSize),
      outgoing(std::make_unique_for_overwrite<char[]>(AreaSize)),
      incoming(std::make_unique_for_overwrite<char[]>(AreaSize)) {}

TdsBuffer::~TdsBuffer() = default;

void TdsBuffer::SetTransport(net::Conn& stream) {
  transport = &stream;
  incomingBegin = incomingEnd = 0;
}

void TdsBuffer::ResizeBuffer(size_t size) {
  packetSize = size;
}

void TdsBuffer::BeginPacket(PacketType type, bool reset) {
  const bool request =
      type == PacketType::SQLBatch || type == PacketType::RPC || type == PacketType::TransactionManager;
  std::fill_n(outgoing.get(), HeaderSize, '\0');
  outgoing[TypeAt] = static_cast<char>(type);
  outgoing[StatusAt] = reset && request ? ResetConnection : '\0';
  outgoingEnd = HeaderSize;
  packetNumber = 1;
}

Result<> TdsBuffer::Write(const Context& ctx, std::string_view bytes) {
  for (;;) {
    const size_t room = packetSize - std::min(outgoingEnd, packetSize);
    const size_t count = std::min(room, bytes.size());
    std::copy_n(bytes.data(), count, outgoing.get() + outgoingEnd);
    outgoingEnd += count;
    bytes.remove_prefix(count);
    if (bytes.empty()) {
      return {};
    }
    TRY(Flush(ctx));
  }
}

Result<> TdsBuffer::FinishPacket(const Context& ctx) {
  outgoing[StatusAt] = static_cast<char>(outgoing[StatusAt] | EndOfMessage);
  return Flush(ctx);
}

Result<> TdsBuffer::Flush(const Context& ctx) {
  outgoing[SizeAt] = static_cast<char>(outgoingEnd >> 8);
  outgoing[SizeAt + 1] = static_cast<char>(outgoingEnd);
  outgoing[NumberAt] = static_cast<char>(packetNumber);
  TRY(transport->Write(ctx, {outgoing.get(), outgoingEnd}));
  if (afterNextPacket != nullptr) {
    SetTransport(*std::exchange(afterNextPacket, nullptr));
  }
  outgoingEnd = HeaderSize;
  ++packetNumber;
  return {};
}

Result<Packet> TdsBuffer::ReadPacket(const Context& ctx) {
  TRY(ctx.Check());  // Only waits check the context, and a packet that has arrived needs none.
  const size_t size = text::ReadBigEndian<uint16_t>(TRY(Await(ctx, HeaderSize)).substr(SizeAt));
  if (size > packetSize) {
    return errors::Of(StreamError{"Invalid packet size, it is longer than buffer size"});
  }
  if (size < HeaderSize) {
    return errors::Of(StreamError{"Invalid packet size, it is shorter than header size"});
  }
  const std::string_view packet = TRY(Await(ctx, size));
  incomingBegin += size;
  return Packet{.Type = static_cast<PacketType>(packet[TypeAt]),
                .Final = packet[StatusAt] != '\0',
                .Payload = packet.substr(HeaderSize)};
}

Result<std::string_view> TdsBuffer::Await(const Context& ctx, size_t count) {
  if (incomingBegin + count > AreaSize || incomingBegin == incomingEnd) {
    std::memmove(incoming.get(), incoming.get() + incomingBegin, incomingEnd - incomingBegin);
    incomingEnd -= std::exchange(incomingBegin, 0);
  }
  while (incomingEnd - incomingBegin < count) {
    const size_t got = TRY(transport->Read(ctx, {incoming.get() + incomingEnd, AreaSize - incomingEnd}));
    if (got == 0) {
      return incomingBegin == incomingEnd ? io::ErrEOF : io::ErrUnexpectedEOF;
    }
    incomingEnd += got;
  }
  return std::string_view(incoming.get() + incomingBegin, count);
}

}  // namespace lumeris::pellow
