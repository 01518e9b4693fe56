#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/errors/result.h"
#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::backend {
struct DataSourceInstanceSettings;
}

namespace lumeris::sqleng {

/// The JSON settings of the SQL data sources. Each back end reads some of them.
struct JsonData {
  int MaxOpenConns = 0;             ///< 0 is no limit.
  int MaxIdleConns = 2;             ///< 0 or less keeps none.
  int64_t ConnMaxLifetime = 14400;  ///< In seconds; 0 is no limit.
  bool Timescaledb = false;
  std::string Mode;
  std::string ConfigurationMethod;
  bool TlsSkipVerify = false;
  std::string RootCertFile;
  std::string CertFile;
  std::string CertKeyFile;
  std::string Timezone;
  std::string Encrypt;
  std::string Servername;
  std::string TimeInterval;  ///< The least interval of the macros.
};
RECORD(JsonData);

struct DataSourceInfo {
  sqleng::JsonData JsonData;
  std::string URL;
  std::string User;
  std::string Database;
  int64_t ID = 0;
  Time Updated;
  std::string UID;
  std::map<std::string, std::string> DecryptedSecureJSONData;

  /// Empty when there is none.
  std::string SecureValue(const std::string& key) const;
};

/// Fails with "error reading settings: ...".
Result<DataSourceInfo> ReadDataSourceInfo(const backend::DataSourceInstanceSettings& settings);

}  // namespace lumeris::sqleng
