#pragma once

#include <openssl/crypto.h>

namespace lumeris::crypto {

/// Left to itself, OpenSSL tears its state down when the process exits, under the threads of the pool that outlive
/// main. Only the first call into it can say otherwise, so the code that uses it includes this header.
inline const bool OpenSSLOutlivesMain = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr) == 1;

}  // namespace lumeris::crypto
