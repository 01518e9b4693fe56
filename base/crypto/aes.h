#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/errors/result.h"

/// AES over raw bytes. The key's length (16, 24 or 32 bytes) chooses the variant; a key, vector or nonce of a wrong
/// length is an error.
namespace lumeris::crypto {

inline constexpr size_t AesBlockSize = 16;
inline constexpr size_t GcmNonceSize = 12;
inline constexpr size_t GcmTagSize = 16;

inline constexpr errors::Named ErrAuthenticationFailed{"cipher: message authentication failed"};

/// CFB mode with 128-bit feedback; the result is as long as the input. Nothing is verified: a wrong key gives wrong
/// bytes, not an error.
Result<std::string> AesCfbEncrypt(std::string_view key, std::string_view iv, std::string_view plaintext);
Result<std::string> AesCfbDecrypt(std::string_view key, std::string_view iv, std::string_view ciphertext);

/// GCM without additional data: the ciphertext followed by its tag. Never use a nonce twice with one key.
Result<std::string> AesGcmSeal(std::string_view key, std::string_view nonce, std::string_view plaintext);

/// ErrAuthenticationFailed when the message was changed or the key is wrong.
Result<std::string> AesGcmOpen(std::string_view key, std::string_view nonce, std::string_view sealed);

}  // namespace lumeris::crypto
