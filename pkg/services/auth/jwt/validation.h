#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/time/time.h"
#include "pkg/models/jwt.h"

namespace lumeris::jwt {

/// "iss", "sub" and "aud"; empty where absent.
struct Parties {
  std::string Issuer;
  std::string Subject;
  std::vector<std::string> Audience;
};

/// What the claims of every token must say.
class Expectations {
 public:
  /// From the JSON object of expect_claims.
  static Result<Expectations> Parse(std::string_view json);

  /// Also holds "exp", "nbf" and "iat" against the present, with a minute of leeway for the issuer's clock.
  Result<> Validate(const models::JWTClaims& claims, Time now) const;

 private:
  Result<> ValidateParties(const Parties& claimed) const;

  Parties expectRegistered;
  /// The other claims, which must be equal.
  json::Value expect;
};

}  // namespace lumeris::jwt
