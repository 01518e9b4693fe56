#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "pkg/components/apikeygen/apikeygen.h"

/// API keys that can be recognised by their look, such as the tokens of service accounts:
/// "vx" + service id + "_" + secret + "_" + checksum.
namespace lumeris::apikeygenprefixed {

inline constexpr std::string_view Prefix = "vx";

/// The payload of the error for a text that is no such key. The error also is `apikeygen::ErrInvalidApiKey`.
struct ErrInvalidApiKey {
  std::string Text() const { return std::string(apikeygen::ErrInvalidApiKey.Text); }
  Error Cause() const { return apikeygen::ErrInvalidApiKey; }
};

struct PrefixedKey {
  std::string ServiceID;
  std::string Secret;
  std::string Checksum;

  /// The checksum that belongs to the service id and the secret. It catches typing mistakes, not forgeries.
  std::string CalculateChecksum() const;

  /// What the server keeps, and looks the key up by.
  std::string Hash() const;

  /// What the client holds.
  std::string String() const;
};

apikeygen::GeneratedKey New(std::string_view serviceID);

/// Takes a client's text apart and verifies its checksum.
Result<PrefixedKey> Decode(std::string_view token);

}  // namespace lumeris::apikeygenprefixed
