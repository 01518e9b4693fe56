/*
 * Encrypts and decrypts whole messages with AES through OpenSSL's EVP interface. Each public
 * function starts a Cipher, which checks the lengths of key and vector, and sends the message
 * through Transform in one call. The GCM pair then finishes the cipher to make or check the tag,
 * while the CFB pair has nothing to finish. Wrong lengths and a failed authentication come back as
 * errors; failures of the library go through Require.
 */
#include "base/crypto/aes.h"

#include <openssl/evp.h>

#include <array>
#include <memory>

#include "base/crypto/library.h"

namespace lumeris::crypto {
namespace {

using library::Input;
using library::Length;
using library::Output;
using library::Require;

enum class Mode { Cfb, Gcm };
// The numbers matter: they are passed to EVP_CipherInit, where 1 encrypts and 0 decrypts.
enum class Direction { Decrypt = 0, Encrypt = 1 };

Result<const EVP_CIPHER*> Implementation(Mode mode, size_t keySize) {
  switch (keySize) {
    case 16:
      return mode == Mode::Cfb ? EVP_aes_128_cfb128() : EVP_aes_128_gcm();
    case 24:
      return mode == Mode::Cfb ? EVP_aes_192_cfb128() : EVP_aes_192_gcm();
    case 32:
      return mode == Mode::Cfb ? EVP_aes_256_cfb128() : EVP_aes_256_gcm();
    default:
      return errors::Format("cipher: invalid key size %d", keySize);
  }
}

/// One message on its way through a cipher.
class Cipher {
 public:
  static Result<Cipher> Start(Mode mode, Direction direction, std::string_view key, std::string_view iv) {
    const EVP_CIPHER* implementation = TRY(Implementation(mode, key.size()));
    // The library gets the vector as a bare pointer and cannot check its length itself. 12 bytes
    // is also OpenSSL's default for GCM, so the length need not be set on the context.
    if (iv.size() != (mode == Mode::Cfb ? AesBlockSize : GcmNonceSize)) {
      return errors::Format("cipher: invalid initialisation vector size %d", iv.size());
    }
    Cipher cipher;
    Require(cipher.context != nullptr && EVP_CipherInit(cipher.context.get(), implementation, Input(key), Input(iv),
                                                        static_cast<int>(direction)) == 1,
            "starting a cipher");
    return cipher;
  }

  /// Both modes are streams: they put out as many bytes as they take, and hold none back.
  std::string Transform(std::string_view input) {
    std::string output(input.size(), '\0');
    int written = 0;
    Require(EVP_CipherUpdate(context.get(), Output(output), &written, Input(input), Length(input.size())) == 1,
            "a cipher");
    return output;
  }

  std::string FinishWithTag() {
    std::string tag(GcmTagSize, '\0');
    // The tag exists only after the final call, so Finish has to stay the left operand.
    Require(Finish() && EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, GcmTagSize, tag.data()) == 1,
            "making a tag");
    return tag;
  }

  // Call this after the whole ciphertext has gone through Transform. The expected tag must be set
  // before the final call, which does the comparison; false means that it did not match. The tag
  // is taken by value because the control call wants a pointer to non-const data.
  bool FinishAndVerify(std::string tag) {
    Require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, GcmTagSize, tag.data()) == 1, "setting a tag");
    return Finish();
  }

 private:
  bool Finish() {
    // The final call needs somewhere to write, though a stream mode has no bytes left to give.
    std::array<unsigned char, AesBlockSize> unused{};
    int written = 0;
    return EVP_CipherFinal_ex(context.get(), unused.data(), &written) == 1;
  }

  std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context{EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free};
};

}  // namespace

Result<std::string> AesCfbEncrypt(std::string_view key, std::string_view iv, std::string_view plaintext) {
  Cipher cipher = TRY(Cipher::Start(Mode::Cfb, Direction::Encrypt, key, iv));
  return cipher.Transform(plaintext);
}

Result<std::string> AesCfbDecrypt(std::string_view key, std::string_view iv, std::string_view ciphertext) {
  Cipher cipher = TRY(Cipher::Start(Mode::Cfb, Direction::Decrypt, key, iv));
  return cipher.Transform(ciphertext);
}

Result<std::string> AesGcmSeal(std::string_view key, std::string_view nonce, std::string_view plaintext) {
  Cipher cipher = TRY(Cipher::Start(Mode::Gcm, Direction::Encrypt, key, nonce));
  std::string sealed = cipher.Transform(plaintext);
  sealed += cipher.FinishWithTag();
  return sealed;
}

Result<std::string> AesGcmOpen(std::string_view key, std::string_view nonce, std::string_view sealed) {
  Cipher cipher = TRY(Cipher::Start(Mode::Gcm, Direction::Decrypt, key, nonce));
  // Without this check the subtraction below would wrap round. Exactly 16 bytes are allowed: the
  // tag of an empty plaintext.
  if (sealed.size() < GcmTagSize) {
    return ErrAuthenticationFailed;
  }
  const size_t tagStart = sealed.size() - GcmTagSize;
  std::string plaintext = cipher.Transform(sealed.substr(0, tagStart));
  // The plaintext exists before its tag has been checked, so it must not leave this function
  // unless the check succeeds.
  if (!cipher.FinishAndVerify(std::string(sealed.substr(tagStart)))) {
    return ErrAuthenticationFailed;
  }
  return plaintext;
}

}  // namespace lumeris::crypto
