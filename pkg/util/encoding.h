#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/crypto/random.h"
#include "base/errors/result.h"

namespace lumeris::io {
class Reader;
}

namespace lumeris::util {

/// The stored form of a password or an API key: 100 hexadecimal digits. Slow on purpose, some milliseconds a call.
/// Compare it with `crypto::ConstantTimeEqual`.
std::string EncodePassword(std::string_view password, std::string_view salt);

/// `length` characters of the alphabet, fit for a secret.
std::string GetRandomString(size_t length, std::string_view alphabet = crypto::Alphanumerics);

/// `count` random bytes as twice as many lower-case hexadecimal digits.
std::string RandomHex(size_t count);

struct BasicAuth {
  std::string User;
  std::string Password;
};

/// The value of an "Authorization" header, written and read.
std::string GetBasicAuthHeader(std::string_view user, std::string_view password);
Result<BasicAuth> DecodeBasicAuthHeader(std::string_view header);

/// MD5 as 32 lower-case hexadecimal digits.
Result<std::string> Md5Sum(io::Reader& reader);
std::string Md5SumString(std::string_view data);

}  // namespace lumeris::util
