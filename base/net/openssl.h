#pragma once

#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/lifetime.h"

/// Owners and helpers for OpenSSL's objects. Only for the .cpp files of base/net.
namespace lumeris::net::openssl {

struct Release {
  void operator()(BIO* object) const { BIO_free(object); }
  void operator()(EVP_PKEY* object) const { EVP_PKEY_free(object); }
  void operator()(SSL* object) const { SSL_free(object); }
  void operator()(SSL_CTX* object) const { SSL_CTX_free(object); }
  void operator()(X509* object) const { X509_free(object); }
  void operator()(X509_EXTENSION* object) const { X509_EXTENSION_free(object); }
};

template <class T>
using Owned = std::unique_ptr<T, Release>;

/// Every readable certificate of a PEM text, in order.
std::vector<Owned<X509>> ReadCertificates(std::string_view pem);

/// The first private key of a PEM text; null when there is none or it needs a password.
Owned<EVP_PKEY> ReadPrivateKey(std::string_view pem);

/// Removes and returns all that a memory buffer holds.
std::string Drain(BIO* buffer);

/// The reason of this thread's oldest recorded failure. Forgets all of them.
std::string TakeFailure();

}  // namespace lumeris::net::openssl
