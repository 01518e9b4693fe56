#pragma once

#include <string_view>

#include "base/context/context.h"
#include "base/json/value.h"

namespace lumeris::models {

/// An object, whose numbers are doubles.
using JWTClaims = json::Value;

/// Knows the keys of the identity provider that the server trusts. Safe to use from any thread.
class JWTService {
 public:
  virtual ~JWTService() = default;

  /// The claims of a token that one of the keys has signed, that holds now, and that says what the settings expect. No
  /// error shows the token.
  virtual Result<JWTClaims> Verify(const Context& ctx, std::string_view token) const = 0;
};

}  // namespace lumeris::models
