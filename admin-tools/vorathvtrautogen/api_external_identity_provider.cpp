#include "admin-tools/vorathvtrautogen/api_external_identity_provider.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(DefaultGroup, FIELD(LocalGroupId, .json = "localGroupId"),
         FIELD(LocalGroupName, .json = "localGroupName,omitempty"));

DESCRIBE(CustomGroup, FIELD(IdpGroupName, .json = "idpGroupName"), FIELD(LocalGroupId, .json = "localGroupId"),
         FIELD(LocalGroupName, .json = "localGroupName,omitempty"));

DESCRIBE(ExternalIdentityProvider, FIELD(ProviderType, .json = "providerType,omitempty"),
         FIELD(Protocol, .json = "protocol,omitempty"), FIELD(Alias, .json = "alias,omitempty"),
         FIELD(DisplayName, .json = "displayName,omitempty"), FIELD(FromUrl, .json = "fromUrl,omitempty"),
         FIELD(Enabled, .json = "enabled,omitempty"), FIELD(GuiOrder, .json = "guiOrder,omitempty"),
         FIELD(DefaultGroupList, .json = "defaultGroupList,omitempty"),
         FIELD(CustomGroupList, .json = "customGroupList,omitempty"), FIELD(ClientId, .json = "clientId,omitempty"),
         FIELD(ClientSecret, .json = "clientSecret,omitempty"), FIELD(Config, .json = "config,omitempty"));

DESCRIBE(IdpProtocolDependentMetadataRequest, FIELD(ProviderType, .json = "providerType"),
         FIELD(Protocol, .json = "protocol"));

DESCRIBE(IdpEnumMetadata, FIELD(Value, .json = "value,omitempty"), FIELD(DisplayName, .json = "displayName,omitempty"));

DESCRIBE(IdpProtocolDependentMetadata, FIELD(Property, .json = "property,omitempty"),
         FIELD(DisplayName, .json = "displayName,omitempty"), FIELD(GuiOrder, .json = "guiOrder,omitempty"),
         FIELD(Type, .json = "type,omitempty"), FIELD(MinLength, .json = "minLength,omitempty"),
         FIELD(MaxLength, .json = "maxLength,omitempty"), FIELD(RegEx, .json = "regEx,omitempty"),
         FIELD(Minimum, .json = "minimum,omitempty"), FIELD(Maximum, .json = "maximum,omitempty"),
         FIELD(EnumMetadataList, .json = "enumMetadataList,omitempty"),
         FIELD(DefaultValue, .json = "defaultValue,omitempty"), FIELD(Visible, .json = "visible,omitempty"),
         FIELD(Editable, .json = "editable,omitempty"), FIELD(FromIdpMetadata, .json = "fromIdpMetadata,omitempty"),
         FIELD(GuiOnly, .json = "guiOnly,omitempty"));

DESCRIBE(ImportMetadataRequest, FIELD(ProviderType, .json = "providerType"), FIELD(Protocol, .json = "protocol"),
         FIELD(Alias, .json = "alias"), FIELD(FromUrl, .json = "fromUrl"));

Result<http::Response> ExternalIdentityProviderApiService::CreateExternalIdentityProvider(
    const Context& ctx, const ExternalIdentityProvider& externalIdentityProvider) const {
  return client.Call(ctx, {"POST", "/idp/v1/external-identity-provider", {400, 500}},
                     {.Body = externalIdentityProvider});
}

Result<http::Response> ExternalIdentityProviderApiService::DeleteExternalIdentityProvider(
    const Context& ctx, std::string_view alias) const {
  return client.Call(ctx, {"DELETE", "/idp/v1/external-identity-provider/{alias}"}, {.Path = {alias}});
}

Result<restclient::Answer<std::string>> ExternalIdentityProviderApiService::ExportMetadata(
    const Context& ctx, std::string_view alias) const {
  return client.Call<std::string>(
      ctx, {"GET", "/idp/v1/external-identity-provider/{alias}/export", {500}, "application/xml, application/json"},
      {.Path = {alias}});
}

Result<restclient::Answer<ExternalIdentityProvider>> ExternalIdentityProviderApiService::GetExternalIdentityProvider(
    const Context& ctx, std::string_view alias) const {
  return client.Call<ExternalIdentityProvider>(ctx, {"GET", "/idp/v1/external-identity-provider/{alias}"},
                                               {.Path = {alias}});
}

Result<restclient::Answer<std::vector<vorathvtrautogen::IdpProtocolDependentMetadata>>>
ExternalIdentityProviderApiService::IdpProtocolDependentMetadata(
    const Context& ctx, const IdpProtocolDependentMetadataRequest& idpProtocolDependentMetadataRequest) const {
  return client.Call<std::vector<vorathvtrautogen::IdpProtocolDependentMetadata>>(
      ctx, {"POST", "/idp/v1/protocol-dependent-metadata"}, {.Body = idpProtocolDependentMetadataRequest});
}

Result<restclient::Answer<ExternalIdentityProvider>> ExternalIdentityProviderApiService::ImportMetadata(
    const Context& ctx, const ImportMetadataRequest& importMetadataRequest) const {
  return client.Call<ExternalIdentityProvider>(ctx, {"POST", "/idp/v1/import-metadata", {400, 500}},
                                               {.Body = importMetadataRequest});
}

Result<restclient::Answer<std::vector<ExternalIdentityProvider>>>
ExternalIdentityProviderApiService::ListExternalIdentityProvider(const Context& ctx) const {
  return client.Call<std::vector<ExternalIdentityProvider>>(ctx,
                                                            {"GET", "/idp/v1/external-identity-provider", {400, 500}});
}

Result<http::Response> ExternalIdentityProviderApiService::UpdateExternalIdentityProvider(
    const Context& ctx, std::string_view alias, const ExternalIdentityProvider& externalIdentityProvider) const {
  return client.Call(ctx, {"PUT", "/idp/v1/external-identity-provider/{alias}", {400, 500}},
                     {.Path = {alias}, .Body = externalIdentityProvider});
}

}  // namespace lumeris::vorathvtrautogen
