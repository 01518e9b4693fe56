#pragma once

#include "pkg/services/contexthandler/identity_method.h"

// clang-format off
namespace lumeris {
namespace models { class UserTokenService; }
namespace setting { struct Cfg; }
namespace tracing { class Tracer; }
namespace user { class Service; }
namespace web { class ResponseWriter; }
}  // namespace lumeris
// clang-format on

namespace lumeris::contexthandler {

/// Signs in by the login cookie. It never refuses: a cookie that leads to no session is deleted, and the next method
/// tried. A failed look-up leads to the next method too, but guards learn of it from `c.IdentityFailure`. The session
/// of a disabled user doesn't count. A token that is due for rotation is replaced when the answer is written.
class SessionMethod final : public IdentityMethod {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    tracing::Tracer& Tracer;
    models::UserTokenService& AuthTokens;
    user::Service& Users;
  };

  explicit SessionMethod(const Services& services) : services(services) {}

  bool Identify(models::ReqContext& c, int64_t orgID) override;

 private:
  void ExpireCookieWithAnswer(models::ReqContext& c) const;
  void ExpireInvalidCookie(const models::ReqContext& c, web::ResponseWriter& writer) const;
  void RotateToken(const models::ReqContext& c, const web::ResponseWriter& writer) const;

  const Services services;
};

}  // namespace lumeris::contexthandler
