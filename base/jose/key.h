#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// Signed tokens (JWS, RFC 7515) and their keys (JWK, RFC 7517).
namespace lumeris::jose {

inline constexpr errors::Named ErrNotPEM{"failed to parse pem-encoded file"};
inline constexpr errors::Named ErrWrongAlgorithm{"jose: the algorithm does not fit the key"};
inline constexpr errors::Named ErrBadSignature{"jose: invalid signature"};

/// An RSA key, a key on P-256, P-384, P-521 or Ed25519, or a shared secret. Immutable, cheap to copy, usable from any
/// thread. No error shows anything of it.
class Key {
 public:
  /// From the first block of a PEM text: "PUBLIC KEY", "PRIVATE KEY", "RSA PRIVATE KEY", "RSA PUBLIC KEY" or
  /// "EC PRIVATE KEY". Its id is empty.
  static Result<Key> FromPEM(std::string_view pem);

  /// The keys of a JWK set, in their order; of private ones only the public half. Those of another type or on another
  /// curve are skipped, while a damaged one fails the set.
  static Result<std::vector<Key>> FromJWKSet(std::string_view json);

  const std::string& ID() const { return id; }

  /// The key decides which algorithms count, never the sender: RS and PS 256 to 512 for RSA, the ES of its curve,
  /// EdDSA for Ed25519, HS 256 to 512 for a shared secret. Any other is `ErrWrongAlgorithm`.
  Result<> Verify(std::string_view algorithm, std::string_view message, std::string_view signature) const;

  /// The raw signature by RSASSA-PKCS1-v1_5 with SHA-256. Fails unless this is a private RSA key from `FromPEM`.
  Result<std::string> SignRS256(std::string_view message) const;

  struct Material;

 private:
  Key(std::string id, Material read);

  std::string id;
  std::shared_ptr<const Material> material;
};

}  // namespace lumeris::jose
