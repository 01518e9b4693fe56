#pragma once

#include <string>
#include <string_view>

#include "admin-tools/vorathvtrautogen/api_application_service_status.h"
#include "admin-tools/vorathvtrautogen/api_application_services.h"
#include "admin-tools/vorathvtrautogen/api_server_configuration.h"
#include "suite/propertyfile/property_file.h"

/// What the tools ask of the sign-on server.
namespace lumeris::vorathvtr {

using vorathvtrautogen::ApplicationService;
using vorathvtrautogen::ApplicationServiceUpdatedStatus;
using vorathvtrautogen::SessionSetting;
using vorathvtrautogen::VestraneClientConfiguration;
using vorathvtrautogen::VestraneServerConfiguration;

/// Whether the properties name the server: by VTR_URI, or by LUMERIS_INTERNAL_IP, which may be empty.
bool HasServerUrl(propertyfile::Properties properties);

/// Where the server is, with one "/" at the end.
std::string ServerUrl(propertyfile::Properties properties);

/// A context whose calls carry a new token for the product itself, as its properties name it.
Result<Context> GetAccessTokenByClientCredentials(const http::Client& httpClient, propertyfile::Properties properties);

/// The context of a call carries its token.
class Server {
 public:
  /// `url` has one "/" at the end.
  Server(http::Client httpClient, std::string_view url);

  /// The context with a new token for a user.
  Result<Context> GetAccessTokenByResourceOwnerPasswordCredentialsFlow(const Context& ctx, std::string_view username,
                                                                       std::string_view password) const;

  Result<bool> ExistsApplicationService(const Context& ctx, std::string_view appId) const;
  /// Returns the id of the new service.
  Result<std::string> CreateApplicationService(const Context& ctx, const ApplicationService& app) const;
  Result<> UpdateApplicationService(const Context& ctx, std::string_view id, const ApplicationService& app) const;

  /// Needs no token.
  Result<VestraneServerConfiguration> GetVtrServerConfiguration() const;
  Result<VestraneClientConfiguration> GetApplicationClientConfigration(const Context& ctx,
                                                                       std::string_view appId) const;

  // Timers run the tools that call these functions, and skip runs while one waits. So calls last 30 seconds at most.

  Result<> UpdateStatus(const Context& ctx, std::string_view id, const ApplicationServiceUpdatedStatus& status) const;
  /// Fails when the server states no idle timeout.
  Result<SessionSetting> GetSessionSettings(const Context& ctx) const;

 private:
  const restclient::APIClient client;
};

}  // namespace lumeris::vorathvtr
