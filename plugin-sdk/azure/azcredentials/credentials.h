#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/errors/result.h"

namespace lumeris::json {
class Value;
}

/// How one data source proves itself to Azure.
namespace lumeris::azcredentials {

/// An identity that Azure has given to the machine on which the server runs.
struct AzureManagedIdentityCredentials {
  /// Empty: the one in the server's settings.
  std::string ClientId{};
};

/// An app registration.
struct AzureClientSecretCredentials {
  std::string AzureCloud{};
  /// The login service, as a URL or a host that speaks HTTPS. Empty: that of the cloud.
  std::string Authority{};
  std::string TenantId{};
  std::string ClientId{};
  std::string ClientSecret{};
};

using AzureCredentials = std::variant<AzureManagedIdentityCredentials, AzureClientSecretCredentials>;

/// "msi" or "clientsecret".
std::string_view AzureAuthType(const AzureCredentials& credentials);

/// From the member "azureCredentials" of a data source's JSON, and its secure value "azureClientSecret". Nothing when
/// there is no such member. A data source can choose neither the authority nor among the machine's identities.
Result<std::optional<AzureCredentials>> FromDatasourceData(const json::Value& data,
                                                           const std::map<std::string, std::string>& secureData);

}  // namespace lumeris::azcredentials
