/*
 * Turns passwords, random bytes, credentials and digests into text that can be stored or sent. The
 * work is left to the crypto library; what is settled here is the parameters, the header layout
 * and the reading of streams.
 */
#include "pkg/util/encoding.h"

#include <array>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/io/io.h"
#include "base/text/strings.h"

namespace lumeris::util {

std::string EncodePassword(std::string_view password, std::string_view salt) {
  constexpr int Iterations = 10000;
  // In bytes: 50 of them make the 100 digits. Stored hashes match only while both constants stay.
  constexpr size_t HashSize = 50;
  return crypto::HexEncode(crypto::Pbkdf2(crypto::Algorithm::Sha256, password, salt, Iterations, HashSize));
}

std::string GetRandomString(size_t length, std::string_view alphabet) {
  return crypto::RandomText(length, alphabet);
}

std::string RandomHex(size_t count) {
  return crypto::HexEncode(crypto::RandomBytes(count));
}

std::string GetBasicAuthHeader(std::string_view user, std::string_view password) {
  // The user must hold no colon, as reading splits at the first one: "user:pa:ss" gives "user" and
  // "pa:ss".
  return "Basic " + crypto::Base64Encode(text::Concat(user, ":", password));
}

Result<BasicAuth> DecodeBasicAuthHeader(std::string_view header) {
  // Without the exact prefix nothing is left to decode, and the missing colon is reported below.
  const std::string_view encoded = text::ConsumePrefix(header, "Basic ") ? header : "";
  const std::string credentials = TRY(crypto::Base64Decode(encoded));
  const auto [user, password, found] = text::Cut(credentials, ":");
  if (!found) {
    return errors::New("invalid basic auth header");
  }
  return BasicAuth{std::string(user), std::string(password)};
}

Result<std::string> Md5Sum(io::Reader& reader) {
  crypto::Hasher hasher(crypto::Algorithm::Md5);
  std::array<char, 16384> buffer;
  // A count of 0 ends the stream; a failed read returns its error and no digest.
  while (const size_t count = TRY(reader.Read(buffer))) {
    hasher.Update({buffer.data(), count});
  }
  return crypto::HexEncode(hasher.Sum());
}

std::string Md5SumString(std::string_view data) {
  return crypto::Md5Hex(data);
}

}  // namespace lumeris::util
