#include "plugin-sdk/azure/azcredentials/credentials.h"

#include "base/json/value.h"

namespace lumeris::azcredentials {
namespace {

constexpr std::string_view CredentialsKey = "azureCredentials";
constexpr std::string_view ManagedIdentityType = "msi";
constexpr std::string_view ClientSecretType = "clientsecret";

Result<std::string> RequiredText(const json::Value& object, std::string_view key) {
  const json::Value* member = object.Find(key);
  if (member == nullptr) {
    return errors::Format("the field '%s' should be set", key);
  }
  if (!member->IsString()) {
    return errors::Format("the field '%s' should be a string", key);
  }
  return std::string(*member->AsString());
}

Result<AzureCredentials> ReadCredentials(const json::Value& object,
                                         const std::map<std::string, std::string>& secureData) {
  const std::string type = TRY(RequiredText(object, "authType"));
  if (type == ManagedIdentityType) {
    return AzureManagedIdentityCredentials();
  }
  if (type != ClientSecretType) {
    return errors::Format("the authentication type '%s' not supported", type);
  }
  AzureClientSecretCredentials credentials;
  credentials.AzureCloud = TRY(RequiredText(object, "azureCloud"));
  credentials.TenantId = TRY(RequiredText(object, "tenantId"));
  credentials.ClientId = TRY(RequiredText(object, "clientId"));
  if (const auto secret = secureData.find("azureClientSecret"); secret != secureData.end()) {
    credentials.ClientSecret = secret->second;
  }
  return credentials;
}

}  // namespace

std::string_view AzureAuthType(const AzureCredentials& credentials) {
  return std::holds_alternative<AzureManagedIdentityCredentials>(credentials) ? ManagedIdentityType : ClientSecretType;
}

Result<std::optional<AzureCredentials>> FromDatasourceData(const json::Value& data,
                                                           const std::map<std::string, std::string>& secureData) {
  const json::Value* object = data.Find(CredentialsKey);
  if (object == nullptr) {
    return std::nullopt;
  }
  if (!object->IsObject()) {
    return errors::Format("the field '%s' should be an object", CredentialsKey);
  }
  return TRY(ReadCredentials(*object, secureData));
}

}  // namespace lumeris::azcredentials
