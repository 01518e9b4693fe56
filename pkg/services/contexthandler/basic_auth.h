#pragma once

#include "pkg/services/contexthandler/identity_method.h"

// clang-format off
namespace lumeris {
namespace login { class Authenticator; }
namespace setting { struct Cfg; }
namespace tracing { class Tracer; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::contexthandler {

/// A name and a password in the "Authorization" field. While it is switched on it refuses any other value of that
/// field, so the methods that take tokens from there come before it.
class BasicAuthMethod final : public IdentityMethod {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    tracing::Tracer& Tracer;
    const login::Authenticator& Authenticator;
    user::Service& Users;
  };

  explicit BasicAuthMethod(const Services& services) : services(services) {}

  bool Identify(models::ReqContext& c, int64_t orgID) override;

 private:
  const Services services;
};

}  // namespace lumeris::contexthandler
