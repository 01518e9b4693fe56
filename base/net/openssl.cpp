/*
 * Reads certificates and keys from PEM text, empties memory buffers and turns OpenSSL's queued
 * errors into text, leaving that queue empty wherever it may have been filled by reading.
 */
#include "base/net/openssl.h"

#include <openssl/err.h>
#include <openssl/pem.h>

namespace lumeris::net::openssl {
namespace {

Owned<BIO> Source(std::string_view text) {
  // The text is not copied, so it must outlive the result. An empty view may hold a null pointer,
  // which the library refuses.
  return Owned<BIO>(BIO_new_mem_buf(text.empty() ? "" : text.data(), static_cast<int>(text.size())));
}

// Without a callback the library would ask on the terminal.
int NoPassword(char* /*buffer*/, int /*size*/, int /*writing*/, void* /*argument*/) {
  return -1;
}

}  // namespace

std::vector<Owned<X509>> ReadCertificates(std::string_view pem) {
  const Owned<BIO> source = Source(pem);
  std::vector<Owned<X509>> certificates;
  for (size_t left = pem.size(); left > 0;) {
    if (X509* certificate = PEM_read_bio_X509(source.get(), nullptr, NoPassword, nullptr)) {
      certificates.emplace_back(certificate);
    }
    const size_t rest = BIO_ctrl_pending(source.get());
    // An unreadable block is skipped, but each round must use up text: 1200 bytes left after 3000
    // goes on, 1200 after 1200 ends.
    left = rest < left ? rest : 0;
  }
  ERR_clear_error();
  return certificates;
}

Owned<EVP_PKEY> ReadPrivateKey(std::string_view pem) {
  Owned<EVP_PKEY> key(PEM_read_bio_PrivateKey(Source(pem).get(), nullptr, NoPassword, nullptr));
  ERR_clear_error();
  return key;
}

std::string Drain(BIO* buffer) {
  std::string bytes(BIO_ctrl_pending(buffer), '\0');
  if (!bytes.empty()) {
    BIO_read(buffer, bytes.data(), static_cast<int>(bytes.size()));
  }
  return bytes;
}

std::string TakeFailure() {
  const char* reason = ERR_reason_error_string(ERR_peek_error());
  ERR_clear_error();
  return reason != nullptr ? reason : "unknown failure";
}

}  // namespace lumeris::net::openssl
