/*
 * Passes the bytes to the xxHash library with a fixed seed.
 */
#include "base/crypto/xxhash.h"

#include <xxhash.h>

namespace lumeris::crypto {

uint64_t XxHash64(std::string_view data) {
  return XXH64(data.data(), data.size(), 0);
}

}  // namespace lumeris::crypto
