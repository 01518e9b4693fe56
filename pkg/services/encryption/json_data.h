#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/text/bytes.h"

namespace lumeris::encryption {

/// Secret settings by their names, in the clear.
using PlainJsonData = std::map<std::string, std::string>;

/// The same with each value encrypted. As JSON, which is how columns hold it, the values are in base64.
using SecureJsonData = std::map<std::string, Bytes>;

/// Encrypts or decrypts one value.
using Transform = std::function<Result<std::string>(std::string_view)>;

/// Both functions end at the first value that fails, with its error.
Result<SecureJsonData> EncryptEach(const PlainJsonData& values, const Transform& encrypt);
Result<PlainJsonData> DecryptEach(const SecureJsonData& values, const Transform& decrypt);

/// `fallback` when the key is missing or its value can't be decrypted.
std::string DecryptOne(const SecureJsonData& values, const std::string& key, std::string_view fallback,
                       const Transform& decrypt);

}  // namespace lumeris::encryption
