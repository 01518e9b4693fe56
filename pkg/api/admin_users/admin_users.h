#pragma once

#include "pkg/api/response/or_answer.h"
#include "pkg/api/usertoken/user_token.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace loginservice { class AuthInfoService; class Service; }
namespace metrics { class Catalogue; }
namespace models { class UserTokenService; }
namespace routing { class RouteRegister; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The routes under /api/admin/users, by which the server's administrators manage the accounts of all organisations.
class AdminUsersAPI {
 public:
  struct Services {
    metrics::Catalogue& Metrics;
    accesscontrol::AccessControl& AccessControl;
    loginservice::Service& Login;
    loginservice::AuthInfoService& AuthInfo;
    user::Service& Users;
    models::UserTokenService& AuthTokens;
  };

  explicit AdminUsersAPI(const Services& services)
      : services(services), sessions({.Users = services.Users, .AuthTokens = services.AuthTokens}) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response AdminCreateUser(models::ReqContext& c) const;
  response::Response AdminUpdateUserPassword(models::ReqContext& c) const;
  response::Response AdminUpdateUserPermissions(models::ReqContext& c) const;
  response::Response AdminDeleteUser(models::ReqContext& c) const;
  response::Response AdminDisableUser(models::ReqContext& c) const;
  response::Response AdminEnableUser(models::ReqContext& c) const;
  response::Response AdminLogoutUser(models::ReqContext& c) const;
  response::Response AdminGetUserAuthTokens(models::ReqContext& c) const;
  response::Response AdminRevokeUserAuthToken(models::ReqContext& c) const;

  /// For users with an external identity it is up to its source whether they may sign in.
  response::OrAnswer<> RefuseExternalUser(const Context& ctx, int64_t userID, std::string_view message) const;

  const Services services;
  const UserTokenAPI sessions;
};

}  // namespace lumeris::api
