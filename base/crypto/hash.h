#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

/// Digests, message authentication and key derivation. Data, keys and results are raw bytes; see encoding.h for
/// their text forms.
namespace lumeris::crypto {

/// MD5 and SHA-1 are for stored checksums and for peers that ask for them, not for security.
enum class Algorithm { Md5, Sha1, Sha256, Sha384, Sha512 };

std::string Digest(Algorithm algorithm, std::string_view data);

/// The digest in lower-case hexadecimal digits.
std::string Md5Hex(std::string_view data);
std::string Sha1Hex(std::string_view data);
std::string Sha256Hex(std::string_view data);

/// A digest of data that arrives in pieces. For one thread at a time.
class Hasher {
 public:
  explicit Hasher(Algorithm algorithm);
  Hasher(Hasher&&) noexcept;
  Hasher& operator=(Hasher&&) noexcept;
  ~Hasher();

  void Update(std::string_view data);

  /// The digest of everything so far. More may be added afterwards.
  std::string Sum() const;

 private:
  struct State;
  std::unique_ptr<State> state;
};

/// RFC 2104.
std::string Hmac(Algorithm algorithm, std::string_view key, std::string_view data);

/// `size` bytes derived from a password by RFC 8018's PBKDF2 over HMAC.
std::string Pbkdf2(Algorithm algorithm, std::string_view password, std::string_view salt, int iterations, size_t size);

/// CRC-32 with the IEEE polynomial.
uint32_t Crc32(std::string_view data);

/// Compares secrets in a time that tells nothing but their lengths.
bool ConstantTimeEqual(std::string_view left, std::string_view right);

}  // namespace lumeris::crypto
