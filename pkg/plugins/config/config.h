#pragma once

#include <map>
#include <string>
#include <vector>

#include "plugin-sdk/azure/azsettings/settings.h"

namespace lumeris::setting {
struct Cfg;
class Provider;
}  // namespace lumeris::setting

namespace lumeris::plugins::config {

/// What plug-in management reads of the settings.
struct Cfg {
  bool DevMode = false;     ///< Unsigned plug-ins are accepted.
  std::string PluginsPath;  ///< Where plug-ins are installed.
  /// The keys and values of the section [plugin.ID], by id.
  std::map<std::string, std::map<std::string, std::string>> PluginSettings;
  std::vector<std::string> PluginsAllowUnsigned;  ///< Ids.
  std::vector<std::string> AWSAllowedAuthProviders;
  bool AWSAssumeRoleEnabled = false;
  azsettings::AzureSettings Azure;
  std::string BuildVersion;
  bool LogDatasourceRequests = false;
};

Cfg NewCfg(const setting::Provider& settings, const setting::Cfg& cfg);

}  // namespace lumeris::plugins::config
