#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

/// The older encryption of secrets with a passphrase, which migrations still read and write. A payload is
///
///     ["*" base64(algorithm) "*"]  salt (8)  vector (16)  ciphertext             "aes-cfb", the default
///      "*" base64(algorithm) "*"   salt (8)  nonce (12)   ciphertext  tag (16)   "aes-gcm"
///
/// and its AES-256 key is derived from the passphrase and the salt.
namespace lumeris::util {

/// Always "aes-cfb", without a marker.
Result<std::string> Encrypt(std::string_view plaintext, std::string_view passphrase);

/// "aes-cfb" verifies nothing: a wrong passphrase gives wrong bytes, not an error.
Result<std::string> Decrypt(std::string_view payload, std::string_view passphrase);

}  // namespace lumeris::util
