/*
 * Declares the token request, its answer and the two calls of the built-in provider.
 */
#pragma once

#include <map>
#include <string>

#include "base/json/value.h"
#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct AccessTokenRequest {
  std::string Username;
  std::string Password;
};
RECORD(AccessTokenRequest);

struct AccessTokenResponse {
  std::string AccessToken;
  // A duration and not a point in time: note when the answer came to know when the token ends.
  int32_t ExpiresIn = 0;
  std::string TokenType;
};
RECORD(AccessTokenResponse);

/// The server's own identity provider.
class BuiltinProviderApiService {
 public:
  explicit BuiltinProviderApiService(const restclient::APIClient& client) : client(client) {}

  // Only returns the token. The caller has to put it into the context of later calls, GetUserInfo
  // among them.
  Result<restclient::Answer<AccessTokenResponse>> GetAccessToken(const Context& ctx,
                                                                 const AccessTokenRequest& accessTokenRequest) const;
  Result<restclient::Answer<std::map<std::string, json::Value>>> GetUserInfo(const Context& ctx) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
