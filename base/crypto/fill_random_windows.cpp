// bcrypt.h needs windows.h before it.
// clang-format off
#include <windows.h>
#include <bcrypt.h>
// clang-format on

#include "base/crypto/random.h"
#include "base/errors/error.h"

namespace lumeris::crypto {

void FillRandom(std::span<std::byte> buffer) {
  if (BCryptGenRandom(nullptr, reinterpret_cast<unsigned char*>(buffer.data()), static_cast<ULONG>(buffer.size()),
                      BCRYPT_USE_SYSTEM_PREFERRED_RNG) != 0) {
    errors::Fail("crypto: reading the random source failed");
  }
}

}  // namespace lumeris::crypto
