#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace loginservice { class AuthInfoService; }
namespace notifications { class PasswordResets; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// A new password for somebody who has forgotten the old one, by way of a mail.
class PasswordResetAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    user::Service& Users;
    loginservice::AuthInfoService& AuthInfo;
    notifications::PasswordResets& PasswordResets;
  };

  explicit PasswordResetAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response SendResetPasswordEmail(models::ReqContext& c) const;
  response::Response ResetPassword(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
