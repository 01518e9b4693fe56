#pragma once

#include <string>
#include <string_view>

#include "base/testkit/sandbox.h"

namespace lumeris::jose::testkit {

/// Signs tokens with a new ES256 key, by means of the program `jose`.
class Issuer {
 public:
  /// The key and the tokens name `keyID` unless it is empty.
  explicit Issuer(std::string_view keyID = "");

  /// The public key.
  const std::string& JWK() const { return publicKey; }
  std::string JWKSet() const { return R"({"keys":[)" + publicKey + "]}"; }

  /// In the compact form.
  std::string Sign(std::string_view claims) const;

 private:
  const lumeris::testkit::TempFolder folder;
  const std::string header;
  const std::string keyFile;
  const std::string publicKey;
};

}  // namespace lumeris::jose::testkit
