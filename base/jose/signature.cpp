// The algorithms of RFC 7518, section 3, and RFC 8037.

#include <openssl/ec.h>
#include <openssl/rsa.h>

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/jose/material.h"

namespace lumeris::jose {
namespace {

using crypto::library::Input;
using crypto::library::Output;
using crypto::library::Require;
using enum crypto::Algorithm;

// What an algorithm name stands for. `Type` is what the key must be, so a name can never turn a
// key to another use.
struct Scheme {
  std::string_view Name;
  KeyType Type;
  crypto::Algorithm Hash;
  int Padding = 0;  ///< For RSA.
};

// Stands on its own because the prepared context and `Key::SignRS256` need it as well as the
// table.
constexpr Scheme RS256{"RS256", KeyType::RSA, Sha256, RSA_PKCS1_PADDING};

// The ES rows tie each name to one curve: ES256 with a P-384 key finds its row and is still
// refused. The hash of EdDSA is not used, since Ed25519 does its own hashing.
constexpr Scheme Schemes[] = {
    RS256,
    {"RS384", KeyType::RSA, Sha384, RSA_PKCS1_PADDING},
    {"RS512", KeyType::RSA, Sha512, RSA_PKCS1_PADDING},
    {"PS256", KeyType::RSA, Sha256, RSA_PKCS1_PSS_PADDING},
    {"PS384", KeyType::RSA, Sha384, RSA_PKCS1_PSS_PADDING},
    {"PS512", KeyType::RSA, Sha512, RSA_PKCS1_PSS_PADDING},
    {"ES256", KeyType::P256, Sha256},
    {"ES384", KeyType::P384, Sha384},
    {"ES512", KeyType::P521, Sha512},
    {"EdDSA", KeyType::Ed25519, Sha512},
    {"HS256", KeyType::Secret, Sha256},
    {"HS384", KeyType::Secret, Sha384},
    {"HS512", KeyType::Secret, Sha512},
};

/// For signing or verifying a digest, as `begin` says. Null when the key is unfit.
KeyContext Begin(EVP_PKEY& key, const Scheme& scheme, int (*begin)(EVP_PKEY_CTX*)) {
  // `begin` comes first because padding and hash are settings of the operation it starts.
  KeyContext context(EVP_PKEY_CTX_new(&key, nullptr));
  if (!context || begin(context.get()) != 1) {
    return nullptr;
  }
  // For ECDSA the digest is enough; only RSA needs the settings below.
  if (scheme.Type != KeyType::RSA) {
    return context;
  }
  // The RSA rows use these three hashes only, so what is left is SHA-512.
  const EVP_MD* hash = scheme.Hash == Sha256 ? EVP_sha256() : scheme.Hash == Sha384 ? EVP_sha384() : EVP_sha512();
  // The library gets a finished digest and must be told its hash, which PKCS #1 v1.5 writes into
  // the padded block and PSS uses to build its own.
  const bool fits = EVP_PKEY_CTX_set_rsa_padding(context.get(), scheme.Padding) == 1 &&
                    EVP_PKEY_CTX_set_signature_md(context.get(), hash) == 1;
  return fits ? std::move(context) : nullptr;
}

// Serves RSA and, once the signature is in DER, the curves.
bool VerifyDigest(const Key::Material& key, const Scheme& scheme, std::string_view message,
                  std::string_view signature) {
  const std::string digest = crypto::Digest(scheme.Hash, message);
  // The prepared context is shared by all copies of the key, so a check works on a duplicate of
  // it. Without a prepared one, or for another algorithm, a new one is made.
  const KeyContext context = scheme.Name == RS256.Name && key.ReadyForRS256
                                 ? KeyContext(EVP_PKEY_CTX_dup(key.ReadyForRS256.get()))
                                 : Begin(*key.Asymmetric, scheme, EVP_PKEY_verify_init);
  // Only 1 means that the signature holds. A mismatch gives 0 and some errors a negative number,
  // which would count as true if it were not compared.
  return context &&
         EVP_PKEY_verify(context.get(), Input(signature), signature.size(), Input(digest), digest.size()) == 1;
}

/// A token has r and s side by side, each as wide as the curve; the library wants them in DER.
bool VerifyOnCurve(const Key::Material& key, const Scheme& scheme, std::string_view message,
                   std::string_view signature) {
  // For P-521 that is (521 + 7) / 8 = 66 bytes, hence a signature of 132.
  const size_t width = (static_cast<size_t>(EVP_PKEY_get_bits(key.Asymmetric.get())) + 7) / 8;
  // Any other length would split r and s at the wrong place.
  if (signature.size() != 2 * width) {
    return false;
  }
  const Owned<ECDSA_SIG, ECDSA_SIG_free> pair(ECDSA_SIG_new());
  Require(pair != nullptr, "converting a signature");
  // The pair takes over both numbers, which is why they are released here.
  ECDSA_SIG_set0(pair.get(), ToBigNumber(signature.substr(0, width)).release(),
                 ToBigNumber(signature.substr(width)).release());
  // The first call only measures, as the length of DER depends on the values. The second writes
  // and moves `end`, so it cannot be given the start of the string itself.
  std::string der(static_cast<size_t>(i2d_ECDSA_SIG(pair.get(), nullptr)), '\0');
  unsigned char* end = Output(der);
  i2d_ECDSA_SIG(pair.get(), &end);
  return VerifyDigest(key, scheme, message, der);
}

// Takes the message itself and no digest, and names no hash, because the algorithm fixes its own.
bool VerifyEd25519(EVP_PKEY& key, std::string_view message, std::string_view signature) {
  const Owned<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
  return context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, &key) == 1 &&
         EVP_DigestVerify(context.get(), Input(signature), signature.size(), Input(message), message.size()) == 1;
}

bool Holds(const Key::Material& key, const Scheme& scheme, std::string_view message, std::string_view signature) {
  switch (key.Type) {
    case KeyType::Secret:
      // The comparison takes as long for a near miss as for any other wrong value, so its time
      // does not tell how much was right.
      return crypto::ConstantTimeEqual(crypto::Hmac(scheme.Hash, key.Secret, message), signature);
    case KeyType::RSA:
      return VerifyDigest(key, scheme, message, signature);
    case KeyType::Ed25519:
      return VerifyEd25519(*key.Asymmetric, message, signature);
    case KeyType::P256:
    case KeyType::P384:
    case KeyType::P521:
      break;
  }
  return VerifyOnCurve(key, scheme, message, signature);
}

}  // namespace

