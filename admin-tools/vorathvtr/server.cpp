#include "admin-tools/vorathvtr/server.h"

#include "admin-tools/vorathvtrautogen/api_builtin_provider.h"
#include "base/oauth2/client.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "suite/addresses/addresses.h"

namespace lumeris::vorathvtr {
namespace {

using propertyfile::Properties;
using vorathvtrautogen::ApplicationServicesApiService;

/// The settings of sessions as the server's answer has them.
struct StatedSessionSetting {
  std::optional<int32_t> IdleTimeout;
  bool AutoRefreshWithoutTimeout = false;
};
DESCRIBE(StatedSessionSetting, FIELD(IdleTimeout, .json = "idleTimeout"),
         FIELD(AutoRefreshWithoutTimeout, .json = "autoRefreshWithoutTimeout"));

restclient::Configuration ConfigurationFor(http::Client httpClient, std::string_view url) {
  restclient::Configuration configuration = restclient::NewConfiguration();
  configuration.BasePath = text::Concat(url, "portal");
  configuration.HTTPClient = std::move(httpClient);
  return configuration;
}

}  // namespace

bool HasServerUrl(Properties properties) {
  return !properties["VTR_URI"].empty() || properties.contains("LUMERIS_INTERNAL_IP");
}

std::string ServerUrl(Properties properties) {
  return addresses::SignOnServerURL([&](std::string_view name) { return properties[std::string(name)]; });
}

Result<Context> GetAccessTokenByClientCredentials(const http::Client& httpClient, Properties properties) {
  const oauth2::Client registration({.ClientID = properties["VTR_CLIENT_ID"],
                                     .ClientSecret = properties["VTR_CLIENT_SECRET"],
                                     .TokenURL = properties["VTR_TOKEN_URI"],
                                     .Style = oauth2::AuthStyle::InParams},
                                    tasks::Clock::System());
  const oauth2::Token token =
      TRY(registration.Grant({}, httpClient, {{"grant_type", "client_credentials"}, {"scope", "nexmoor"}}));
  return Context().With(restclient::ContextAccessToken, token.AccessToken);
}

Server::Server(http::Client httpClient, std::string_view url) : client(ConfigurationFor(std::move(httpClient), url)) {}

Result<Context> Server::GetAccessTokenByResourceOwnerPasswordCredentialsFlow(const Context& ctx,
                                                                             std::string_view username,
                                                                             std::string_view password) const {
  const auto answer = TRY(vorathvtrautogen::BuiltinProviderApiService(client).GetAccessToken(
      ctx, {.Username = std::string(username), .Password = std::string(password)}));
  if (answer.Value.AccessToken.empty()) {
    return errors::New("the server issues no token");
  }
  return ctx.With(restclient::ContextAccessToken, answer.Value.AccessToken);
}

Result<bool> Server::ExistsApplicationService(const Context& ctx, std::string_view appId) const {
  if (appId.empty()) {
    return false;
  }
  const auto answer = ApplicationServicesApiService(client).GetApplicationService(ctx, appId);
  if (answer) {
    return answer->Response.StatusCode == http::StatusOK;
  }
  const auto* refusal = answer.Err().As<restclient::GenericOpenAPIError>();
  if (refusal != nullptr && refusal->StatusCode == http::StatusNotFound) {
    return false;
  }
  return answer.Err();
}

Result<std::string> Server::CreateApplicationService(const Context& ctx, const ApplicationService& app) const {
  const http::Response response = TRY(ApplicationServicesApiService(client).CreateApplicationService(ctx, app));
  const std::string_view location = response.Header.Get("Location");
  return std::string(location.substr(location.rfind('/') + 1));
}

Result<> Server::UpdateApplicationService(const Context& ctx, std::string_view id,
                                          const ApplicationService& app) const {
  return ApplicationServicesApiService(client).UpdateApplicationService(ctx, id, app).Status();
}

Result<VestraneServerConfiguration> Server::GetVtrServerConfiguration() const {
  return TRY(vorathvtrautogen::ServerConfigurationApiService(client).GetServerConfiguration({})).Value;
}

Result<VestraneClientConfiguration> Server::GetApplicationClientConfigration(const Context& ctx,
                                                                             std::string_view appId) const {
  return TRY(ApplicationServicesApiService(client).GetClientConfigurationOfApplicationService(ctx, appId)).Value;
}

Result<> Server::UpdateStatus(const Context& ctx, std::string_view id,
                              const ApplicationServiceUpdatedStatus& status) const {
  const CancelScope limited = ctx.WithTimeout(oauth2::RequestTimeout);
  return vorathvtrautogen::ApplicationServiceStatusApiService(client)
      .UpdateStatusOfApplicationService(limited, id, status)
      .Status();
}

Result<SessionSetting> Server::GetSessionSettings(const Context& ctx) const {
  const CancelScope limited = ctx.WithTimeout(oauth2::RequestTimeout);
  const auto answer = TRY(client.Call<StatedSessionSetting>(limited, {"GET", "/security/v1/session-settings"}));
  if (!answer.Value.IdleTimeout) {
    return errors::New("the server states no idle timeout");
  }
  return SessionSetting{*answer.Value.IdleTimeout, answer.Value.AutoRefreshWithoutTimeout};
}

}  // namespace lumeris::vorathvtr
