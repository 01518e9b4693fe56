#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct DefaultGroup {
  std::string LocalGroupId;
  std::string LocalGroupName;
};
RECORD(DefaultGroup);

struct CustomGroup {
  std::string IdpGroupName;
  std::string LocalGroupId;
  std::string LocalGroupName;
};
RECORD(CustomGroup);

struct ExternalIdentityProvider {
  std::string ProviderType;
  std::string Protocol;
  std::string Alias;
  std::string DisplayName;
  std::string FromUrl;
  bool Enabled = false;
  int32_t GuiOrder = 0;
  std::vector<DefaultGroup> DefaultGroupList;
  std::vector<CustomGroup> CustomGroupList;
  std::string ClientId;
  std::string ClientSecret;
  std::map<std::string, std::string> Config;
};
RECORD(ExternalIdentityProvider);

struct IdpProtocolDependentMetadataRequest {
  std::string ProviderType;
  std::string Protocol;
};
RECORD(IdpProtocolDependentMetadataRequest);

struct IdpEnumMetadata {
  std::string Value;
  std::string DisplayName;
};
RECORD(IdpEnumMetadata);

struct IdpProtocolDependentMetadata {
  std::string Property;
  std::string DisplayName;
  int32_t GuiOrder = 0;
  std::string Type;
  int32_t MinLength = 0;
  int32_t MaxLength = 0;
  std::string RegEx;
  int32_t Minimum = 0;
  int32_t Maximum = 0;
  std::vector<IdpEnumMetadata> EnumMetadataList;
  std::map<std::string, json::Value> DefaultValue;
  bool Visible = false;
  bool Editable = false;
  bool FromIdpMetadata = false;
  bool GuiOnly = false;
};
RECORD(IdpProtocolDependentMetadata);

struct ImportMetadataRequest {
  std::string ProviderType;
  std::string Protocol;
  std::string Alias;
  std::string FromUrl;
};
RECORD(ImportMetadataRequest);

/// Identity providers beside the built-in one, each named by its alias.
class ExternalIdentityProviderApiService {
 public:
  explicit ExternalIdentityProviderApiService(const restclient::APIClient& client) : client(client) {}

  Result<http::Response> CreateExternalIdentityProvider(const Context& ctx,
                                                        const ExternalIdentityProvider& externalIdentityProvider) const;
  Result<http::Response> DeleteExternalIdentityProvider(const Context& ctx, std::string_view alias) const;
  Result<restclient::Answer<std::string>> ExportMetadata(const Context& ctx, std::string_view alias) const;
  Result<restclient::Answer<ExternalIdentityProvider>> GetExternalIdentityProvider(const Context& ctx,
                                                                                   std::string_view alias) const;
  Result<restclient::Answer<std::vector<vorathvtrautogen::IdpProtocolDependentMetadata>>> IdpProtocolDependentMetadata(
      const Context& ctx, const IdpProtocolDependentMetadataRequest& idpProtocolDependentMetadataRequest) const;
  Result<restclient::Answer<ExternalIdentityProvider>> ImportMetadata(
      const Context& ctx, const ImportMetadataRequest& importMetadataRequest) const;
  Result<restclient::Answer<std::vector<ExternalIdentityProvider>>> ListExternalIdentityProvider(
      const Context& ctx) const;
  Result<http::Response> UpdateExternalIdentityProvider(const Context& ctx, std::string_view alias,
                                                        const ExternalIdentityProvider& externalIdentityProvider) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
