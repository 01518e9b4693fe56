// Reading keys.

#include "base/jose/key.h"

#include <openssl/core_names.h>
#include <openssl/param_build.h>
#include <openssl/pem.h>

#include <algorithm>
#include <optional>

#include "base/crypto/encoding.h"
#include "base/jose/material.h"
#include "base/json/reader.h"
#include "base/text/strings.h"

namespace lumeris::jose {
namespace {

using crypto::library::Input;
using crypto::library::Length;
using crypto::library::Require;

// Ties the name of a curve in a JWK to its name in the library, and says how many bytes one
// coordinate takes.
struct Curve {
  KeyType Type;
  std::string_view Name;
  std::string_view LibraryName;
  size_t CoordinateSize;
};

// Sizes are the bits of the curve rounded up to bytes, so P-521 takes (521 + 7) / 8 = 66.
constexpr Curve Curves[] = {
    {KeyType::P256, "P-256", "prime256v1", 32},
    {KeyType::P384, "P-384", "secp384r1", 48},
    {KeyType::P521, "P-521", "secp521r1", 66},
};

// `member` says which name to compare: the library's for a key decoded from PEM, the JWK's for a
// "crv". The result points into the constant table, or is null when no curve has that name.
const Curve* FindCurve(std::string_view Curve::* member, std::string_view name) {
  const Curve* found = std::ranges::find(Curves, name, member);
  return found != std::end(Curves) ? found : nullptr;
}

// The label from the BEGIN line, and the content after base64 has been undone.
struct Block {
  std::string Type;
  std::string Bytes;
};

// The BIO reads straight from `pem` without a copy, so the text must stay alive until the block
// has been read.
Result<Block> ReadFirstBlock(std::string_view pem) {
  const Owned<BIO, BIO_free> source(BIO_new_mem_buf(Input(pem), Length(pem.size())));
  char* type = nullptr;
  char* headers = nullptr;
  unsigned char* bytes = nullptr;
  long size = 0;
  // Only on success does the library hand over the three buffers, so this path has nothing to
  // free.
  if (PEM_read_bio(source.get(), &type, &headers, &bytes, &size) != 1) {
    return Failed(ErrNotPEM);
  }
  // Copied by length, not up to a zero, because the binary content may contain zero bytes.
  Block block{type, std::string(bytes, bytes + size)};
  OPENSSL_free(type);
  OPENSSL_free(headers);
  OPENSSL_free(bytes);
  return block;
}

// The label alone selects the decoder; the content is not tried as anything else.
Result<LibraryKey> Decode(const Block& block) {
  // The decoders move this pointer along as they read, hence a local one.
  const unsigned char* bytes = Input(block.Bytes);
  const long size = Length(block.Bytes.size());
  LibraryKey key;
  if (block.Type == "PUBLIC KEY") {
    key.reset(d2i_PUBKEY(nullptr, &bytes, size));
  } else if (block.Type == "PRIVATE KEY") {
    // This content names its own kind of key, so none is passed. The forms below do not, and take
    // theirs from the label.
    key.reset(d2i_AutoPrivateKey(nullptr, &bytes, size));
  } else if (block.Type == "RSA PRIVATE KEY") {
    key.reset(d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &bytes, size));
  } else if (block.Type == "RSA PUBLIC KEY") {
    key.reset(d2i_PublicKey(EVP_PKEY_RSA, nullptr, &bytes, size));
  } else if (block.Type == "EC PRIVATE KEY") {
    key.reset(d2i_PrivateKey(EVP_PKEY_EC, nullptr, &bytes, size));
  } else {
    return errors::Format("unknown pem block type %q", block.Type);
  }
  ERR_clear_error();  // The decoders that were tried in vain leave failures behind also when one succeeds.
  if (!key) {
    return errors::Format("jose: the pem block %q holds no readable key", block.Type);
  }
  return key;
}

Result<KeyType> TypeOf(const EVP_PKEY& key) {
  if (EVP_PKEY_is_a(&key, "RSA") == 1) {
    return KeyType::RSA;
  }
  if (EVP_PKEY_is_a(&key, "ED25519") == 1) {
    return KeyType::Ed25519;
  }
  // The result of the query is not looked at: a key without a group and one on a group outside the
  // table both find no curve and end in the error below.
  char group[64] = "";
  EVP_PKEY_get_group_name(&key, group, sizeof group, nullptr);
  if (const Curve* curve = FindCurve(&Curve::LibraryName, group)) {
    return curve->Type;
  }
  return Failed(errors::New("jose: the key is neither RSA nor on P-256, P-384, P-521 or Ed25519"));
}

/// A member of a JWK that must be there. Padding is forgiven.
Result<std::string> BytesOf(const json::Value& jwk, std::string_view name) {
  // A member that is absent, no string, empty or wrongly encoded ends up as "" and gives one and
  // the same error. That error names the member but not its content.
  const std::string_view encoded = text::TrimRight(jwk[name].AsString().value_or(""), "=");
  std::string bytes = crypto::Base64Decode(encoded, crypto::Base64::UrlUnpadded).Or("");
  if (bytes.empty()) {
    return errors::Format("%q is missing or no base64url", name);
  }
  return bytes;
}

using Parameters = Owned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free>;

// Failures of two sorts are kept apart. Setting up does not depend on the values of the JWK, so
// trouble there goes to `Require`; the last step judges the values, and its failure is an ordinary
// error for the caller.
Result<LibraryKey> PublicKeyFrom(const char* family, const Parameters& parameters) {
  const Owned<OSSL_PARAM, OSSL_PARAM_free> list(OSSL_PARAM_BLD_to_param(parameters.get()));
  const KeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, family, nullptr));
  Require(list && context && EVP_PKEY_fromdata_init(context.get()) == 1, "making a key");
  EVP_PKEY* key = nullptr;
  // Here the library refuses, for instance, a point that is not on its curve.
  if (EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, list.get()) != 1) {
    return Failed(errors::Format("no valid %s key", family));
  }
  return LibraryKey(key);
}

