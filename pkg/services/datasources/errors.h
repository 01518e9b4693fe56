#pragma once

#include <string>

#include "base/errors/error.h"

namespace lumeris::datasources {

inline constexpr errors::Named DataSourceNotFoundError{"data source not found"};
inline constexpr errors::Named DataSourceNameExistsError{"data source with the same name already exists"};
inline constexpr errors::Named DataSourceUidExistsError{"data source with the same uid already exists"};
inline constexpr errors::Named DataSourceOldVersionError{"trying to update old version of datasource"};
inline constexpr errors::Named DataSourceChangedError{"data source has been changed in the meantime"};
inline constexpr errors::Named DataSourceAccessDeniedError{"data source access denied"};
inline constexpr errors::Named DataSourceUidGenerationError{"failed to generate unique datasource ID"};
inline constexpr errors::Named DataSourceIdentifierMissingError{
    "unique identifier and org id are needed to be able to get or delete a datasource"};

/// What a plug-in that keeps secrets has to say about a failure, in words that may be shown to users. Recognise it with
/// `error.As<ErrDatasourceSecretsPluginUserFriendly>()`.
struct ErrDatasourceSecretsPluginUserFriendly {
  std::string Err;

  std::string Text() const { return Err; }
};

}  // namespace lumeris::datasources
