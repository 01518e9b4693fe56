#pragma once

#include <cstdint>

#include "base/context/context.h"
#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace models { class UserTokenService; }
namespace routing { class RouteRegister; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Listing and ending sessions. Its routes are about the caller's own; the administration hands other users' ids to
/// the three operations, which check no rights.
class UserTokenAPI {
 public:
  struct Services {
    user::Service& Users;
    models::UserTokenService& AuthTokens;
  };

  explicit UserTokenAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

  response::Response GetUserAuthTokensInternal(const models::ReqContext& c, int64_t userID) const;

  /// Any but the session of the request itself.
  response::Response RevokeUserAuthTokenInternal(const models::ReqContext& c, int64_t userID, int64_t tokenID) const;

  response::Response LogoutUserFromAllDevicesInternal(const Context& ctx, int64_t userID) const;

 private:
  response::Response GetUserAuthTokens(models::ReqContext& c) const;
  response::Response RevokeUserAuthToken(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
