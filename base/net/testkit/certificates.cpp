/*
 * Makes short-lived certificates for tests with OpenSSL. An Authority creates a root that signs
 * itself and keeps it as PEM text; Issue builds a certificate for the wanted names and signs it
 * with that root. Both take the same path: a key, a bare certificate, its extensions, and Sign at
 * the end, because the signature covers everything before it.
 */
#include "base/net/testkit/certificates.h"

#include <openssl/ec.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <atomic>

#include "base/errors/error.h"
#include "base/net/address.h"
#include "base/net/openssl.h"

namespace lumeris::net::testkit {
namespace {

using openssl::Owned;

constexpr long SecondsPerDay = 24L * 60 * 60;

// Counts from 1 through the life of the process, also across threads. The same issuer must not use
// a serial number twice, and the names of authorities draw on the counter too.
long NextSerialNumber() {
  static std::atomic<long> last;
  return ++last;
}

Owned<EVP_PKEY> NewKey(bool rsa) {
  // The arguments after the type are variadic, so the size must have exactly the type size_t.
  return Owned<EVP_PKEY>(rsa ? EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", size_t{2048})
                             : EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"));
}

Owned<X509> NewCertificate(const std::string& commonName, EVP_PKEY* key, bool expired) {
  Owned<X509> certificate(X509_new());
  X509_set_version(certificate.get(), X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), NextSerialNumber());
  X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -2 * SecondsPerDay);
  // The start lies two days back, so an expired certificate was valid from two days ago until
  // yesterday, and its dates stay in order. The others have a day left.
  X509_gmtime_adj(X509_getm_notAfter(certificate.get()), expired ? -SecondsPerDay : SecondsPerDay);
  X509_set_pubkey(certificate.get(), key);
  X509_NAME_add_entry_by_NID(X509_get_subject_name(certificate.get()), NID_commonName, MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(commonName.c_str()), -1, -1, 0);
  return certificate;
}

void AddExtension(X509* certificate, int kind, const std::string& value) {
  const Owned<X509_EXTENSION> extension(X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str()));
  if (!extension) {
    errors::Fail("bad certificate extension %q", value);
  }
  // The certificate takes a copy, and ours is freed on return. The -1 appends it after the others.
  X509_add_ext(certificate, extension.get(), -1);
}

/// Whether neither number of an ECDSA signature begins with a zero byte. Wine, in which tests run Windows programs,
/// takes the others for forged.
bool IsFullLength(const X509* certificate) {
  constexpr int Size = 32;
  const ASN1_BIT_STRING* signature = nullptr;
  X509_get0_signature(&signature, nullptr, certificate);
  // The parser moves the pointer it is given, so it gets a copy.
  const unsigned char* bytes = signature->data;
  const std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)> numbers(d2i_ECDSA_SIG(nullptr, &bytes, signature->length),
                                                                      &ECDSA_SIG_free);
  // Leading zero bytes aren't counted: a number that fits in 31 bytes fails the test. That happens
  // to about one signature in 128.
  return BN_num_bytes(ECDSA_SIG_get0_r(numbers.get())) == Size && BN_num_bytes(ECDSA_SIG_get0_s(numbers.get())) == Size;
}

Credentials Sign(X509* certificate, EVP_PKEY* key, X509* issuer, EVP_PKEY* issuerKey) {
  X509_set_issuer_name(certificate, X509_get_subject_name(issuer));
  // Each ECDSA signature uses a fresh random number, so another attempt gives other values and the
  // loop soon ends. This needs an issuer key on P-256, which the authority has even when it issues
  // RSA certificates.
  do {
    if (X509_sign(certificate, issuerKey, EVP_sha256()) == 0) {
      errors::Fail("cannot sign a certificate: %s", openssl::TakeFailure());
    }
  } while (!IsFullLength(certificate));
  const Owned<BIO> text(BIO_new(BIO_s_mem()));
  Credentials credentials;
  PEM_write_bio_X509(text.get(), certificate);
  // The buffer is used twice, so the certificate must be taken out before the key is written.
  credentials.Certificate = openssl::Drain(text.get());
  PEM_write_bio_PrivateKey(text.get(), key, nullptr, nullptr, 0, nullptr, nullptr);
  credentials.Key = openssl::Drain(text.get());
  return credentials;
}

}  // namespace

Authority::Authority() {
  const auto key = NewKey(/*rsa=*/false);
  const auto root =
      NewCertificate("Test authority " + std::to_string(NextSerialNumber()), key.get(), /*expired=*/false);
  AddExtension(root.get(), NID_basic_constraints, "critical,CA:TRUE");
  AddExtension(root.get(), NID_key_usage, "critical,keyCertSign");
  // The root is its own issuer: same name, same key.
  own = Sign(root.get(), key.get(), root.get(), key.get());
}

Credentials Authority::Issue(const CertificateOptions& options) const {
  std::string names;
  for (const std::string& name : options.Names) {
    names += (names.empty() ? "" : ",") + std::string(ParseIP(name) ? "IP:" : "DNS:") + name;
  }
  const auto key = NewKey(options.RSA);
  // At least one name is required: `at` throws when the list is empty.
  const auto certificate = NewCertificate(options.Names.at(0), key.get(), options.Expired);
  AddExtension(certificate.get(), NID_subject_alt_name, names);
  AddExtension(certificate.get(), NID_ext_key_usage, "serverAuth,clientAuth");
  // The root is parsed anew from its PEM text. These temporaries live until the whole statement
  // ends, so the pointers stay valid while Sign runs.
  return Sign(certificate.get(), key.get(), openssl::ReadCertificates(own.Certificate).at(0).get(),
              openssl::ReadPrivateKey(own.Key).get());
}

}  // namespace lumeris::net::testkit
