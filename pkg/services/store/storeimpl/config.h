#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/errors/result.h"
#include "base/records/records.h"

namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::store {

struct StorageLocalDiskConfig {
  std::string Path;
  /// What the visible paths begin with. Absent: all are visible.
  std::optional<std::vector<std::string>> Roots;
};
RECORD(StorageLocalDiskConfig);

struct StorageGitConfig {
  std::string Remote;
  std::string Branch;
  std::string Root;  ///< The folder of the repository that is served; empty for all of it.
  bool RequirePullRequest = false;
  std::string PullInterval;
  std::string AccessToken;  ///< "$NAME" stands for the environment variable.

  /// `Remote` without its password.
  std::string ShownRemote() const;

  /// A text about the repository without the password.
  std::string WithoutPassword(std::string_view text) const;
};
RECORD(StorageGitConfig);

struct StorageSQLConfig {};
RECORD(StorageSQLConfig);

/// Part of the format, like the next. No root is built of them.
struct StorageS3Config {
  std::string Bucket;
  std::string Folder;
  std::string AccessKey;
  std::string SecretKey;
  std::string Region;
};
RECORD(StorageS3Config);

struct StorageGCSConfig {
  std::string Bucket;
  std::string Folder;
  std::string CredentialsFile;
};
RECORD(StorageGCSConfig);

struct RootStorageConfig {
  std::string Type;    ///< "disk", "git" or "sql".
  std::string Prefix;  ///< The root's name, with which its paths begin.
  bool UnderContentRoot = false;
  std::string Name;
  std::string Description;
  bool Disabled = false;
  std::optional<StorageLocalDiskConfig> Disk;
  std::optional<StorageGitConfig> Git;
  std::optional<StorageSQLConfig> SQL;
  std::optional<StorageS3Config> S3;
  std::optional<StorageGCSConfig> GCS;

  /// For people and logs.
  RootStorageConfig WithoutSecrets() const;
};
RECORD(RootStorageConfig);

/// The file storage.json in the data folder.
struct GlobalStorageConfig {
  bool AllowUnsanitizedSvgUpload = false;
  bool AddDevEnv = false;
  std::optional<std::vector<RootStorageConfig>> Roots;
};
RECORD(GlobalStorageConfig);

struct LoadedStorageConfig {
  GlobalStorageConfig Config;
  /// Without a failure all is read. With one, `Config` holds what could be read, and the file is as it was.
  Result<> Outcome;
};

/// Outside production a missing file is written.
LoadedStorageConfig LoadStorageConfig(const setting::Cfg& cfg, const featuremgmt::FeatureToggles& features);

}  // namespace lumeris::store
