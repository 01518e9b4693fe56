#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "pkg/plugins/models.h"

// What the front end is told about plug-ins and data sources when it starts.

namespace lumeris::plugins {

struct PreloadPlugin {
  std::string Path;
  std::string Version;
};
RECORD(PreloadPlugin);

struct PluginMetaDTO : JSONData {
  SignatureStatus Signature;
  std::string Module;
  std::string BaseURL;
};
RECORD(PluginMetaDTO);

struct DataSourceDTO {
  int64_t ID = 0;
  std::string UID;
  std::string Type;
  std::string Name;
  std::shared_ptr<const PluginMetaDTO> PluginMeta;  ///< Shared by all data sources of a type.
  std::string URL;
  bool IsDefault = false;
  std::string Access;
  bool Preload = false;
  std::string Module;
  json::Value JSONData;
  bool ReadOnly = false;

  // Only for browsers that reach the data source by themselves.
  std::string BasicAuth;
  bool WithCredentials = false;
  std::string Username;
  std::string Password;

  std::string Database;
  std::string DirectURL;
};
RECORD(DataSourceDTO);

struct PanelDTO {
  std::string ID;
  std::string Name;
  plugins::Info Info;
  bool HideFromList = false;
  int64_t Sort = 0;
  bool SkipDataQuery = false;
  plugins::ReleaseState ReleaseState;
  std::string BaseURL;
  SignatureStatus Signature;
  std::string Module;
};
RECORD(PanelDTO);

}  // namespace lumeris::plugins
