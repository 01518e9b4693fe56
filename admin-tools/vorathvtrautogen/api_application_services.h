/*
 * Declares the registry of application services: the record that describes a service, smaller
 * records for its session, status, version and client configuration, and the class that calls the
 * server for them. A caller builds the class on a client that it keeps alive, then passes a
 * context and, except for creating and listing, a service id to each call.
 */
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/os/file.h"
#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

// Used both for what is sent and for what is read. Its fields are plain values, not optionals, so
// an unset field cannot be told from one that is empty, 0 or false.
struct ApplicationService {
  std::string Id;
  std::string Type;
  std::string DisplayType;
  std::string AbbreviatedDisplayType;
  std::string Name;
  std::string Description;
  std::string Scheme;
  std::string Hostname;
  // 0 stands for no port given, as the key is then left out of the JSON.
  int32_t Port = 0;
  std::string BaseUri;
  std::string LoginScreenUri;
  std::string AuthorizationManagementScreenUri;
  std::string ClientConfigurationUri;
  bool OidcEnabled = false;
  std::vector<std::string> OidcRedirectUris;
  // A number next to the readable version in ApplicationServiceVersion, so it can be compared
  // without parsing text.
  int32_t InternalVersion = 0;
  bool StatusCheckDisabled = false;
};
RECORD(ApplicationService);

struct VestraneClientConfigurationProvider {
  std::string Id;
  std::string ClientId;
  std::string ClientSecret;
};
RECORD(VestraneClientConfigurationProvider);

// One VtrId with any number of providers, each with its own client id and secret. Providers may be
// empty, so check before taking the first.
struct VestraneClientConfiguration {
  std::string VtrId;
  std::vector<VestraneClientConfigurationProvider> Providers;
};
RECORD(VestraneClientConfiguration);

struct SessionSetting {
  // 0 is also the initial value, so on its own it does not prove that the server stated a timeout.
  int32_t IdleTimeout = 0;
  bool AutoRefreshWithoutTimeout = false;
};
RECORD(SessionSetting);

// Both states are free strings and not enums, so code that compares them has to cope with values
// it does not know.
struct ApplicationServiceStatus {
  std::string ConnectionStatus;
  std::string TrustRelationshipStatus;
};
RECORD(ApplicationServiceStatus);

struct ApplicationServiceVersion {
  std::string DisplayVersion;
  int32_t InternalVersion = 0;
};
RECORD(ApplicationServiceVersion);

/// The registry of application services.
class ApplicationServicesApiService {
 public:
  // Stores only a reference, so do not pass a temporary client.
  explicit ApplicationServicesApiService(const restclient::APIClient& client) : client(client) {}

  Result<http::Response> CreateApplicationService(const Context& ctx,
                                                  const ApplicationService& applicationService) const;
  Result<http::Response> DeleteApplicationService(const Context& ctx, std::string_view id) const;
  // The file is optional: test it before use, even when the call itself succeeded.
  Result<restclient::Answer<std::optional<os::File>>> DownloadIconOfApplicationService(const Context& ctx,
                                                                                       std::string_view id) const;
  Result<restclient::Answer<ApplicationService>> GetApplicationService(const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<VestraneClientConfiguration>> GetClientConfigurationOfApplicationService(
      const Context& ctx, std::string_view id) const;
  Result<restclient::Answer<SessionSetting>> GetSessionSettingsOfApplicationService(const Context& ctx,
                                                                                    std::string_view id) const;
  Result<restclient::Answer<ApplicationServiceStatus>> GetStatusOfApplicationService(const Context& ctx,
                                                                                     std::string_view id) const;
  Result<restclient::Answer<ApplicationServiceVersion>> GetVersionOfApplicationService(const Context& ctx,
                                                                                       std::string_view id) const;
  // The only call here that takes nothing but the context.
  Result<restclient::Answer<std::vector<ApplicationService>>> ListApplicationServices(const Context& ctx) const;
  Result<http::Response> UpdateApplicationService(const Context& ctx, std::string_view id,
                                                  const ApplicationService& applicationService) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
