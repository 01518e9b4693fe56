#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::provisioning::plugins {

struct AppFromConfig {
  std::string Path;  ///< Of its file.
  int64_t OrgID = 0;
  std::string OrgName;
  std::string PluginID;
  bool Enabled = false;
  json::Value JSONData;
  std::map<std::string, std::string> SecureJSONData;  ///< In the clear.
};

/// Refuses a file with an entry that doesn't name its plug-in.
Result<std::vector<AppFromConfig>> ParsePluginConfig(std::string_view text);

}  // namespace lumeris::provisioning::plugins
