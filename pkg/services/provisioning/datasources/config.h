#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::provisioning::datasources {

struct UpsertDataSourceFromConfig {
  int64_t OrgID = 0;  ///< Once the files are checked, 0 stands for an organisation that doesn't exist.
  std::string Name;
  std::string Type;
  std::string Access;
  std::string URL;
  std::string User;
  std::string Database;
  bool BasicAuth = false;
  std::string BasicAuthUser;
  bool WithCredentials = false;
  bool IsDefault = false;
  std::vector<json::Value> Correlations;
  json::Value JSONData;
  std::map<std::string, std::string> SecureJSONData;  ///< In the clear.
  bool Editable = false;
  std::string UID;
};

struct DeleteDatasourceConfig {
  int64_t OrgID = 0;
  std::string Name;
};

/// A file, whatever its version.
struct Configs {
  std::string Path;
  int64_t APIVersion = 0;  ///< Below 1 it is deprecated.
  std::vector<UpsertDataSourceFromConfig> Datasources;
  std::vector<DeleteDatasourceConfig> DeleteDatasources;
};

Result<Configs> ParseDatasourceConfig(std::string_view text);

}  // namespace lumeris::provisioning::datasources
