#include "pkg/api/usertoken/user_token.h"

#include "base/useragent/useragent.h"
#include "pkg/api/dtos/user_token.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/models/user_token_service.h"
#include "pkg/services/user/user.h"

namespace lumeris::api {
namespace {

const response::Case UserNotFound{user::ErrUserNotFound, 404, "User not found"};
const response::Case TokenNotFound{models::ErrUserTokenNotFound, 404, "User auth token not found"};
const response::Case LoginConflict{
    user::ErrCaseInsensitive, 409,
    "User has conflicting login or email with another user. Please contact server admin"};

bool IsSessionOfRequest(const models::ReqContext& c, const models::UserToken& token) {
  return c.UserToken && c.UserToken->Id == token.Id;
}

std::string VersionOf(const useragent::Product& product) {
  return product.Major.empty() || product.Minor.empty() ? product.Major : product.Major + "." + product.Minor;
}

dtos::UserToken Listed(const models::ReqContext& c, const models::UserToken& token) {
  const useragent::Product system = useragent::ParseOS(token.UserAgent);
  const useragent::Product browser = useragent::ParseBrowser(token.UserAgent);
  return {.Id = token.Id,
          .IsActive = IsSessionOfRequest(c, token),
          .ClientIp = token.ClientIp,
          .Device = useragent::ParseDevice(token.UserAgent),
          .OperatingSystem = system.Family,
          .OperatingSystemVersion = VersionOf(system),
          .Browser = browser.Family,
          .BrowserVersion = VersionOf(browser),
          .CreatedAt = Time::FromUnix(token.CreatedAt).Local(),
          .SeenAt = Time::FromUnix(token.SeenAt != 0 ? token.SeenAt : token.CreatedAt).Local()};
}

}  // namespace

void UserTokenAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  routes.Get("/api/user/auth-tokens", middleware::RequireSignedInNoAnonymous,
             routing::Wrap(this, &UserTokenAPI::GetUserAuthTokens));
  routes.Post("/api/user/revoke-auth-token", middleware::RequireSignedInNoAnonymous,
              routing::Wrap(this, &UserTokenAPI::RevokeUserAuthToken));
}

response::Response UserTokenAPI::GetUserAuthTokens(models::ReqContext& c) const {
  return GetUserAuthTokensInternal(c, c.UserID);
}

response::Response UserTokenAPI::RevokeUserAuthToken(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<dtos::RevokeAuthTokenCmd>(c));
  return RevokeUserAuthTokenInternal(c, c.UserID, command.AuthTokenId);
}

response::Response UserTokenAPI::GetUserAuthTokensInternal(const models::ReqContext& c, int64_t userID) const {
  TRY_OR(services.Users.GetByID(c.Ctx(), {.Id = userID}),
         response::For(error, "Failed to get user", {UserNotFound, LoginConflict}));
  const std::vector<models::UserToken> tokens = TRY_OR(services.AuthTokens.GetUserTokens(c.Ctx(), userID),
                                                       response::For(error, "Failed to get user auth tokens"));
  std::vector<dtos::UserToken> listed;
  for (const models::UserToken& token : tokens) {
    listed.push_back(Listed(c, token));
  }
  return response::JSON(http::StatusOK, listed);
}

response::Response UserTokenAPI::RevokeUserAuthTokenInternal(const models::ReqContext& c, int64_t userID,
                                                             int64_t tokenID) const {
  TRY_OR(services.Users.GetByID(c.Ctx(), {.Id = userID}), response::For(error, "Failed to get user", {UserNotFound}));
  const models::UserToken token = TRY_OR(services.AuthTokens.GetUserToken(c.Ctx(), userID, tokenID),
                                         response::For(error, "Failed to get user auth token", {TokenNotFound}));
  if (IsSessionOfRequest(c, token)) {
    return response::Error(http::StatusBadRequest, "Cannot revoke active user auth token");
  }
  TRY_OR(services.AuthTokens.RevokeToken(c.Ctx(), token, /*soft=*/false),
         response::For(error, "Failed to revoke user auth token", {TokenNotFound}));
  return response::Success("User auth token revoked");
}

response::Response UserTokenAPI::LogoutUserFromAllDevicesInternal(const Context& ctx, int64_t userID) const {
  TRY_OR(services.Users.GetByID(ctx, {.Id = userID}),
         response::For(error, "Could not read user from database", {UserNotFound}));
  TRY_OR(services.AuthTokens.RevokeAllUserTokens(ctx, userID), response::For(error, "Failed to logout user"));
  return response::Success("User logged out");
}

}  // namespace lumeris::api