// Called once by the constructor of `Key`. If the setup fails, the context stays null and
// `VerifyDigest` makes one for each check instead.
void Key::Material::Prepare() {
  if (Type == KeyType::RSA) {
    ReadyForRS256 = Begin(*Asymmetric, RS256, EVP_PKEY_verify_init);
    ERR_clear_error();
  }
}

Result<> Key::Verify(std::string_view algorithm, std::string_view message, std::string_view signature) const {
  // Names must match exactly. An empty one, which a token without "alg" gives, finds nothing.
  const Scheme* scheme = std::ranges::find(Schemes, algorithm, &Scheme::Name);
  if (scheme == std::end(Schemes) || scheme->Type != material->Type) {
    return ErrWrongAlgorithm;
  }
  if (!Holds(*material, *scheme, message, signature)) {
    return Failed(ErrBadSignature);
  }
  return {};
}

// Shares the scheme and `Begin` with verification, but starts the operation for signing.
Result<std::string> Key::SignRS256(std::string_view message) const {
  static constexpr errors::Named ErrCannotSign{"jose: signing takes a private RSA key"};
  // Also keeps a shared secret away from the code below, since its `Asymmetric` is null.
  if (material->Type != KeyType::RSA) {
    return ErrCannotSign;
  }
  const std::string digest = crypto::Digest(RS256.Hash, message);
  const KeyContext context = Begin(*material->Asymmetric, RS256, EVP_PKEY_sign_init);
  // An RSA signature is as long as the modulus, 256 bytes for 2048 bits, so the string needs no
  // cutting afterwards.
  std::string signature(static_cast<size_t>(EVP_PKEY_get_size(material->Asymmetric.get())), '\0');
  size_t size = signature.size();
  // A key with only its public half passes the type check and fails here.
  if (!context || EVP_PKEY_sign(context.get(), Output(signature), &size, Input(digest), digest.size()) != 1) {
    return Failed(ErrCannotSign);
  }
  return signature;
}

}  // namespace lumeris::jose
