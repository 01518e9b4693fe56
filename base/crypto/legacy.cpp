/*
 * Provides MD4 and the encryption of single DES blocks, which OpenSSL 3 keeps in its legacy
 * provider. Both functions fetch their algorithm once, by name, from the context that
 * LegacyContext creates on first use, and reuse it afterwards.
 */
#include "base/crypto/legacy.h"

#include <openssl/evp.h>
#include <openssl/provider.h>

#include <memory>

#include "base/crypto/library.h"

namespace lumeris::crypto {
namespace {

using library::Input;
using library::Length;
using library::Output;
using library::Require;

constexpr size_t DesBlockSize = 8;

/// A context of its own keeps these algorithms out of everybody else's reach, such as TLS's. It lives as long as the
/// process.
OSSL_LIB_CTX* LegacyContext() {
  // Threads that arrive during the first call wait for the lambda, so none sees a context without
  // its provider.
  static OSSL_LIB_CTX* const context = [] {
    OSSL_LIB_CTX* made = OSSL_LIB_CTX_new();
    Require(made != nullptr && OSSL_PROVIDER_load(made, "legacy") != nullptr, "loading OpenSSL's legacy provider");
    return made;
  }();
  return context;
}

}  // namespace

std::string Md4(std::string_view data) {
  static const EVP_MD* const md4 = EVP_MD_fetch(LegacyContext(), "MD4", nullptr);
  Require(md4 != nullptr, "finding MD4");
  std::string digest(static_cast<size_t>(EVP_MD_get_size(md4)), '\0');
  Require(EVP_Digest(Input(data), data.size(), Output(digest), nullptr, md4, nullptr) == 1, "MD4");
  return digest;
}

std::string DesEncryptBlock(std::string_view key, std::string_view block) {
  // EVP_des_ecb() would not do here, as it is looked up in the default context.
  static const EVP_CIPHER* const des = EVP_CIPHER_fetch(LegacyContext(), "DES-ECB", nullptr);
  Require(des != nullptr, "finding DES");
  // The library reads the key through a bare pointer, so its length has to be checked here.
  Require(key.size() == DesBlockSize && block.size() == DesBlockSize, "DES with a key and block of 8 bytes");
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                EVP_CIPHER_CTX_free);
  std::string encrypted(DesBlockSize, '\0');
  int written = 0;
  // ECB takes no vector, hence the null pointer. With padding off, one whole block in gives
  // exactly one block out, so the update completes the work and no final call is needed.
  Require(context != nullptr && EVP_EncryptInit_ex2(context.get(), des, Input(key), nullptr, nullptr) == 1 &&
              EVP_CIPHER_CTX_set_padding(context.get(), 0) == 1 &&
              EVP_EncryptUpdate(context.get(), Output(encrypted), &written, Input(block), Length(block.size())) == 1,
          "DES");
  return encrypted;
}

}  // namespace lumeris::crypto
