#pragma once

#include <optional>
#include <string>

#include "base/jmespath/jmespath.h"
#include "pkg/models/jwt.h"
#include "pkg/services/contexthandler/identity_method.h"

// clang-format off
namespace lumeris {
namespace loginservice { class AuthInfoService; class Service; }
namespace models { struct ExternalUserInfo; }
namespace setting { struct Cfg; }
namespace user { class Service; struct SignedInUser; }
}  // namespace lumeris
// clang-format on

namespace lumeris::contexthandler {

/// The address in the token that has signed the caller in, or "". Without a token there is no value.
inline constexpr ContextKey<std::string> TokenEmailKey;

/// A JSON Web Token in the configured header field or in the URL. It opens no session: each request brings its token.
class JWTMethod final : public IdentityMethod {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const models::JWTService& JWT;
    loginservice::Service& Login;
    user::Service& Users;
    loginservice::AuthInfoService& AuthInfo;
  };

  explicit JWTMethod(const Services& services);

  bool Identify(models::ReqContext& c, int64_t orgID) override;

 private:
  /// Nothing when the request is for another method.
  std::optional<std::string> TakeToken(models::ReqContext& c) const;

  /// False when the user must have a role and has none.
  bool AssignRole(const models::ReqContext& c, const models::JWTClaims& claims, models::ExternalUserInfo& user) const;
  Result<json::Value> SearchClaimsForRole(const models::JWTClaims& claims) const;

  Result<> Upsert(const models::ReqContext& c, const models::ExternalUserInfo& user) const;
  /// The user whom the claims name. If he has chosen his login himself, that may have been somebody else, so the
  /// account is taken over as by `Upsert`.
  Result<user::SignedInUser> FindCaller(const Context& ctx, const models::ExternalUserInfo& user, int64_t orgID) const;
  void SignInAs(models::ReqContext& c, const models::ExternalUserInfo& user, int64_t orgID) const;

  const Services services;
  /// Absent when no path is set.
  std::optional<Result<jmespath::Expression>> rolePath;
};

}  // namespace lumeris::contexthandler
