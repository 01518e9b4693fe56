/*
 * Fills a buffer from OpenSSL's random generator, and has Require check the result, since
 * RAND_bytes can fail without filling the buffer.
 */
#include <openssl/rand.h>

#include "base/crypto/library.h"
#include "base/crypto/random.h"

namespace lumeris::crypto {

void FillRandom(std::span<std::byte> buffer) {
  library::Require(RAND_bytes(reinterpret_cast<unsigned char*>(buffer.data()), library::Length(buffer.size())) == 1,
                   "reading the random source");
}

}  // namespace lumeris::crypto
