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
