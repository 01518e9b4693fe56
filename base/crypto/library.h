#pragma once

#include <cstddef>
#include <limits>
#include <string>
#include <string_view>

#include "base/crypto/lifetime.h"
#include "base/errors/error.h"

/// What the files of this folder and of base/jose share for calling OpenSSL. Not for use elsewhere.
namespace lumeris::crypto::library {

/// Never null, since the library reads a null pointer as "keep the previous key".
inline const unsigned char* Input(std::string_view bytes) {
  return reinterpret_cast<const unsigned char*>(bytes.empty() ? "" : bytes.data());
}

inline unsigned char* Output(std::string& bytes) {
  return reinterpret_cast<unsigned char*>(bytes.data());
}

inline int Length(size_t size) {
  if (size > static_cast<size_t>(std::numeric_limits<int>::max())) {
    errors::Fail("crypto: input is too large");
  }
  return static_cast<int>(size);
}

/// For calls that fail only when memory is exhausted or the library is broken.
inline void Require(bool succeeded, std::string_view operation) {
  if (!succeeded) {
    errors::Fail("crypto: %s failed", operation);
  }
}

}  // namespace lumeris::crypto::library
