#include "plugin-sdk/azure/azsettings/settings.h"

#include <utility>

#include "base/text/strings.h"

namespace lumeris::azsettings {

std::string NormalizeAzureCloud(std::string_view name) {
  static constexpr std::pair<std::string_view, std::string_view> Aliases[] = {
      {"azurecloud", AzurePublic},
      {"azurepublic", AzurePublic},
      {"azurepubliccloud", AzurePublic},
      {"public", AzurePublic},
      {"azurechina", AzureChina},
      {"azurechinacloud", AzureChina},
      {"china", AzureChina},
      {"azureusgovernment", AzureUSGovernment},
      {"azureusgovernmentcloud", AzureUSGovernment},
      {"usgov", AzureUSGovernment},
      {"usgovernment", AzureUSGovernment},
      {"azuregermany", AzureGermany},
      {"azuregermancloud", AzureGermany},
      {"german", AzureGermany},
      {"germany", AzureGermany},
  };
  for (const auto& [alias, cloud] : Aliases) {
    if (text::AsciiEqualFold(name, alias)) {
      return std::string(cloud);
    }
  }
  return std::string(name);
}

std::vector<std::string> WriteToEnvStr(const AzureSettings& settings) {
  std::vector<std::string> entries;
  if (!settings.Cloud.empty()) {
    entries.push_back("ZQAZPL_AZURE_CLOUD=" + settings.Cloud);
  }
  if (settings.ManagedIdentityEnabled) {
    entries.emplace_back("ZQAZPL_MANAGED_IDENTITY_ENABLED=true");
    if (!settings.ManagedIdentityClientId.empty()) {
      entries.push_back("ZQAZPL_MANAGED_IDENTITY_CLIENT_ID=" + settings.ManagedIdentityClientId);
    }
  }
  return entries;
}

}  // namespace lumeris::azsettings
