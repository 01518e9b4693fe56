/*
 * Holds what the server publishes about itself: its names and addresses, and its identity
 * providers with their endpoints, scopes and mappings. GetServerConfiguration gives all this as
 * one tree, with the providers nested by value, while GetServerFeatures gives a separate list.
 */
#pragma once

#include <map>
#include <string>
#include <vector>

#include "admin-tools/vorathvtrautogen/api_application_service_internal_configuration.h"
#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct VestraneServerConfigurationProvider {
  std::string Id;
  std::string Name;
  bool Builtin = false;
  // Nothing in these records keeps this to one provider, so a reader of the list must cope with
  // none or several.
  bool Primary = false;
  std::string IssuerUri;
  std::string AuthorizationUri;
  std::string TokenUri;
  std::string UserInfoUri;
  std::string JwkSetUri;
  std::string EndSessionUri;
  std::string ApiTokenUri;
  std::string ApiUserInfoUri;
  std::string UserNameAttributeName;
  std::vector<std::string> ScopesRequired;
  std::vector<std::string> ScopesRequiredForClientCredentials;
  // A std::map keeps its keys sorted and unique, so the order in which the server sent them is
  // lost.
  std::map<std::string, std::string> ClaimMappings;
  std::map<std::string, std::string> RoleMappings;
};
RECORD(VestraneServerConfigurationProvider);

struct VestraneServerConfiguration {
  std::string VtrId;
  std::string DisplayName;
  std::string AbbreviatedDisplayName;
  std::string VtrDisplayName;
  std::string VtrAbbreviatedDisplayName;
  std::string VtrBaseUri;
  std::string VtrPostLogoutRedirectUri;
  std::vector<VestraneServerConfigurationProvider> Providers;
};
RECORD(VestraneServerConfiguration);

/// What the server tells its clients about itself.
class ServerConfigurationApiService {
 public:
  explicit ServerConfigurationApiService(const restclient::APIClient& client) : client(client) {}

  Result<restclient::Answer<VestraneServerConfiguration>> GetServerConfiguration(const Context& ctx) const;
  Result<restclient::Answer<std::vector<Feature>>> GetServerFeatures(const Context& ctx) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
