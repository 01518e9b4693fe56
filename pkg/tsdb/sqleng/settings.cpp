/*
 * Turns the stored settings of a data source into a DataSourceInfo. The plain fields are copied
 * first, then the JSON text is read over a JsonData that already holds its defaults, so a member
 * that the text leaves out keeps its default, such as 2 idle connections.
 */
#include "pkg/tsdb/sqleng/settings.h"

#include "base/json/json.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::sqleng {

DESCRIBE(JsonData, FIELD(MaxOpenConns, .json = "maxOpenConns"), FIELD(MaxIdleConns, .json = "maxIdleConns"),
         FIELD(ConnMaxLifetime, .json = "connMaxLifetime"), FIELD(Timescaledb, .json = "timescaledb"),
         FIELD(Mode, .json = "sslmode"), FIELD(ConfigurationMethod, .json = "tlsConfigurationMethod"),
         FIELD(TlsSkipVerify, .json = "tlsSkipVerify"), FIELD(RootCertFile, .json = "sslRootCertFile"),
         FIELD(CertFile, .json = "sslCertFile"), FIELD(CertKeyFile, .json = "sslKeyFile"),
         FIELD(Timezone, .json = "timezone"), FIELD(Encrypt, .json = "encrypt"),
         FIELD(Servername, .json = "servername"), FIELD(TimeInterval, .json = "timeInterval"));

std::string DataSourceInfo::SecureValue(const std::string& key) const {
  // Uses find because operator[] would insert a missing key and does not work on a const map.
  // Callers can't tell a missing secret from an empty one.
  const auto found = DecryptedSecureJSONData.find(key);
  return found != DecryptedSecureJSONData.end() ? found->second : "";
}

Result<DataSourceInfo> ReadDataSourceInfo(const backend::DataSourceInstanceSettings& settings) {
  DataSourceInfo info{.URL = settings.URL,
                      .User = settings.User,
                      .Database = settings.Database,
                      .ID = settings.ID,
                      .Updated = settings.Updated,
                      .UID = settings.UID,
                      .DecryptedSecureJSONData = settings.DecryptedSecureJSONData};
  // One member of the wrong kind, such as "maxOpenConns":"3", fails the whole call.
  TRY_OR(json::Unmarshal(settings.JSONData, info.JsonData), errors::Format("error reading settings: %w", error));
  return info;
}

}  // namespace lumeris::sqleng
