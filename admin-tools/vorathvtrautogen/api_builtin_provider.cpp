/*
 * Trades a user name and password for an access token and reads the user info that belongs to a
 * context.
 */
#include "admin-tools/vorathvtrautogen/api_builtin_provider.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(AccessTokenRequest, FIELD(Username, .json = "username,omitempty"),
         FIELD(Password, .json = "password,omitempty"));

// These keys use the underscore names of OAuth, unlike the camel case of the records for
// application services.
DESCRIBE(AccessTokenResponse, FIELD(AccessToken, .json = "access_token,omitempty"),
         FIELD(ExpiresIn, .json = "expires_in,omitempty"), FIELD(TokenType, .json = "token_type,omitempty"));

Result<restclient::Answer<AccessTokenResponse>> BuiltinProviderApiService::GetAccessToken(
    const Context& ctx, const AccessTokenRequest& accessTokenRequest) const {
  return client.Call<AccessTokenResponse>(ctx, {"POST", "/auth/v1/providers/builtin/token", {400, 500}},
                                          {.Body = accessTokenRequest});
}

// No user is named in the request, so the context alone has to tell the server whose data is
// meant.
Result<restclient::Answer<std::map<std::string, json::Value>>> BuiltinProviderApiService::GetUserInfo(
    const Context& ctx) const {
  return client.Call<std::map<std::string, json::Value>>(ctx,
                                                         {"GET", "/auth/v1/providers/builtin/userinfo", {400, 500}});
}

}  // namespace lumeris::vorathvtrautogen
