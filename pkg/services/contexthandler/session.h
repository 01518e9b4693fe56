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

/// The login cookie. It never refuses: a cookie that leads to no session is deleted, and the search goes on. So it does
/// when a look-up fails, but then guards learn of that from `c.IdentityFailure`. The session of a disabled user is
/// none. A session that is due gets its new token when the answer is written.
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
