#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/records/records.h"

/// The older form of API keys: the base64 of a small JSON object.
namespace lumeris::apikeygen {

inline constexpr errors::Named ErrInvalidApiKey{"invalid API key"};

struct ApiKeyJson {
  std::string Key;
  std::string Name;
  int64_t OrgId = 0;
};
RECORD(ApiKeyJson);

struct GeneratedKey {
  /// All that the server keeps.
  std::string HashedKey;
  /// Shown to the client once.
  std::string ClientSecret;
};

GeneratedKey New(int64_t orgId, std::string_view name);

/// What a client's secret claims; `IsValid` tells whether it is true. Every failure is `ErrInvalidApiKey`.
Result<ApiKeyJson> Decode(std::string_view clientSecret);

/// Whether `hashedKey` was made from this key. Takes as long as a password check.
bool IsValid(const ApiKeyJson& key, std::string_view hashedKey);

}  // namespace lumeris::apikeygen
