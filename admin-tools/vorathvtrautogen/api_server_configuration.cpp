/*
 * Ties the server's description of itself to JSON and fetches it. The two DESCRIBE tables link
 * record fields to keys, and both GET methods name the type they want as the template argument of
 * client.Call, which hands it back inside an Answer. Paths are relative to the client's base path.
 */
#include "admin-tools/vorathvtrautogen/api_server_configuration.h"

namespace lumeris::vorathvtrautogen {

// The key strings are the contract with the server: a C++ field may be renamed here and in the
// struct, but a changed key no longer meets the server's.
DESCRIBE(VestraneServerConfigurationProvider, FIELD(Id, .json = "id,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Builtin, .json = "builtin,omitempty"), FIELD(Primary, .json = "primary,omitempty"),
         FIELD(IssuerUri, .json = "issuerUri,omitempty"), FIELD(AuthorizationUri, .json = "authorizationUri,omitempty"),
         FIELD(TokenUri, .json = "tokenUri,omitempty"), FIELD(UserInfoUri, .json = "userInfoUri,omitempty"),
         FIELD(JwkSetUri, .json = "jwkSetUri,omitempty"), FIELD(EndSessionUri, .json = "endSessionUri,omitempty"),
         FIELD(ApiTokenUri, .json = "apiTokenUri,omitempty"), FIELD(ApiUserInfoUri, .json = "apiUserInfoUri,omitempty"),
         FIELD(UserNameAttributeName, .json = "userNameAttributeName,omitempty"),
         FIELD(ScopesRequired, .json = "scopesRequired,omitempty"),
         FIELD(ScopesRequiredForClientCredentials, .json = "scopesRequiredForClientCredentials,omitempty"),
         FIELD(ClaimMappings, .json = "claimMappings,omitempty"),
         FIELD(RoleMappings, .json = "roleMappings,omitempty"));

DESCRIBE(VestraneServerConfiguration, FIELD(VtrId, .json = "vtrId,omitempty"),
         FIELD(DisplayName, .json = "displayName,omitempty"),
         FIELD(AbbreviatedDisplayName, .json = "abbreviatedDisplayName,omitempty"),
         FIELD(VtrDisplayName, .json = "vtrDisplayName,omitempty"),
         FIELD(VtrAbbreviatedDisplayName, .json = "vtrAbbreviatedDisplayName,omitempty"),
         FIELD(VtrBaseUri, .json = "vtrBaseUri,omitempty"),
         FIELD(VtrPostLogoutRedirectUri, .json = "vtrPostLogoutRedirectUri,omitempty"),
         FIELD(Providers, .json = "providers,omitempty"));

// The test calls this with an empty Context, so it has to keep working without an access token.
Result<restclient::Answer<VestraneServerConfiguration>> ServerConfigurationApiService::GetServerConfiguration(
    const Context& ctx) const {
  return client.Call<VestraneServerConfiguration>(ctx, {"GET", "/configuration"});
}

Result<restclient::Answer<std::vector<Feature>>> ServerConfigurationApiService::GetServerFeatures(
    const Context& ctx) const {
  // The answer is a bare JSON array, hence a vector and not a wrapping record.
  return client.Call<std::vector<Feature>>(ctx, {"GET", "/features"});
}

}  // namespace lumeris::vorathvtrautogen
