#include "inventory/inventory/registry.h"

#include "base/text/strings.h"

namespace lumeris::inventory {

DESCRIBE(ApplicationService, FIELD(Id, .json = "id"), FIELD(Type, .json = "type"),
         FIELD(DisplayType, .json = "displayType"), FIELD(AbbreviatedDisplayType, .json = "abbreviatedDisplayType"),
         FIELD(Name, .json = "name"), FIELD(Description, .json = "description"), FIELD(Scheme, .json = "scheme"),
         FIELD(Hostname, .json = "hostname"), FIELD(Port, .json = "port"), FIELD(BaseUri, .json = "baseUri"),
         FIELD(LoginScreenUri, .json = "loginScreenUri"),
         FIELD(AuthorizationManagementScreenUri, .json = "authorizationManagementScreenUri"),
         FIELD(ClientConfigurationUri, .json = "clientConfigurationUri"),
         FIELD(ApplicationConfigurationUri, .json = "applicationConfigurationUri"),
         FIELD(OidcEnabled, .json = "oidcEnabled"), FIELD(OidcRedirectUris, .json = "oidcRedirectUris"),
         FIELD(InternalVersion, .json = "internalVersion"), FIELD(Attributes, .json = "attributes"));

DESCRIBE(Datacenter, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Description, .json = "description"),
         FIELD(Attributes, .json = "attributes"));

Registry::Registry(std::string_view url, http::Client client, const linelog::LineWriter& log)
    : client({.BasePath = text::Concat(url, "portal"), .HTTPClient = std::move(client), .XML = &restclient::XML}),
      log(log) {}

Result<std::vector<ApplicationService>> Registry::ListApplicationServices(const Context& ctx) const {
  return Read<std::vector<ApplicationService>>(ctx, "/app/v1/application-services");
}

Result<ApplicationService> Registry::GetApplicationService(const Context& ctx, std::string_view id) const {
  return Read<ApplicationService>(ctx, "/app/v1/application-services/{id}", {id});
}

Result<std::vector<Datacenter>> Registry::ListDatacenters(const Context& ctx) const {
  return Read<std::vector<Datacenter>>(ctx, "/app/v1/datacenters");
}

Result<Datacenter> Registry::GetDatacenter(const Context& ctx, std::string_view id) const {
  return Read<Datacenter>(ctx, "/app/v1/datacenters/{id}", {id});
}

Result<std::vector<ApplicationService>> Registry::ListApplicationServicesAssociatedToDatacenter(
    const Context& ctx, std::string_view id) const {
  return Read<std::vector<ApplicationService>>(ctx, "/app/v1/datacenters/{id}/application-services", {id});
}

template <class T>
Result<T> Registry::Read(const Context& ctx, std::string_view path, std::vector<text::Arg> id) const {
  return TRY_OR(client.Call<T>(ctx, {"GET", path}, {.Path = std::move(id)}), ResolveError(error)).Value;
}

Error Registry::ResolveError(const Error& error) const {
  const auto* answer = error.As<restclient::GenericOpenAPIError>();
  switch (answer != nullptr ? answer->StatusCode : 0) {
    case http::StatusUnauthorized:
      log.Write("Access to Vestrane failed.");
      return errors::Of(InventoryError{http::StatusUnauthorized, "Authentication error occurred."});
    case http::StatusForbidden:
      return errors::Of(InventoryError{http::StatusForbidden, "Forbidden."});
    case http::StatusNotFound:
      return errors::Of(InventoryError{http::StatusNotFound, "Access to inventory was failed."});
    default:
      return errors::Of(InventoryError{http::StatusInternalServerError, "Unexpected error occurred."});
  }
}

}  // namespace lumeris::inventory
