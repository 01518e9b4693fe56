#pragma once

// What is behind a key. Only for the .cpp files of this folder.

#include <openssl/err.h>
#include <openssl/evp.h>

#include <memory>
#include <string>

#include "base/crypto/library.h"
#include "base/jose/key.h"

namespace lumeris::jose {

template <auto Free>
struct Release {
  void operator()(auto* object) const { Free(object); }
};

template <class T, auto Free>
using Owned = std::unique_ptr<T, Release<Free>>;

using LibraryKey = Owned<EVP_PKEY, EVP_PKEY_free>;
using KeyContext = Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using BigNumber = Owned<BIGNUM, BN_free>;

inline BigNumber ToBigNumber(std::string_view bigEndian) {
  BigNumber number(BN_bin2bn(crypto::library::Input(bigEndian), crypto::library::Length(bigEndian.size()), nullptr));
  crypto::library::Require(number != nullptr, "reading a number");
  return number;
}

/// The library keeps its failures in a queue of the thread, where TLS would later take them for its own.
inline Error Failed(Error error) {
  ERR_clear_error();
  return error;
}

enum class KeyType { Secret, RSA, P256, P384, P521, Ed25519 };

struct Key::Material {
  KeyType Type;
  LibraryKey Asymmetric{};
  std::string Secret{};
  /// Setting the library up takes a quarter of a signature's check, so for the usual algorithm it is done once, and
  /// copied. May be null.
  KeyContext ReadyForRS256{};

  void Prepare();
};

}  // namespace lumeris::jose
