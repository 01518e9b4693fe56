#pragma once

#include <string>
#include <vector>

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

using PluginList = std::vector<PluginListItem>;

/// By name, capitals before small letters.
void Sort(PluginList& list);

}  // namespace lumeris::dtos
