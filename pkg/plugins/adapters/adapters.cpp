/*
 * Copies a stored data source into the settings that a back end receives. The plain fields are
 * taken over as they are, the JSON settings are encoded to text, and the secrets, which the caller
 * has already decrypted, are moved in. Only the encoding can return an error.
 */
#include "pkg/plugins/adapters/adapters.h"

#include "pkg/services/datasources/models.h"

namespace lumeris::adapters {

Result<backend::DataSourceInstanceSettings> ModelToInstanceSettings(const datasources::DataSource& dataSource,
                                                                    std::map<std::string, std::string> decrypted) {
  std::string json;
  // Without JSON settings nothing is encoded, and the text stays empty.
  if (!dataSource.JsonData.IsZero()) {
    // On failure `TRY_OR` leaves the function with the encoder's error wrapped in this message.
    json = TRY_OR(dataSource.JsonData.Encode(),
                  errors::Format("failed to convert data source to instance settings: %w", error));
  }
  return backend::DataSourceInstanceSettings{.ID = dataSource.Id,
                                             .UID = dataSource.Uid,
                                             .Type = dataSource.Type,
                                             .Name = dataSource.Name,
                                             .URL = dataSource.Url,
                                             .User = dataSource.User,
                                             .Database = dataSource.Database,
                                             .BasicAuthEnabled = dataSource.BasicAuth,
                                             .BasicAuthUser = dataSource.BasicAuthUser,
                                             .JSONData = std::move(json),
                                             .DecryptedSecureJSONData = std::move(decrypted),
                                             .Updated = dataSource.Updated};
}

}  // namespace lumeris::adapters
