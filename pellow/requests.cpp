/*
 * Encodes the parts of requests and sends whole requests through a TdsBuffer. Texts become UTF-16,
 * and numbers are little-endian. A request is begun, written and finished in that order, and the
 * first step that fails ends it, so the buffer may then hold a message that was never finished.
 */
#include "pellow/requests.h"

#include <limits>

#include "base/text/byte_order.h"
#include "base/text/utf16.h"

namespace lumeris::pellow {
namespace {

/// The text in UTF-16, behind the count of its units or, when `unitSize` is 1, of its bytes.
template <class Length>
Result<> AppendCounted(std::string& out, std::string_view text, size_t unitSize, const errors::Named& tooLong) {
  const std::string encoded = text::ToUTF16LE(text);
  // "abc" takes six bytes, so its count is 3 with units of two bytes and 6 with single bytes. The
  // limit is checked before anything is appended, which leaves `out` unchanged on failure.
  const size_t count = encoded.size() / unitSize;
  if (count > std::numeric_limits<Length>::max()) {
    return tooLong;
  }
  text::AppendLittleEndian(out, static_cast<Length>(count));
  out += encoded;
  return {};
}

constexpr errors::Named ErrBVarCharSize{"invalid size for B_VARCHAR"};
constexpr errors::Named ErrUsVarCharSize{"invalid size for US_VARCHAR"};
constexpr errors::Named ErrNotificationSize{"the text of a query notification is too long"};

}  // namespace

Result<> AppendBVarChar(std::string& out, std::string_view text) {
  return AppendCounted<uint8_t>(out, text, sizeof(char16_t), ErrBVarCharSize);
}

Result<> AppendUsVarChar(std::string& out, std::string_view text) {
  return AppendCounted<uint16_t>(out, text, sizeof(char16_t), ErrUsVarCharSize);
}

void AppendAllHeaders(std::string& out, std::span<const HeaderStruct> headers) {
  constexpr size_t TotalLengthSize = 4;
  constexpr size_t HeaderOverhead = 6;
  // Both kinds of length include their own four bytes. One header with 12 bytes of data has the
  // length 6 + 12 = 18, and the whole block 4 + 18 = 22.
  size_t total = TotalLengthSize;
  for (const HeaderStruct& header : headers) {
    total += HeaderOverhead + header.Data.size();
  }
  text::AppendLittleEndian(out, static_cast<uint32_t>(total));
  for (const HeaderStruct& header : headers) {
    text::AppendLittleEndian(out, static_cast<uint32_t>(HeaderOverhead + header.Data.size()));
    text::AppendLittleEndian(out, header.HdrType);
    out += header.Data;
  }
}

Result<std::string> QueryNotifHdr::Pack() const {
  std::string data;
  // These two lengths count bytes, not UTF-16 units, unlike those of AppendBVarChar and
  // AppendUsVarChar.
  TRY(AppendCounted<uint16_t>(data, NotifyId, 1, ErrNotificationSize));
  TRY(AppendCounted<uint16_t>(data, SsbDeployment, 1, ErrNotificationSize));
  text::AppendLittleEndian(data, NotifyTimeout);
  return data;
}

Result<> SendSqlBatch72(const Context& ctx, TdsBuffer& buffer, std::string_view text,
                        std::span<const HeaderStruct> headers, bool reset) {
  std::string start;
  AppendAllHeaders(start, headers);
  buffer.BeginPacket(PacketType::SQLBatch, reset);
  TRY(buffer.Write(ctx, start));
  TRY(buffer.Write(ctx, text::ToUTF16LE(text)));
  return buffer.FinishPacket(ctx);
}

Result<> SendAttention(const Context& ctx, TdsBuffer& buffer) {
  // The packet type alone is the request; there is no payload.
  buffer.BeginPacket(PacketType::Attention, false);
  return buffer.FinishPacket(ctx);
}

}  // namespace lumeris::pellow
