#include <cstdlib>

#include "base/gossip/seal.h"

namespace lumeris::gossip {
namespace {

const std::string Key(KeySize, 'k');
constexpr size_t MaxWanted = 64 << 10;

/// What opening comes to, however the bytes are cut.
std::optional<std::string> Open(std::string_view sealed, size_t pieceSize) {
  StreamOpener opener(Key);
  while (opener.Wanted() > 0 && !sealed.empty()) {
    if (opener.Wanted() > MaxWanted) {
      std::abort();
    }
    const std::string_view piece = sealed.substr(0, std::min(pieceSize, opener.Wanted()));
    sealed.remove_prefix(piece.size());
    if (!opener.Add(piece)) {
      return std::nullopt;
    }
  }
  return opener.Wanted() == 0 ? std::optional(opener.Take()) : std::nullopt;
}

}  // namespace

/// A stranger's bytes never open, a member's message does, and not when a bit of it has changed.
void Exercise(std::string_view bytes) {
  std::string sealed = SealForStream(Key, "", bytes);
  std::string packet = SealPacket(Key, bytes);
  if (Open(bytes, 1) || Open(bytes, bytes.size() + 1) || OpenPacket(Key, bytes) || Open(sealed, 1000) != bytes ||
      Open(sealed, 7) != bytes || MUST(OpenPacket(Key, packet)) != bytes) {
    std::abort();
  }
  const size_t chosen = bytes.empty() ? 0 : static_cast<unsigned char>(bytes.front());
  sealed[chosen % sealed.size()] ^= 1;
  packet[chosen % packet.size()] ^= 1;
  if (Open(sealed, 1000) || OpenPacket(Key, packet)) {
    std::abort();
  }
}

}  // namespace lumeris::gossip

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::gossip::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
