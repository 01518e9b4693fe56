/*
 * Feeds arbitrary bytes to the decoders, whose errors are fine and ignored, and aborts if a Base64
 * variant does not give back what it encoded.
 */
#include <cstdint>
#include <cstdlib>

#include "base/crypto/encoding.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris::crypto;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  for (const auto variant : {Base64::Standard, Base64::StandardUnpadded, Base64::Url, Base64::UrlUnpadded}) {
    Base64Decode(input, variant).Ignore();
    if (MUST(Base64Decode(Base64Encode(input, variant), variant)) != input) {
      std::abort();
    }
  }
  HexDecode(input).Ignore();
  return 0;
}
