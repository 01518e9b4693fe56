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

}  // namespace lumeris::azsettings
