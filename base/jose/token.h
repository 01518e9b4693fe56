#pragma once

#include <string>
#include <string_view>

#include "base/jose/key.h"
#include "base/json/value.h"

namespace lumeris::jose {

/// A signed token in the compact form, taken apart. Its payload is, for a JWT, the JSON object of the claims. No error
/// shows the token.
class SignedToken {
 public:
  /// Three parts in base64url with dots between them, of which the first is a JSON object. Padding is forgiven.
  static Result<SignedToken> Parse(std::string_view compact);

  /// The header's "kid", which is only the sender's word; "" when there is none.
  std::string_view KeyID() const { return header["kid"].AsString().value_or(""); }

  /// The header's "alg", likewise. It is for those who accept only some algorithms; see `Key::Verify`.
  std::string_view Algorithm() const { return header["alg"].AsString().value_or(""); }

  /// The payload, if `key` has signed it. It lives as long as this token. What the claims say is not looked at.
  Result<std::string_view> Verify(const Key& key) const;

  /// Only for a token that has come straight from its issuer.
  const std::string& UnverifiedPayload() const { return payload; }

 private:
  json::Value header;
  std::string payload;
  std::string signature;
  std::string signedText;
};

/// A JWT with these claims in the compact form. The header names `keyID` unless it is empty.
Result<std::string> SignRS256(const Key& key, const json::Value& claims, std::string_view keyID = "");

}  // namespace lumeris::jose
