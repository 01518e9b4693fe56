#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/time/time.h"

/// The calls between the server and a back end, whether that is built in or a process of its own.
///
/// A request belongs to its caller, and handlers are called from many tasks at once. JSON travels as text that nobody
/// on the way reads. Requests hold decrypted secrets, and so have no description by which they could be logged.
namespace lumeris::backend {

namespace httpclient {
struct Options;
}

/// The signed-in user on whose behalf a back end is called.
struct User {
  std::string Login;
  std::string Name;
  std::string Email;
  std::string Role;  ///< In the organisation of the request.

  bool operator==(const User&) const = default;
};

/// The settings of the plug-in itself.
struct AppInstanceSettings {
  std::string JSONData;
  std::map<std::string, std::string> DecryptedSecureJSONData;
  Time Updated;

  /// What the well-known keys say; see http_settings.h. Fails only when `JSONData` is no object.
  Result<httpclient::Options> HTTPClientOptions() const;
};

/// One configured data source, as its back end sees it.
struct DataSourceInstanceSettings {
  int64_t ID = 0;
  std::string UID;
  std::string Type;  ///< The id of its plug-in.
  std::string Name;
  std::string URL;
  std::string User;  ///< For the data source's own login.
  std::string Database;
  bool BasicAuthEnabled = false;
  std::string BasicAuthUser;
  std::string JSONData;
  std::map<std::string, std::string> DecryptedSecureJSONData;
  Time Updated;

  /// Like that of `AppInstanceSettings`, with the labels "datasource_name", "datasource_uid" and "datasource_type".
  /// Basic credentials are those of `BasicAuthUser` where enabled, else of `User` if there is one, else the JSON's.
  Result<httpclient::Options> HTTPClientOptions() const;
};

/// Who calls, and with which configuration.
struct PluginContext {
  int64_t OrgID = 0;
  std::string PluginID;
  /// Absent when nobody is signed in.
  std::optional<backend::User> User;
  std::optional<backend::AppInstanceSettings> AppInstanceSettings;
  /// Absent when the call addresses no data source.
  std::optional<backend::DataSourceInstanceSettings> DataSourceInstanceSettings;
};

}  // namespace lumeris::backend
