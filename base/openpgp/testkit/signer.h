#pragma once

#include <string>
#include <vector>

#include "base/testkit/sandbox.h"

namespace lumeris::openpgp::testkit {

/// A real gpg with a new key of its own, on the curve P-521. Whatever goes wrong throws.
class Signer {
 public:
  Signer();
  ~Signer();

  /// Armoured.
  std::string PublicKey() const;

  /// The text as a clear-signed message. `options` are more ones of gpg.
  std::string ClearSign(const std::string& text, const std::vector<std::string>& options = {}) const;

  std::string Run(const std::vector<std::string>& arguments, const std::string& input = "") const;

 private:
  const lumeris::testkit::TempFolder home;
};

}  // namespace lumeris::openpgp::testkit
