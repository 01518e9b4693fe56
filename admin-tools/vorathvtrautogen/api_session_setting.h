/*
 * Fetches the server's session settings as one SessionSetting record and sends such a record back,
 * over a borrowed client.
 */
#pragma once

#include "admin-tools/vorathvtrautogen/api_application_services.h"
#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

/// How long sessions last.
class SessionSettingApiService {
 public:
  explicit SessionSettingApiService(const restclient::APIClient& client) : client(client) {}

  Result<restclient::Answer<SessionSetting>> GetSessionSettings(const Context& ctx) const;
  Result<http::Response> UpdateSessionSettings(const Context& ctx, const SessionSetting& sessionSetting) const;

 private:
  // Not owned: the client must stay alive as long as this object.
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
