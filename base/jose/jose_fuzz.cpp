#include <cstdint>

#include "base/jose/token.h"
#include "base/text/strings.h"

// The input is a token, a space, and a JWK set or a PEM text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const text::Halves input = text::Cut({reinterpret_cast<const char*>(data), size}, " ");
  std::vector<jose::Key> keys = jose::Key::FromJWKSet(input.After).Or({});
  if (const Result<jose::Key> key = jose::Key::FromPEM(input.After)) {
    keys.push_back(*key);
  }
  if (const Result<jose::SignedToken> token = jose::SignedToken::Parse(input.Before)) {
    for (const jose::Key& key : keys) {
      token->Verify(key).Ignore();
    }
  }
  return 0;
}
