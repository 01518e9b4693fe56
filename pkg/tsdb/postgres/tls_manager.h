#pragma once

#include <map>
#include <mutex>
#include <string>

#include "pkg/infra/log/log.h"
#include "pkg/tsdb/sqleng/settings.h"

namespace lumeris::postgres {

/// libpq's options; a path may be empty.
struct TLSSettings {
  std::string Mode;
  std::string RootCertFile;
  std::string CertFile;
  std::string CertKeyFile;
};

/// Finds the certificate files of data sources. Certificates that are stored with a data source are written to files
/// in the server's data folder, for libpq takes nothing else.
class TLSManager {
 public:
  TLSManager(std::string dataPath, log::Logger logger) : dataPath(std::move(dataPath)), logger(std::move(logger)) {}

  /// For one data source, only one task at a time may call this, as the instance manager sees to.
  Result<TLSSettings> GetTLSSettings(const sqleng::DataSourceInfo& info);

 private:
  Result<> WriteCertFiles(const sqleng::DataSourceInfo& info, const std::string& folder, const TLSSettings& settings);
  Result<> WriteCertFile(std::string_view content, const std::string& path) const;

  const std::string dataPath;
  const log::Logger logger;
  std::mutex mutex;
  std::map<int64_t, Time> written;  ///< By the data source's id, the `Updated` of the settings whose files are there.
};

}  // namespace lumeris::postgres
