#include <cstdint>

#include "base/crypto/encoding.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/login/social/socialimpl/id_token.h"

// The input is tried as a token, and as a header and a payload with a line feed between them, before encoding.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const auto encode = [](std::string_view bytes) { return crypto::Base64Encode(bytes, crypto::Base64::UrlUnpadded); };
  const text::Halves parts = text::Cut(input, "\n");
  const log::Logger logger;
  social::ReadIDTokenPayload(input, logger);
  social::ReadIDTokenPayload(text::Concat(encode(parts.Before), ".", encode(parts.After), ".c2ln"), logger);
  return 0;
}
