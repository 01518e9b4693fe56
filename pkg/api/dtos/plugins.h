#pragma once

#include <map>
#include <string>
#include <vector>

#include "pkg/components/simplejson/simplejson.h"
#include "pkg/plugins/models.h"
#include "pkg/services/accesscontrol/metadata.h"

namespace lumeris::dtos {

struct PluginListItem {
  std::string Name;
  std::string Type;
  std::string Id;
  bool Enabled = false;
  bool Pinned = false;
  plugins::Info Info;
  plugins::Dependencies Dependencies;
  std::string LatestVersion;
  bool HasUpdate = false;
  std::string DefaultNavUrl;
  std::string Category;
  plugins::ReleaseState State;
  plugins::SignatureStatus Signature;
  plugins::SignatureType SignatureType;
  std::string SignatureOrg;
  accesscontrol::Metadata AccessControl;
};
RECORD(PluginListItem);

/// A plug-in with what an organisation has set for it.
struct PluginSetting {
  std::string Name;
  std::string Type;
  std::string Id;
  bool Enabled = false;
  bool Pinned = false;
  std::string Module;
  std::string BaseUrl;
  plugins::Info Info;
  std::vector<plugins::Includes> Includes;
  plugins::Dependencies Dependencies;
  simplejson::Json JsonData;
  std::map<std::string, bool> SecureJsonFields;  ///< The secure settings that hold something, each with true.
  std::string DefaultNavUrl;
  std::string LatestVersion;
  bool HasUpdate = false;
  plugins::ReleaseState State;
  plugins::SignatureStatus Signature;
  plugins::SignatureType SignatureType;
  std::string SignatureOrg;
};
RECORD(PluginSetting);

struct UpdatePluginSettingCmd {
  bool Enabled = false;
  bool Pinned = false;
  simplejson::Json JsonData;
  std::map<std::string, std::string> SecureJsonData;  ///< In the clear.
  std::string PluginVersion;
};
RECORD(UpdatePluginSettingCmd);

struct InstallPluginCommand {
  std::string Version;  ///< Empty for the latest.
};
RECORD(InstallPluginCommand);

using PluginList = std::vector<PluginListItem>;

/// By name, capitals before small letters.
void Sort(PluginList& list);

}  // namespace lumeris::dtos
