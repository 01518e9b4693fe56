#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

/// Encryption with a passphrase: the cipher under the encryption service, which migrations use directly. A payload is
///
///     ["*" base64(algorithm) "*"]  salt (8)  vector (16)  ciphertext             "aes-cfb", the default
///      "*" base64(algorithm) "*"   salt (8)  nonce (12)   ciphertext  tag (16)   "aes-gcm"
///
/// and its AES-256 key is derived from the passphrase and the salt.
namespace lumeris::util {

inline constexpr std::string_view AesCfb = "aes-cfb";
inline constexpr std::string_view AesGcm = "aes-gcm";

/// Of the key derivation. Stored payloads depend on it.
inline constexpr int KeyIterations = 10000;

/// A payload taken apart.
struct MarkedPayload {
  std::string Algorithm;  ///< "aes-cfb" without a marker; empty when the marker is.
  std::string_view Rest;
};

std::string AlgorithmMarker(std::string_view algorithm);
Result<MarkedPayload> CutAlgorithmMarker(std::string_view payload);

/// Always "aes-cfb", without a marker.
Result<std::string> Encrypt(std::string_view plaintext, std::string_view passphrase, int iterations = KeyIterations);

/// Whether what follows the marker holds no text, by its length alone.
bool IsEmpty(std::string_view algorithm, std::string_view payload);

/// Decrypts what follows the marker. Every algorithm but "aes-gcm" is read as "aes-cfb".
Result<std::string> DecryptAs(std::string_view algorithm, std::string_view payload, std::string_view passphrase,
                              int iterations = KeyIterations);

/// "aes-cfb" verifies nothing: a wrong passphrase gives wrong bytes, not an error.
Result<std::string> Decrypt(std::string_view payload, std::string_view passphrase);

}  // namespace lumeris::util
