#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lumeris::azsettings {

inline constexpr std::string_view AzurePublic = "AzureCloud";
inline constexpr std::string_view AzureChina = "AzureChinaCloud";
inline constexpr std::string_view AzureUSGovernment = "AzureUSGovernment";
inline constexpr std::string_view AzureGermany = "AzureGermanCloud";

/// What holds for all Azure data sources of a server.
struct AzureSettings {
  std::string Cloud;
  bool ManagedIdentityEnabled = false;
  std::string ManagedIdentityClientId;  ///< Empty is the system-assigned identity.
};

/// The proper name of a cloud that is known under `name` in any letter case; any other name as it is.
std::string NormalizeAzureCloud(std::string_view name);

/// The settings as "NAME=value" entries for the environment of a plug-in's process.
std::vector<std::string> WriteToEnvStr(const AzureSettings& settings);

}  // namespace lumeris::azsettings
