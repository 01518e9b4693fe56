/*
 * Takes compact tokens apart and puts them together, leaving the cryptography to `Key`. Parsing
 * proves nothing about the sender; `Verify` hands the payload out only after the key has accepted
 * the signature.
 */
#include "base/jose/token.h"

#include "base/crypto/encoding.h"
#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::jose {
namespace {

Result<std::string> Decode(std::string_view part, std::string_view name) {
  return TRY_OR(crypto::Base64Decode(text::TrimRight(part, "="), crypto::Base64::UrlUnpadded),
                errors::Format("jose: invalid %s: %w", name, error));
}

std::string Encode(std::string_view bytes) {
  return crypto::Base64Encode(bytes, crypto::Base64::UrlUnpadded);
}

}  // namespace

Result<SignedToken> SignedToken::Parse(std::string_view compact) {
  // With exactly two dots, both cuts below are sure to find theirs.
  if (text::Count(compact, ".") != 2) {
    return errors::New("jose: a compact token must have three parts");
  }
  const text::Halves atSignature = text::CutLast(compact, ".");
  const text::Halves atPayload = text::Cut(atSignature.Before, ".");
  SignedToken token;
  // Broken JSON becomes null and so fails the same check as JSON that is no object.
  token.header = json::Parse(TRY(Decode(atPayload.Before, "header"))).Or(nullptr);
  if (!token.header.IsObject()) {
    return errors::New("jose: invalid header: no JSON object");
  }
  token.payload = TRY(Decode(atPayload.After, "payload"));
  token.signature = TRY(Decode(atSignature.After, "signature"));
  // Kept as received, because the signature covers these very characters and encoding the parts
  // again might change them.
  token.signedText = atSignature.Before;
  return token;
}

Result<std::string_view> SignedToken::Verify(const Key& key) const {
  // It lists extensions that change what the signature means, and none is known here.
  if (header.Find("crit") != nullptr) {
    return errors::New("jose: unsupported critical header");
  }
  // An "alg" that is absent or no string becomes "", which fits no key.
  TRY(key.Verify(header["alg"].AsString().value_or(""), signedText, signature));
  return std::string_view(payload);
}

Result<std::string> SignRS256(const Key& key, const json::Value& claims, std::string_view keyID) {
  json::Value header = json::Value::Object({{"alg", "RS256"}, {"typ", "JWT"}});
  if (!keyID.empty()) {
    header.Set("kid", keyID);
  }
  const std::string payload = TRY(json::Marshal(claims));
  // The header is built here and must marshal, while the claims are the caller's and may fail.
  const std::string signedText = text::Concat(Encode(MUST(json::Marshal(header))), ".", Encode(payload));
  const std::string signature = TRY(key.SignRS256(signedText));
  return text::Concat(signedText, ".", Encode(signature));
}

}  // namespace lumeris::jose
