#pragma once

#include <string>
#include <vector>

namespace lumeris::net::testkit {

/// A certificate and its private key, both as PEM texts.
struct Credentials {
  std::string Certificate;
  std::string Key;
};

struct CertificateOptions {
  /// Host names and IP addresses for which the certificate holds; the first is also its common name.
  std::vector<std::string> Names = {"localhost", "127.0.0.1", "::1"};
  bool RSA = false;  ///< Otherwise the key is on the curve P-256, which is much quicker to make.
  bool Expired = false;
};

/// A certificate authority that exists for one test.
class Authority {
 public:
  Authority();

  /// The authority's own certificate as PEM text: the root to trust.
  const std::string& Root() const { return own.Certificate; }

  /// A new certificate, good for servers and for clients.
  Credentials Issue(const CertificateOptions& options = {}) const;

 private:
  Credentials own;
};

}  // namespace lumeris::net::testkit
