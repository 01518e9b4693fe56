#pragma once

#include <string>

#include "base/errors/result.h"
#include "base/url/values.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::sqlstore {

/// The section [database] of the settings.
struct DatabaseConfig {
  std::string Type;
  std::string Host;
  std::string Name;
  std::string User;
  std::string Pwd;
  std::string Path;  ///< Of the SQLite file; under the data folder unless it begins with "/".
  std::string SslMode;
  std::string CaCertPath;
  std::string ClientKeyPath;
  std::string ClientCertPath;
  std::string ServerCertName;
  std::string ConnectionString;  ///< When set, it is used as it is.
  std::string IsolationLevel;
  int MaxOpenConn = 0;
  int MaxIdleConn = 0;
  int ConnMaxLifetime = 0;  ///< Seconds.
  std::string CacheMode;
  url::Values UrlQueryParams;
  bool SkipMigrations = false;
  int MigrationLockAttemptTimeout = 0;  ///< Seconds.
};

/// Its error never holds the account of the "url" setting.
Result<DatabaseConfig> ReadConfig(const setting::Cfg& cfg);

/// The text for the driver. For SQLite it also makes the file's folder; for MySQL it registers the TLS settings that
/// the text names.
Result<std::string> BuildConnectionString(const DatabaseConfig& config, const setting::Cfg& cfg);

}  // namespace lumeris::sqlstore
