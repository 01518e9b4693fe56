/*
 * Creates, reads, lists, changes and deletes application services on the server, and fetches the
 * details that belong to one of them. The collection path serves creating and listing, and the
 * same path with an id serves the rest, with a suffix such as /status or /session for a part of
 * the service. JSON answers are decoded into the records described at the top, the icon comes as a
 * file, and writes return the plain response.
 */
#include "admin-tools/vorathvtrautogen/api_application_services.h"

namespace lumeris::vorathvtrautogen {

// Every key has omitempty, so a field at its zero value is not sent. A service with Name "a", Port
// 0 and OidcEnabled false becomes {"name":"a"}, which means that a request cannot state false or 0
// explicitly.
DESCRIBE(ApplicationService, FIELD(Id, .json = "id,omitempty"), FIELD(Type, .json = "type,omitempty"),
         FIELD(DisplayType, .json = "displayType,omitempty"),
         FIELD(AbbreviatedDisplayType, .json = "abbreviatedDisplayType,omitempty"),
         FIELD(Name, .json = "name,omitempty"), FIELD(Description, .json = "description,omitempty"),
         FIELD(Scheme, .json = "scheme,omitempty"), FIELD(Hostname, .json = "hostname,omitempty"),
         FIELD(Port, .json = "port,omitempty"), FIELD(BaseUri, .json = "baseUri,omitempty"),
         FIELD(LoginScreenUri, .json = "loginScreenUri,omitempty"),
         FIELD(AuthorizationManagementScreenUri, .json = "authorizationManagementScreenUri,omitempty"),
         FIELD(ClientConfigurationUri, .json = "clientConfigurationUri,omitempty"),
         FIELD(OidcEnabled, .json = "oidcEnabled,omitempty"),
         FIELD(OidcRedirectUris, .json = "oidcRedirectUris,omitempty"),
         FIELD(InternalVersion, .json = "internalVersion,omitempty"),
         FIELD(StatusCheckDisabled, .json = "statusCheckDisabled,omitempty"));

// ClientSecret is read and written as ordinary text, so a dump of this record as JSON contains it.
DESCRIBE(VestraneClientConfigurationProvider, FIELD(Id, .json = "id,omitempty"),
         FIELD(ClientId, .json = "clientId,omitempty"), FIELD(ClientSecret, .json = "clientSecret,omitempty"));

DESCRIBE(VestraneClientConfiguration, FIELD(VtrId, .json = "vtrId,omitempty"),
         FIELD(Providers, .json = "providers,omitempty"));

// No omitempty here: an idle timeout of 0 and a refresh flag of false are written out, unlike the
// same kinds of values in ApplicationService.
DESCRIBE(SessionSetting, FIELD(IdleTimeout, .json = "idleTimeout"),
         FIELD(AutoRefreshWithoutTimeout, .json = "autoRefreshWithoutTimeout"));

DESCRIBE(ApplicationServiceStatus, FIELD(ConnectionStatus, .json = "connectionStatus,omitempty"),
         FIELD(TrustRelationshipStatus, .json = "trustRelationshipStatus,omitempty"));

DESCRIBE(ApplicationServiceVersion, FIELD(DisplayVersion, .json = "displayVersion,omitempty"),
         FIELD(InternalVersion, .json = "internalVersion,omitempty"));

// The new service has no id in the path yet. An empty Id is left out of the body, and the caller
// has to take what it needs from the returned response. Unlike the update, this operation also
// lists 409.
Result<http::Response> ApplicationServicesApiService::CreateApplicationService(
    const Context& ctx, const ApplicationService& applicationService) const {
  return client.Call(ctx, {"POST", "/app/v1/application-services", {400, 409, 500}}, {.Body = applicationService});
}

Result<http::Response> ApplicationServicesApiService::DeleteApplicationService(const Context& ctx,
                                                                               std::string_view id) const {
  return client.Call(ctx, {"DELETE", "/app/v1/application-services/{id}"}, {.Path = {id}});
}

// Uses Download instead of Call because the result is a file and not a record. The operation is
// filled in by position, so the list {500} has to stand before the media types; without it they
// would land in the wrong place.
Result<restclient::Answer<std::optional<os::File>>> ApplicationServicesApiService::DownloadIconOfApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Download(
      ctx, {"GET", "/app/v1/application-services/{id}/icon/download", {500}, "image/svg+xml, application/json"},
      {.Path = {id}});
}

Result<restclient::Answer<ApplicationService>> ApplicationServicesApiService::GetApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<ApplicationService>(ctx, {"GET", "/app/v1/application-services/{id}"}, {.Path = {id}});
}

// Reads from a path of its own: the record that GetApplicationService returns has a
// ClientConfigurationUri but no client ids or secrets.
Result<restclient::Answer<VestraneClientConfiguration>>
ApplicationServicesApiService::GetClientConfigurationOfApplicationService(const Context& ctx,
                                                                          std::string_view id) const {
  return client.Call<VestraneClientConfiguration>(
      ctx, {"GET", "/app/v1/application-services/{id}/client-configuration"}, {.Path = {id}});
}

// The settings belong to one service, so the caller needs its id even to learn a timeout.
Result<restclient::Answer<SessionSetting>> ApplicationServicesApiService::GetSessionSettingsOfApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<SessionSetting>(ctx, {"GET", "/app/v1/application-services/{id}/session"}, {.Path = {id}});
}

Result<restclient::Answer<ApplicationServiceStatus>> ApplicationServicesApiService::GetStatusOfApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<ApplicationServiceStatus>(ctx, {"GET", "/app/v1/application-services/{id}/status"},
                                               {.Path = {id}});
}

Result<restclient::Answer<ApplicationServiceVersion>> ApplicationServicesApiService::GetVersionOfApplicationService(
    const Context& ctx, std::string_view id) const {
  return client.Call<ApplicationServiceVersion>(ctx, {"GET", "/app/v1/application-services/{id}/version"},
                                                {.Path = {id}});
}

// Passes no path values and no query, so there is no way to filter or page: the result is whatever
// list the server gives, in its order.
Result<restclient::Answer<std::vector<ApplicationService>>> ApplicationServicesApiService::ListApplicationServices(
    const Context& ctx) const {
  return client.Call<std::vector<ApplicationService>>(ctx, {"GET", "/app/v1/application-services"});
}

// The id argument picks the service through the path. applicationService.Id is separate and goes
// into the body when it is not empty, so keep the two equal. Since zero values are left out, start
// from a full record and not from one that holds only the changes.
Result<http::Response> ApplicationServicesApiService::UpdateApplicationService(
    const Context& ctx, std::string_view id, const ApplicationService& applicationService) const {
  return client.Call(ctx, {"PUT", "/app/v1/application-services/{id}", {400, 500}},
                     {.Path = {id}, .Body = applicationService});
}

}  // namespace lumeris::vorathvtrautogen