// Private members such as "d" are not read, so even a private JWK gives a key that can only
// verify.
Result<LibraryKey> ReadRSA(const json::Value& jwk) {
  // The builder keeps mere pointers to the numbers until `PublicKeyFrom` turns it into a list, so
  // both must live until then.
  const BigNumber modulus = ToBigNumber(TRY(BytesOf(jwk, "n")));
  const BigNumber exponent = ToBigNumber(TRY(BytesOf(jwk, "e")));
  const Parameters parameters(OSSL_PARAM_BLD_new());
  Require(parameters && OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_RSA_N, modulus.get()) == 1 &&
              OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_RSA_E, exponent.get()) == 1,
          "making a key");
  return PublicKeyFrom("RSA", parameters);
}

// Builds the uncompressed form: one marker byte, then x and y at full width, which makes 1 + 2 *
// 32 = 65 bytes for P-256.
Result<LibraryKey> ReadPoint(const json::Value& jwk, const Curve& curve) {
  std::string point = "\x04";  // Uncompressed.
  for (const std::string_view name : {"x", "y"}) {
    const std::string coordinate = TRY(BytesOf(jwk, name));
    // Must come before the subtraction below, which would wrap around for a coordinate that is too
    // long.
    if (coordinate.size() > curve.CoordinateSize) {
      return errors::Format("%q is too long for %s", name, curve.Name);
    }
    // Zeros in front leave a big-endian number unchanged. An x of 31 bytes on P-256 gets one.
    point.append(curve.CoordinateSize - coordinate.size(), '\0').append(coordinate);
  }
  const Parameters parameters(OSSL_PARAM_BLD_new());
  Require(
      parameters &&
          OSSL_PARAM_BLD_push_utf8_string(parameters.get(), OSSL_PKEY_PARAM_GROUP_NAME, curve.LibraryName.data(),
                                          curve.LibraryName.size()) == 1 &&
          OSSL_PARAM_BLD_push_octet_string(parameters.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()) == 1,
      "making a key");
  return PublicKeyFrom("EC", parameters);
}

Result<LibraryKey> ReadEd25519(const json::Value& jwk) {
  const std::string point = TRY(BytesOf(jwk, "x"));
  // The library wants exactly 32 bytes here. Nothing is filled up, since this is an encoded point
  // and not a number.
  LibraryKey key(EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, Input(point), point.size()));
  if (!key) {
    return Failed(errors::New("no valid Ed25519 key"));
  }
  return key;
}

/// Nothing for a kind of key that is not known here.
Result<std::optional<Key::Material>> ReadJWK(const json::Value& jwk) {
  const std::string_view type = jwk["kty"].AsString().value_or("");
  const std::string_view curveName = jwk["crv"].AsString().value_or("");
  Key::Material material{KeyType::Secret};
  // Type and curve must both be known before any other member is read. An "EC" key on secp256k1 is
  // thus skipped even without "x", while the same gap on P-256 is an error.
  if (type == "oct") {
    material.Secret = TRY(BytesOf(jwk, "k"));
  } else if (type == "RSA") {
    material.Type = KeyType::RSA;
    material.Asymmetric = TRY(ReadRSA(jwk));
  } else if (const Curve* curve = FindCurve(&Curve::Name, curveName); type == "EC" && curve != nullptr) {
    material.Type = curve->Type;
    material.Asymmetric = TRY(ReadPoint(jwk, *curve));
  } else if (type == "OKP" && curveName == "Ed25519") {
    material.Type = KeyType::Ed25519;
    material.Asymmetric = TRY(ReadEd25519(jwk));
  } else {
    return std::nullopt;
  }
  return material;
}

}  // namespace

// `Prepare` has to run before the material becomes const and shared. Nothing writes to it
// afterwards, so copies of the key can use it from several threads.
Key::Key(std::string id, Material read) : id(std::move(id)) {
  read.Prepare();
  material = std::make_shared<const Material>(std::move(read));
}

Result<Key> Key::FromPEM(std::string_view pem) {
  LibraryKey key = TRY(Decode(TRY(ReadFirstBlock(pem))));
  // Read before the key is moved into the material.
  const KeyType type = TRY(TypeOf(*key));
  return Key("", {type, std::move(key)});
}

Result<std::vector<Key>> Key::FromJWKSet(std::string_view json) {
  const json::Value set = TRY_OR(json::Parse(json), errors::Format("jose: invalid JWK set: %w", error));
  if (!set["keys"].IsArray()) {
    return errors::New(R"(jose: invalid JWK set: it has no list "keys")");
  }
  std::vector<Key> keys;
  for (const json::Value& jwk : set["keys"].Items()) {
    // Taken first, so that the error for a damaged key can say which one it was.
    std::string id(jwk["kid"].AsString().value_or(""));
    std::optional<Material> material = TRY_OR(ReadJWK(jwk), errors::Format("jose: invalid JWK %q: %w", id, error));
    // Nothing here means an unknown kind, which is passed over; a damaged key has already left the
    // function with an error.
    if (material) {
      keys.push_back(Key(std::move(id), std::move(*material)));
    }
  }
  return keys;
}

}  // namespace lumeris::jose
