/*
 * Seals packets and stream messages with AES-GCM, and opens them again. A packet is a random nonce
 * followed by the sealed content. A stream message is a random salt followed by pieces, each
 * behind its length, under a key derived from the cluster's key, the question and the salt.
 * `StreamOpener` goes through the same parts as the bytes come in: the salt once, then length and
 * piece in turn.
 */
#include "base/gossip/seal.h"

#include "base/crypto/aes.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/text/byte_order.h"

namespace lumeris::gossip {
namespace {

static_assert(PacketSealSize == crypto::GcmNonceSize + crypto::GcmTagSize);

constexpr size_t SaltSize = 32;
constexpr size_t LengthSize = sizeof(uint32_t);
constexpr size_t MaxPieceSize = 64 << 10;  ///< Sealed.
// 65536 - 16 - 1 = 65519 bytes, as the tag and the first byte count towards the piece.
constexpr size_t MaxPieceContent = MaxPieceSize - crypto::GcmTagSize - 1;

// The first byte of a piece.
constexpr char MoreFollows = 0;
constexpr char IsLast = 1;

std::string StreamKey(std::string_view key, std::string_view question, std::string_view salt) {
  return crypto::Hmac(crypto::Algorithm::Sha256, key, std::string("stream").append(question).append(salt));
}

/// Each stream has a key of its own, so its pieces can be numbered.
std::string PieceNonce(uint64_t number) {
  std::string nonce(crypto::GcmNonceSize - sizeof(number), '\0');
  text::AppendBigEndian(nonce, number);
  return nonce;
}

}  // namespace

std::string SealPacket(std::string_view key, std::string_view packet) {
  const std::string nonce = crypto::RandomBytes(crypto::GcmNonceSize);
  return nonce + MUST(crypto::AesGcmSeal(key, nonce, packet));
}

Result<std::string> OpenPacket(std::string_view key, std::string_view sealed) {
  // Too short for nonce and tag. Below the nonce's size, `substr` would throw.
  if (sealed.size() < PacketSealSize) {
    return ErrForeignKey;
  }
  return TRY_OR(crypto::AesGcmOpen(key, sealed.substr(0, crypto::GcmNonceSize), sealed.substr(crypto::GcmNonceSize)),
                ErrForeignKey);
}

std::string SealForStream(std::string_view key, std::string_view question, std::string_view message) {
  std::string out = crypto::RandomBytes(SaltSize);
  const std::string streamKey = StreamKey(key, question, out);
  // Runs at least once, so an empty message still gets a piece marked as the last. 65519 bytes
  // make one piece, 65520 make two.
  for (uint64_t number = 0;; ++number) {
    const std::string_view content = message.substr(0, MaxPieceContent);
    message.remove_prefix(content.size());
    const std::string piece = std::string(1, message.empty() ? IsLast : MoreFollows).append(content);
    text::AppendBigEndian(out, static_cast<uint32_t>(piece.size() + crypto::GcmTagSize));
    out += MUST(crypto::AesGcmSeal(streamKey, PieceNonce(number), piece));
    if (message.empty()) {
      return out;
    }
  }
}

std::string_view SaltOf(std::string_view sealed) {
  return sealed.substr(0, SaltSize);
}

StreamOpener::StreamOpener(std::string_view key, std::string_view question)
    : key(key), question(question), wanted(SaltSize) {}

Result<> StreamOpener::Add(std::string_view bytes) {
  piece += bytes;
  if (piece.size() < wanted) {
    return {};
  }
  switch (part) {
    case Part::Salt:
      salt = std::exchange(piece, {});
      streamKey = StreamKey(key, question, salt);
      break;
    case Part::Length:
      wanted = text::ReadBigEndian<uint32_t>(piece);
      piece.clear();
      // A piece must be longer than its tag, so that `opened` has a first byte to look at below.
      // The upper limit holds before any of the piece is collected.
      if (wanted <= crypto::GcmTagSize || wanted > MaxPieceSize) {
        return ErrForeignKey;
      }
      part = Part::Piece;
      return {};
    case Part::Piece:
      // The number is part of the nonce, so a piece that is missing, repeated or out of order
      // doesn't open.
      const std::string opened =
          TRY_OR(crypto::AesGcmOpen(streamKey, PieceNonce(number++), std::exchange(piece, {})), ErrForeignKey);
      if (message.size() + opened.size() > MaxStreamMessageSize) {
        return errors::New("message too large");
      }
      message.append(opened, 1);
      if (opened.front() == IsLast) {
        // `piece` is empty by now, so `Wanted` returns 0, which tells the caller to stop.
        wanted = 0;
        return {};
      }
      break;
  }
  part = Part::Length;
  wanted = LengthSize;
  return {};
}

}  // namespace lumeris::gossip
