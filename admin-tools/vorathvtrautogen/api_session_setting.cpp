/*
 * Reads and writes the session settings at one path, where the HTTP method alone tells the two
 * calls apart.
 */
#include "admin-tools/vorathvtrautogen/api_session_setting.h"

namespace lumeris::vorathvtrautogen {

Result<restclient::Answer<SessionSetting>> SessionSettingApiService::GetSessionSettings(const Context& ctx) const {
  return client.Call<SessionSetting>(ctx, {"GET", "/security/v1/session-settings"});
}

Result<http::Response> SessionSettingApiService::UpdateSessionSettings(const Context& ctx,
                                                                       const SessionSetting& sessionSetting) const {
  // The numbers are the error statuses whose body is decoded into the error's Model.
  return client.Call(ctx, {"PUT", "/security/v1/session-settings", {400, 500}}, {.Body = sessionSetting});
}

}  // namespace lumeris::vorathvtrautogen
